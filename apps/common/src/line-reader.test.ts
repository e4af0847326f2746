import { expect, test } from 'vitest';
import { createLineReader } from './line-reader';

test('lines come whole, whatever the pieces', () => {
  const lines: string[] = [];
  const read = createLineReader((line) => lines.push(line));
  const bytes = Buffer.from('{"a":"é\u2028b"}\n\n{"b":1}\n{"c"');
  for (const byte of bytes) read(Buffer.of(byte));
  expect(lines).toEqual(['{"a":"é\u2028b"}', '{"b":1}']);
});
