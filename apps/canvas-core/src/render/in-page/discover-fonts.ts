import { familyNames } from '../../fonts-and-icons/font-families';
import { GENERIC_FAMILIES, LOADED_WHEN_RENDERED } from '../../fonts-and-icons/font-tables';

const PSEUDO_ELEMENTS = ['::before', '::after', '::first-letter', '::first-line'];

/** The families that the rendered frame, or a page without one, really uses. */
function discoverFonts(): string[] {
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

function isLoadable(name: string): boolean {
  const lower = name.toLowerCase();
  return !GENERIC_FAMILIES.has(lower) || LOADED_WHEN_RENDERED.has(lower);
}

function familyOf(element: Element, pseudo: string | undefined): string | undefined {
  try {
    return getComputedStyle(element, pseudo).fontFamily;
  } catch {
    return undefined;
  }
}

/** The script's value. */
export default discoverFonts();
