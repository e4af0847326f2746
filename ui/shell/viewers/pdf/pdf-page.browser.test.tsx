/*
 * Draws a generated two-page PDF in a real browser and checks what a reader gets: page sizes, text
 * over the canvas, marked finds and dark pixels. The document is opened once, at module level, and
 * closed after the test, which waits for the shared promise.
 */
import { afterEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { makePdf } from '../../testing/make-pdf';
import { show } from '../../testing/show';
import { openPdf, readPageSizes, readPageText } from './pdf-document';
import { PdfPage } from './pdf-page';

const url = URL.createObjectURL(
  new Blob([makePdf([{ lines: ['One screen', 'and a Screen more'] }, { lines: ['Wide'], width: 800, height: 400 }])]),
);
const { document: opened, close } = openPdf(url);
afterEach(close);

test('a page is drawn with its text over it, and finds are marked', async () => {
  const pdf = await opened;
  expect(await readPageSizes(pdf, () => true)).toEqual([
    { width: 595, height: 842 },
    { width: 800, height: 400 },
  ]);
  expect(await readPageText(pdf, 1)).toContain('one screen');
  const found: (string | null)[] = [];
  const place = await show(
    <div style={{ width: 595, height: 842 }}>
      <PdfPage
        document={pdf}
        number={1}
        scale={1}
        find={{ query: 'screen', current: 1 }}
        onFind={(element) => found.push(element.textContent)}
      />
    </div>,
  );
  await expect.element(page.getByRole('img', { name: 'Page 1' })).toBeVisible();
  const text = page.getByText('One screen');
  await expect.element(text).toBeInTheDocument();
  expect(text.element().getBoundingClientRect().width).toBeGreaterThan(80);
  // Polled, because finds are marked in an effect that runs only after the drawing is done.
  // `current: 1` counts from 0, so the second hit is meant and its line is the one reported.
  await expect.poll(() => found).toEqual(['and a Screen more']);
  // Highlights are ranges in a registry, not elements, so each word is cut out of its text node
  // again. The current find stands in its own highlight and is missing from the other.
  const marked = ['pdf-found', 'pdf-found-now'].map((name) =>
    [...(CSS.highlights.get(name) ?? [])].map(({ startContainer, startOffset, endOffset }) =>
      startContainer.textContent?.slice(startOffset, endOffset),
    ),
  );
  expect(marked).toEqual([['screen'], ['Screen']]);

  const canvas = place.querySelector('canvas');
  const pixels = canvas?.getContext('2d')?.getImageData(0, 0, canvas.width, canvas.height).data ?? [];
  expect(pixels.some((value, at) => at % 4 === 0 && value < 50)).toBe(true);
});
