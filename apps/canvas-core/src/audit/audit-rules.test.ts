/*
 * Feeds hand-made elements through the audit and compares the formatted texts, so that rules,
 * thresholds and wording are checked in one go. The default element raises no finding, and each
 * case changes the fields that its rule reads. The last test stands apart: it holds the pair
 * search against a plain comparison of all boxes with each other.
 */
import { expect, test } from 'vitest';
import type { RenderedElement, RenderedMetrics } from '../render/in-page/rendered-metrics';
import { createRandom } from '../testing/random';
import { auditRenderedMetrics } from './audit-rules';
import { boxAround, meetingPairs } from './meeting-boxes';
import { formatRenderWarnings } from './warning-texts';

/**
 * By itself this raises no finding: it lies inside the frame, its scroll sizes equal its client
 * sizes, and without a parent it joins no sibling group. `more` is spread last and replaces whole
 * fields, so a given `rect` must be complete.
 */
function element(id: string, more: Partial<RenderedElement> = {}): RenderedElement {
  return {
    layerId: id,
    layerName: id,
    kind: 'frame',
    parentId: null,
    ancestorIds: [],
    styles: { writingMode: 'horizontal-tb', textOrientation: 'mixed', opacity: '1', mixBlendMode: 'normal' },
    rect: { x: 10, y: 10, width: 100, height: 20 },
    clientWidth: 100,
    clientHeight: 20,
    scrollWidth: 100,
    scrollHeight: 20,
    overflowX: 'visible',
    overflowY: 'visible',
    position: 'static',
    fontSizePx: 14,
    fontWeight: 400,
    color: 'rgb(0, 0, 0)',
    effectiveBgColor: 'rgb(255, 255, 255)',
    textLength: 0,
    rawText: '',
    ...more,
  };
}
/**
 * The audit skips texts whose `textLength` is 0, so it is set along with the words. The id is also
 * the raw text, whose first and last characters the touching rule reads.
 */
const words = (id: string, more: Partial<RenderedElement> = {}) =>
  element(id, { kind: 'text', rawText: id, textLength: id.length, ...more });
/**
 * Moves the rectangle only; client and scroll sizes stay 100x20 and keep the clipping rule quiet.
 */
const at = (x: number, y: number, width = 100, height = 20) => ({ rect: { x, y, width, height } });

function textsOf(elements: readonly RenderedElement[], fonts: RenderedMetrics['fonts'] = []): string[] {
  const frameRect = { x: 0, y: 0, width: 1000, height: 1000 };
  return formatRenderWarnings(auditRenderedMetrics({ elapsedMs: 0, frameRect, elements, fonts }));
}

test('lines of one heading may be close, and hidden lines cover nothing; two paragraphs over each other are told', () => {
  const line = (id: string, y: number, more = {}) => {
    const box = at(10, y, 300, 50);
    return words(id, { ...box, clientRects: [box.rect], fontSizePx: 40, parentId: 'h1', ...more });
  };
  // In 40px type the letters count as 28px in the middle of the 50px box: 21 to 49 and 57 to 85
  // here. They don't meet, though the boxes share 14px.
  expect(textsOf([line('One', 10), line('Two', 46)])).toEqual([]);
  // Now the letters run from 21 to 49 and from 31 to 59, and share 18 of 28 pixels.
  expect(textsOf([line('One', 10), line('Two', 20)])).toMatchObject([expect.stringContaining('[text-overlap]')]);
  const lines = [10, 60, 110].map((y) => at(10, y, 300, 50).rect);
  // The box ends at 60 and hides the second and third line. Uncropped, these would cover all of
  // the text at 62, as texts of different parents are compared by whole boxes.
  const clamped = line('Long', 10, { clientRects: lines, overflowY: 'hidden', isAbridged: true, parentId: 'p' });
  expect(textsOf([clamped, line('Below', 62)])).toEqual([]);
});

test.each<[string, readonly RenderedElement[], readonly string[]]>([
  [
    'icons without a drawing',
    [element('a', { kind: 'icon', hasSvg: false }), element('b', { kind: 'icon', hasSvg: true })],
    ['[icon-unresolved] Icon layer a (a) did not resolve to a visible vector SVG. (100x20)'],
  ],
  [
    'layers further than two pixels outside, without what they hold or what nobody sees of it',
    [
      element('in', at(-2, 0)),
      element('out', at(-2.6, 0)),
      element('held', { ...at(-9, 0), ancestorIds: ['out'] }),
      element('scrolled', { ...at(0, 2000), shownRect: { x: 0, y: 900, width: 100, height: 0 } }),
    ],
    ['[out-of-frame] Layer out (out) extends outside frame bounds. (rect=(-3,0,100x20))'],
  ],
  [
    'clipped texts apart from those that only overflow',
    [
      words('fits', { scrollWidth: 102 }),
      words('cut', { ...at(10, 50), scrollWidth: 103, overflowX: 'hidden' }),
      words('long', { ...at(10, 100), scrollHeight: 40 }),
      words('ink fits', { ...at(10, 150), scrollHeight: 40, inkOverflowY: false }),
      words('in dots', { ...at(10, 200), scrollWidth: 300, overflowX: 'hidden', isAbridged: true }),
    ],
    [
      '[text-clip] Text layer cut (cut) is clipped by its box. (scroll=103x20 vs client=100x20)',
      '[text-overflow] Text layer long (long) exceeds its box. Inspect visible overflow. (scroll=100x40 vs client=100x20)',
    ],
  ],
  [
    'small and pale texts, large ones by a lower bar',
    [
      words('tiny', { fontSizePx: 10.96 }),
      words('pale', { ...at(10, 50), color: 'rgb(150, 150, 150)' }),
      words('large', { ...at(10, 100), color: 'rgb(148, 148, 148)', fontSizePx: 18.66, fontWeight: 700 }),
      words('unseen', { ...at(10, 150), color: 'rgba(0, 0, 0, 0)' }),
    ],
    [
      '[small-text] Text layer tiny (tiny) is 11.0px (< 11px minimum readable size). (11.0px)',
      '[low-contrast] Text layer pale (pale) has contrast 2.96:1 (WCAG AA requires >= 4.5:1). (2.96:1)',
      '[low-contrast] Text layer unseen (unseen) has contrast 1:1 (WCAG AA requires >= 4.5:1). (1:1)',
    ],
  ],
  [
    'texts over each other, and words that touch',
    [
      words('one', at(10, 10)),
      words('two', at(60, 10)),
      words('Price', at(300, 10)),
      words('42', at(400.5, 10)),
      words('Sum:', at(600, 10)),
      words('43', at(700.5, 10)),
    ],
    [
      '[text-overlap] Text layers "one" and "two" overlap by 50%. (50%)',
      '[text-touching] Adjacent text layers "Price" and "42" touch with no spacing. (gap=0.5px)',
    ],
  ],
  [
    'siblings that slid over each other, but not what was placed there',
    [
      element('a', { parentId: 'p' }),
      element('b', { parentId: 'p', ...at(60, 10) }),
      element('c', { parentId: 'p', ...at(60, 10), position: 'absolute' }),
      element('d', { parentId: 'q', ...at(60, 10) }),
    ],
    ['[sibling-overlap] Layers a and b overlap by 50%. (50%)'],
  ],
])('reports %s', (_, elements, expected) => {
  // The whole list is compared, so elements without an expected line show where a rule stays
  // silent: a left edge at -2 passes while -2.6 is told. 10.96px is too small although it prints
  // as 11.0, and the grey of 148 would fail at 4.5 but passes the bar of 3 for bold 18.66px.
  expect(textsOf(elements)).toEqual(expected);
});

test('reports fonts that did not come', () => {
  const fonts = [
    { family: 'Inter', weight: 400, loaded: true },
    { family: 'Lost', weight: 700, loaded: false },
  ];
  expect(textsOf([], fonts)).toEqual([
    '[font-unloaded] Font "Lost" (weight 700) was not loaded in the renderer. (Lost@700)',
  ]);
});

test('finds the same pairs as a comparison of all with all', () => {
  const random = createRandom(7);
  for (let round = 0; round < 50; round += 1) {
    const boxes = Array.from({ length: 40 }, () => ({
      x: random.below(60),
      y: random.below(60),
      width: random.below(12),
      height: random.below(12),
    }));
    const expected = boxes.flatMap((a, i) =>
      boxes.flatMap((b, j) => {
        const around = boxAround([a, b]);
        // Two boxes meet when the box around both is no longer than their lengths together plus
        // the reach of 1, on each axis.
        const meets = around.width <= a.width + b.width + 1 && around.height <= a.height + b.height + 1;
        // Keeps each pair once, smaller index first, in the order that the search must return as
        // well.
        return i < j && meets ? [[i, j]] : [];
      }),
    );
    expect(meetingPairs(boxes, 1)).toEqual(expected);
  }
});
