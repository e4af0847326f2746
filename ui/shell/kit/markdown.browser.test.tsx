/*
 * Renders Markdown in a real browser and measures what the reader gets: how many lines a text
 * takes, where it starts, its direction and its line breaks. The layout tests depend on the narrow
 * place that showText sets up, and wait until the text is visible before they measure.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { show } from '../testing/show';
import { Markdown } from './markdown';

/** Answers what holds the blocks of the text. */
async function showText(text: string) {
  const place = await show(<Markdown text={text} />);
  place.className = 'markdown';
  place.style.cssText = 'width: 260px; overflow-wrap: anywhere';
  return place;
}

test('words in a table stay whole, however little room it has', async () => {
  await showText('| Now | Count |\n|---|---|\n| Sent at the next start, which may take quite a while | 3 |');
  const head = page.getByText('Count');
  await expect.element(head).toBeVisible();
  const cell = document.createRange();
  cell.selectNodeContents(head.element());
  // A range over plain text has one rectangle for each line it takes, so a single one means the
  // word was not broken.
  expect(cell.getClientRects()).toHaveLength(1);
});

test('a sentence beside a long path keeps several words a line', async () => {
  // 63 characters without a space; the sentence beside it has 30, so both cells pass the 24 of
  // LONG_CELL and are marked as long.
  const path = `${'deeper/'.repeat(8)}file.ts`;
  await showText(`| File | Why |\n|---|---|\n| \`${path}\` | The form forgot what was typed |`);
  const sentence = page.getByText('The form forgot what was typed');
  await expect.element(sentence).toBeVisible();
  const words = document.createRange();
  words.selectNodeContents(sentence.element());
  // Six words on at most three lines make two or more a line on average.
  expect(words.getClientRects().length).toBeLessThan(4);
});

test('the points of a task are indented', async () => {
  await showText('- [ ] Two copies\n  - one for the daughter');
  const startOf = (text: string) => {
    const words = document.createRange();
    words.selectNodeContents(page.getByText(text).element());
    return words.getClientRects()[0]?.left;
  };
  await expect.element(page.getByText('one for the daughter')).toBeVisible();
  // Nothing is greater than NaN, so a missing first position fails the test.
  expect(startOf('one for the daughter')).toBeGreaterThan(startOf('Two copies') ?? Number.NaN);
});

test('a text reads from its own side, and code is copied without the name of its language', async () => {
  const place = await showText('مرحبا `a.ts`.\n\n- أول\n\nHello\n\n```ts\nlet a;\n```');
  await expect.element(page.getByText('let a;')).toBeVisible();
  const sides = Array.from(place.children, (block) => getComputedStyle(block).direction);
  // Paragraphs and lists take their side from their first letters, each block for itself; the code
  // has no direction set and stays left to right.
  expect(sides).toEqual(['rtl', 'rtl', 'ltr', 'ltr']);
  // Matches a line that is nothing but "ts", so the "a.ts" in the first sentence does not count.
  expect(place.innerText).not.toMatch(/^ts$/m);
});

test('a line breaks where a table or a sentence says so, and no other tag does anything', async () => {
  const place = await showText('| A |\n|---|\n| one<br>two |\n\nthree<BR/>four <i>five</i>');
  expect(place.querySelector('td')?.innerText).toBe('one\ntwo');
  expect(place.querySelector('p')?.innerText).toBe('three\nfour <i>five</i>');
});

test('an answer keeps the ends of its lines, except where they were only full', async () => {
  // 99 characters and then a small letter: this block counts as wrapped, while the list and the
  // quote beside it keep their line ends.
  const full = `${'Lines of this width were wrapped '.repeat(3)}\nand go on.`;
  // The two spaces after "Brandt" are a Markdown line break already; together with the line end
  // they must still give one break, not two.
  const letter = `- Seeblick\n  *Uferweg 12*\n  **Lindau**\n\n> Kind regards\n> M. Brandt  \n> Teacher\n\n${full}`;
  const shown = await show(<Markdown text={letter} keepLines />);
  const lines = (name: string) => shown.querySelector<HTMLElement>(name)?.innerText.split('\n');
  expect(lines('li')).toEqual(['Seeblick', 'Uferweg 12', 'Lindau']);
  expect(lines('blockquote')).toEqual(['Kind regards', 'M. Brandt', 'Teacher']);
  expect(lines(':scope > p')).toHaveLength(1);
  // Without keepLines the same line ends read as spaces.
  expect((await showText(letter)).querySelector('li')?.innerText).toBe('Seeblick Uferweg 12 Lindau');
});
