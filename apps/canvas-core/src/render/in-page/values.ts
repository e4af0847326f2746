import type { AuthoredStyles } from './authored-styles';
import type { ReadStyle } from './read-style';

/** Lengths that depend on the window in which a design happens to be drawn. */
const WINDOW_UNIT = /\d(?:[sld]?v(?:w|h|i|b|min|max)|cq(?:w|h|i|b|min|max))\b/i;
const VARIABLE = /var\(\s*(--[\w-]+)/gi;

/** Whether a text says the same wherever the layer is drawn: there the document's tokens exist, and no other variables. */
function isPortable(text: string): boolean {
  if (!text || WINDOW_UNIT.test(text) || /(?:env|attr)\(/i.test(text)) return false;
  return [...text.matchAll(VARIABLE)].every(([, name = '']) => name.toLowerCase().startsWith('--cv-'));
}

/** The authored text when it names a token of the document; otherwise the computed value. */
export function tokenOr(authored: AuthoredStyles, read: ReadStyle, property: string): string {
  return tokenText(authored.text(read, property)) ?? read(property);
}

export function tokenText(text: string): string | undefined {
  return /var\(\s*--cv-/i.test(text) && isPortable(text) ? text : undefined;
}

/**
 * The value that goes on meaning the same when the layer is resized: the authored text, or
 * what of it is relative. Only elements tell the latter, not their pseudo-elements.
 */
export function preferredValue(authored: AuthoredStyles, read: ReadStyle, property: string, element?: Element): string {
  const text = authored.text(read, property);
  if (isPortable(text)) return text;
  return (element && relativeValue(element, property)) ?? read(property);
}

function relativeValue(element: Element, property: string): string | undefined {
  const value = element.computedStyleMap().get(property);
  const isRelative = value instanceof CSSMathValue || (value instanceof CSSUnitValue && value.unit === 'percent');
  return isRelative ? value.toString() : undefined;
}

/** The number of a length in pixels; 0 for everything else. */
export function pixels(text: string): number {
  return /^-?\d*\.?\d+px$/i.test(text) ? Number.parseFloat(text) : 0;
}

export function isTransparent(color: string): boolean {
  return color === '' || color === 'transparent' || color === 'rgba(0, 0, 0, 0)';
}

/** Splits where a separator stands outside of all brackets. */
export function splitTop(text: string, separator: ',' | ' ' | '/'): string[] {
  const parts: string[] = [];
  let depth = 0;
  let part = '';
  for (const character of text) {
    if (character === separator && depth === 0) {
      parts.push(part.trim());
      part = '';
      continue;
    }
    if (character === '(') depth += 1;
    if (character === ')') depth = Math.max(0, depth - 1);
    part += character;
  }
  parts.push(part.trim());
  return parts.filter(Boolean);
}
