import { type PdfDocument, readPageText } from './pdf-document';

/** The pages that contain a lower-cased term; nothing when it was given up. */
export async function matchingPages(
  document: PdfDocument,
  term: string,
  isWanted: () => boolean,
): Promise<number[] | undefined> {
  const pages: number[] = [];
  for (let page = 1; page <= document.numPages; page += 1) {
    const text = await readPageText(document, page);
    if (!isWanted()) return undefined;
    if (text.includes(term)) pages.push(page);
  }
  return pages;
}

/** The match after the current page or before it, round the ends. */
export function besideMatch(matches: readonly number[], current: number, direction: 1 | -1): number | undefined {
  if (direction > 0) return matches.find((page) => page > current) ?? matches[0];
  return matches.findLast((page) => page < current) ?? matches.at(-1);
}
