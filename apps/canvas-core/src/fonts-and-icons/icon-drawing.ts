import { DRAWING_ATTRIBUTES, SVG_PRIMITIVE_TAGS } from '../markup/svg-shapes';

/*
 * What page, shell and build must agree on about the drawings of icons. It imports nothing
 * but the list of what may be drawn, so that all three can take it as it is.
 */

/** The form in which names are looked up. Empty: there is no such icon. */
export function cleanIconName(name: string): string {
  return name
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9-]/g, '');
}

/** Where a drawing is found in a map of drawings. */
export function iconKey(catalog: string, iconName: string): string {
  return `${catalog}:${cleanIconName(iconName)}`;
}

/** What the wrapper sets for every icon. Left in, it would win over the wrapper. */
const WRAPPED =
  / (?:fill="none"|stroke="currentColor"|stroke-linecap="round"|stroke-linejoin="round"|stroke-width="2")/g;

/** The drawing of an icon set's entry, without what its wrapper sets. */
export function bareDrawing(body: string): string {
  return body.replace(WRAPPED, '');
}

/** Of an icon that has none of its own, on the grid of 24 units. Icon sets draw theirs with 2. */
export const ICON_STROKE_WIDTH = 1.75;

/** A whole icon on the grid of 24 units, in the colour of the text around it. */
export function wrapSvg(inner: string, size: number, strokeWidth = ICON_STROKE_WIDTH): string {
  const box = `xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 24 24"`;
  const line = `fill="none" stroke="currentColor" stroke-width="${strokeWidth}" stroke-linecap="round" stroke-linejoin="round"`;
  return `<svg ${box} ${line}>${inner}</svg>`;
}

const ELEMENTS = new Set<string>(['g', ...SVG_PRIMITIVE_TAGS]);
const PIECE = /\s*(?:<\/(\w+)\s*>|<(\w+)((?:\s+[\w:-]+\s*=\s*(?:"[^"<>]*"|'[^'<>]*'))*)\s*(\/?)>)\s*/y;
const ATTRIBUTE = /([\w:-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g;
/** Numbers, colours and calls of them; no address and no entity. */
const VALUE = /^(?!.*url)[\w\s#%.,()+-]*$/i;

/**
 * A drawing from outside, for the application's own page: shapes with attributes that draw, and
 * nothing else. Undefined when it holds anything that is no shape.
 */
export function safeDrawing(markup: string): string | undefined {
  let drawing = '';
  const open: string[] = [];
  PIECE.lastIndex = 0;
  while (PIECE.lastIndex < markup.length) {
    const piece = PIECE.exec(markup);
    if (!piece) return undefined;
    const [, end, name = '', attributes = '', empty] = piece;
    if (end !== undefined) {
      if (open.pop() !== end) return undefined;
      drawing += `</${end}>`;
      continue;
    }
    if (!ELEMENTS.has(name)) return undefined;
    drawing += `<${name}`;
    for (const [, attribute = '', double, single = ''] of attributes.matchAll(ATTRIBUTE)) {
      const value = double ?? single;
      if (DRAWING_ATTRIBUTES.has(attribute) && VALUE.test(value)) drawing += ` ${attribute}="${value}"`;
    }
    drawing += empty ? '/>' : '>';
    if (!empty) open.push(name);
  }
  return open.length === 0 && drawing ? drawing : undefined;
}
