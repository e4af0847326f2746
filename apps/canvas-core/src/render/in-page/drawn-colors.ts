import type { AuthoredStyles } from './authored-styles';
import { styleReader } from './read-style';
import { tokenOr, tokenText } from './values';

/* Colours that come from an element further out, as the token that they were given by. */

/** What `currentColor` stands for. */
export function textColorOf(authored: AuthoredStyles, element: Element): string {
  const read = styleReader(getComputedStyle(element));
  if (authored.text(read, 'color')) return tokenOr(authored, read, 'color');
  const { parentElement: parent } = element;
  // Links, for example, have a colour that nobody wrote.
  return parent && getComputedStyle(parent).color === read('color') ? textColorOf(authored, parent) : read('color');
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
