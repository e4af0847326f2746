import { isPlainObject } from '@varnok/desktop/shared/values';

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
type FreehandKind = 'ink' | 'erase';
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
interface FillMask {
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
export const MARK_UNITS = 10_000;
export const DEFAULT_MARK_STYLE = { color: '#652bda', width: 8, opacity: 1, smoothing: 0.35 } as const;

const uuid = /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/i;
/** A stored drawing with a mark of any other kind is dropped as a whole. */
const KINDS: Record<MarkKind, true> = {
  rectangle: true,
  lasso: true,
  ink: true,
  erase: true,
  line: true,
  arrow: true,
  box: true,
  ellipse: true,
  fill: true,
};

export function isZoneMark({ kind }: Pick<MarkItem, 'kind'>): boolean {
  return kind === 'rectangle' || kind === 'lasso';
}

export function isFreehandKind(kind: string): kind is FreehandKind {
  return kind === 'ink' || kind === 'erase';
}

export interface ImageSize {
  width: number;
  height: number;
}

/** Nothing without items. A picture that came back from a message has an id of its own kind, which no record may have. */
export function marksOf(imageId: string, { width, height }: ImageSize, items: MarkItem[]): ImageMarks | undefined {
  if (items.length === 0) return undefined;
  return { id: uuid.test(imageId) ? imageId : crypto.randomUUID(), width, height, items };
}

/** 0 is A. */
export function zoneLetter(zone: number): string {
  return String.fromCharCode(65 + zone);
}

/** Strokes without a style are as thick as suits a picture of this size. */
export function markStyle({ style }: Pick<MarkItem, 'style'>, width: number, height: number): MarkStyle {
  return style ?? { ...DEFAULT_MARK_STYLE, width: Math.max(3, 0.006 * Math.min(width, height)) };
}

export function markPointToPixels([x, y]: MarkPoint, width: number, height: number): [x: number, y: number] {
  return [(x * width) / MARK_UNITS, (y * height) / MARK_UNITS];
}

export function clampMarkUnit(value: number): number {
  return Math.round(Math.min(MARK_UNITS, Math.max(0, value)));
}

/** `rect` is where the marked picture stands on the screen. */
export function pointerToMarkPoint(
  { clientX, clientY }: Pick<PointerEvent, 'clientX' | 'clientY'>,
  { left, top, width, height }: Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>,
): MarkPoint {
  return [
    clampMarkUnit(((clientX - left) * MARK_UNITS) / width),
    clampMarkUnit(((clientY - top) * MARK_UNITS) / height),
  ];
}

export interface MarkBounds {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export function markBounds({ points }: Pick<MarkItem, 'points'>): MarkBounds {
  const bounds = { left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity };
  for (const [x, y] of points) {
    bounds.left = Math.min(bounds.left, x);
    bounds.top = Math.min(bounds.top, y);
    bounds.right = Math.max(bounds.right, x);
    bounds.bottom = Math.max(bounds.bottom, y);
  }
  return bounds;
}

/** The outline in mark units, as SVG and canvases take it. */
export function zonePath(item: Pick<MarkItem, 'kind' | 'points'>): string {
  if (item.kind === 'rectangle') {
    const { left, top, right, bottom } = markBounds(item);
    return `M${left} ${top}H${right}V${bottom}H${left}Z`;
  }
  const line = `M${item.points.map((point) => point.join(' ')).join('L')}`;
  return item.kind === 'lasso' ? `${line}Z` : line;
}

/** Marks from outside count only when they keep every rule and limit. */
export function isValidImageMarks(value: unknown): value is ImageMarks {
  if (!isPlainObject(value) || typeof value.id !== 'string' || !uuid.test(value.id)) return false;
  const { width, height, items } = value;
  if (!isWhole(width, 1, MAX_IMAGE_SIDE) || !isWhole(height, 1, MAX_IMAGE_SIDE)) return false;
  if (!Array.isArray(items) || items.length < 1 || items.length > MAX_MARK_ITEMS || !items.every(isItem)) return false;

  const zones = items.filter(isZoneMark);
  return (
    zones.length <= MAX_ZONES &&
    new Set(zones.map(({ zone }) => zone)).size === zones.length &&
    inkPoints(items) <= MAX_INK_POINTS &&
    totalMaskBytes(items) <= MAX_MASK_BYTES
  );
}

function isItem(item: unknown): item is MarkItem {
  if (!isPlainObject(item) || typeof item.kind !== 'string' || !Object.hasOwn(KINDS, item.kind)) return false;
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

/** Points of all strokes together. */
export function inkPoints(items: readonly MarkItem[]): number {
  return sum(items.map(({ kind, points }) => (isFreehandKind(kind) ? points.length : 0)));
}

export function totalMaskBytes(items: readonly MarkItem[]): number {
  return sum(items.map(({ kind, mask }) => (kind === 'fill' && mask ? maskBytes(mask) : 0)));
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
