import { bareStyles, type Fields, type PageStyles, type StyleSource } from './style-source';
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
};

/**
 * The look of a text. A root tells it completely; inside, only what the parent doesn't give, or
 * what the browser would set for the tag by itself.
 */
export function typographyFields(page: PageStyles, source: StyleSource, extraCss: Fields): Fields {
  const { authored } = page;
  const { style, tags } = source;
  const fields: Fields = {};
  const isNeeded = (property: string) => isNotInherited(page, source, property);
  const isWritten = (property: string) => isNeeded(property) || authored.has(style, property);

  if (isWritten('font-family')) fields.fontFamily = tokenOr(authored, style, 'font-family');
  if (isWritten('font-size')) fields.fontSize = Number(Number.parseFloat(style.fontSize).toFixed(4));
  if (isNeeded('font-weight')) fields.fontWeight = style.fontWeight;
  if (isNeeded('font-style')) fields.fontStyle = style.fontStyle;
  if (isNeeded('line-height')) fields.lineHeight = style.lineHeight;
  if (isNeeded('letter-spacing')) fields.letterSpacing = style.letterSpacing;
  if (isWritten('color')) fields.color = tokenOr(authored, style, 'color');
  if (isNeeded('text-align') || sideOf(source.parent) !== sideOf(style)) fields.textAlign = sideOf(style);
  if (isNeeded('text-transform')) fields.textTransform = style.textTransform;
  const decoration = decorationOf(style);
  const isLink = tags.includes('a');
  const isOfTag = bareStyles(page, source).every((read) => read('text-decoration-line') === style.textDecorationLine);
  if (decoration !== 'none' || isLink || !isOfTag) fields.textDecoration = decoration;
  if (isNeeded('white-space')) fields.whiteSpace = style.whiteSpace;
  if (isNeeded('font-variant-numeric')) fields.fontVariantNumeric = style.fontVariantNumeric;

  for (const property of [
    'font-feature-settings',
    'writing-mode',
    'text-orientation',
    'direction',
    'list-style-type',
  ]) {
    if (isNeeded(property)) extraCss[property] = style.getPropertyValue(property);
  }
  return fields;
}

/** Whether an inherited property would have another value if the layer said nothing. */
export function isNotInherited({ defaults }: PageStyles, source: StyleSource, property: string): boolean {
  const { style, parent, tags, isRoot } = source;
  const own = style.getPropertyValue(property);
  if (parent.getPropertyValue(property) !== own || (isRoot && INITIAL[property] !== own)) return true;
  return tags.some((tag) => defaults.sets(tag, property));
}

/** Which side a text keeps to, in words that don't depend on its direction. */
export function sideOf({ textAlign, direction }: CSSStyleDeclaration): string {
  const isForward = direction === 'ltr';
  if (textAlign === 'start') return isForward ? 'left' : 'right';
  if (textAlign === 'end') return isForward ? 'right' : 'left';
  return textAlign.replace('-webkit-', '');
}

/** The line and, only where they are unusual, its style, colour and thickness. */
function decorationOf(style: CSSStyleDeclaration): string {
  const { textDecorationLine, textDecorationStyle, textDecorationColor, textDecorationThickness, color } = style;
  if (textDecorationLine === 'none') return 'none';
  const parts = [textDecorationLine];
  if (textDecorationStyle !== 'solid') parts.push(textDecorationStyle);
  if (textDecorationColor !== color && !isTransparent(textDecorationColor)) parts.push(textDecorationColor);
  if (textDecorationThickness !== 'auto') parts.push(textDecorationThickness);
  return parts.join(' ');
}
