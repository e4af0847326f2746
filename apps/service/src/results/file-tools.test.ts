import { expect, test } from 'vitest';
import type { FileRow } from '../files/file-records';
import { type FileToolOptions, fileTools } from './file-tools';

const find = (text: string, input: object) => {
  const texts = { textOf: () => Promise.resolve({ text }) };
  const options = { documents: new Map([['a.pdf', {} as FileRow]]), texts } as unknown as FileToolOptions;
  return fileTools(options)[0]?.run({ name: 'a.pdf', ...input }, new AbortController().signal);
};

test.each([
  ['and this\nwaiver binds', 'This waiver binds'],
  ['The rent is 640.00\u00a0€', '640.00 €'],
  ['the tenant’s „deposit“', 'tenant\'s "deposit"'],
  ['Betriebs-\nkosten, Heiz\u00adkosten', 'Betriebskosten, Heizkosten'],
  ['Miet-\nund Nebenkosten', 'Miet- und Nebenkosten'],
  ['pays ~~150.00 €~~ **50.00** €', 'pays 150.00 € 50.00 €'],
  ['until the\n\n[Page 13]\nend', 'until the end'],
  ['Mu\u0308ller (a+b)', 'Müller (a+b)'],
  ['~~No pets~~', '~~'],
])('in “%s” a model finds “%s”', async (text, words) => {
  expect(await find(`Before. ${text} after`, { find: words })).toMatch(/^At \d+: …Before/);
  expect(await find(`Before. ${text} after`, { find: `${words} not` })).toBe('The document doesn’t hold these words.');
});

test('very many empty lines after a hyphen don’t keep everybody waiting', async () => {
  const begun = performance.now();
  expect(await find(`Rent-${'\n'.repeat(100_000)}`, { find: 'rental' })).toMatch('doesn’t hold');
  expect(performance.now() - begun).toBeLessThan(1000);
});

test('a model learns of more places than it is shown, and gets to them', async () => {
  const text = `Rent ${'.'.repeat(1000)}`.repeat(14);
  const first = await find(text, { find: 'rent' });
  const [, more, next] = /\((\d+) more places\..* from (\d+)\.\)$/.exec(String(first)) ?? [];
  expect(more).toBe('2');
  expect(String(await find(text, { find: 'rent', from: Number(next) })).match(/^At /gm)).toHaveLength(2);
});
