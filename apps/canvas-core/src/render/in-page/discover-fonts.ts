import { familyNames } from '../../fonts-and-icons/font-families';
import { isLoadable } from './font-names';

const PSEUDO_ELEMENTS = ['before', 'after', 'first-letter', 'first-line', 'marker'];

/** The families that the rendered frame, or a page without one, really uses. */
export default function discoverFonts(): string[] {
  const styles = [...document.querySelectorAll('style')].map((style) => style.textContent).join('\n');
  const pseudoElements = PSEUDO_ELEMENTS.filter((name) => styles.includes(`:${name}`));
  const lists = new Set<string>();
  const visit = (element: Element) => {
    lists.add(getComputedStyle(element).fontFamily);
    for (const name of pseudoElements) lists.add(getComputedStyle(element, `::${name}`).fontFamily);
    // An icon's drawing has no text of its own.
    if (element.matches('svg, [data-canvas-icon]')) return;
    for (const child of element.children) if (!child.matches('style, script')) visit(child);
  };
  visit(document.querySelector('[data-frame-id]') ?? document.body);
  return [...new Set([...lists].flatMap(familyNames))].filter(isLoadable);
}
