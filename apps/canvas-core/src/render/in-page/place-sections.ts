import { sectionStyles } from '../../markup/section-styles';
import { drawReferences } from './used-shapes';

export interface PlacedSection {
  readonly id: string;
  readonly html: string;
  readonly css: string;
}

/** The id of what stands for the page around loose layers. */
export const PAGE_ROOT = 'page_root';

/** By section id, what of it can't be drawn. */
export type SectionWarnings = ReadonlyMap<string, ReadonlySet<string>>;

/** Puts each section into the frame on its own: what one leaves open or closes too often ends with it. */
export function placeSections(frame: Element, sections: readonly PlacedSection[]): SectionWarnings {
  const warnings = new Map(sections.map(({ id }) => [id, new Set<string>()]));
  const holder = document.createElement('div');
  for (const { id, html } of sections) {
    const wrapper = document.createElement('div');
    wrapper.dataset.extractSection = id;
    wrapper.style.display = 'contents';
    wrapper.innerHTML = html;
    holder.append(wrapper);
  }
  for (const css of sectionStyles(sections)) {
    const style = document.createElement('style');
    style.textContent = css;
    document.head.append(style);
  }
  drawReferences(holder, (use, text) => {
    const section = use.closest<HTMLElement>('[data-extract-section]')?.dataset.extractSection ?? '';
    warnings.get(section)?.add(text);
  });
  frame.append(...holder.children);
  return warnings;
}
