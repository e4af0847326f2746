import { decodedPath, dirName } from '@varnok/shell/files/file-paths';
import { resolveLinkPath } from './link-path';

export function isWebLink(link: string): boolean {
  return /^(?:https?|mailto):/i.test(link);
}

/** The file that a document's link or picture names, counted from the document's own folder. */
export function linkedFile(document: string, link: string): string | undefined {
  return resolveLinkPath(link.replace(/[?#].*$/s, ''), dirName(document) || '/');
}

/** What a heading is linked by: its words in lower case with hyphens between them. */
function headingId(text: string): string {
  return text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}_\- ]/gu, '')
    .replaceAll(' ', '-');
}

/** The element that "#…" leads to: one with that id, else the heading of that name. Equal headings are counted. */
export function linkedElement(area: Element | ShadowRoot, hash: string): Element | undefined {
  const id = decodedPath(hash.replace(/^#/, '')) ?? hash;
  if (id === '') return undefined;
  const own = area.querySelector(`[id="${CSS.escape(id)}"]`);
  if (own) return own;
  const seen = new Map<string, number>();
  return [...area.querySelectorAll('h1, h2, h3, h4, h5, h6')].find((heading) => {
    const name = headingId(heading.textContent ?? '');
    const count = seen.get(name) ?? 0;
    seen.set(name, count + 1);
    return id.toLowerCase() === (count === 0 ? name : `${name}-${count}`);
  });
}
