import { familyNames } from '../../fonts-and-icons/font-families';
import { isLoadable } from './font-names';

const PSEUDO_ELEMENTS = ['::before', '::after', '::first-letter', '::first-line'];

/** The families that the rendered frame, or a page without one, really uses. */
export default function discoverFonts(): string[] {
  const root = document.querySelector('[data-frame-id]') ?? document.body;
  const families = new Set<string>();
  for (const element of [root, ...root.querySelectorAll('*')]) {
    // An icon's drawing has no text of its own.
    if (
      element.matches('style, script') ||
      (element !== root && element.parentElement?.closest('svg, [data-canvas-icon]'))
    )
      continue;
    for (const pseudo of [undefined, ...PSEUDO_ELEMENTS]) {
      for (const name of familyNames(familyOf(element, pseudo))) if (isLoadable(name)) families.add(name);
    }
  }
  return [...families];
}

function familyOf(element: Element, pseudo: string | undefined): string | undefined {
  try {
    return getComputedStyle(element, pseudo).fontFamily;
  } catch {
    return undefined;
  }
}
