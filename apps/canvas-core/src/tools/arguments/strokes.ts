import { CanvasError } from '../../document/canvas-error';
import { type Fields, isRecord, textOf } from '../../document/fields';
import { parsePx } from '../../document/layer-box';

const LINE = ['width', 'style', 'color'] as const;
/** Values for several sides, such as "1px 2px"; "rgb(0 0 0)" is one. */
const SEVERAL = /\s(?![^(]*\))/;
export const NO_SIDES = { borderTop: null, borderRight: null, borderBottom: null, borderLeft: null };

export function readStroke(value: unknown): unknown {
  const stroke = isRecord(value) ? value : strokeOf(value);
  if (stroke !== undefined) return stroke;
  throw new CanvasError('INVALID_INPUT', 'A stroke is {color, width}, or a border such as "1px solid red".');
}

/** The stroke that a whole border is kept as; nothing for borders that it can't tell. */
export function strokeOf(value: unknown): Record<string, unknown> | null | undefined {
  if (value === null || value === 0 || /^(?:0(?:px)?|none)$/.test(String(value))) return null;
  const [, width, style, color] = /^([\d.]+)px\s+(solid|dashed|dotted)\s+(\S.*)$/.exec(String(value)) ?? [];
  return width === undefined ? undefined : { width: Number(width), style, color, align: 'center' };
}

/** A colour or width alone changes the line that there is; width and style make one. */
export function keepStroke(current: Fields, changes: Record<string, unknown>): void {
  const old = isRecord(current.stroke) ? current.stroke : undefined;
  if (isRecord(changes.stroke)) changes.stroke = { ...old, ...changes.stroke };
  const given: Record<string, string> = {};
  for (const part of LINE) {
    const value = textOf(changes[`extraCss.border-${part}`])?.trim();
    if (value) given[part] = value;
  }
  const values = Object.values(given);
  // What differs from side to side stays as CSS.
  if (values.length === 0 || values.some((value) => SEVERAL.test(value))) return;
  const hasSides = Object.keys(NO_SIDES).some((side) => changes[side] ?? current[side]);
  const made = given.width && given.style && !hasSides ? { color: 'currentColor', align: 'center' } : undefined;
  const line = changes.stroke === undefined ? (old ?? made) : changes.stroke;
  const width = parsePx(given.width ?? (isRecord(line) ? line.width : undefined));
  if (!isRecord(line) || width === null) return;
  for (const part of Object.keys(given)) changes[`extraCss.border-${part}`] = null;
  const isGone = width === 0 || given.style === 'none';
  Object.assign(changes, isGone ? { 'extraCss.border': '0', stroke: null } : { stroke: { ...line, ...given, width } });
}
