/*
 * Holds the painted text against what a real browser does, so it needs true layout, canvas and the
 * font, which each test loads first. One test compares the lines of `wrapLines` with those of an
 * element that wraps like the field; the other counts letters in the painted pixels.
 */
import '@varnok/shell/tokens.css';
import { expect, test } from 'vitest';
import { circle } from '../scene/bubble-shape';
import { instructionInk, measuredWidths, paintInstruction, wrapLines } from './instruction-text';

/**
 * Splitting at single blanks leaves an empty word and a line break at the end of the list, so
 * joined texts also get double blanks and forced breaks.
 */
const WORDS =
  'A calm harbour at dawn, “Tove” and AV-Yard’s boats wait for two waves: Ta, To, 17:40 (far away). sea-green -5 3-4 yes—no what?yes a…b end- x–y  \n'.split(
    ' ',
  );
/** The same in every run. */
const wordAt = (at: number) => WORDS[Math.floor((Math.sin(at + 1) + 1) * 9973) % WORDS.length];

/** The lines in which the browser shows a text that can be written in. */
function linesOf(text: string, width: number): string[] {
  const field = document.createElement('div');
  field.style.cssText = `font: 450 14px/20px Manrope; word-spacing: normal; white-space: pre-wrap; overflow-wrap: break-word; width: ${width}px`;
  const words = document.createTextNode(text);
  field.append(words);
  document.body.append(field);
  const lines = new Map<number, string>();
  const range = document.createRange();
  // Counts whole characters while the range counts UTF-16 units. The two agree only as long as
  // `WORDS` has no character of two units, such as an emoji.
  for (const [at, letter] of [...text].entries()) {
    range.setStart(words, at);
    range.setEnd(words, at + 1);
    const top = Math.round(range.getClientRects()[0]?.top ?? 0);
    lines.set(top, (lines.get(top) ?? '') + letter);
  }
  field.remove();
  // Blanks at the end of a line don't matter here; the painted lines are trimmed likewise.
  return [...lines.values()].map((line) => line.trimEnd());
}

test('a painted instruction breaks where the field breaks it, so that a press meets the word that is seen', async () => {
  await document.fonts.load('450 14px Manrope');
  const widthOf = measuredWidths();
  const wrong: object[] = [];
  for (let text = 0; text < 200; text += 1) {
    const words = Array.from({ length: 12 + (text % 30) }, (_, at) => wordAt(text * 31 + at))
      .concat('end')
      .join(' ');
    // From 116 to 320, the widths that bubbles from 156 to 360 leave between their paddings. Text
    // 63, for example, gets 116 + 819 % 205 = 320.
    const width = 116 + ((text * 13) % 205);
    const painted = wrapLines(words, widthOf, width).map((line) => line.trimEnd());
    const written = linesOf(words, width);
    if (JSON.stringify(painted) !== JSON.stringify(written)) wrong.push({ width, painted, written });
  }
  expect(wrong).toEqual([]);
});

test('in a round bubble no line is cut off by the rim', async () => {
  await document.fonts.load('450 14px Manrope');
  const widthOf = measuredWidths();
  const canvas = document.createElement('canvas');
  const shape = { ...circle(71), angle: 0, strength: 0 };
  // At rest, with a growth of 0, only the five resting lines are opaque.
  const options = { growth: 0, zoom: 2, widthOf, ...instructionInk(true, false) };
  paintInstruction(canvas, 'l'.repeat(400), shape, options);
  const { width, height } = canvas;
  const pixels = canvas.getContext('2d')?.getImageData(0, 0, width, height).data ?? [];
  /** The dark strokes on a row of pixels. */
  const strokesAt = (row: number) => {
    const isInk = (x: number) =>
      (pixels[(row * width + x) * 4 + 3] ?? 0) > 200 && (pixels[(row * width + x) * 4] ?? 0) < 120;
    // Counts where a dark run begins. An "l" is a single upright stroke, so this is the number of
    // letters.
    return Array.from({ length: width }, (_, x) => isInk(x) && !isInk(x - 1)).filter(Boolean).length;
  };
  // Lines are 20 units apart, which is 40 pixels at a zoom of 2.
  const lines = [-2, -1, 0, 1, 2].map((line) => strokesAt(Math.round(height / 2 + line * 40)));
  // The room `paintInstruction` wraps to: 2 × (71 + 20) − 4 × 20 = 102. A letter lost at the rim
  // would make a count smaller than this line's length.
  const [letters] = wrapLines('l'.repeat(400), widthOf, 102, 1);
  expect(lines).toEqual(Array(5).fill(letters?.length));
});
