import { contrastRatio, parseRgbaColor, VISIBLE_ALPHA } from '../../audit/contrast';
import type { Box } from '../../document/types';
import { familyNames, isOfSystem } from '../../fonts-and-icons/font-families';
import { Backgrounds, backgroundOf, isTextFill } from './backgrounds';
import { Clipping } from './clipping';
import { Overlaps } from './overlaps';

/** What an audit reads of one rendered root. Lengths are CSS pixels, places those of the viewport. */
export interface RenderedMetrics {
  /** Milliseconds. */
  readonly elapsedMs: number;
  readonly frameRect: Box;
  /** In document order. */
  readonly elements: readonly RenderedElement[];
  readonly fonts: readonly RenderedFont[];
}

export interface RenderedElement {
  readonly layerId: string;
  readonly layerName: string;
  readonly kind: string;
  readonly parentId: string | null;
  /** Nearest first. */
  readonly ancestorIds: readonly string[];
  readonly styles: RenderedStyles;
  readonly rect: Box;
  /** What can be seen of it where something around it cuts it off, as in a list that scrolls. */
  readonly shownRect?: Box;
  /** For texts: one box a line, or the ink of a single line, as far as it can be seen. */
  readonly clientRects?: readonly Box[];
  /** Whether text reaches out of the box above or below, cropped boxes by its ink; absent where nobody can tell. */
  readonly inkOverflowY?: boolean;
  readonly clientWidth: number;
  readonly clientHeight: number;
  readonly scrollWidth: number;
  readonly scrollHeight: number;
  readonly overflowX: string;
  readonly overflowY: string;
  /** The text ends in dots on purpose: by an ellipsis, or after so many lines. */
  readonly isAbridged?: true;
  readonly position: string;
  readonly fontSizePx: number;
  readonly fontWeight: number;
  readonly color: string;
  readonly effectiveBgColor: string;
  /** 0 also for words that nobody can see, because something cuts them off or covers them. */
  readonly textLength: number;
  readonly rawText: string;
  /** For icons: whether there is a drawing. */
  readonly hasSvg?: boolean;
}

/** Computed values that a conversion may lose. */
export interface RenderedStyles {
  readonly writingMode: string;
  readonly textOrientation: string;
  readonly opacity: string;
  readonly mixBlendMode: string;
}

export interface RenderedFont {
  readonly family: string;
  readonly weight: number;
  readonly loaded: boolean;
}

/** How an element says what it is: by the attributes of a stored layer, or, in markup without them, by itself. */
interface Reading {
  readonly elements: readonly Element[];
  idOf(element: Element): string;
  parentOf(element: Element): string | null;
  ancestorsOf(element: Element): string[];
  kindOf(element: Element): string;
  textOf(element: Element, kind: string): string;
}

/** Measures all that lies in an element. */
function collectMetrics(root: Element): RenderedMetrics {
  const started = performance.now();
  const reading = root.querySelector('[data-layer-id][data-layer-kind]') ? layersIn(root) : elementsIn(root);
  const fonts = new FontProbe();
  const surroundings = { backgrounds: new Backgrounds(), clipping: new Clipping(root), overlaps: new Overlaps(root) };
  const elements = reading.elements.flatMap((element) => {
    const style = getComputedStyle(element);
    if (style.visibility === 'hidden' || element.getClientRects().length === 0) return [];
    return measureElement(element, style, reading, fonts, surroundings);
  });
  const frameRect = boxOf(root.getBoundingClientRect());
  const elapsedMs = Math.round(100 * (performance.now() - started)) / 100;
  return { elapsedMs, frameRect, elements, fonts: fonts.found() };
}

interface Surroundings {
  readonly backgrounds: Backgrounds;
  readonly clipping: Clipping;
  readonly overlaps: Overlaps;
}

/** Pixels below which nobody reads a text; words for screen readers alone are kept in such boxes. */
const SEEN = 2;

function measureElement(
  element: Element,
  style: CSSStyleDeclaration,
  reading: Reading,
  fonts: FontProbe,
  { backgrounds, clipping, overlaps }: Surroundings,
): RenderedElement {
  const kind = reading.kindOf(element);
  const rawText = reading.textOf(element, kind);
  const words = rawText.trim();
  const layerId = element.getAttribute('data-layer-id') ?? element.getAttribute('name') ?? reading.idOf(element);
  const ownName = element.getAttribute('data-layer-name') || element.getAttribute('name');
  if (kind === 'text') fonts.add(style);
  const rect = boxOf(element.getBoundingClientRect());
  const shownRect = clipping.shown(rect, clipping.containerOf(element));
  const { clientRects: lines = [], ...geometry } = kind === 'text' ? textGeometry(element, style, words) : {};
  const shownLines = lines
    .map((line) => clipping.shown(line, element))
    .filter(({ width, height }) => width >= SEEN && height >= SEEN);
  const overlap = overlaps.at(element, shownLines);
  const ground = overlap?.ground ?? backgrounds.behind(element);
  const isUnseen = (lines.length > 0 && shownLines.length === 0) || overlap?.isCovered;
  return {
    layerId,
    layerName: ownName || (kind === 'text' ? words.slice(0, 32) : element.id || element.tagName.toLowerCase()),
    kind,
    parentId: reading.parentOf(element),
    ancestorIds: reading.ancestorsOf(element),
    styles: {
      writingMode: style.writingMode,
      textOrientation: style.textOrientation,
      opacity: style.opacity,
      mixBlendMode: style.mixBlendMode,
    },
    rect,
    ...(shownRect !== rect && { shownRect }),
    ...(shownLines.length > 0 && { clientRects: shownLines }),
    ...geometry,
    clientWidth: element.clientWidth,
    clientHeight: element.clientHeight,
    scrollWidth: element.scrollWidth,
    scrollHeight: element.scrollHeight,
    overflowX: style.overflowX,
    overflowY: style.overflowY,
    ...((style.textOverflow === 'ellipsis' || /^\d/.test(style.webkitLineClamp)) && { isAbridged: true as const }),
    position: style.position,
    fontSizePx: Number.parseFloat(style.fontSize) || 0,
    fontWeight: weightOf(style),
    color: kind === 'text' ? clearerInk(inkColor(element, style), style, ground) : style.color,
    effectiveBgColor: ground,
    textLength: isUnseen ? 0 : words.length,
    rawText,
    ...(kind === 'icon' && { hasSvg: element.querySelector('svg') !== null }),
  };
}

/** Of letters with an outline, people read whichever stands out. */
function clearerInk(fill: string, style: CSSStyleDeclaration, ground: string): string {
  const { webkitTextStrokeWidth: width, webkitTextStrokeColor: outline } = style;
  if (!(Number.parseFloat(width) > 0)) return fill;
  return (contrastRatio(outline, ground) ?? 0) > (contrastRatio(fill, ground) ?? 0) ? outline : fill;
}

/** Transparent letters show the background that an element around them keeps to its texts. */
function inkColor(element: Element, style: CSSStyleDeclaration): string {
  const color = style.webkitTextFillColor || style.color;
  if ((parseRgbaColor(color)?.a ?? 1) > VISIBLE_ALPHA) return color;
  for (let around: Element | null = element; around; around = around.parentElement) {
    const own = getComputedStyle(around);
    if (isTextFill(own)) return backgroundOf(own) ?? color;
  }
  return color;
}

const isIcon = (element: Element) => element.matches('icon, [data-icon]');

function layersIn(root: Element): Reading {
  return {
    elements: [...root.querySelectorAll('[data-layer-id], icon')],
    idOf: () => '',
    parentOf(element) {
      const parent = element.parentElement?.closest('[data-layer-id], [data-frame-id]');
      return parent ? (parent.getAttribute('data-layer-id') ?? parent.getAttribute('data-frame-id')) : null;
    },
    ancestorsOf(element) {
      const ids: string[] = [];
      for (let above = element.parentElement; above; above = above.parentElement) {
        const id = above.getAttribute('data-layer-id');
        if (id) ids.push(id);
      }
      return ids;
    },
    kindOf: (element) => (isIcon(element) ? 'icon' : element.getAttribute('data-layer-kind') || 'frame'),
    textOf: (element) => element.textContent ?? '',
  };
}

/** Drawings count as one element. */
function elementsIn(root: Element): Reading {
  const made = new Map<Element, string>();
  const idOf = (element: Element) => {
    const id = made.get(element) ?? `raw_${made.size + 1}`;
    made.set(element, id);
    return id;
  };
  const isMeasured = (element: Element) =>
    !element.matches('style, script, defs, title, desc, br') && !element.parentElement?.closest('[data-icon], svg');
  return {
    elements: [...root.querySelectorAll('*')].filter(isMeasured),
    idOf,
    parentOf: ({ parentElement: parent }) =>
      parent && (parent.getAttribute('data-layer-id') ?? parent.getAttribute('data-frame-id') ?? idOf(parent)),
    ancestorsOf: () => [],
    kindOf(element) {
      if (isIcon(element)) return 'icon';
      if (element.matches('svg')) return 'path';
      if (element.matches('img')) return 'image';
      if (textNodes(element).length > 0) return 'text';
      return element.childElementCount === 0 ? 'shape' : 'frame';
    },
    textOf: (element, kind) =>
      kind === 'icon'
        ? (element.textContent ?? '')
        : [...element.childNodes].map((node) => (node instanceof Text ? node.data : '')).join(''),
  };
}

/** An element's own texts that are not blank. */
function textNodes(element: Element): Text[] {
  return [...element.childNodes].filter((node) => node instanceof Text).filter((node) => node.data.trim() !== '');
}

function boxOf({ left, top, width, height }: DOMRect): Box {
  return { x: left, y: top, width, height };
}

function weightOf({ fontWeight }: CSSStyleDeclaration): number {
  return Number.parseInt(fontWeight, 10) || 400;
}

function textGeometry(
  element: Element,
  style: CSSStyleDeclaration,
  words: string,
): Pick<RenderedElement, 'clientRects' | 'inkOverflowY'> {
  const lines = textNodes(element).flatMap((node) => {
    const range = document.createRange();
    range.selectNodeContents(node);
    return [...range.getClientRects()].map(boxOf).filter(({ width, height }) => width >= 1 && height >= 1);
  });
  const [line, ...others] = lines;
  if (!line || !isPlain(element, style)) return line ? { clientRects: lines } : {};
  const ink = others.length === 0 ? inkOf(style, words, line) : undefined;
  const clientRects = ink ? [ink] : lines;
  // A tight headline hangs out of its lines by design; only a box that crops makes this a fault.
  const seen = style.overflowY === 'visible' ? lines.map((each) => lineBox(each, style)) : ink && [ink];
  if (!seen || element.childElementCount > 0 || element.clientHeight === 0) return { clientRects };
  const top = element.getBoundingClientRect().top + (Number.parseFloat(style.borderTopWidth) || 0);
  const inkOverflowY = seen.some(({ y, height }) => y < top - 2 || y + height > top + element.clientHeight + 2);
  return { clientRects, inkOverflowY };
}

/** Whether lines lie as they were laid out: neither upright nor turned nor scaled. */
function isPlain(element: Element, { writingMode, transform }: CSSStyleDeclaration): boolean {
  const isScaled =
    element instanceof HTMLElement && Math.abs(element.offsetHeight - element.getBoundingClientRect().height) >= 1;
  return writingMode === 'horizontal-tb' && transform === 'none' && !isScaled;
}

/** The room that a line takes, which the box of its glyphs is centred in. */
function lineBox(glyphs: Box, { lineHeight }: CSSStyleDeclaration): Box {
  const height = Number.parseFloat(lineHeight) || glyphs.height;
  return { ...glyphs, y: glyphs.y + (glyphs.height - height) / 2, height };
}

const scratch = document.createElement('canvas').getContext('2d');

/**
 * What the glyphs of a single line fill. Its line box also has room for
 * accents and descenders, so tight headlines would seem to overlap.
 */
function inkOf(style: CSSStyleDeclaration, words: string, line: Box): Box | undefined {
  if (!scratch) return undefined;
  scratch.font = `${style.fontStyle} ${style.fontWeight} ${style.fontSize} ${style.fontFamily}`;
  const metrics = scratch.measureText(inCase(words, style.textTransform));
  const height = metrics.actualBoundingBoxAscent + metrics.actualBoundingBoxDescent;
  const lineHeight = metrics.fontBoundingBoxAscent + metrics.fontBoundingBoxDescent;
  if (height <= 0 || Math.abs(line.height - lineHeight) > 1) return undefined;
  return { ...line, y: line.y + metrics.fontBoundingBoxAscent - metrics.actualBoundingBoxAscent, height };
}

function inCase(words: string, transform: string): string {
  if (transform === 'uppercase') return words.toUpperCase();
  return transform === 'lowercase' ? words.toLowerCase() : words;
}

/** Which fonts of texts really came; each family, style and weight is looked up once. */
class FontProbe {
  readonly #fonts = new Map<string, RenderedFont>();
  readonly #loaded = new Set(
    [...document.fonts].filter(({ status }) => status === 'loaded').map(({ family }) => nameOf(family)),
  );

  add(style: CSSStyleDeclaration): void {
    const [family] = familyNames(style.fontFamily.split(',')[0]);
    if (!family || isOfSystem(family)) return;
    const weight = weightOf(style);
    const italic = style.fontStyle === 'italic' ? 'italic ' : '';
    const key = `${family}@${italic}@${weight}`;
    if (this.#fonts.has(key)) return;
    const loaded =
      this.#loaded.has(nameOf(family)) &&
      document.fonts.check(`${italic}${weight} 14px "${family.replaceAll('"', '')}"`);
    this.#fonts.set(key, { family, weight, loaded });
  }

  found(): RenderedFont[] {
    return [...this.#fonts.values()];
  }
}

function nameOf(family: string): string {
  return (familyNames(family)[0] ?? '').toLowerCase();
}

/** One record for each item of a page, or for the frame that is rendered alone. */
function measureRoots(): RenderedMetrics[] {
  const roots = [...document.body.children].filter((element) => element.hasAttribute('data-capture-root'));
  if (roots.length === 0) return [collectMetrics(document.querySelector('[data-frame-id]') ?? document.body)];
  return roots.map((root) => collectMetrics(root.querySelector('[data-frame-id]') ?? root));
}

/** The script's value. */
export default measureRoots();
