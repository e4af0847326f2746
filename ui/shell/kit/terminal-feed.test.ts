import { expect, test } from 'vitest';
import { TerminalFeed } from './terminal-feed';

const bytes = (text: string) => new TextEncoder().encode(text);

/** An emulator that reads when it is told to. */
function slowEmulator() {
  const given: { text: string; read: () => void }[] = [];
  let shown = '';
  const feed = new TerminalFeed((piece, read) => given.push({ text: new TextDecoder().decode(piece), read }));
  return {
    feed,
    given,
    readAll: () => {
      for (let next = given.shift(); next; next = given.shift()) {
        shown += next.text;
        next.read();
      }
      return shown;
    },
  };
}

test('output arrives whole and in order, in pieces that are quickly read', () => {
  const { feed, given, readAll } = slowEmulator();
  const lines = Array.from({ length: 20_000 }, (_, line) => `line ${line} of a long log\n`).join('');
  feed.push(bytes(lines.slice(0, 300_000)));
  feed.push(bytes(lines.slice(300_000)));
  expect(Math.max(...given.map(({ text }) => text.length))).toBeLessThanOrEqual(16_384);
  expect(readAll()).toBe(lines);
});

test('of endless output the newest lines are shown, after every switch that still holds', () => {
  const { feed, readAll } = slowEmulator();
  const line = `${'x'.repeat(99)}\n`;
  feed.push(bytes(line.repeat(5000)));
  feed.push(bytes(`\x1b[?2004h\x1b[31mred${line.repeat(5000)}`));
  for (let part = 0; part < 40; part++) feed.push(bytes(line.repeat(2500)));
  feed.push(bytes('the end'));
  const shown = readAll();
  expect(shown.length).toBeLessThan(5_000_000);
  expect(shown.match(/\x1b.*h/g)).toEqual(['\x1b[?2004h']);
  expect(shown.endsWith(`${line.repeat(2500)}the end`)).toBe(true);
});
