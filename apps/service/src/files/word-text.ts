import type { DocumentText } from '@varnok/common/document-reader';
import { drawnWords } from './chart-text';
import { openPackage } from './office-package';
import { PICTURES_LEFT_OUT, wordsOf } from './office-words';
import { paragraphSigns } from './word-numbering';

/** What stands around a document's own words, by the kind of its relation, in the order in which it is told. */
const AROUND = [
  ['footnotes', 'Notes'],
  ['endnotes', 'Notes'],
  ['header', 'Header'],
  ['footer', 'Footer'],
  ['comments', 'Comments'],
] as const;

/** The words of a Word document, in the order in which people read them. */
export function wordText(document: Uint8Array): DocumentText {
  const { main, hasPictures, relations, read } = openPackage(document, 'word/document.xml');
  const related = relations(main);
  const named = (wanted: string) => related.flatMap(({ type, part }) => (type === wanted ? [part] : []));
  const parts = read([main, ...related.map(({ part }) => part).filter((part) => part.endsWith('.xml'))]);
  const textOf = (wanted: string) => named(wanted).map((part) => parts.get(part) ?? '');
  const signs = paragraphSigns(textOf('numbering').join(''), textOf('styles').join(''));
  const subjects = new Map<string, string>();
  const words = wordsOf(parts.get(main) ?? '', { signOf: signs, subjects, drawn: drawnWords(related, parts) });
  const around = AROUND.flatMap(([type, title]) => {
    // The first page, even and odd ones often have the same.
    const texts = new Set(textOf(type).map((markup) => wordsOf(markup, { subjects })));
    return [...texts].flatMap((text) => (text ? [`${title}:\n${text}`] : []));
  });
  return { text: [words, ...around].filter(Boolean).join('\n\n'), ...(hasPictures ? PICTURES_LEFT_OUT : {}) };
}
