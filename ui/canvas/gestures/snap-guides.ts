import { type Box, findItemInDoc, findLayerInDoc, getPageItems, isFrameLocation } from '@varnok/canvas-core/interface';
import type { GuideLine, ResizeHandle } from '../stage/overlay';
import type { StageRect } from '../stage/stage-elements';
import type { CanvasParts } from '../state/canvas-state';

/** Stage pixels within which edges find each other, at every zoom. */
const THRESHOLD = 5;

export interface Snap {
  /** Corrections in stage pixels. */
  readonly dx: number;
  readonly dy: number;
  readonly lines: readonly GuideLine[];
}

interface Best {
  delta: number;
  whole: boolean;
  /** Where the guide stands, and how far it reaches. */
  pos: number;
  start: number;
  end: number;
}

interface SnapOptions {
  readonly handle?: ResizeHandle;
  /** Whether a correction leads to whole units, so that rounding moves nothing off its line again. */
  readonly isWhole?: (axis: 'x' | 'y', delta: number) => boolean;
}

/**
 * Aligns a moving box, or with a handle its dragged edges, with the nearest
 * edges and centres among the candidates; of equal ones with the first. Lines
 * that need no rounding come before all others.
 */
export function snapToGuides(
  moving: StageRect,
  candidates: readonly StageRect[],
  { handle, isWhole = () => true }: SnapOptions = {},
): Snap {
  let across: Best | undefined;
  let down: Best | undefined;
  const horizontal = sidesOf(moving.left, moving.width);
  const vertical = sidesOf(moving.top, moving.height);
  for (const rect of candidates) {
    const x = sidesOf(rect.left, rect.width);
    const y = sidesOf(rect.top, rect.height);
    across = nearest(across, pairs(horizontal, x, handle, 'l', 'r'), vertical, y, (delta) => isWhole('x', delta));
    down = nearest(down, pairs(vertical, y, handle, 't', 'b'), horizontal, x, (delta) => isWhole('y', delta));
  }
  const dx = across?.delta ?? 0;
  const dy = down?.delta ?? 0;
  const lines: GuideLine[] = [];
  if (across) lines.push(guide('vertical', across, vertical, dy));
  if (down) lines.push(guide('horizontal', down, horizontal, dx));
  return { dx, dy, lines };
}

interface Sides {
  readonly start: number;
  readonly centre: number;
  readonly end: number;
}
const sidesOf = (start: number, length: number): Sides => ({ start, centre: start + length / 2, end: start + length });

type Pair = readonly [moving: number, still: number];

function pairs(
  moving: Sides,
  still: Sides,
  handle: ResizeHandle | undefined,
  first: string,
  last: string,
): readonly Pair[] {
  if (!handle) {
    return [
      [moving.start, still.start],
      [moving.start, still.end],
      [moving.end, still.start],
      [moving.end, still.end],
      [moving.centre, still.centre],
    ];
  }
  const edge = handle.includes(first) ? moving.start : handle.includes(last) ? moving.end : undefined;
  if (edge === undefined) return [];
  return [still.start, still.centre, still.end].map((value) => [edge, value]);
}

function nearest(
  best: Best | undefined,
  all: readonly Pair[],
  moving: Sides,
  still: Sides,
  isWhole: (delta: number) => boolean,
) {
  let found = best;
  for (const [value, pos] of all) {
    const delta = pos - value;
    // A little more, so that a distance of exactly the threshold counts.
    if (Math.abs(delta) >= THRESHOLD + 0.001) continue;
    const whole = isWhole(delta);
    if (found && (found.whole === whole ? Math.abs(delta) >= Math.abs(found.delta) : found.whole)) continue;
    found = { delta, whole, pos, start: Math.min(moving.start, still.start), end: Math.max(moving.end, still.end) };
  }
  return found;
}

/** Spans both boxes, the moving one where it ends up. */
function guide(orientation: GuideLine['orientation'], { pos, start, end }: Best, moving: Sides, shift: number) {
  return {
    orientation,
    pos: Math.round(pos),
    start: Math.round(Math.min(moving.start + shift, start)),
    end: Math.round(Math.max(moving.end + shift, end)),
  };
}

/**
 * The boxes to align with, in world units. Read when a gesture begins: what is
 * around it stays where it is.
 */
export function snapCandidates(
  { store, elements }: Pick<CanvasParts, 'store' | 'elements'>,
  excluded: readonly string[],
  frameId?: string,
): Box[] {
  const { doc } = store.getState();
  if (!doc) return [];
  const without = new Set(excluded);
  const boxes = (ids: readonly string[]) => ids.flatMap((id) => (without.has(id) ? [] : (elements.boxOf(id) ?? [])));
  const parent = findLayerInDoc(doc, excluded[0] ?? '')?.parent;
  if (parent) return boxes([parent.layer.id, ...parent.layer.children.map(({ id }) => id)]);
  const frame = frameId === undefined ? null : findItemInDoc(doc, frameId);
  if (frame && isFrameLocation(frame)) return boxes([frame.frame.id, ...frame.frame.children.map(({ id }) => id)]);
  return boxes(doc.pages.flatMap(getPageItems).map(({ id }) => id));
}
