import { clampNumber } from '@varnok/desktop/shared/values';
import type { PageSize } from './pdf-document';

const LEAST_SCALE = 0.1;
const MOST_SCALE = 4;
/** Between two pages, in pixels. */
const BETWEEN = 12;

/** Both the padding around the stack of pages and the least room beside a fitted one. */
export const pageInset = (windowWidth: number) => (windowWidth <= 720 ? 8 : 16);

/** The largest page fits as a whole, never larger than it is. */
export function fitScale(sizes: readonly PageSize[], area: PageSize, inset: number): number {
  const most = (side: keyof PageSize) => sizes.reduce((largest, size) => Math.max(largest, size[side]), 1);
  const [width, height] = [area.width - 2 * inset, area.height - 2 * inset];
  return Math.max(0.01, Math.min(1, width / most('width'), height / most('height')));
}

export const canZoomOut = (scale: number) => scale > LEAST_SCALE;
export const canZoomIn = (scale: number) => scale < MOST_SCALE;

/** The next quarter; below the first one there is only the least scale. */
export function stepScale(scale: number, direction: 1 | -1): number {
  const quarters = direction > 0 ? Math.floor(scale * 4 + 0.001) + 1 : Math.ceil(scale * 4 - 0.001) - 1;
  return clampNumber(quarters / 4, LEAST_SCALE, MOST_SCALE);
}

/** Where each page begins, from the top of the first. */
export function pageOffsets(sizes: readonly PageSize[], scale: number): number[] {
  let top = 0;
  return sizes.map(({ height }) => {
    const own = top;
    top += height * scale + BETWEEN;
    return own;
  });
}

/** Pages count from 1. */
export interface ReadingPosition {
  page: number;
  /** Pages to draw, both ends included. */
  first: number;
  last: number;
  /** Share of the current page above the view. */
  fraction: number;
}

interface Scrolled {
  top: number;
  height: number;
  /** Of all pages with their padding. */
  scrollHeight: number;
}

/** `jumped` names the page somebody just went to, which may stand low where the document ends. */
export function readingPosition(
  sizes: readonly PageSize[],
  scale: number,
  { top, height, scrollHeight }: Scrolled,
  jumped?: number,
): ReadingPosition {
  const offsets = pageOffsets(sizes, scale);
  const endOf = (at: number) => (offsets[at] ?? 0) + (sizes[at]?.height ?? 0) * scale;
  /** The first page that ends at or below a place. */
  const pageAt = (place: number): number => {
    let [low, high] = [0, sizes.length - 1];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (endOf(middle) >= place) high = middle;
      else low = middle + 1;
    }
    return low + 1;
  };
  let page = jumped ?? pageAt(top + height / 2);
  if (jumped === undefined && top <= 1) page = 1;
  else if (jumped === undefined && top + height >= scrollHeight - 1) page = sizes.length;
  const pageHeight = (sizes[page - 1]?.height ?? 1) * scale;
  return {
    page,
    first: Math.min(page, pageAt(top - height / 2)),
    last: Math.max(page, pageAt(top + 1.5 * height)),
    fraction: Math.max(0, (top - (offsets[page - 1] ?? 0)) / pageHeight),
  };
}

/** How far to scroll so that the same place is at the top again. */
export function scrollTopOf(
  sizes: readonly PageSize[],
  scale: number,
  { page, fraction }: Pick<ReadingPosition, 'page' | 'fraction'>,
): number {
  return (pageOffsets(sizes, scale)[page - 1] ?? 0) + fraction * (sizes[page - 1]?.height ?? 0) * scale;
}

/** The page that a text names, if it names one; too large or too small ones lead to the ends. */
export function typedPage(text: string, pages: number): number | undefined {
  const number = text.trim() === '' ? NaN : Number(text);
  return Number.isSafeInteger(number) ? clampNumber(number, 1, pages) : undefined;
}
