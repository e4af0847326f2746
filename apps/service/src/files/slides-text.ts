import type { DocumentText } from '@varnok/common/document-reader';
import { drawnWords } from './chart-text';
import { attributesOf, openPackage } from './office-package';
import { PICTURES_LEFT_OUT, wordsOf } from './office-words';

/** Parts of their own that belong to a slide, by the kind of their relation. */
const NEEDED = new Set(['notesSlide', 'chart', 'diagramData']);

/** Slides in the order in which they are shown, each with its notes. */
export function slidesText(document: Uint8Array): DocumentText {
  const { main, hasPictures, relations, read } = openPackage(document, 'ppt/presentation.xml');
  const targets = new Map(relations(main).map(({ id, part }) => [id, part]));
  const order = attributesOf(read([main]).get(main) ?? '', 'sldId');
  const slides = order.flatMap(({ 'r:id': id = '' }) => targets.get(id) ?? []);
  const related = new Map(slides.map((slide) => [slide, relations(slide)]));
  const parts = read([
    ...slides,
    ...[...related.values()].flat().flatMap(({ type, part }) => (NEEDED.has(type) ? [part] : [])),
  ]);
  const texts = slides.flatMap((slide, index) => {
    const markup = parts.get(slide);
    if (markup === undefined) return [];
    const around = related.get(slide) ?? [];
    const notes = around.find(({ type }) => type === 'notesSlide')?.part ?? '';
    const said = wordsOf(parts.get(notes) ?? '');
    const words = wordsOf(markup, { drawn: drawnWords(around, parts) });
    return [[`[Slide ${index + 1}]`, words, ...(said ? [`Notes: ${said}`] : [])].join('\n')];
  });
  return { text: texts.join('\n\n'), ...(hasPictures ? PICTURES_LEFT_OUT : {}) };
}
