import { clampNumber } from '@varnok/desktop/shared/values';
import type { IconName } from '@varnok/shell/kit/icon';
import { DEFAULT_MARK_STYLE, type MarkItem, type ShapeKind } from './marks-record';

export type DrawTool = 'ink' | 'erase' | 'fill' | 'edit' | ShapeKind;

/** What the next mark will be like. */
export interface DrawSettings {
  color: string;
  /** In the picture's own pixels. */
  width: number;
  opacity: number;
  smoothing: number;
  solid?: boolean;
  tool: DrawTool;
  /** Strokes of a pen are as thick as it is pressed. */
  pressure: boolean;
  /** How much the colours of a filled area may differ. */
  tolerance: number;
  source: FillReference;
  /** Own colours, the last one first. */
  recent: readonly string[];
}

/** What bounds a fill: the drawing, the picture with it, or the zone of this number. */
export type FillReference = 'drawing' | 'image' | `zone:${number}`;

export const DEFAULT_DRAW_SETTINGS: DrawSettings = {
  ...DEFAULT_MARK_STYLE,
  tool: 'ink',
  pressure: true,
  tolerance: 24,
  source: 'drawing',
  recent: [],
};

export const DRAW_TOOLS: readonly { tool: DrawTool; label: string; icon: IconName; key: string }[] = [
  { tool: 'ink', label: 'Brush', icon: 'brush', key: 'B' },
  { tool: 'erase', label: 'Eraser', icon: 'eraser', key: 'E' },
  { tool: 'fill', label: 'Fill', icon: 'paint-bucket', key: 'G' },
  { tool: 'edit', label: 'Move or resize shape', icon: 'mouse-pointer-2', key: 'V' },
];

export const SHAPE_TOOLS: readonly { tool: ShapeKind; label: string; icon: IconName }[] = [
  { tool: 'arrow', label: 'Arrow', icon: 'move-up-right' },
  { tool: 'line', label: 'Line', icon: 'slash' },
  { tool: 'box', label: 'Rectangle', icon: 'square' },
  { tool: 'ellipse', label: 'Ellipse', icon: 'circle' },
];

export const MARK_PALETTE = ['#652bda', '#e64843', '#f2bd34', '#27a565', '#3889e8', '#ffffff', '#1b1b1b'] as const;

export const MAX_STROKE_WIDTH = 512;
const MAX_RECENT = 4;

export function isShapeTool(tool: string): tool is ShapeKind {
  return SHAPE_TOOLS.some((shape) => shape.tool === tool);
}

export function clampStrokeWidth(width: number): number {
  return clampNumber(width, 1, MAX_STROKE_WIDTH);
}

/** A zone that has been removed no longer bounds anything. */
export function fillReferenceOf(source: FillReference, items: readonly MarkItem[]): FillReference {
  if (!source.startsWith('zone:')) return source;
  return items.some(({ zone }) => source === `zone:${zone}`) ? source : 'drawing';
}

/** `instead` is a colour that was only passed on the way to this one. */
export function withColor(
  { recent }: DrawSettings,
  color: string,
  instead?: string,
): Pick<DrawSettings, 'color' | 'recent'> {
  const others = recent.filter((other) => other !== color && other !== instead);
  return { color, recent: [color, ...others].slice(0, MAX_RECENT) };
}

/** Pixels of the wheel for one change of the stroke's width. */
const WHEEL_STEP = 80;

/** What is left of a turn counts for the next one. */
export function turnStrokeWidth(width: number, turned: number): { width: number; rest: number } {
  const steps = Math.trunc(turned / WHEEL_STEP);
  let next = width;
  for (let step = 0; step < Math.abs(steps); step += 1) {
    next = clampStrokeWidth(next + Math.sign(steps) * Math.max(1, Math.round(next * 0.08)));
  }
  return { width: next, rest: turned - steps * WHEEL_STEP };
}
