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

  // Messages come first in their list, the parts of a message last in theirs.
  const [one, two, three] = [
    { id: 1, text: ['a'] },
    { id: 2, text: ['b'] },
    { id: 3, text: ['c'] },
  ];
  const grown = shareEqual([one, two], structuredClone([one, two, three])) as unknown[];
  expect([grown[0], grown[1]]).toEqual([one, two]);
  expect(grown[0]).toBe(one);
  expect(grown[1]).toBe(two);
  expect(shareEqual({ a: 1, b: undefined }, { a: 1 })).toEqual({ a: 1 });
});
