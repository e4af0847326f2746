import { expect, test } from 'vitest';
import { receiver, send } from './bridge-frames';

/** A connection that takes everything at once. */
function connection() {
  const sent: Uint8Array[] = [];
  return { sent, readyState: 1, bufferedAmount: 0, send: (data: Uint8Array) => void sent.push(data) };
}

function pass(value: unknown): unknown {
  const line = connection();
  send(line, { kind: 'answer', id: 7, channel: 'a:b', value });
  const take = receiver();
  const messages = line.sent.flatMap((data) => take(data) ?? []);
  expect(messages).toMatchObject([{ kind: 'answer', id: 7, channel: 'a:b' }]);
  return messages[0]?.value;
}

test.each<[string, unknown]>([
  ['nothing', undefined],
  ['null', null],
  ['null and nothing in one list', [null, undefined, [undefined]]],
  ['numbers JSON has no word for', { far: Number.POSITIVE_INFINITY, none: [Number.NaN] }],
  ['text beyond ASCII', { ключ: 'ü 🙂 \0 \ud800' }],
  ['a member named as the prototype', JSON.parse('{"__proto__": {"a": 1}}')],
  ['bytes', { file: new Uint8Array([1, 2, 255]), empty: new Uint8Array(0) }],
  ['wide elements after odd ones', [new Uint8Array([1]), new Float64Array([1.5, -2]), new Uint16Array([513])]],
  ['a plain buffer', new Uint8Array([9, 8]).buffer],
])('%s arrives unchanged', (_name, value) => {
  expect(pass(value)).toStrictEqual(value);
});

test('a part of a larger buffer travels alone, and the value is not touched', () => {
  const value = { part: Buffer.from('abcdef').subarray(2, 4) };
  expect(pass(value)).toStrictEqual({ part: new Uint8Array([99, 100]) });
  expect(value.part.toString()).toBe('cd');
});

test('what is no data is refused instead of vanishing', () => {
  expect(() => pass({ run: () => 1 })).toThrow('Only plain data can be sent');
});

test('messages keep their order, and a large one lets the others pass', async () => {
  const line = { ...connection(), bufferedAmount: 2 ** 30 };
  const large = new Uint8Array(5_000_001).fill(3);
  send(line, { kind: 'request', id: 1, channel: 'save', value: [large] });
  send(line, { kind: 'request', id: 2, channel: 'small', value: 'first' });
  line.bufferedAmount = 0;
  await expect.poll(() => line.sent.reduce((sum, data) => sum + data.length, 0)).toBeGreaterThan(large.length);
  send(line, { kind: 'request', id: 3, channel: 'small', value: 'last' });
  const take = receiver();
  const messages = line.sent.flatMap((data) => take(data) ?? []);
  expect(messages.map(({ id }) => id)).toEqual([2, 1, 3]);
  expect(Buffer.compare((messages[1]?.value as Uint8Array[] | undefined)?.[0] ?? large.subarray(1), large)).toBe(0);
});
