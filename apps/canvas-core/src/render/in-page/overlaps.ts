import { parseRgbaColor } from '../../audit/contrast';
import type { Box } from '../../document/types';
import { backgroundOf, isTextFill, seenThrough } from './backgrounds';

/** What lies over and under a text without being around it. */
export interface Overlap {
  readonly isCovered: boolean;
  /** Seen behind the text; "transparent" where nobody can tell, as with a picture. */
  readonly ground: string;
}

const UNKNOWN = 'transparent';

interface Painted {
  readonly element: Element;
  readonly box: DOMRect;
}

/** Pixels. In a long list, each text is only held against what lies at its height. */
const BAND = 256;

/** Finds what lies on what: cards over their neighbours, pictures and shades behind headlines. */
export class Overlaps {
  readonly #bands = new Map<number, Painted[]>();

  constructor(private readonly root: Element) {
    for (const element of root.querySelectorAll('*')) {
      if (element instanceof SVGElement && element.localName !== 'svg') continue;
      if (!element.matches('svg, img') && backgroundOf(getComputedStyle(element)) === undefined) continue;
      const box = element.getBoundingClientRect();
      for (const band of bandsOf(box.top, box.bottom)) {
        const painted = this.#bands.get(band);
        if (painted) painted.push({ element, box });
        else this.#bands.set(band, [{ element, box }]);
      }
    }
  }

  /** Nothing where only what is around the text lies behind it. */
  at(text: Element, lines: readonly Box[]): Overlap | undefined {
    const isMet = lines.some((line) =>
      bandsOf(line.y, line.y + line.height).some((band) =>
        this.#bands
          .get(band)
          ?.some(({ element, box }) => meets(line, box) && !element.contains(text) && !text.contains(element)),
      ),
    );
    if (!isMet) return undefined;
    const found = lines.flatMap((line) => this.#lookAt(text, line) ?? []);
    return found.find(({ isCovered }) => !isCovered) ?? found[0];
  }

  #lookAt(text: Element, { x, y, width, height }: Box): Overlap | undefined {
    // The topmost first.
    const stack = document.elementsFromPoint(x + width / 2, y + height / 2);
    const at = stack.findIndex((element) => text.contains(element));
    if (at < 0) return undefined;
    const isCovered = stack.slice(0, at).some((element) => isSolid(paintOf(element)) && isOpaque(element));
    return { isCovered, ground: this.#groundOf(stack.slice(at)) };
  }

  #groundOf(stack: readonly Element[]): string {
    const paints: string[] = [];
    for (const element of stack) {
      const paint = paintOf(element);
      if (paint === UNKNOWN) return UNKNOWN;
      if (paint) paints.push(paint);
      if (isSolid(paint) || element === this.root) break;
    }
    const bottom = this.root.matches('[data-frame-id]') ? 'rgb(255, 255, 255)' : UNKNOWN;
    return paints.reduceRight((below, paint) => seenThrough(paint, parseRgbaColor(paint), below), bottom);
  }
}

/** Only in the window can anything be looked for at a point. */
function bandsOf(top: number, bottom: number): number[] {
  const first = Math.floor(Math.max(0, top) / BAND);
  const last = Math.floor(Math.min(innerHeight, bottom) / BAND);
  return Array.from({ length: Math.max(0, last - first + 1) }, (_, at) => first + at);
}

function meets({ x, y, width, height }: Box, box: DOMRect): boolean {
  return x < box.right && x + width > box.left && y < box.bottom && y + height > box.top;
}

/** The colour of an element at a point where it was hit. */
function paintOf(element: Element): string | undefined {
  const style = getComputedStyle(element);
  if (element.matches('img') || /url\(/.test(style.backgroundImage)) return UNKNOWN;
  if (element instanceof SVGElement && element.localName !== 'svg')
    return parseRgbaColor(style.fill) ? style.fill : UNKNOWN;
  return isTextFill(style) ? undefined : backgroundOf(style);
}

/** A picture covers what is under it as well. */
function isSolid(paint: string | undefined): boolean {
  return paint === UNKNOWN || (paint !== undefined && parseRgbaColor(paint)?.a === 1);
}

function isOpaque(element: Element): boolean {
  return Number(getComputedStyle(element).opacity) > 0.95;
}
