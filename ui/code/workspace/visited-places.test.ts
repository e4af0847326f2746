import { expect, test } from 'vitest';
import { canGo, NO_PLACES, recordPlace, stepTo, type VisitedPlace, type VisitedPlaces } from './visited-places';

const at = (session: string | null, folder: string | null = '/shop'): VisitedPlace => ({
  folder,
  session,
  page: undefined,
});
const visit = (places: VisitedPlaces, ...visited: VisitedPlace[]) =>
  visited.reduce((last, place) => recordPlace(last, place, false), places);
const sessions = ({ list }: VisitedPlaces) => list.map(({ session }) => session);

test('back leads to the place before, and a new place ends the way forward', () => {
  const places = visit(NO_PLACES, at('a'), at('b'));
  const back = stepTo(places, -1);
  expect(back?.place).toEqual(at('a'));
  const arrived = visit(back?.places ?? places, at('a'));
  expect(canGo(arrived)).toEqual({ back: false, forward: true });
  expect(sessions(visit(arrived, at('c')))).toEqual(['a', 'c']);
  expect(stepTo(arrived, -1)).toBeUndefined();
});

test('a new conversation stays one place when it gets its session, also one without a project', () => {
  expect(sessions(visit(NO_PLACES, at('a'), at(null), at('b')))).toEqual(['a', 'b']);
  const loose = recordPlace(visit(NO_PLACES, at(null, null)), at('l', '/conversations/1'), true);
  expect(loose.list).toEqual([at('l', '/conversations/1')]);
});

test('nothing is noted on the way, and a step that never arrives is given up', () => {
  const places = visit(NO_PLACES, at('a'), at('b'));
  const back = stepTo(places, -1, 1000)?.places ?? places;
  expect(sessions(recordPlace(back, at('x'), false, 2000))).toEqual(['a', 'b']);
  const late = recordPlace(back, at('x'), false, 5001);
  expect(sessions(late)).toEqual(['a', 'b']);
  expect(sessions(recordPlace(late, at('x'), false, 5002))).toEqual(['a', 'x']);
});

test('the oldest of many places are forgotten', () => {
  const places = visit(NO_PLACES, ...Array.from({ length: 51 }, (_, n) => at(`s${n}`)));
  expect([places.list.length, places.index, places.list[0]?.session]).toEqual([50, 49, 's1']);
});
