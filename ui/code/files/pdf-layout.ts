import { findAll } from '@varnok/shell/viewers/pdf/page-finds';
import type { PageSize } from '@varnok/shell/viewers/pdf/pdf-document';

/** Pixels above the first page, between two pages, and beside them together. */
const ABOVE = 4;
const BETWEEN = 14;
const BESIDE = 48;
/** Pages this far from what is in sight are drawn already; those much farther away are drawn no longer. */
const NEAR = 800;
const KEPT = 6000;

/** At zoom 1 the widest page fills the width. */
export function pdfScale(sizes: readonly PageSize[], width: number, zoom: number): number {
  const widest = sizes.reduce((most, size) => Math.max(most, size.width), 0);
  return (widest > 0 && width > 0 ? Math.max(0.25, (width - BESIDE) / widest) : 1) * zoom;
}

/** Where each page begins. */
export function pageTops(sizes: readonly PageSize[], scale: number): number[] {
  let top = ABOVE;
  return sizes.map(({ height }) => {
    const own = top;
    top += height * scale + BETWEEN;
    return own;
  });
}

export interface View {
  top: number;
  height: number;
}

/** The pages of a column that are to be drawn, as the first and the one after the last. */
export interface PageRange {
  first: number;
  end: number;
}

function pagesWithin(tops: readonly number[], { top, height }: View, distance: number): PageRange {
  const end = tops.findIndex((page) => page >= top + height + distance);
  const begins = tops.findLastIndex((page) => page <= top - distance);
  return { first: Math.max(0, begins), end: end < 0 ? tops.length : end };
}

/**
 * Pages near what is in sight. Drawn ones stay a good while, or scrolling back would show empty
 * paper; not for ever, since thousands of drawings fill the memory.
 */
export function drawnPages(tops: readonly number[], view: View, last: PageRange): PageRange {
  const near = pagesWithin(tops, view, NEAR);
  const kept = pagesWithin(tops, view, KEPT);
  // Far away by a jump: what lies between was never drawn.
  if (last.end < near.first || last.first > near.end) return near;
  return {
    first: Math.min(near.first, Math.max(last.first, kept.first)),
    end: Math.max(near.end, Math.min(last.end, kept.end)),
  };
}

/** From 1: the last page that begins in the upper third of the view. */
export function currentPage(tops: readonly number[], { top, height }: View): number {
  return Math.max(1, tops.findLastIndex((page) => page <= top + height / 3) + 1);
}

/** A place in the document that stays the same when its pages get another size. */
export interface ReadingPlace {
  /** From 0. */
  page: number;
  /** Share of the page above the place. */
  share: number;
}

export function placeAt(tops: readonly number[], sizes: readonly PageSize[], scale: number, top: number): ReadingPlace {
  const page = Math.max(
    0,
    tops.findLastIndex((begins) => begins <= top),
  );
  const height = (sizes[page]?.height ?? 1) * scale;
  return { page, share: Math.min(1, (top - (tops[page] ?? 0)) / height) };
}

export function topOf(place: ReadingPlace, tops: readonly number[], sizes: readonly PageSize[], scale: number): number {
  return (tops[place.page] ?? 0) + place.share * (sizes[place.page]?.height ?? 0) * scale;
}

export interface PdfMatch {
  /** From 1. */
  page: number;
  /** Which find of its page, from 0. */
  onPage: number;
}

/** Every find in the pages read so far. */
export function pdfMatches(texts: readonly string[], query: string): PdfMatch[] {
  return texts.flatMap((text, at) => findAll(text, query).map((_, onPage) => ({ page: at + 1, onPage })));
}

/** Steps may lead past either end, and go on at the other. */
export function matchAt(step: number, count: number): number {
  return count === 0 ? -1 : ((step % count) + count) % count;
}

export function wheelZoomStep(zoom: number, deltaY: number): number {
  const next = deltaY < 0 ? zoom * 1.1 : zoom / 1.1;
  return Math.min(4, Math.max(0.25, Math.round(next * 100) / 100));
}
