import { isRecord } from '../document/fields';
import { parsePx } from '../document/layer-box';
import type { CanvasDocument, LayerNode } from '../document/types';
import { isLength } from '../markup/css-declarations';
import { tokenVariables } from '../markup/document-css';
import { type Field, propertyOf, storedFields } from './written-fields';

/** Reads all lengths of a layer's look, so many times as long. Icons and paths are drawn on grids of their own. */
export function lengthScaler(doc: Pick<CanvasDocument, 'tokens'>, scale: number): (layer: LayerNode) => Field[] {
  const tokens = new Map(tokenVariables(doc));
  const times = (length: number) => Math.round(length * scale * 100) / 100;

  const scaledText = (text: string): string =>
    text.replace(PARTS, (part: string, token?: string, length?: string, unit?: string) => {
      if (length !== undefined) return `${times(Number(length))}${unit}`;
      const value = token && tokens.get(token);
      const scaled = value && scaledText(value);
      return scaled && scaled !== value ? scaled : part;
    });
  const scaledValue = (property: string, value: unknown): unknown => {
    if (Array.isArray(value)) return value.map((each) => scaledValue(property, each));
    if (isRecord(value)) {
      return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, scaledValue(name, inner)]));
    }
    const pixels = isLength(property) ? parsePx(value) : null;
    if (pixels) return typeof value === 'number' ? times(pixels) : `${times(pixels)}px`;
    return typeof value === 'string' ? scaledText(value) : value;
  };

  return (layer) => {
    const fields = storedFields(layer).map((field): Field => [field[0], scaledValue(propertyOf(field), field[1])]);
    if (layer.kind === 'icon') fields.push(['size', times(layer.size)]);
    if (layer.pseudoCss) fields.push(['pseudoCss', scaledValue('', layer.pseudoCss)]);
    return fields;
  };
}

/**
 * Lengths, and variables that may stand for some. Quoted words and addresses come first, so that nothing in them
 * is taken for a length; "em" and "%" are shares of what is scaled itself.
 */
const PARTS =
  /"[^"]*"|'[^']*'|url\((?:"[^"]*"|'[^']*'|[^)]*)\)|var\(\s*(--[\w-]+)[^()]*\)|(?<![\w#-])(-?\d*\.?\d+)(px|rem|pt|v[wh])\b/gi;
