import { isPlainObject } from '../records/messages';

/** Everything drawn on one picture: lettered zones, strokes, shapes and fills. */
export interface ImageMarks {
  /** A UUID. */
  id: string;
  /** Pixels of the picture when it was marked. */
  width: number;
  height: number;
  /** In drawing order, never empty. */
  items: MarkItem[];
}

/** Whole numbers from 0 to 10000, from the picture's left and top edge to its right and bottom edge. */
export type MarkPoint = [x: number, y: number];

export type ZoneKind = 'rectangle' | 'lasso';
export type FreehandKind = 'ink' | 'erase';
export type ShapeKind = 'line' | 'arrow' | 'box' | 'ellipse';
export type MarkKind = ZoneKind | FreehandKind | ShapeKind | 'fill';

export interface MarkItem {
  kind: MarkKind;
  points: MarkPoint[];
  /** Zones only: 0 for A to 25 for Z. */
  zone?: number;
  /** Drawings only; without it a stroke has the default style. */
  style?: MarkStyle;
  /** Ink only: pen pressure from 0 to 1, one for each point. */
  pressure?: number[];
  /** Fills only. */
  mask?: FillMask;
}

export interface MarkStyle {
  /** "#" and six hexadecimal digits. */
  color: string;
  /** In the picture's own pixels. */
  width: number;
  opacity: number;
  solid?: boolean;
  smoothing?: number;
}

/** One bit for each pixel of the scaled-down picture, row by row, lowest bit first, in Base64. */
export interface FillMask {
  width: number;
  height: number;
  bits: string;
}

export const MAX_MARK_ITEMS = 128;
export const MAX_ZONES = 4;
export const MAX_LASSO_POINTS = 256;
export const MAX_STROKE_POINTS = 4096;
export const MAX_INK_POINTS = 16_384;
export const MAX_MASK_SIDE = 512;
export const MAX_MASK_BYTES = 163_840;
const MAX_IMAGE_SIDE = 65_535;
const MARK_UNITS = 10_000;

const uuid = /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/i;
const kinds = new Set<unknown>(['rectangle', 'lasso', 'ink', 'erase', 'line', 'arrow', 'box', 'ellipse', 'fill']);

export function isZoneMark({ kind }: Pick<MarkItem, 'kind'>): boolean {
  return kind === 'rectangle' || kind === 'lasso';
}

export function isFreehandKind(kind: MarkKind): kind is FreehandKind {
  return kind === 'ink' || kind === 'erase';
}

/** Marks from outside count only when they keep every rule and limit. */
export function isValidImageMarks(value: unknown): value is ImageMarks {
  if (!isPlainObject(value) || typeof value.id !== 'string' || !uuid.test(value.id)) return false;
  const { width, height, items } = value;
  if (!isWhole(width, 1, MAX_IMAGE_SIDE) || !isWhole(height, 1, MAX_IMAGE_SIDE)) return false;
  if (!Array.isArray(items) || items.length < 1 || items.length > MAX_MARK_ITEMS || !items.every(isItem)) return false;

  const zones = items.filter(isZoneMark);
  const strokes = items.filter(({ kind }) => isFreehandKind(kind));
  return (
    zones.length <= MAX_ZONES &&
    new Set(zones.map(({ zone }) => zone)).size === zones.length &&
    sum(strokes.map(({ points }) => points.length)) <= MAX_INK_POINTS &&
    sum(items.map(({ mask }) => (mask ? maskBytes(mask) : 0))) <= MAX_MASK_BYTES
  );
}

function isItem(item: unknown): item is MarkItem {
  if (!isPlainObject(item) || !kinds.has(item.kind)) return false;
  const { kind, points, zone, style, pressure, mask } = item;
  if (!Array.isArray(points) || !points.every(isPoint) || !hasPointCount(kind, points.length)) return false;
  if (kind === 'rectangle' || kind === 'lasso') return isWhole(zone, 0, 25);
  return (
    zone === undefined &&
    (style === undefined ? kind === 'ink' : isStyle(style)) &&
    (pressure === undefined || (kind === 'ink' && isPressure(pressure, points.length))) &&
    (kind === 'fill' ? isMask(mask) : mask === undefined)
  );
}

function hasPointCount(kind: unknown, count: number): boolean {
  switch (kind) {
    case 'lasso':
      return count >= 3 && count <= MAX_LASSO_POINTS;
    case 'ink':
    case 'erase':
      return count >= 1 && count <= MAX_STROKE_POINTS;
    default:
      return count === 2;
  }
}

function isPoint(point: unknown): boolean {
  return Array.isArray(point) && point.length === 2 && point.every((part) => isWhole(part, 0, MARK_UNITS));
}

function isStyle(style: unknown): boolean {
  if (!isPlainObject(style)) return false;
  const { color, width, opacity, solid, smoothing } = style;
  return (
    typeof color === 'string' &&
    /^#[\da-f]{6}$/i.test(color) &&
    isBetween(width, 1, 512) &&
    isBetween(opacity, 0, 1) &&
    opacity > 0 &&
    (solid === undefined || typeof solid === 'boolean') &&
    (smoothing === undefined || isBetween(smoothing, 0, 1))
  );
}

function isPressure(pressure: unknown, count: number): boolean {
  return Array.isArray(pressure) && pressure.length === count && pressure.every((value) => isBetween(value, 0, 1));
}

function isMask(mask: unknown): boolean {
  if (!isPlainObject(mask)) return false;
  const { width, height, bits } = mask;
  if (!isWhole(width, 1, MAX_MASK_SIDE) || !isWhole(height, 1, MAX_MASK_SIDE) || typeof bits !== 'string') return false;
  const bytes = maskBytes({ width, height });
  const letters = /^([A-Za-z\d+/]*)={0,2}$/.exec(bits)?.[1]?.length;
  return bits.length === 4 * Math.ceil(bytes / 3) && letters === Math.ceil((4 * bytes) / 3);
}

function maskBytes({ width, height }: Pick<FillMask, 'width' | 'height'>): number {
  return Math.ceil((width * height) / 8);
}

function isWhole(value: unknown, least: number, most: number): value is number {
  return Number.isInteger(value) && isBetween(value, least, most);
}

function isBetween(value: unknown, least: number, most: number): value is number {
  return typeof value === 'number' && value >= least && value <= most;
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}
