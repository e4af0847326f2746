/*
 * Turns the measurements of a rendered root into warnings. Elements are first judged one by one;
 * then texts are compared with texts, and boxes with others of the same parent; fonts come last.
 * Both comparisons let `meetingPairs` pick candidates by their boxes and then decide by the share
 * that is covered or the gap between. Nothing is kept between calls; within one call, a set of
 * layers already told as outside the frame is passed along.
 */
import type { Box } from '../document/types';
import type { RenderedElement, RenderedMetrics } from '../render/in-page/rendered-metrics';
import { contrastRatio } from './contrast';
import { boxAround, meetingPairs, overlapShare, verticalOverlapRatio } from './meeting-boxes';
import type { RenderWarning } from './warning-texts';

/** Pixels by which layout may be off without anybody seeing it. */
const TOLERANCE = 2;
const SMALLEST_TEXT = 11;
/** Two texts in one line touch when the gap between them lies in this range. */
const TOUCHING = { from: -1.5, to: 1 };

/** What is wrong with a rendered root: findings for each element, then for pairs of texts and siblings, then fonts. */
export function auditRenderedMetrics({ elements, frameRect, fonts }: RenderedMetrics): RenderWarning[] {
  // Filled by `outOfFrame` during the walk below, so a container must come before its contents in
  // `elements` for these to be passed over.
  const outside = new Set<string>();
  const texts = elements.filter(({ kind, textLength }) => kind === 'text' && textLength > 0);
  return [
    ...elements.flatMap((element) => [
      ...unresolvedIcon(element),
      ...outOfFrame(element, frameRect, outside),
      ...(element.kind === 'text' && element.textLength > 0 ? textFindings(element) : []),
    ]),
    ...textPairs(texts.filter(({ rect }) => rect.width >= 2 && rect.height >= 2)),
    ...siblingPairs(elements),
    ...fonts
      .filter(({ loaded }) => !loaded)
      .map(({ family, weight }): RenderWarning => {
        const message = `Font "${family}" (weight ${weight}) was not loaded in the renderer.`;
        return { code: 'font-unloaded', severity: 'warning', message, metric: `${family}@${weight}` };
      }),
  ];
}

const nameOf = ({ layerName, layerId }: RenderedElement) => layerName || layerId;
const labelOf = (element: RenderedElement) => `${nameOf(element)} (${element.layerId})`;
const percent = (share: number) => `${Math.round(100 * share)}%`;
/**
 * 10.96 gives 11.0. Adding 0 turns a negative zero into a plain one.
 */
const oneDecimal = (value: number) => (Math.round(10 * value) / 10 + 0).toFixed(1);
const sizeOf = (width: number, height: number) => `${Math.round(width)}x${Math.round(height)}`;

function unresolvedIcon(element: RenderedElement): RenderWarning[] {
  const { kind, layerId, hasSvg, rect } = element;
  // Only an explicit `false` counts as a missing drawing; an unset `hasSvg` doesn't. An icon no
  // more than one pixel wide or high is reported in either case.
  if (kind !== 'icon' || (hasSvg !== false && rect.width > 1 && rect.height > 1)) return [];
  const message = `Icon layer ${labelOf(element)} did not resolve to a visible vector SVG.`;
  return [{ code: 'icon-unresolved', severity: 'error', layerId, message, metric: sizeOf(rect.width, rect.height) }];
}

/** What lies in a layer that was told already goes with it. */
function outOfFrame(element: RenderedElement, frame: Box, outside: Set<string>): RenderWarning[] {
  // `shownRect` goes before `rect`, so a layer scrolled out of sight, with a shown height of 0, is
  // dropped below.
  const { x, y, width, height } = element.shownRect ?? element.rect;
  const isInside =
    x >= frame.x - TOLERANCE &&
    y >= frame.y - TOLERANCE &&
    x + width <= frame.x + frame.width + TOLERANCE &&
    y + height <= frame.y + frame.height + TOLERANCE;
  if (isInside || width <= 0 || height <= 0 || element.ancestorIds.some((id) => outside.has(id))) return [];
  outside.add(element.layerId);
  const metric = `rect=(${Math.round(x)},${Math.round(y)},${sizeOf(width, height)})`;
  const message = `Layer ${labelOf(element)} extends outside frame bounds.`;
  return [{ code: 'out-of-frame', severity: 'warning', layerId: element.layerId, message, metric }];
}

function textFindings(element: RenderedElement): RenderWarning[] {
  const { layerId, fontSizePx } = element;
  const found = clippedText(element);
  if (fontSizePx > 0 && fontSizePx < SMALLEST_TEXT) {
    const metric = `${oneDecimal(fontSizePx)}px`;
    const message = `Text layer ${labelOf(element)} is ${metric} (< ${SMALLEST_TEXT}px minimum readable size).`;
    found.push({ code: 'small-text', severity: 'warning', layerId, message, metric });
  }
  // Undefined when a colour can't be read or the background is nearly transparent; then nothing is
  // told. The ratio comes rounded to two decimals, so 4.496 counts as 4.5 and passes.
  const ratio = contrastRatio(element.color, element.effectiveBgColor);
  const needed = isLarge(element) ? 3 : 4.5;
  if (ratio !== undefined && ratio < needed) {
    const message = `Text layer ${labelOf(element)} has contrast ${ratio}:1 (WCAG AA requires >= ${needed}:1).`;
    found.push({ code: 'low-contrast', severity: 'error', layerId, message, metric: `${ratio}:1` });
  }
  return found;
}

/** 18 points, or 14 in bold. */
function isLarge({ fontSizePx, fontWeight }: RenderedElement): boolean {
  // At 96 pixels to the inch, 18 points are 24px and 14 points are 18.67px; the bar of 18.66 also
  // admits a size cut to two decimals.
  return fontSizePx >= 24 || (fontSizePx >= 18.66 && fontWeight >= 700);
}

/**
 * `auto` and `scroll` aren't among these: text too long for such a box is reported as overflow,
 * not as clipped.
 */
const crops = (overflow: string) => overflow === 'hidden' || overflow === 'clip';

function clippedText(element: RenderedElement): RenderWarning[] {
  const { layerId, clientWidth, clientHeight, scrollWidth, scrollHeight, overflowX, overflowY } = element;
  if (element.isAbridged) return [];
  const isWide = clientWidth > 0 && scrollWidth > clientWidth + TOLERANCE;
  // `inkOverflowY`, where set, decides alone, even against the scroll height: with `false`, 40 in
  // a box of 20 is no finding.
  const isHigh = clientHeight > 0 && (element.inkOverflowY ?? scrollHeight > clientHeight + TOLERANCE);
  if (!isWide && !isHigh) return [];
  const metric = `scroll=${sizeOf(scrollWidth, scrollHeight)} vs client=${sizeOf(clientWidth, clientHeight)}`;
  // The axis that overflows must be the one that crops: 103 in 100 with a hidden `overflowX` is an
  // error, with only `overflowY` hidden a warning.
  if ((isWide && crops(overflowX)) || (isHigh && crops(overflowY))) {
    const message = `Text layer ${labelOf(element)} is clipped by its box.`;
    return [{ code: 'text-clip', severity: 'error', layerId, message, metric }];
  }
  const message = `Text layer ${labelOf(element)} exceeds its box. Inspect visible overflow.`;
  return [{ code: 'text-overflow', severity: 'warning', layerId, message, metric }];
}

interface ShownText {
  readonly element: RenderedElement;
  readonly boxes: readonly Box[];
}

function textPairs(elements: readonly RenderedElement[]): RenderWarning[] {
  const texts = elements.map((element): ShownText => {
    const lines = (element.clientRects ?? [])
      .map((line) => (crops(element.overflowY) ? shownPart(line, element.rect) : line))
      .filter(({ width, height }) => width >= 1 && height >= 1);
    return { element, boxes: lines.length > 0 ? lines : [element.rect] };
  });
  const around = texts.map(({ boxes }) => boxAround(boxes));
  // The indexes fit `texts`, since `around` keeps its order. The reach is the widest gap that
  // still counts as touching; a smaller one would lose such pairs before they are judged.
  return meetingPairs(around, TOUCHING.to).flatMap(([a, b]) => {
    const [first, second] = [texts[a], texts[b]];
    if (!first || !second || isAncestorRelation(first.element, second.element)) return [];
    return overlappingTexts(first, second) ?? touchingTexts(first, second) ?? [];
  });
}

const isPlacedFreely = ({ position }: RenderedElement) => position === 'absolute' || position === 'fixed';

function isAncestorRelation(a: RenderedElement, b: RenderedElement): boolean {
  return b.ancestorIds.includes(a.layerId) || a.ancestorIds.includes(b.layerId);
}

/** Lines below the edge of a box that hides them cover nothing. */
function shownPart(line: Box, { y, height }: Box): Box {
  const top = Math.max(line.y, y);
  // A line from 60 to 110 in a box that ends at 60 gets the height 0, not a negative one, and
  // `textPairs` then filters it out.
  return { ...line, y: top, height: Math.max(0, Math.min(line.y + line.height, y + height) - top) };
}

/** Of a line the part where its letters are, in heights of the font: the lines of a heading may stand closer than its boxes. */
const LETTERS = 0.7;

function lettersOf({ element: { fontSizePx }, boxes }: ShownText): Box[] {
  return boxes.map((box) => {
    // With 40px type in a box of 50 this is 28, leaving 11 above and below. A font size of 0 falls
    // back to the full height.
    const height = Math.min(box.height, LETTERS * fontSizePx || box.height);
    return { ...box, y: box.y + (box.height - height) / 2, height };
  });
}

function overlappingTexts(first: ShownText, second: ShownText): RenderWarning | undefined {
  const [a, b] = [first.element, second.element];
  // Texts in the flow of one parent are taken for lines of one text and compared by their letters;
  // others are compared by their whole boxes.
  const isOneText = a.parentId !== null && a.parentId === b.parentId && ![a, b].some(isPlacedFreely);
  const share = isOneText ? overlapShare(lettersOf(first), lettersOf(second)) : overlapShare(first.boxes, second.boxes);
  if (share <= 0.05) return undefined;
  const message = `Text layers "${nameOf(first.element)}" and "${nameOf(second.element)}" overlap by ${percent(share)}.`;
  const { layerId } = second.element;
  return { code: 'text-overlap', severity: 'error', layerId, message, metric: percent(share) };
}

/**
 * Digits and Latin letters, accented ones too. `Sum:` ends in none of them, so a number right
 * behind it isn't reported.
 */
const ENDS_IN_WORD = /[A-Za-z\d\u00C0-\u024F]$/;
const BEGINS_WITH_WORD = /^[A-Za-z\d\u00C0-\u024F]/;

/** Words that read as one, as a label and its value do without a gap. */
function touchingTexts(first: ShownText, second: ShownText): RenderWarning | undefined {
  const [left, right] = first.element.rect.x <= second.element.rect.x ? [first, second] : [second, first];
  const [leftBox, ...leftLines] = left.boxes;
  const [rightBox, ...rightLines] = right.boxes;
  // Only texts of a single box are judged; with several lines, the gap between the first boxes
  // would say little.
  if (!leftBox || !rightBox || leftLines.length > 0 || rightLines.length > 0) return undefined;
  // Negative when the boxes overlap slightly. A box ending at 400 and one starting at 400.5 give
  // 0.5, which is within the range.
  const gap = rightBox.x - (leftBox.x + leftBox.width);
  if (gap < TOUCHING.from || gap > TOUCHING.to || verticalOverlapRatio(leftBox, rightBox) < 0.5) return undefined;
  if (!ENDS_IN_WORD.test(left.element.rawText) || !BEGINS_WITH_WORD.test(right.element.rawText)) return undefined;
  const { layerId } = right.element;
  const message = `Adjacent text layers "${nameOf(left.element)}" and "${nameOf(right.element)}" touch with no spacing.`;
  return { code: 'text-touching', severity: 'warning', layerId, message, metric: `gap=${oneDecimal(gap)}px` };
}

/** Boxes that slid over their neighbours; what is placed by itself may lie anywhere. */
function siblingPairs(elements: readonly RenderedElement[]): RenderWarning[] {
  const groups = new Map<string, RenderedElement[]>();
  for (const element of elements) {
    const { parentId, kind, position, rect } = element;
    // Texts are left to `textPairs`, elements without a parent have no group, and slivers under
    // 4px would reach a high share with hardly any overlap.
    if (!parentId || kind === 'text' || position === 'absolute' || rect.width < 4 || rect.height < 4) continue;
    const group = groups.get(parentId);
    if (group) group.push(element);
    else groups.set(parentId, [element]);
  }
  return [...groups.values()].flatMap((group) => {
    const boxes = group.map(({ rect }) => rect);
    return meetingPairs(boxes, 0).flatMap(([a, b]): RenderWarning[] => {
      const [first, second] = [group[a], group[b]];
      const share = first && second ? overlapShare([first.rect], [second.rect]) : 0;
      // Up to a quarter of the smaller box may be covered. Boxes 100 wide at 10 and 60, in one
      // row, share half and are told.
      if (!first || !second || share <= 0.25) return [];
      const message = `Layers ${nameOf(first)} and ${nameOf(second)} overlap by ${percent(share)}.`;
      return [
        { code: 'sibling-overlap', severity: 'warning', layerId: second.layerId, message, metric: percent(share) },
      ];
    });
  });
}
