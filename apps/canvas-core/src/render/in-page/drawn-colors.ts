import type { AuthoredStyles } from './authored-styles';
import { styleReader } from './read-style';
import { tokenOr, tokenText } from './values';

/* Values that come from an element further out, as the token that they were given by. */

export function inheritedToken(authored: AuthoredStyles, element: Element, property: string): string {
  const read = styleReader(getComputedStyle(element));
  if (authored.text(read, property)) return tokenOr(authored, read, property);
  const { parentElement: parent } = element;
  // Links, for example, have a colour that nobody wrote.
  const isInherited = parent && getComputedStyle(parent).getPropertyValue(property) === read(property);
  return isInherited ? inheritedToken(authored, parent, property) : read(property);
}

/** What `currentColor` stands for. */
export function textColorOf(authored: AuthoredStyles, element: Element): string {
  return inheritedToken(authored, element, 'color');
}

/** The `fill` or `stroke` of a shape when a token gives it. */
export function paintToken(authored: AuthoredStyles, shape: Element, name: 'fill' | 'stroke'): string | undefined {
  for (let element: Element | null = shape; element instanceof SVGElement; element = element.parentElement) {
    const text = authored.text(styleReader(getComputedStyle(element)), name) || element.getAttribute(name);
    if (!text || text === 'inherit') continue;
    return tokenText(/^currentcolor$/i.test(text) ? textColorOf(authored, element) : text);
  }
  return undefined;
}
