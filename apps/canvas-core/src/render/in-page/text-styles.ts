import { inheritedToken } from './drawn-colors';
import type { ReadStyle } from './read-style';
import type { Fields, PageStyles, StyleSource } from './style-source';
import { isTransparent, tokenOr } from './values';

/** What a text is drawn with where nothing is around it. */
const INITIAL: Readonly<Record<string, string>> = {
  'font-weight': '400',
  'font-style': 'normal',
  'line-height': 'normal',
  'letter-spacing': 'normal',
  'text-transform': 'none',
  'white-space': 'normal',
  'font-variant-numeric': 'normal',
  'overflow-wrap': 'normal',
  'word-break': 'normal',
  'font-feature-settings': 'normal',
  'writing-mode': 'horizontal-tb',
  'text-orientation': 'mixed',
  direction: 'ltr',
  'list-style-type': 'disc',
  'list-style-position': 'outside',
};

/** The fields that hold what is computed. */
const PLAIN_FIELDS = [
  ['fontWeight', 'font-weight'],
  ['fontStyle', 'font-style'],
  ['lineHeight', 'line-height'],
  ['letterSpacing', 'letter-spacing'],
  ['textTransform', 'text-transform'],
  ['whiteSpace', 'white-space'],
  ['fontVariantNumeric', 'font-variant-numeric'],
] as const;

/**
 * The look of a text. A root tells it completely; inside, only what the parent doesn't give, or
 * what the browser would set for the tag by itself.
 */
export function typographyFields(
  page: PageStyles,
  source: StyleSource,
  bare: readonly ReadStyle[],
  extraCss: Fields,
): Fields {
  const { authored } = page;
  const { read, tags, parent, element } = source;
  const fields: Fields = {};
  const given = (property: string) =>
    element ? inheritedToken(authored, element, property) : tokenOr(authored, read, property);
  const isWritten = (property: string) => isNotInherited(page, source, property) || authored.has(read, property);

  if (isWritten('font-family')) fields.fontFamily = given('font-family');
  if (isWritten('font-size')) fields.fontSize = Number(Number.parseFloat(read('font-size')).toFixed(4));
  for (const [field, property] of PLAIN_FIELDS) {
    if (isNotInherited(page, source, property)) fields[field] = read(property);
  }
  if (isWritten('color')) fields.color = given('color');
  if (isNotInherited(page, source, 'text-align') || sideOf(parent) !== sideOf(read)) fields.textAlign = sideOf(read);
  const isOfTag = bare.every((plain) => plain('text-decoration-line') === read('text-decoration-line'));
  const decoration = decorationOf(page, read);
  if (decoration !== 'none' || !isOfTag || tags.includes('a')) fields.textDecoration = decoration;

  for (const property of [
    'font-feature-settings',
    'writing-mode',
    'text-orientation',
    'direction',
    'list-style-type',
    'list-style-position',
  ]) {
    if (isNotInherited(page, source, property)) extraCss[property] = read(property);
  }
  return fields;
}

/** Whether an inherited property would have another value if the layer said nothing. */
export function isNotInherited({ defaults }: PageStyles, source: StyleSource, property: string): boolean {
  const { read, parent, tags, isRoot } = source;
  const value = read(property);
  if (parent(property) !== value || (isRoot && INITIAL[property] !== value)) return true;
  return tags.some((tag) => defaults.sets(tag, property));
}

/** Which side a text keeps to, in words that don't depend on its direction. */
export function sideOf(read: ReadStyle): string {
  const align = read('text-align');
  if (align !== 'start' && align !== 'end') return align.replace('-webkit-', '');
  return (align === 'start') === (read('direction') === 'ltr') ? 'left' : 'right';
}

/** The line and, only where they are unusual, its style, colour and thickness. */
function decorationOf({ authored }: PageStyles, read: ReadStyle): string {
  const line = read('text-decoration-line');
  if (line === 'none') return 'none';
  const parts = [line];
  const [style, color, thickness] = ['style', 'color', 'thickness'].map((part) => read(`text-decoration-${part}`));
  if (style && style !== 'solid') parts.push(style);
  if (color && color !== read('color') && !isTransparent(color)) {
    parts.push(tokenOr(authored, read, 'text-decoration-color'));
  }
  if (thickness && thickness !== 'auto') parts.push(thickness);
  return parts.join(' ');
}
