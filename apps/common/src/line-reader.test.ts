/*
 * Feeds a line reader raw bytes and checks which lines come out, first byte by byte, then with one
 * line past the limit.
 */
import { expect, test } from 'vitest';
import { createLineReader } from './line-reader';

test('lines come whole, whatever the pieces', () => {
  const lines: string[] = [];
  const read = createLineReader((line) => lines.push(line));
  const bytes = Buffer.from('{"a":"é\u2028b"}\n\n{"b":1}\n{"c"');
  for (const byte of bytes) read(Buffer.of(byte));
  expect(lines).toEqual(['{"a":"é\u2028b"}', '{"b":1}']);
});

test('a line longer than any text may be ends the connection, not the program', () => {
  const lines: string[] = [];
  let ended = 0;
  const read = createLineReader(
    (line) => lines.push(line),
    () => ended++,
  );
  const piece = Buffer.alloc(8_000_000, 'a');
  // Of these 75 pieces the 33rd brings the length to 264 million, past 256 million.
  for (let sent = 0; sent < 600_000_000; sent += piece.length) read(piece);
  read(Buffer.from('\n{}\n'));
  expect([lines, ended]).toEqual([[], 1]);
});
