import { expect, it } from 'vitest';
import { shareEqual } from './share-equal';

it('keeps what did not change as the same objects', () => {
  const older = {
    status: 'ready',
    messages: [
      { id: 'b', parts: [1] },
      { id: 'a', parts: [2] },
    ],
  };
  expect(shareEqual(older, structuredClone(older))).toBe(older);

  const newer = { status: 'ready', messages: [{ id: 'c', parts: [] }, ...structuredClone(older.messages)] };
  const shared = shareEqual(older, newer) as typeof newer;
  expect(shared).toEqual(newer);
  expect(shared.messages[1]).toBe(older.messages[0]);
  expect(shared.messages[2]).toBe(older.messages[1]);
  expect(shareEqual({ a: 1, b: undefined }, { a: 1 })).toEqual({ a: 1 });
});
