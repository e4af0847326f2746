import type { LayerNode } from '@varnok/canvas-core/interface';
import type { StageRect } from '../stage/stage-elements';
import type { Point } from '../stage/viewport';

/** A child that a container lines up with others. */
export interface FlowItem {
  /** Among all children. */
  readonly index: number;
  readonly rect: StageRect;
}

interface FlowAxis {
  readonly axis: 'row' | 'column' | 'grid';
  readonly reversed: boolean;
}

const centreX = ({ left, width }: StageRect) => left + width / 2;
const centreY = ({ top, height }: StageRect) => top + height / 2;

const isOver = ({ x, y }: Point, { left, top, width, height }: StageRect) =>
  x >= left && x <= left + width && y >= top && y <= top + height;

type FlowStyle = 'display' | 'flexDirection' | 'flexWrap' | 'direction';

/** In which direction a container lines its children up; what wraps counts as a grid. */
export function flowAxis(
  { display, flexDirection, flexWrap, direction }: Pick<CSSStyleDeclaration, FlowStyle>,
  items: readonly FlowItem[],
): FlowAxis {
  const [first] = items;
  const isFromRight = direction === 'rtl';
  if (display.includes('flex')) {
    const isBack = flexDirection.endsWith('-reverse');
    const wraps = flexWrap !== '' && flexWrap !== 'nowrap';
    const isWrapped = wraps && first && items.some(({ rect }) => Math.abs(rect.top - first.rect.top) > 16);
    if (isWrapped) return { axis: 'grid', reversed: isBack !== isFromRight };
    const isRow = flexDirection === '' || flexDirection.startsWith('row');
    return isRow ? { axis: 'row', reversed: isBack !== isFromRight } : { axis: 'column', reversed: isBack };
  }
  let hasRow = false;
  let hasColumn = false;
  items.forEach(({ rect }, at) => {
    for (const { rect: other } of items.slice(at + 1)) {
      const across = Math.abs(centreX(rect) - centreX(other));
      const down = Math.abs(centreY(rect) - centreY(other));
      hasRow ||= down < 12 && across > 8;
      hasColumn ||= across < 12 && down > 8;
    }
  });
  if (!hasRow) return { axis: 'column', reversed: false };
  return { axis: hasColumn ? 'grid' : 'row', reversed: isFromRight };
}

/**
 * Where the pointer has to be for a child that is dragged over another one to get its place,
 * by whichever corner it was taken hold of.
 */
export function overNeighbour(
  pointer: Point,
  others: readonly FlowItem[],
  dragged: FlowItem,
  { reversed }: FlowAxis,
): Point {
  const neighbour = others.find(({ rect }) => isOver(pointer, rect));
  if (!neighbour) return pointer;
  const beyond = dragged.index < neighbour.index === reversed ? -1 : 1;
  return { x: centreX(neighbour.rect) + beyond, y: centreY(neighbour.rect) + beyond };
}

/**
 * What a container's place for dragged layers is looked for among: where the pointer is still over one of them in a
 * grid, its old place alone, which may be far from the middles of the others.
 */
export function placesAround<Item extends FlowItem & { readonly stays: boolean }>(
  { x, y }: Point,
  items: readonly Item[],
  { axis }: FlowAxis,
): readonly Item[] {
  const own = items.find(({ stays, rect }) => !stays && isOver({ x, y }, rect));
  return own && axis === 'grid' ? [own] : items.filter(({ stays }) => stays);
}

export type InsertionBar = StageRect & { readonly orientation: 'vertical' | 'horizontal' };

interface FlowInput extends FlowAxis {
  readonly items: readonly FlowItem[];
  readonly pointer: Point;
  readonly container: StageRect;
}

/** Between which children the pointer is, and the bar that shows it. */
export function flowInsertion({ axis, reversed, items, pointer, container }: FlowInput): {
  index: number;
  indicator: InsertionBar;
} {
  const isColumn = axis === 'column';
  if (items.length === 0) {
    const { left: x, top: y, width, height } = container;
    const indicator: InsertionBar = isColumn
      ? { orientation: 'horizontal', left: x + 6, top: y + 8, width: Math.max(16, width - 12), height: 2 }
      : { orientation: 'vertical', left: x + 8, top: y + 6, width: 2, height: Math.max(16, height - 12) };
    return { index: 0, indicator };
  }
  if (axis === 'grid') {
    const distance = ({ rect }: FlowItem) => Math.hypot(pointer.x - centreX(rect), pointer.y - centreY(rect));
    const nearest = items.reduce((best, item) => (distance(item) < distance(best) ? item : best));
    const isBefore = pointer.x < centreX(nearest.rect);
    const { rect } = nearest;
    return {
      index: nearest.index + (isBefore === reversed ? 1 : 0),
      indicator: {
        orientation: 'vertical',
        left: isBefore ? rect.left - 3 : rect.left + rect.width + 1,
        top: rect.top,
        width: 2,
        height: Math.max(12, rect.height),
      },
    };
  }

  // The same along both axes: `start` and `end` lie on the way of the flow, `from` and `to` across it.
  const sides = ({ rect }: FlowItem) => {
    const { left: x, top: y, width, height } = rect;
    return isColumn
      ? { start: y, end: y + height, from: x, to: x + width }
      : { start: x, end: x + width, from: y, to: y + height };
  };
  const sorted = items.toSorted((a, b) => sides(a).start - sides(b).start);
  const at = isColumn ? pointer.y : pointer.x;
  const slot = sorted.findIndex((item) => (sides(item).start + sides(item).end) / 2 > at);
  const next = slot < 0 ? undefined : sorted[slot];
  const previous = slot < 0 ? sorted.at(-1) : sorted[slot - 1];
  // Against the flow, what stands before on screen comes later in the list.
  const index = next ? next.index + (reversed ? 1 : 0) : (previous?.index ?? 0) + (reversed ? 0 : 1);
  const before = previous && sides(previous);
  const after = next && sides(next);
  const place = before && after ? (before.end + after.start) / 2 - 1 : after ? after.start - 3 : (before?.end ?? 0) + 1;
  const from = Math.min(before?.from ?? Infinity, after?.from ?? Infinity);
  const length = Math.max(12, Math.max(before?.to ?? -Infinity, after?.to ?? -Infinity) - from);
  return {
    index,
    indicator: isColumn
      ? { orientation: 'horizontal', left: from, top: place, width: length, height: 2 }
      : { orientation: 'vertical', left: place, top: from, width: 2, height: length },
  };
}

/**
 * The place of each layer in the list of a container that they go into one after
 * the other; it counts once the layer has left its old one. And whether the list
 * is the same afterwards.
 */
export function flowIndexes(
  { children, nextId }: { readonly children: readonly LayerNode[]; readonly nextId: string | undefined },
  ids: readonly string[],
  isCopy: boolean,
): { indexes: number[]; isSame: boolean } {
  const before = children.map(({ id }) => id);
  const list = [...before];
  const indexes = ids.map((id) => {
    const old = isCopy ? -1 : list.indexOf(id);
    if (old >= 0) list.splice(old, 1);
    const index = nextId === undefined ? list.length : list.indexOf(nextId);
    list.splice(index, 0, isCopy ? '' : id);
    return index;
  });
  return { indexes, isSame: list.length === before.length && list.every((id, at) => id === before[at]) };
}
