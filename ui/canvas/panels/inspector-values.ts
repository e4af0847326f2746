import type { LayerNode, LayerPatch } from '@varnok/canvas-core/interface';
import { NO_MARGINS, NO_SIDES, withoutSides } from '../gestures/reparent';
import { limitsOf } from '../gestures/size-limits';
import { type InspectorTarget, MIXED } from './inspector-targets';

/** A patch without the item that it is for. */
export type Change = Omit<LayerPatch, 'layerId'>;

/** A number with or without "px"; anything else is not a number. */
export function parsePxLength(text: string): number {
  return /^[+-]?(?:\d+(?:\.\d+)?|\.\d+)(?:px)?$/i.test(text) ? Number.parseFloat(text) : Number.NaN;
}

/** "8 12" is meant in pixels. */
export function pxList(text: string): string {
  return text
    .split(/\s+/)
    .map((part) => (Number.isFinite(parsePxLength(part)) ? `${parsePxLength(part)}px` : part))
    .join(' ');
}

/** The field of a record as text, or nothing. */
export function textField(record: Readonly<Record<string, unknown>> | undefined, name: string): string | undefined {
  const value = record?.[name];
  return typeof value === 'string' || typeof value === 'number' ? String(value) : undefined;
}

/** What a colour of a document is on screen: variables, "currentcolor" and "light-dark()" only say where to look. */
export function resolveCssColor(
  value: string | undefined,
  target: Pick<InspectorTarget, 'css'>,
  fallback: (css: CSSStyleDeclaration) => string | undefined = () => undefined,
): string {
  const drawn = () => target.css && fallback(target.css);
  if (!value) return drawn() ?? 'transparent';
  if (/^currentcolor$/i.test(value)) return target.css?.color ?? value;
  if (!/var\(|^light-dark\(/.test(value)) return value;
  const name = /^var\(\s*(--[^\s,()]+)\s*\)$/.exec(value.trim())?.[1];
  return (name && target.css?.getPropertyValue(name).trim()) || (drawn() ?? value);
}

/** Colours that browsers compute, as people write them. */
export function readableColor(color: string): string {
  const parts = /^rgba?\(\s*(\d+)[,\s]+(\d+)[,\s]+(\d+)\s*(?:[,/]\s*([\d.]+)\s*)?\)$/.exec(color);
  if (!parts) return color;
  const [, red, green, blue, alpha = '1'] = parts;
  if (Number(alpha) === 0) return 'transparent';
  return Number(alpha) === 1 ? hexOf([red, green, blue].map(Number)) : color;
}

const hexOf = (channels: readonly number[]) =>
  `#${channels.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`;

let pixel: CanvasRenderingContext2D | null | undefined;

/** For the colour picker, which knows no other form. Transparency is lost. */
export function colorToHex(value: string): string {
  if (/^#[\da-f]{6}$/i.test(value)) return value;
  pixel ??= new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true }) as typeof pixel;
  if (!pixel) return '#000000';
  pixel.clearRect(0, 0, 1, 1);
  pixel.fillStyle = '#000000';
  pixel.fillStyle = value;
  pixel.fillRect(0, 0, 1, 1);
  return hexOf([...pixel.getImageData(0, 0, 1, 1).data].slice(0, 3));
}

export interface Stroke {
  readonly color: string;
  readonly width: number;
  readonly align: string;
  readonly style?: string;
}

/** A line that is drawn; a rule of the text is a box. */
export const isLineShape = ({ layer }: Pick<InspectorTarget, 'layer'>) =>
  layer?.kind === 'shape' && layer.shape === 'line' && layer.tag !== 'hr';

/** Its first colour lies under everything else that it shows: that of an artboard, a container or a shape. */
export const isFilled = (target: Pick<InspectorTarget, 'layer'>) =>
  !target.layer || target.layer.kind === 'frame' || (target.layer.kind === 'shape' && !isLineShape(target));

export function strokeOf(target: InspectorTarget): Stroke {
  const stroke = target.node.style?.stroke as Stroke | undefined;
  if (stroke) return stroke;
  if (isLineShape(target)) return { color: currentColor(target), width: 2, align: 'center' };
  const [line] = sideLines(target).values();
  return line ?? { color: '#71717a', width: 0, align: 'inside' };
}

const BORDER_SIDES = ['borderTop', 'borderRight', 'borderBottom', 'borderLeft'] as const;

/** The lines that a box has on some of its sides alone, by their fields. */
export function sideLines({ node }: Pick<InspectorTarget, 'node'>): Map<string, Stroke> {
  const lines = BORDER_SIDES.flatMap((side) => {
    const [, width, style, color] = /^([\d.]+)px (\w+) (.+)$/.exec(textField(node.style, side) ?? '') ?? [];
    return Number(width) > 0 && color ? [[side, { width: Number(width), style, color, align: 'center' }] as const] : [];
  });
  return new Map(lines);
}

const sideText = ({ width, style = 'solid', color }: Stroke) => (width === 0 ? '0px' : `${width}px ${style} ${color}`);

/** Reads one to four widths, as CSS has them for the sides. Where all sides are alike then, the box has one stroke. */
export function borderWidthChange(text: string): ((target: InspectorTarget) => Change) | undefined {
  const lengths = text.split(/\s+/).map(parsePxLength);
  const [top = 0, right = top, bottom = top, left = right] = lengths;
  if (lengths.length > 4 || !lengths.every((length) => length >= 0)) return undefined;
  return (target) => {
    const own = sideLines(target);
    const stroke = strokeOf(target);
    const sides = [top, right, bottom, left].map((width, at) => {
      const side = BORDER_SIDES[at] ?? '';
      return [side, sideText({ ...(own.get(side) ?? stroke), width })] as const;
    });
    if (new Set(sides.map(([, line]) => line)).size > 1) {
      return { setStyle: { ...Object.fromEntries(sides), stroke: null } };
    }
    // With nothing said of its sides, a button would have the browser's own line again.
    const written = BORDER_SIDES.filter((side) => textField(target.node.style, side) !== undefined);
    const without = Object.fromEntries(written.map((side) => [side, top === 0 ? '0px' : null]));
    return { setStyle: { ...without, stroke: top === 0 ? null : { ...stroke, width: top } } };
  };
}

export function borderColor(target: InspectorTarget): string {
  const colors = new Set(Array.from(sideLines(target).values(), ({ color }) => color));
  return colors.size > 1 ? MIXED : readableColor(resolveCssColor(strokeOf(target).color, target));
}

export function borderColorChange(target: InspectorTarget, color: string): Change {
  const own = Array.from(sideLines(target), ([side, line]) => [side, sideText({ ...line, color })]);
  return { setStyle: own.length > 0 ? Object.fromEntries(own) : { stroke: { ...strokeOf(target), color } } };
}

const isColor = (text: string | undefined) => text !== undefined && CSS.supports('color', text);

/** The colour that the first colour field shows and changes. */
export function currentColor(target: InspectorTarget): string {
  const { layer, frame, node, element } = target;
  const fill = textField(node.style, 'fill');
  if (layer?.kind === 'text') return resolveCssColor(textField(layer.typography, 'color'), target, (css) => css.color);
  if (layer?.kind === 'icon') return resolveCssColor(layer.color, target, (css) => css.color);
  if (layer?.kind === 'path') return pathColor(target, layer, 'fill');
  if (isLineShape(target)) {
    const stroke = node.style?.stroke as Partial<Stroke> | undefined;
    const drawn = () => {
      const line = element?.querySelector('line');
      return line ? getComputedStyle(line).stroke : '#e4e4e7';
    };
    return resolveCssColor(stroke?.color ?? fill, target, drawn);
  }
  const ground = isColor(frame?.background) ? frame?.background : undefined;
  return resolveCssColor(fill ?? ground, target, (css) => css.backgroundColor);
}

export function colorChange(target: InspectorTarget, color: string): Change {
  const { layer } = target;
  if (layer?.kind === 'text') return { setTypography: { color } };
  if (layer?.kind === 'icon') return { setIcon: { color } };
  if (layer?.kind === 'path') return pathColorChange(layer, 'fill', color);
  if (isLineShape(target)) return { setStyle: { stroke: { ...strokeOf(target), color } } };
  return { setStyle: { fill: color } };
}

/** Takes items out of the flow or back into it, or to another place. Without a place they stay where they are seen. */
export function positionPatches(
  targets: readonly InspectorTarget[],
  mode: 'Flow' | 'Absolute',
  to: { readonly x?: number; readonly y?: number } = {},
): LayerPatch[] {
  const patches = new Map<string, LayerPatch>();
  const isMoved = to.x !== undefined || to.y !== undefined;
  for (const target of targets) {
    const { id, layer, isRoot, unanchoredParent, place, css } = target;
    const wasFree = layer?.style?.position === 'absolute';
    if (isRoot) {
      if (isMoved) patches.set(id, { layerId: id, move: to });
    } else if (!isMoved && wasFree === (mode === 'Absolute')) {
      // It is so already.
    } else if (mode === 'Flow') {
      patches.set(id, { layerId: id, setStyle: { ...NO_SIDES, position: 'relative', x: null, y: null } });
    } else if (layer && wasFree) {
      // Its place counts from where it always did, and next to the margins that it has.
      const setStyle = { ...withoutSides(layer, css), x: to.x ?? place.x, y: to.y ?? place.y };
      patches.set(id, { layerId: id, setStyle });
    } else {
      if (unanchoredParent !== undefined && !patches.has(unanchoredParent)) {
        patches.set(unanchoredParent, { layerId: unanchoredParent, setStyle: { position: 'relative' } });
      }
      const losesWidth = layer?.kind !== 'icon' && layer?.style?.width === undefined;
      patches.set(id, {
        layerId: id,
        setStyle: {
          ...NO_SIDES,
          position: 'absolute',
          x: to.x ?? place.x,
          y: to.y ?? place.y,
          ...NO_MARGINS,
          ...(losesWidth && css && { width: css.width }),
        },
      });
    }
  }
  return [...patches.values()];
}

/** What a typed width or height does to an item; nothing when it is no size for all of them. */
export function sizeChange(
  targets: readonly InspectorTarget[],
  side: 'width' | 'height',
  text: string,
): ((target: InspectorTarget) => Change) | undefined {
  const isSizable = targets.every(({ layer }) => layer && layer.kind !== 'icon');
  const size = parsePxLength(text);
  const isAuto = text === '' || /^auto$/i.test(text);
  const isSize = Number.isFinite(size) ? size >= 1 : isSizable && (isAuto || CSS.supports(side, text));
  if (!isSize) return undefined;
  return ({ layer, element }) => {
    if (layer?.kind === 'icon') return { setIcon: { size } };
    if (isAuto) return { setStyle: { [side]: null } };
    const resize = { [side]: Number.isFinite(size) ? size : text };
    // A text breaks at its new width, and is as high as that makes it.
    const wraps = layer?.kind === 'text' && side === 'width';
    const freed = layer ? limitsOf(element)({ [side]: size }) : {};
    const setStyle = { ...freed, ...(wraps && { height: null }) };
    return {
      resize,
      ...(wraps && { setTypography: { whiteSpace: 'pre-wrap' } }),
      ...(Object.keys(setStyle).length > 0 && { setStyle }),
    };
  };
}

export function sizeOf({ node, layer, frame }: InspectorTarget, side: 'width' | 'height'): string | number {
  if (frame) return frame[side];
  if (layer?.kind === 'icon') return layer.size;
  const text = textField(node.style, side);
  if (text === undefined) return 'Auto';
  const size = parsePxLength(text);
  return Number.isFinite(size) ? size : text;
}

/** A share of one, written as a number or percentage. */
export function parseOpacity(text: string): number | undefined {
  const value = text.endsWith('%') ? parsePxLength(text.slice(0, -1)) / 100 : parsePxLength(text);
  return value >= 0 && value <= 1 ? value : undefined;
}

export type PathLayer = Extract<LayerNode, { kind: 'path' }>;
type PathPart = 'fill' | 'stroke';

const isColored = ({ attrs }: PathLayer['primitives'][number], part: PathPart) => (attrs[part] ?? 'none') !== 'none';

/** Colours that the shapes of a path bring along count before that of the whole. */
export function pathColor(target: InspectorTarget, layer: PathLayer, part: PathPart): string {
  const own = new Set(layer.primitives.flatMap((shape) => (isColored(shape, part) ? (shape.attrs[part] ?? []) : [])));
  const [color = layer[part]] = own;
  return own.size > 1 ? MIXED : resolveCssColor(color, target, (css) => css[part]);
}

/** Gives a path one colour, also where its shapes have others. What has none stays so. */
export function pathColorChange({ primitives }: PathLayer, part: PathPart, color: string): Change {
  const recolored = primitives.map((shape) => {
    const { [part]: _own, ...attrs } = shape.attrs;
    return isColored(shape, part) ? { ...shape, attrs } : shape;
  });
  return { replacePath: { [part]: color, primitives: recolored } };
}
