import type { DocumentText } from '@varnok/common/document-reader';
import { chartText } from './chart-text';
import { attributesOf, openPackage } from './office-package';
import { PICTURES_LEFT_OUT, wordsOf } from './office-words';

/** Slides in the order in which they are shown, each with its notes. */
export function slidesText(document: Uint8Array): DocumentText {
  const { main, hasPictures, relations, read } = openPackage(document, 'ppt/presentation.xml');
  const targets = new Map(relations(main).map(({ id, part }) => [id, part]));
  const order = attributesOf(read([main]).get(main) ?? '', 'sldId');
  const slides = order.flatMap(({ 'r:id': id = '' }) => targets.get(id) ?? []);
  const notesOf = (slide: string) => relations(slide).find(({ type }) => type === 'notesSlide')?.part ?? '';
  /** Charts and diagrams are parts of their own. */
  const drawnOn = (slide: string) => relations(slide).filter(({ type }) => type === 'chart' || type === 'diagramData');
  const parts = read([...slides, ...slides.map(notesOf), ...slides.flatMap(drawnOn).map(({ part }) => part)]);
  const texts = slides.flatMap((slide, index) => {
    const markup = parts.get(slide);
    if (markup === undefined) return [];
    const said = wordsOf(parts.get(notesOf(slide)) ?? '');
    const drawn = drawnOn(slide).flatMap(({ type, part }) => {
      const words = (type === 'chart' ? chartText : wordsOf)(parts.get(part) ?? '');
      return words ? [`${type === 'chart' ? 'Chart' : 'Diagram'}:\n${words}`] : [];
    });
    return [[`[Slide ${index + 1}]`, wordsOf(markup), ...drawn, ...(said ? [`Notes: ${said}`] : [])].join('\n')];
  });
  return { text: texts.join('\n\n'), ...(hasPictures ? PICTURES_LEFT_OUT : {}) };
}
