import type { Fields, PageStyles, StyleSource } from './style-source';
import type { BareStyle } from './tag-defaults';
import { pixels, splitTopCommas } from './values';

const SIDES = [
  ['borderTop', 'border-top'],
  ['borderRight', 'border-right'],
  ['borderBottom', 'border-bottom'],
  ['borderLeft', 'border-left'],
] as const;

/** Border, outline and shadow. An inside stroke is drawn as a shadow and read back from one. */
export function borderFields(
  { authored }: PageStyles,
  { style }: StyleSource,
  bare: readonly BareStyle[],
  extraCss: Fields,
): Fields {
  const fields: Fields = {};
  const sides = SIDES.map(([field, property]) => {
    const text = lineOf((name) => style.getPropertyValue(name), property);
    return { field, text, ofTag: bare.map((read) => lineOf(read, property)) };
  });
  const [first] = sides;
  const isDrawn = sides.some(({ text }) => text !== NO_LINE);
  const [, width, lineStyle] = /^(\S+)px (solid|dashed|dotted) /.exec(first?.text ?? '') ?? [];
  if (width && sides.every(({ text }) => text === first?.text)) {
    const token = /^var\(\s*--cv-[\w-]+\s*\)$/i.exec(authored.text(style, 'border-top-color'))?.[0];
    fields.stroke = {
      width: Number(width),
      style: lineStyle,
      color: token ?? style.getPropertyValue('border-top-color'),
      align: 'center',
    };
  } else if (!isDrawn) {
    if (sides.some(({ ofTag }) => ofTag.some((text) => text !== NO_LINE))) extraCss.border = '0';
  } else if (sides.some(({ text, ofTag }) => ofTag.some((plain) => plain !== text))) {
    // Written down, the browser's own border would take the browser's own look from a button.
    for (const { field, text, ofTag } of sides) {
      if (text !== NO_LINE || ofTag.some((plain) => plain !== NO_LINE)) fields[field] = text;
    }
  }
  const shadow = style.boxShadow === 'none' ? undefined : style.boxShadow;
  // A layer has one stroke.
  const { stroke, shadow: others } = fields.stroke ? { shadow } : parseInsetStrokeFromShadow(shadow);
  if (stroke) fields.stroke = stroke;
  if (others) fields.shadow = others;
  if (style.outlineStyle !== 'none' && pixels(style.outlineWidth) > 0) {
    extraCss.outline = `${style.outlineWidth} ${style.outlineStyle} ${style.outlineColor}`;
    if (style.outlineOffset !== '0px') extraCss['outline-offset'] = style.outlineOffset;
  }
  return fields;
}

const NO_LINE = '0px';

function lineOf(read: BareStyle, property: string): string {
  const width = pixels(read(`${property}-width`));
  const lineStyle = width > 0 ? read(`${property}-style`) : 'none';
  return /^(?:none|hidden)$/.test(lineStyle) ? NO_LINE : `${width}px ${lineStyle} ${read(`${property}-color`)}`;
}

const INSIDE = /^(.+?)\s+0px\s+0px\s+0px\s+(\d*\.?\d+)px\s+inset$/i;

export interface InsideStroke {
  readonly stroke?: { readonly width: number; readonly style: string; readonly color: string; readonly align: string };
  /** The other shadows. */
  readonly shadow?: string;
}

export function parseInsetStrokeFromShadow(shadow: string | undefined): InsideStroke {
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
