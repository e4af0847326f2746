import type { Box, FieldMap, LayerNode } from './types';

/** A number, or a text such as "24" or "24px"; other units need a browser to measure them. */
export function parsePx(value: unknown): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  if (typeof value !== 'string') return null;
  const number = /^\s*(-?\d+(?:\.\d+)?)(?:px)?\s*$/i.exec(value)?.[1];
  return number === undefined ? null : Number(number);
}

/** "38" is meant in pixels; "1.4" says how many times as high as its letters a line is. */
export function readLineHeight<Value>(value: Value): Value | string {
  const height = parsePx(value);
  return height !== null && height >= LEAST_LINE ? `${height}px` : value;
}

/** No text has so many times the height of its letters for a line, nor so few pixels. */
const LEAST_LINE = 5;

const ICON_SIZE = 20;
/** Width of an average character, in font sizes. */
const CHARACTER_WIDTH = 0.62;
const LINE_HEIGHT = 1.4;
const MIN_TEXT_WIDTH = 24;

/** Where a layer lies in its container, estimated from its fields without a browser. */
export function getLayerNumericBounds(layer: LayerNode): Box {
  const style = layer.style ?? {};
  const x = parsePx(style.x) ?? parsePx(style.left) ?? 0;
  const y = parsePx(style.y) ?? parsePx(style.top) ?? 0;
  if (layer.kind === 'icon') {
    const side = Math.max(1, layer.size || ICON_SIZE);
    return { x, y, width: side, height: side };
  }
  const width = parsePx(style.width);
  const height = parsePx(style.height);
  const estimated = layer.kind === 'text' ? textSize(layer.content, layer.typography?.fontSize) : [160, 48];
  return {
    x,
    y,
    width: Math.max(1, width ?? estimated[0] ?? 1),
    height: Math.max(1, height ?? estimated[1] ?? 1),
  };
}

function textSize(content: string, size: unknown): [width: number, height: number] {
  const fontSize = parsePx(size) || 16;
  const lines = (content || ' ').split('\n');
  const longest = lines.reduce((most, line) => Math.max(most, line.length), 1);
  const lineHeight = Math.ceil(fontSize * LINE_HEIGHT);
  return [Math.max(MIN_TEXT_WIDTH, Math.ceil(longest * fontSize * CHARACTER_WIDTH)), lines.length * lineHeight];
}

/** The style of a layer that stands alone: there is no flow that its margins could hold off. */
export function withoutMargins(style: FieldMap = {}): FieldMap {
  return { ...Object.fromEntries(Object.entries(style).filter(([field]) => !field.startsWith('margin'))), margin: '0' };
}

/** The layer at a place of its own; other ways of placing it are removed, or they would fight with this one. */
export function positionLayer(layer: LayerNode, x: number, y: number, pageRoot: boolean): LayerNode {
  const { left: _l, top: _t, right: _r, bottom: _b, inset: _i, ...style } = layer.style ?? {};
  return { ...layer, style: { ...style, position: pageRoot ? 'relative' : 'absolute', x, y } };
}
