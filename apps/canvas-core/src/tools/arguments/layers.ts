/*
 * Turns the loose description of a layer into a LayerNode, calling itself for the children of
 * frames. normalizeRawLayer settles the kind first, since it decides how designFields sorts the
 * merged style and which branch of ownFields reads the rest. The sorted maps are then adjusted in
 * place, so the order of the steps matters, and empty ones are dropped at the end. A wrong
 * structure throws a CanvasError, while many odd values inside a layer fall back to a default.
 */
import { CanvasError } from '../../document/canvas-error';
import { type Fields, isRecord, textOf } from '../../document/fields';
import { makeId } from '../../document/ids';
import { parsePx } from '../../document/layer-box';
import { MOST_LEVELS, tooDeep } from '../../document/nested-levels';
import type { LayerNode, PathPrimitive } from '../../document/types';
import { designFields, keepLines, looseFields, readIconName, withExtraCss } from './design-fields';
import { keepStroke } from './strokes';

export type Sizing = 'content' | 'authored';

/**
 * Leaving sizing out is allowed and stays undefined for the caller to settle; null is refused like
 * any other value.
 */
export function readSizing(value: unknown): Sizing | undefined {
  if (value === undefined || value === 'content' || value === 'authored') return value;
  throw new CanvasError('INVALID_INPUT', 'Expected sizing to be content or authored.');
}

/**
 * The satisfies clause makes a new kind of LayerNode fail to compile until it is listed here. As a
 * Map it also finds nothing for words such as "constructor", which a plain object would inherit.
 */
const KINDS = new Map(
  Object.entries({
    shape: 'shape',
    text: 'text',
    icon: 'icon',
    path: 'path',
    image: 'image',
    frame: 'frame',
    group: 'frame',
    container: 'frame',
  } satisfies Record<LayerNode['kind'] | 'group' | 'container', LayerNode['kind']>),
);

/** A layer as an agent describes it, with everything inside it. */
export function normalizeRawLayer(raw: unknown, level = 0): LayerNode {
  // Checked before anything is read, so that deep input ends in this error and not in a stack
  // overflow. The outermost layer is level 0, so the deepest one accepted is MOST_LEVELS - 1.
  if (level >= MOST_LEVELS) throw tooDeep();
  if (!isRecord(raw)) throw new CanvasError('INVALID_INPUT', 'layer must be an object.');
  // The word is kept beside the kind because it is also the fallback name: an unnamed "Group"
  // becomes a frame called "group".
  const word = typeof raw.kind === 'string' ? raw.kind.trim().toLowerCase() : '';
  const kind = KINDS.get(word);
  if (!kind) throw new CanvasError('INVALID_INPUT', `Unsupported layer kind "${textOf(raw.kind) ?? ''}".`);
  for (const map of ['style', 'layout', 'effects', 'typography']) {
    if (raw[map] === undefined || raw[map] === null || isRecord(raw[map])) continue;
    throw new CanvasError('INVALID_INPUT', `${map} takes an object of CSS properties, such as {opacity: 0.5}.`);
  }
  // Later spreads win: width 100 beside style {width: "50%"} gives "100px".
  const given = { ...looseFields(raw), ...(isRecord(raw.style) && raw.style), ...shorthands(raw) };
  const fields = designFields({ kind, takesLayout: true }, { ...raw, style: given });
  // A new layer has no earlier stroke, hence the empty object. This rewrites border parts inside
  // fields.style, so it has to come before withExtraCss reads them.
  keepStroke({}, fields.style);
  const style = withExtraCss(fields.style);
  const { layout, effects, typography } = fields;
  const own = ownFields(kind, raw, fields.own, level);
  if (own.kind === 'text') keepLines(own.content, typography, typography);
  const base = {
    id: named(raw.id) ?? makeId('lyr'),
    name: named(raw.name) ?? word,
    ...(named(raw.tag) && { tag: named(raw.tag) }),
    ...(typeof raw.visible === 'boolean' && { visible: raw.visible }),
    ...(typeof raw.locked === 'boolean' && { locked: raw.locked }),
    ...notEmpty({ layout, style, effects, typography }),
  };
  return { ...base, ...own };
}

/**
 * The conditional type goes through the union kind by kind. A plain Omit on the union would keep
 * only the fields that all kinds share.
 */
type OwnFields = LayerNode extends infer Layer ? (Layer extends LayerNode ? Omit<Layer, 'id' | 'name'> : never) : never;

function ownFields(kind: LayerNode['kind'], raw: Fields, paint: Fields, level: number): OwnFields {
  switch (kind) {
    case 'shape':
      return { kind, shape: shapeOf(raw.shape), ...(isRecord(raw.line) && { line: lineOf(raw.line) }) };
    case 'text':
      // The first string wins, even an empty one; numbers are passed over.
      return { kind, content: [raw.content, raw.text].find((text) => typeof text === 'string') ?? '' };
    case 'icon': {
      // A catalog that comes with the icon's name goes before raw.catalog, which is only the
      // default.
      const { iconName, catalog = raw.catalog } = readIconName(raw.iconName ?? raw.icon_name);
      if (!iconName) throw new CanvasError('INVALID_INPUT', 'icon layer requires iconName.');
      const strokeWidth = raw.strokeWidth ?? raw.stroke_width;
      const color = textOf(raw.color ?? paint.color);
      // Only the first of size, width and height that isn't null or undefined is read; if it is no
      // pixel length, 16 is taken and not the next one.
      return {
        kind,
        catalog: catalog === 'varnok' ? 'varnok' : 'lucide',
        iconName,
        size: parsePx(raw.size ?? raw.width ?? raw.height) ?? 16,
        ...(typeof strokeWidth === 'number' && { strokeWidth }),
        ...(color !== undefined && { color }),
      };
    }
    case 'path': {
      // A raw stroke without a text form, unlike a raw width or fill, still gives way to the one
      // from the style.
      const stroke = textOf(raw.stroke) ?? textOf(paint.stroke);
      const strokeWidth = textOf(raw.strokeWidth ?? raw.stroke_width ?? paint.strokeWidth);
      const fill = textOf(raw.fill ?? paint.fill);
      return {
        kind,
        viewBox: textOf(raw.viewBox ?? raw.view_box) ?? '0 0 24 24',
        // The engine reads each of them before it takes the layer.
        primitives: Array.isArray(raw.primitives) ? (raw.primitives as PathPrimitive[]) : singlePath(raw.d),
        ...(stroke !== undefined && { stroke }),
        ...(strokeWidth !== undefined && { strokeWidth }),
        ...(fill !== undefined && { fill }),
      };
    }
    case 'image':
      return {
        kind,
        assetId: textOf(raw.assetId ?? raw.asset_id) ?? '',
        ...(typeof raw.alt === 'string' && { alt: raw.alt }),
        fit: raw.fit === 'contain' ? 'contain' : 'cover',
      };
    case 'frame':
      return {
        kind,
        children: Array.isArray(raw.children) ? raw.children.map((child) => normalizeRawLayer(child, level + 1)) : [],
      };
  }
}

/**
 * Without a string d the list is empty and the path is still built.
 */
const singlePath = (d: unknown): PathPrimitive[] => (typeof d === 'string' ? [{ tag: 'path', d, attrs: {} }] : []);

/** Members of the layer itself that stand for fields of its style, and count before them. */
function shorthands(raw: Fields): Fields {
  const style: Record<string, unknown> = {};
  for (const [place, side] of [
    ['x', 'left'],
    ['y', 'top'],
  ] as const) {
    if (textOf(raw[place]) !== undefined) style[side] = raw[place];
  }
  for (const length of ['width', 'height', 'radius'] as const) {
    const value = raw[length];
    // Bare numbers need a unit as CSS: 100 becomes "100px", while "50%" passes as written.
    if (typeof value === 'number') style[length] = `${value}px`;
    else if (typeof value === 'string') style[length] = value;
  }
  if (typeof raw.fill === 'string') style.fill = raw.fill;
  if (raw.stroke !== undefined) style.stroke = raw.stroke;
  return style;
}

function notEmpty<Name extends string>(maps: Readonly<Record<Name, Fields>>): Partial<Record<Name, Fields>> {
  const kept = Object.entries<Fields>(maps).filter(([, map]) => Object.keys(map).length > 0);
  return Object.fromEntries(kept) as Partial<Record<Name, Fields>>;
}

const named = (value: unknown) => (typeof value === 'string' && value.trim() ? value.trim() : undefined);

function shapeOf(value: unknown): 'rect' | 'ellipse' | 'line' {
  const shape = typeof value === 'string' ? value.toLowerCase() : '';
  if (shape === 'circle') return 'ellipse';
  return shape === 'ellipse' || shape === 'line' ? shape : 'rect';
}

/**
 * The defaults draw a level line, from x 0 to 1 at y 0.5. They replace undefined only: null
 * becomes 0.
 */
function lineOf({ x1 = 0, y1 = 0.5, x2 = 1, y2 = 0.5 }: Fields) {
  return { x1: Number(x1), y1: Number(y1), x2: Number(x2), y2: Number(y2) };
}
