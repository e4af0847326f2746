import { CanvasError } from '../../document/canvas-error';
import { type Fields, isRecord, textOf } from '../../document/fields';
import { parsePx, readLineHeight } from '../../document/layer-box';
import type { LayerNode } from '../../document/types';
import { DRAWING_FIELDS, isLength, isPicture } from '../../markup/css-declarations';
import { NO_SIDES, readStroke, strokeOf } from './strokes';

/*
 * Agents think in CSS. What they set goes to the field that draws it, whatever
 * the map they put it into, or it would be stored and never be seen.
 */

export type MapName = keyof typeof DRAWING_FIELDS;
/** New values of fields; null removes one. Of `extraCss` each property stands alone, as `extraCss.text-shadow`. */
export type DesignFields = Record<MapName, Record<string, unknown>> & {
  /** Colours of what an icon or path draws, which are fields of the layer itself. */
  own: Record<string, unknown>;
};

const namesOf = (map: MapName) => DRAWING_FIELDS[map].map(([field]) => field);
const FIELDS: Readonly<Record<MapName, ReadonlySet<string>>> = {
  // Some fields of the style stand for no single property.
  style: new Set([...namesOf('style'), 'x', 'y', 'stroke']),
  layout: new Set(namesOf('layout')),
  effects: new Set(namesOf('effects')),
  typography: new Set(namesOf('typography')),
};
const MAPS = ['style', 'layout', 'effects', 'typography'] as const;
const PLACES = new Map(
  Object.entries(DRAWING_FIELDS).flatMap(([map, fields]) =>
    fields.map(([field, property]) => [property, { map: map as MapName, field }] as const),
  ),
);
const PROPERTY = /^-{0,2}[a-z][a-z0-9-]*$/i;

/** What fields go where. */
interface Target {
  readonly kind: LayerNode['kind'];
  /** Whether the layer can take a layout: existing ones only as containers. */
  readonly takesLayout: boolean;
}

export function designFields(target: Target, given: Partial<Record<MapName, unknown>>): DesignFields {
  const fields: DesignFields = { style: {}, layout: {}, effects: {}, typography: {}, own: {} };
  for (const map of ['layout', 'effects', 'typography', 'style'] as const) {
    for (const [name, value] of Object.entries(isRecord(given[map]) ? given[map] : {})) {
      put(fields, target, map, name, value);
    }
  }
  const { typography } = fields;
  if ('lineHeight' in typography) typography.lineHeight = readLineHeight(typography.lineHeight);
  return fields;
}

function put(fields: DesignFields, target: Target, map: MapName, given: string, value: unknown): void {
  const name = given.startsWith('--') ? given : camelCase(given);
  if (name === 'extraCss' && isRecord(value)) {
    for (const [property, inner] of Object.entries(value)) putProperty(fields, target, property, inner);
  } else if (name.startsWith('extraCss.')) {
    putProperty(fields, target, name.slice('extraCss.'.length), value);
  } else if (target.kind === 'path' && map === 'style' && ['fill', 'stroke', 'strokeWidth'].includes(name)) {
    putPaint(fields.own, name, value);
  } else if (target.kind === 'icon' && name === 'stroke' && isPlain(value)) {
    fields.own.color = value;
  } else if (map === 'style' && (name === 'left' || name === 'top')) {
    putSide(fields.style, name, value);
  } else {
    const own = [map, ...MAPS].find((each) => FIELDS[each].has(name) && (each === map || isDrawn(target, each)));
    // Of text this is the way in which it runs.
    const isTextDirection = name === 'direction' && /^(?:ltr|rtl)$/.test(String(value));
    if (own === 'style' && name === 'stroke') fields.style.stroke = readStroke(value);
    else if (own === 'style' && name === 'fill') fields.style.fill = fillOf(value);
    else if (own && !isTextDirection && isPlain(value)) fields[own][name] = value;
    else putProperty(fields, target, name, value);
  }
}

/** Members of a layer with rules of their own. */
const SHORTHANDS = ['x', 'y', 'width', 'height', 'fill', 'radius', 'stroke'];

/** What an agent wrote beside the maps instead of into them. */
export function looseFields(layer: Fields): Fields {
  return Object.fromEntries(
    Object.entries(layer).filter(([given, value]) => {
      const name = camelCase(given);
      const isDesign = MAPS.some((map) => FIELDS[map].has(name)) || PLACES.has(propertyOf(name));
      return isDesign && !SHORTHANDS.includes(name) && textOf(value) !== undefined;
    }),
  );
}

/** The operations of the tools are in snake case, so fields come in it too. */
export const camelCase = (name: string) => name.replaceAll(/_([a-z])/g, (_, letter: string) => letter.toUpperCase());

const propertyOf = (name: string) => name.replaceAll(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);

function putProperty(fields: DesignFields, target: Target, name: string, value: unknown): void {
  const property = propertyOf(name);
  if (!PROPERTY.test(name) || !isPlain(value)) {
    throw new CanvasError('INVALID_INPUT', `"${name}" is no CSS property with a plain value.`);
  }
  const { style } = fields;
  const stroke = property === 'border' ? strokeOf(value) : undefined;
  const place = PLACES.get(property);
  if (stroke !== undefined) {
    // Browsers give some elements a line, which is only gone when somebody says so.
    Object.assign(style, NO_SIDES, { 'extraCss.border': stroke || value === null ? null : '0', stroke });
  } else if (property === 'background' && isPlainBackground(value)) {
    const picture = isPicture(String(value));
    const plain = { fill: picture ? null : fillOf(value), gradient: picture ? value : null };
    Object.assign(style, { 'extraCss.background': null, ...plain });
  } else if (target.kind === 'icon' && property === 'color') fields.own.color = value;
  else if (property === 'left' || property === 'top') putSide(style, property, value);
  else if (place && isDrawn(target, place.map)) fields[place.map][place.field] = value;
  else style[`extraCss.${property}`] = typeof value === 'number' && isLength(property) ? `${value}px` : value;
}

/** The single properties as one record, and nothing for fields that were to be removed. */
export function withExtraCss(fields: Fields): Fields {
  const style: Record<string, unknown> = {};
  const extraCss: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(fields)) {
    if (value === null || value === undefined) continue;
    if (name.startsWith('extraCss.')) extraCss[name.slice('extraCss.'.length)] = value;
    else style[name] = value;
  }
  return { ...style, ...(Object.keys(extraCss).length > 0 && { extraCss }) };
}

/** Lines that an agent broke stay apart, as those that a user types do. */
export function keepLines(text: string | undefined, current: Fields, changes: Record<string, unknown>): void {
  if (text?.includes('\n') && !/^(?:pre|break-spaces)/.test(textOf(current.whiteSpace) ?? '')) {
    changes.whiteSpace = 'pre-wrap';
  }
}

/** Lines that are so many pixels high grow with their letters, or they would run into each other. */
export function keepLineHeight(current: Fields, changes: Record<string, unknown>): void {
  const line = /^([\d.]+)px$/.exec(textOf(current.lineHeight) ?? '')?.[1];
  const [before, after] = [parsePx(current.fontSize), parsePx(changes.fontSize)];
  if (line === undefined || !before || !after || changes.lineHeight !== undefined) return;
  changes.lineHeight = `${Number(((Number(line) * after) / before).toFixed(2))}px`;
}

/** An icon by the name that HTML has for it, as in "lucide:sun", or by its own alone. */
export function readIconName(value: unknown): { readonly iconName: string; readonly catalog?: string } {
  const name = (textOf(value) ?? '').trim();
  const [, catalog, iconName] = /^(lucide|varnok):(.*)$/.exec(name) ?? [];
  return catalog && iconName ? { iconName: iconName.trim(), catalog } : { iconName: name };
}

/** Typography is kept for what holds text; other kinds take it as plain CSS. */
function isDrawn({ kind, takesLayout }: Target, map: MapName): boolean {
  if (map === 'layout') return takesLayout;
  return map !== 'typography' || kind === 'frame' || kind === 'text';
}

/** A place in pixels is kept as x and y, which count before the sides. */
function putSide(style: Record<string, unknown>, side: 'left' | 'top', value: unknown): void {
  const place = side === 'left' ? 'x' : 'y';
  const pixels = parsePx(value);
  Object.assign(style, pixels === null ? { [place]: null, [side]: value } : { [place]: pixels, [side]: null });
}

function putPaint(own: Record<string, unknown>, name: string, value: unknown): void {
  if (!isRecord(value)) own[name] = value;
  else Object.assign(own, { stroke: value.color, strokeWidth: textOf(value.width) });
}

const isPlain = (value: unknown) => !isRecord(value) && !Array.isArray(value);

/** No background is a colour of its own. */
const fillOf = (value: unknown) => (value === 'none' ? 'transparent' : value);

/** A colour or one gradient; what has further parts, such as a position, stays as it was written. */
function isPlainBackground(value: unknown): boolean {
  if (value === null) return true;
  const text = typeof value === 'string' ? value.trim() : '';
  return !/url\(/i.test(text) && !/[\s,/]/.test(text.replaceAll(/\((?:[^()]|\([^()]*\))*\)/g, ''));
}
