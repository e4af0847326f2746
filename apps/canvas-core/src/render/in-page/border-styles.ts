import type { ReadStyle } from './read-style';
import type { Fields, PageStyles, StyleSource } from './style-source';
import { pixels, splitTopCommas } from './values';

const SIDES = [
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
  const shadow = read('box-shadow') === 'none' ? undefined : read('box-shadow');
  // A layer has one stroke.
  const { stroke, shadow: others } = fields.stroke ? { shadow } : parseInsetStrokeFromShadow(shadow);
  if (stroke) fields.stroke = stroke;
  if (others) fields.shadow = others;
  if (read('outline-style') !== 'none' && pixels(read('outline-width')) > 0) {
    extraCss.outline = `${read('outline-width')} ${read('outline-style')} ${read('outline-color')}`;
    if (read('outline-offset') !== '0px') extraCss['outline-offset'] = read('outline-offset');
  }
  return fields;
}

function lineFields({ authored }: PageStyles, read: ReadStyle, bare: readonly ReadStyle[], extraCss: Fields): Fields {
  const fields: Fields = {};
  const sides = SIDES.map(([field, property]) => ({
    field,
    text: lineOf(read, property),
    ofTag: bare.map((plain) => lineOf(plain, property)),
  }));
  const [first] = sides;
  const [, width, style] = /^(\S+)px (solid|dashed|dotted) /.exec(first?.text ?? '') ?? [];
  if (width && sides.every(({ text }) => text === first?.text)) {
    const token = /^var\(\s*--cv-[\w-]+\s*\)$/i.exec(authored.text(read, 'border-top-color'))?.[0];
    fields.stroke = { width: Number(width), style, color: token ?? read('border-top-color'), align: 'center' };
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

const NO_LINE = '0px';

function lineOf(read: ReadStyle, property: string): string {
  const width = pixels(read(`${property}-width`));
  const style = width > 0 ? read(`${property}-style`) : 'none';
  return /^(?:none|hidden)$/.test(style) ? NO_LINE : `${width}px ${style} ${read(`${property}-color`)}`;
}

const INSIDE = /^(.+?)\s+0px\s+0px\s+0px\s+(\d*\.?\d+)px\s+inset$/i;

interface InsideStroke {
  readonly stroke?: { readonly width: number; readonly style: string; readonly color: string; readonly align: string };
  /** The other shadows. */
  readonly shadow?: string;
}

function parseInsetStrokeFromShadow(shadow: string | undefined): InsideStroke {
  if (!shadow) return {};
  const parts = splitTopCommas(shadow);
  const at = parts.findIndex((part) => INSIDE.test(part));
  const [, color = '', width] = INSIDE.exec(parts[at] ?? '') ?? [];
  if (!color) return { shadow };
  const others = parts.toSpliced(at, 1).join(', ');
  return {
    stroke: { width: Number(width), style: 'solid', color: color.trim(), align: 'inside' },
    ...(others && { shadow: others }),
  };
}
