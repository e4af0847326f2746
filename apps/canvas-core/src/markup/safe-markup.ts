/**
 * Decides what may become markup or style text. Layers, tokens and ids come from
 * agents and from files, and the same texts are drawn inside the application's
 * own page; so everything that writes either of the two asks here.
 */
import { type CSSToken, TokenType, tokenize } from '@csstools/css-tokenizer';
import { CanvasError } from '../document/canvas-error';
import { isRecord } from '../document/fields';
import type { PathPrimitive } from '../document/types';

const ENTITIES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

/** For text content and for attribute values in double quotes. */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"]/g, (character) => ENTITIES[character] ?? '');
}

/** Elements that run, load or submit something; agents' HTML with one of them is refused. */
export const FORBIDDEN_ELEMENTS: readonly string[] =
  'script iframe object embed canvas video audio link meta base form'.split(' ');

/** Elements that layers can't be drawn as: they hide or swallow the markup inside them, or can't hold any. */
const UNFIT_ELEMENTS = new Set([
  ...FORBIDDEN_ELEMENTS,
  ...'style template textarea title plaintext xmp noembed noframes noscript svg math'.split(' '),
  ...'area br col hr img input param source track wbr'.split(' '),
]);

export function elementName(tag: string | undefined, otherwise: string): string {
  return tag && /^[a-z][a-z0-9-]*$/i.test(tag) && !UNFIT_ELEMENTS.has(tag.toLowerCase()) ? tag : otherwise;
}

export const SVG_PRIMITIVE_TAGS = ['path', 'rect', 'circle', 'ellipse', 'line', 'polyline', 'polygon'] as const;

const DRAWING_ATTRIBUTES = new Set([
  ...'d x y width height rx ry cx cy r x1 y1 x2 y2 points pathLength transform'.split(' '),
  ...'fill fill-opacity fill-rule opacity stroke stroke-opacity stroke-width'.split(' '),
  ...'stroke-dasharray stroke-dashoffset stroke-linecap stroke-linejoin stroke-miterlimit'.split(' '),
]);

/** The primitives of a new path. Attributes that draw nothing are left out; another element is refused. */
export function readPrimitives(value: unknown): readonly PathPrimitive[] {
  return (Array.isArray(value) ? value : []).map((given: unknown) => {
    const primitive = readPrimitive(given);
    if (primitive) return primitive;
    throw new CanvasError('INVALID_INPUT', `Path primitives must be one of: ${SVG_PRIMITIVE_TAGS.join(', ')}.`);
  });
}

/** What of a stored path may be drawn. */
export function drawablePrimitives(value: unknown): readonly PathPrimitive[] {
  return Array.isArray(value) ? value.flatMap((primitive) => readPrimitive(primitive) ?? []) : [];
}

function readPrimitive(value: unknown): PathPrimitive | undefined {
  const { tag: name, d, attrs: given } = isRecord(value) ? value : {};
  const tag = SVG_PRIMITIVE_TAGS.find((known) => known === name);
  if (!tag) return undefined;
  const attrs: Record<string, string> = {};
  for (const [attribute, text] of Object.entries(isRecord(given) ? given : {})) {
    if (!DRAWING_ATTRIBUTES.has(attribute) || (typeof text !== 'string' && typeof text !== 'number')) continue;
    if (isSafeCssValue(String(text))) attrs[attribute] = String(text);
  }
  return typeof d === 'string' ? { tag, d, attrs } : { tag, attrs };
}

/** The pseudo-elements that a layer may have rules for. */
export const PSEUDO_ELEMENTS: readonly string[] = ['::first-letter', '::first-line'];

/** Names that people give themselves, those of variables, are in every script. */
const OWN_NAME = /^[\w\u{80}-\u{10ffff}-]+$/u;
const PROPERTY_NAME = /^-?[a-z][\w-]*$/i;
/** The animation properties that agents' CSS must not have either. */
const ANIMATION = /^animation(?:-name)?$/i;

/** Whether a declaration stays inside its rule and its layer's container, and loads nothing from the network. */
export function isSafeDeclaration(property: string, value: string): boolean {
  const isNamed = property.startsWith('--') ? OWN_NAME.test(property) : PROPERTY_NAME.test(property);
  if (!isNamed || ANIMATION.test(property) || !isSafeCssValue(value)) return false;
  // Without escapes, so that "fixed" has one spelling.
  return property.toLowerCase() !== 'position' || /^(?!.*fixed)[^\\]*$/is.test(value);
}

/**
 * Keywords, numbers, colours and calls with such arguments or a picture's data:
 * nearly all values, told without a parser, which takes long on pictures.
 */
const PLAIN_VALUE = /^[\w\s#%.,+-]*(?:\((?:[\w\s#%.,+-]*|"data:[\w/+=;.,-]*")\)[\w\s#%.,+-]*)*$/;
const CLOSING = new Map<TokenType, TokenType>([
  [TokenType.Function, TokenType.CloseParen],
  [TokenType.OpenParen, TokenType.CloseParen],
  [TokenType.OpenSquare, TokenType.CloseSquare],
]);

/** Whether a text is one whole value: nothing in it ends the declaration or swallows what follows it. */
export function isSafeCssValue(value: string): boolean {
  if (PLAIN_VALUE.test(value)) return true;
  let broken = false;
  const closing: TokenType[] = [];
  let before: CSSToken | undefined;
  for (const token of tokenize({ css: value }, { onParseError: () => (broken = true) })) {
    const [type] = token;
    const opens = CLOSING.get(type);
    if (opens) closing.push(opens);
    else if (type === TokenType.CloseParen || type === TokenType.CloseSquare) broken ||= closing.pop() !== type;
    else if (type === TokenType.OpenCurly || type === TokenType.CloseCurly || type === TokenType.CDO) broken = true;
    else if (type === TokenType.Semicolon || token[1] === '<') broken ||= closing.length === 0;
    else if (isNetworkAddress(token, before)) broken = true;
    if (broken) return false;
    if (type !== TokenType.Whitespace && type !== TokenType.Comment) before = token;
  }
  return closing.length === 0;
}

function isNetworkAddress(token: CSSToken, before: CSSToken | undefined): boolean {
  const isAddress =
    token[0] === TokenType.URL ||
    (token[0] === TokenType.String && before?.[0] === TokenType.Function && before[4].value.toLowerCase() === 'url');
  return isAddress && /^\s*https?:/i.test(token[4].value);
}

/** A safe value as it stands in a style element, which the text "</style" would end even inside quotes. */
export function styleText(value: string): string {
  return value.replaceAll('<', '\\3c ');
}

/** A text in double quotes for a style element. */
export function cssString(text: string): string {
  const escaped = text.replace(/["\\]/g, '\\$&').replace(/[\n\r\f]/g, (end) => `\\${end.charCodeAt(0).toString(16)} `);
  return `"${styleText(escaped)}"`;
}

export function isTokenName(name: string): boolean {
  return OWN_NAME.test(name);
}
