export interface PlacedSection {
  readonly id: string;
  readonly html: string;
  readonly css: string;
}

/** The id of what stands for the page around loose layers. */
export const PAGE_ROOT = 'page_root';

/** Puts each section into the frame on its own: what one leaves open or closes too often ends with it. */
export function placeSections(frame: Element, sections: readonly PlacedSection[]): void {
  for (const { id, html, css } of sections) {
    const wrapper = document.createElement('div');
    wrapper.dataset.extractSection = id;
    wrapper.style.display = 'contents';
    wrapper.innerHTML = html;
    frame.append(wrapper);
    const style = document.createElement('style');
    style.textContent = css;
    document.head.append(style);
  }
}
