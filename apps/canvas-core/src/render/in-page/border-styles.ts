import type { ReadStyle } from './read-style';
import type { Fields, PageStyles, StyleSource } from './style-source';
import { pixels, splitTop, tokenOr } from './values';

/** Fields of a layer and the properties that they are read from. */
export const BORDERS = [
  ['borderTop', 'border-top'],
  ['borderRight', 'border-right'],
  ['borderBottom', 'border-bottom'],
  ['borderLeft', 'border-left'],
] as const;

/** Border, outline and shadow. An inside stroke is drawn as a shadow and read back from one. */
export function borderFields(
  page: PageStyles,
  { read }: StyleSource,
  bare: readonly ReadStyle[],
  extraCss: Fields,
): Fields {
  const fields: Fields = [read, ...bare].some((each) => each('border-style') !== 'none')
    ? lineFields(page, read, bare, extraCss)
    : {};
  const shadow = read('box-shadow') === 'none' ? undefined : tokenOr(page.authored, read, 'box-shadow');
  // A layer has one stroke.
  const { stroke, shadow: others } = fields.stroke ? { shadow } : withInsideStroke(shadow);
  if (stroke) fields.stroke = stroke;
  if (others) fields.shadow = others;
  if (read('outline-style') !== 'none' && pixels(read('outline-width')) > 0) {
    const color = tokenOr(page.authored, read, 'outline-color');
    extraCss.outline = `${read('outline-width')} ${read('outline-style')} ${color}`;
    if (read('outline-offset') !== '0px') extraCss['outline-offset'] = read('outline-offset');
  }
  return fields;
}

function lineFields({ authored }: PageStyles, read: ReadStyle, bare: readonly ReadStyle[], extraCss: Fields): Fields {
  const fields: Fields = {};
  const sides = BORDERS.map(([field, property]) => ({
    field,
    text: lineOf(read, property, tokenOr(authored, read, `${property}-color`)),
    ofTag: bare.map((plain) => lineOf(plain, property, plain(`${property}-color`))),
  }));
  const [first] = sides;
  const [, width, style, color] = /^(\S+)px (solid|dashed|dotted) (.*)/.exec(first?.text ?? '') ?? [];
  if (width && sides.every(({ text }) => text === first?.text)) {
    fields.stroke = { width: Number(width), style, color, align: 'center' };
  } else if (sides.every(({ text }) => text === NO_LINE)) {
    if (sides.some(({ ofTag }) => ofTag.some((text) => text !== NO_LINE))) extraCss.border = '0';
  } else if (sides.some(({ text, ofTag }) => ofTag.some((plain) => plain !== text))) {
    // Written down, the browser's own border would take the browser's own look from a button.
    for (const { field, text, ofTag } of sides) {
      if (text !== NO_LINE || ofTag.some((plain) => plain !== NO_LINE)) fields[field] = text;
    }
  }
  return fields;
}

/** Without the lines on its sides, however they are kept. */
export function withoutBorders(style: Fields = {}): Fields {
  const names = new Set<string>(['stroke', ...BORDERS.map(([field]) => field)]);
  return Object.fromEntries(Object.entries(style).filter(([name]) => !names.has(name)));
}

export const NO_LINE = '0px';

export function lineOf(read: ReadStyle, property: string, color: string): string {
  const width = pixels(read(`${property}-width`));
  const style = width > 0 ? read(`${property}-style`) : 'none';
  return /^(?:none|hidden)$/.test(style) ? NO_LINE : `${width}px ${style} ${color}`;
}

interface InsideStroke {
  readonly width: number;
  readonly style: 'solid';
  readonly color: string;
  readonly align: 'inside';
}

/** Takes the first shadow that is a line out of a list of them. */
function withInsideStroke(shadow: string | undefined): { readonly stroke?: InsideStroke; readonly shadow?: string } {
  const parts = splitTop(shadow ?? '', ',');
  const strokes = parts.map(insideStroke);
  const at = strokes.findIndex((stroke) => stroke !== undefined);
  return at < 0 ? { shadow } : { stroke: strokes[at], shadow: parts.toSpliced(at, 1).join(', ') };
}

/** A shadow inside the box that is neither moved nor blurred. */
function insideStroke(shadow: string): InsideStroke | undefined {
  const words = splitTop(shadow, ' ');
  const lengths = words.filter((word) => /^-?[\d.]+(?:px)?$/.test(word)).map(Number.parseFloat);
  const [color, ...others] = words.filter((word) => word !== 'inset' && !/^-?[\d.]/.test(word));
  const [x, y, blur, width = 0] = lengths;
  if (!words.includes('inset') || !color || others.length > 0 || x !== 0 || y !== 0 || blur !== 0 || !(width > 0)) {
    return undefined;
  }
  return { width, style: 'solid', color, align: 'inside' };
}
