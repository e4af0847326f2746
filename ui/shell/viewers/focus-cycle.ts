const FOCUSABLE = [
  'button:enabled',
  'input:enabled',
  'select:enabled',
  'textarea:enabled',
  'a[href]',
  'iframe',
  'video[controls]',
  '[tabindex="0"]',
  '[contenteditable]:not([contenteditable="false"])',
].join();

/** What Tab goes through while a file covers the page: the panel, then the composer that stands before it. */
export function focusableElements(panel: Element): HTMLElement[] {
  const composers = [...document.querySelectorAll('.viewer-composer')].filter((composer) => !panel.contains(composer));
  return [panel, ...composers]
    .flatMap((area) => [...area.querySelectorAll<HTMLElement>(FOCUSABLE)])
    .filter((element) => element.getClientRects().length > 0 && !element.closest('[inert]'));
}

/** The element after this one, or before it, round the ends of the list. */
export function besideElement(elements: readonly HTMLElement[], element: Element, backward: boolean) {
  const at = elements.findIndex((other) => other === element);
  return at < 0 ? undefined : elements.at((at + (backward ? -1 : 1)) % elements.length);
}
