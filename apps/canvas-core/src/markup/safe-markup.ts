/**
 * Decides what may become markup or style text. Layers, tokens and ids come from
 * agents and from files, and the same texts are drawn inside the application's
 * own page; so everything that writes either of the two asks here.
 */
import { type CSSToken, TokenType, tokenize } from '@csstools/css-tokenizer';
import { CanvasError } from '../document/canvas-error';
import { isRecord } from '../document/fields';
import type { PathPrimitive } from '../document/types';
import { DRAWING_ATTRIBUTES, SVG_PRIMITIVE_TAGS } from './svg-shapes';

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
export const PSEUDO_ELEMENTS: readonly string[] = ['::first-letter', '::first-line', '::marker'];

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
const PLAIN_ADDRESS = /(?:url|src|image(?:-set)?)\((?!\s*#|"data:)/i;
const CLOSING = new Map<TokenType, TokenType>([
  [TokenType.Function, TokenType.CloseParen],
  [TokenType.OpenParen, TokenType.CloseParen],
  [TokenType.OpenSquare, TokenType.CloseSquare],
]);

/** Whether a text is one whole value: nothing in it ends the declaration or swallows what follows it. */
export function isSafeCssValue(value: string): boolean {
  if (PLAIN_VALUE.test(value) && !PLAIN_ADDRESS.test(value)) return true;
  let broken = false;
  const closing: TokenType[] = [];
  let before: CSSToken | undefined;
  for (const token of tokenize({ css: value }, { onParseError: () => (broken = true) })) {
    const [type] = token;
    const opens = CLOSING.get(type);
    if (loads(token, before)) broken = true;
    else if (opens) closing.push(opens);
    else if (type === TokenType.CloseParen || type === TokenType.CloseSquare) broken ||= closing.pop() !== type;
    else if (type === TokenType.OpenCurly || type === TokenType.CloseCurly || type === TokenType.CDO) broken = true;
    else if (type === TokenType.Semicolon || token[1] === '<') broken ||= closing.length === 0;
    if (broken) return false;
    if (type !== TokenType.Whitespace && type !== TokenType.Comment) before = token;
  }
  return closing.length === 0;
}

/** Whether an address stays in its document: a picture's own data, or an element of the same markup. */
export function isInnerAddress(address: string): boolean {
  return /^\s*(?:data:|#)/i.test(address);
}

/** Calls that may take an address from a variable, where nobody sees it. */
const HIDDEN_ADDRESS = /^(?:src|image|(?:-webkit-)?image-set)$/i;

/** Whether a token would have something loaded: from the network, or from the application as its user. */
function loads(token: CSSToken, before: CSSToken | undefined): boolean {
  switch (token[0]) {
    case TokenType.URL:
      return !isInnerAddress(token[4].value);
    case TokenType.String:
      return before?.[0] === TokenType.Function && /^url$/i.test(before[4].value) && !isInnerAddress(token[4].value);
    case TokenType.Function:
      return HIDDEN_ADDRESS.test(token[4].value);
    case TokenType.AtKeyword:
      return /^import$/i.test(token[4].value);
    default:
      return false;
  }
}

const HARMLESS = new Map<TokenType, string>([
  [TokenType.URL, 'url(data:,)'],
  [TokenType.String, '"data:,"'],
  [TokenType.Function, 'none('],
  [TokenType.AtKeyword, '@none'],
]);

/** Agents' style text for the application's own page: it loads nothing, and can't end its style element. */
export function inertStyles(css: string): string {
  let text = '';
  let before: CSSToken | undefined;
  for (const token of tokenize({ css })) {
    const [type, written, , end] = token;
    if (type === TokenType.Comment || type === TokenType.CDO || type === TokenType.CDC) {
      text += ' ';
      continue;
    }
    const harmless = loads(token, before) ? HARMLESS.get(type) : undefined;
    if (harmless !== undefined) text += harmless;
    else if (type === TokenType.String || type === TokenType.URL) text += styleText(written);
    // In a comparison the sign stays, but it never begins a tag.
    else text += written === '<' && /[/\w!]/.test(css[end + 1] ?? '') ? '< ' : written;
    if (type !== TokenType.Whitespace) before = token;
  }
  return text;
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
