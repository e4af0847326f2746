import { onFirstUse } from '../../lib/on-first-use';
import { searchableText } from './pdf-document';

/** What a page marks in its text. */
export interface PageFind {
  /** Lower-cased. */
  query: string;
  /** Which find of this page is the current one, from 0. */
  current?: number;
}

/** The style sheet paints them by these names. */
const highlights = onFirstUse(() => {
  const [all, now] = [new Highlight(), new Highlight()];
  now.priority = 1;
  CSS.highlights.set('pdf-found', all);
  CSS.highlights.set('pdf-found-now', now);
  return { all, now };
});

/** Where a text begins in another, one find after the other. */
export function findAll(text: string, query: string): number[] {
  const found: number[] = [];
  if (query === '') return found;
  for (let at = text.indexOf(query); at >= 0; at = text.indexOf(query, at + query.length)) found.push(at);
  return found;
}

interface FindMarks {
  /** Holds the beginning of the current find. */
  current: HTMLElement | undefined;
  remove: () => void;
}

/** Marks the finds in the elements that hold a page's pieces of text. */
export function markFinds(elements: readonly HTMLElement[], { query, current }: PageFind): FindMarks {
  const pieces = elements.map((element) => element.textContent ?? '');
  const starts: number[] = [];
  let length = 0;
  for (const piece of pieces) {
    starts.push(length);
    length += piece.toLowerCase().length + 1;
  }
  const place = (offset: number): [Node, number] | undefined => {
    const at = starts.findLastIndex((start) => start <= offset);
    const node = elements[at]?.firstChild;
    return node ? [node, Math.min(offset - (starts[at] ?? 0), node.textContent?.length ?? 0)] : undefined;
  };
  let shown: HTMLElement | undefined;
  const marked = findAll(searchableText(pieces), query).flatMap((start, at) => {
    const [from, to] = [place(start), place(start + query.length - 1)];
    if (!from || !to) return [];
    const range = new StaticRange({
      startContainer: from[0],
      startOffset: from[1],
      endContainer: to[0],
      endOffset: Math.min(to[1] + 1, to[0].textContent?.length ?? 0),
    });
    const highlight = at === current ? highlights().now : highlights().all;
    highlight.add(range);
    if (at === current) shown = from[0].parentElement ?? undefined;
    return [() => highlight.delete(range)];
  });
  return { current: shown, remove: () => marked.forEach((remove) => remove()) };
}
