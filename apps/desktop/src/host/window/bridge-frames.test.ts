import { expect, test } from 'vitest';
import { decoder, encode } from './bridge-frames';

function pass(value: unknown): unknown {
  const take = decoder();
  const messages = encode({ kind: 'answer', id: 7, channel: 'a:b', value }).map((piece) => take(piece));
  expect(messages.slice(0, -1).every((message) => message === undefined)).toBe(true);
  const last = messages.at(-1);
  expect(last).toMatchObject({ kind: 'answer', id: 7, channel: 'a:b' });
  return last?.value;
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

test('large buffers travel in pieces, messages follow each other', () => {
  const take = decoder();
  const large = new Uint8Array(5_000_001).fill(3);
  const pieces = encode({ kind: 'request', id: 1, channel: 'save', value: [large] });
  expect(pieces.length).toBeGreaterThan(4);
  const values = [...pieces, ...encode({ kind: 'event', id: 0, channel: 'next', value: 1 })].flatMap((piece) => {
    const message = take(piece);
    return message ? [message.value] : [];
  });
  expect(values).toHaveLength(2);
  expect(Buffer.compare((values[0] as Uint8Array[])[0] ?? large.subarray(1), large)).toBe(0);
  expect(values[1]).toBe(1);
});
