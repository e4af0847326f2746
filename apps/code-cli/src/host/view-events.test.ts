import type { CodeViewEvent } from '@varnok/desktop/shared/session-records';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Session, type SessionRecords } from '../sessions/session';
import { createViewEvents, type ViewEvents } from './view-events';

let views: ViewEvents;
let waiting = 0;
let events: { event: string; ids: string[] }[];

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  waiting = 0;
  events = [];
  const emit = (event: string, data?: unknown) =>
    void events.push({ event, ids: (data as CodeViewEvent).view.messages.map(({ id }) => id) });
  views = createViewEvents({ emit, waitingBytes: () => waiting });
});
afterEach(() => vi.useRealTimers());

function session(id = 'ses_1', parent?: string): Session {
  const records = { id, parent, stepsBack: [], queue: [] } as unknown as SessionRecords;
  return new Session(records, () => {}, views.changed);
}
const say = (to: Session, id: string) =>
  to.keep({ message: { type: 'synthetic', id, text: '', time: { created: 0 } } });

test('a whole view first, then only what changed, at most once a frame', () => {
  const one = session();
  say(one, 'a');
  say(one, 'b');
  vi.advanceTimersByTime(1);
  expect(events).toEqual([{ event: 'view', ids: ['b', 'a'] }]);
  for (let time = 0; time < 1000; time++) {
    one.show({});
    vi.advanceTimersByTime(1);
  }
  expect(events.length).toBeGreaterThan(50);
  expect(events.length).toBeLessThanOrEqual(61);
  say(one, 'c');
  vi.advanceTimersByTime(20);
  expect(events.at(-1)).toEqual({ event: 'view.part', ids: ['c'] });
  one.keep({ cut: 'b' });
  vi.advanceTimersByTime(20);
  expect(events.at(-1)).toEqual({ event: 'view', ids: ['a'] });
});

test('sessions off the screen take their time, subagents are never told', () => {
  const [shown, hidden, child] = [session('ses_1'), session('ses_2'), session('ses_3', 'ses_1')];
  views.visible('ses_1');
  for (let time = 0; time < 500; time += 5) {
    for (const each of [shown, hidden, child]) each.show({});
    vi.advanceTimersByTime(5);
  }
  const parts = events.filter(({ event }) => event === 'view.part').length;
  expect(parts).toBeGreaterThan(25);
  expect(parts).toBeLessThan(34);
  expect(events.filter(({ event }) => event === 'view')).toHaveLength(2);
});

test('a reader that is behind gets the last state, not all of them', () => {
  const one = session();
  say(one, 'a');
  vi.advanceTimersByTime(20);
  waiting = 5_000_000;
  for (const id of ['b', 'c', 'd']) {
    say(one, id);
    vi.advanceTimersByTime(100);
  }
  expect(events).toHaveLength(1);
  waiting = 0;
  vi.advanceTimersByTime(20);
  expect(events.slice(1)).toEqual([{ event: 'view.part', ids: ['d', 'c', 'b'] }]);
});
