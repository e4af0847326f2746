import { type Box, getPageItems, type LayerLocation, type LayerNode } from '@varnok/canvas-core/interface';
import { isFullBleedWrapper } from '../stage/click-targets';
import type { StageRect } from '../stage/stage-elements';
import type { Point } from '../stage/viewport';
import type { CanvasParts } from '../state/canvas-state';

interface InContainer {
  readonly frameId: string | null;
  /** Null at the top of a frame. */
  readonly parentId: string | null;
  readonly container: Element;
  readonly containerBox: Box;
  /** The dragged layer lies in this container already. */
  readonly isSource: boolean;
}

/** Where a release would put the dragged layer. */
export type DropTarget =
  | { readonly kind: 'page'; readonly appendIndex: number }
  | (InContainer & {
      readonly kind: 'flow';
      /** Counts once the layer has left its old place. */
      readonly index: number;
      readonly indicator: InsertionBar;
    })
  | (InContainer & {
      readonly kind: 'free';
      readonly appendIndex: number;
      /** A container that has to be positioned before something can be placed in it. */
      readonly ensureRelativeId: string | undefined;
    });

interface Candidate extends InContainer {
  readonly children: readonly LayerNode[];
  readonly depth: number;
  /** Later ones are painted over earlier ones. */
  readonly paintOrder: number;
  readonly isFlow: boolean;
  /** Absent for a frame. */
  readonly location: Pick<LayerLocation, 'frame' | 'layer' | 'list'> | undefined;
}

interface Place {
  readonly frameId: string | null;
  readonly parentId: string | null;
}

/**
 * Finds where a dragged layer would drop. Boxes are those measured when the
 * drag began, and a container's computed style is read once.
 */
export function dropFinder(
  { store, elements, live }: CanvasParts,
  source: LayerLocation,
  blocked: ReadonlySet<string>,
): (point: Point, direct: boolean) => DropTarget {
  const from: Place = { frameId: source.frame?.id ?? null, parentId: source.parent?.layer.id ?? null };
  const styles = new Map<Element, CSSStyleDeclaration>();
  const styleOf = (element: Element) => {
    const style = styles.get(element) ?? getComputedStyle(element);
    styles.set(element, style);
    return style;
  };

  const collect = (point: Point): Candidate[] => {
    const [page] = store.getState().doc?.pages ?? [];
    const { zoom } = live.shown;
    const found: Candidate[] = [];
    let paintOrder = 0;
    const consider = (
      place: Place,
      id: string,
      children: readonly LayerNode[],
      depth: number,
      location: Candidate['location'],
    ): boolean => {
      const container = location ? elements.layerElement(id) : elements.frameContent(id);
      const containerBox = elements.boxOf(id);
      if (!container || !containerBox || containerBox.width * containerBox.height === 0) return false;
      const isFlow = /flex|grid/.test(styleOf(container).display);
      const isSource = place.frameId === from.frameId && place.parentId === from.parentId;
      // One has to pull a little before a layer leaves its row.
      const margin = isSource && isFlow ? Math.max(8, Math.min(28, 14 * zoom)) / zoom : 0;
      if (!isInside(point, containerBox, margin)) return false;
      found.push({ ...place, container, containerBox, isSource, children, depth, paintOrder, isFlow, location });
      return true;
    };
    const walk = (list: readonly LayerNode[], frame: LayerLocation['frame'], depth: number) => {
      for (const layer of list) {
        paintOrder += 1;
        if (layer.id === source.layer.id || layer.visible === false || layer.locked || layer.kind !== 'frame') continue;
        const place = { frameId: frame?.id ?? null, parentId: layer.id };
        consider(place, layer.id, layer.children, depth, { frame, layer, list });
        // Children may stick out of their container.
        walk(layer.children, frame, depth + 1);
      }
    };
    for (const item of page ? getPageItems(page) : []) {
      if (item.kind === 'layer') {
        walk([item.layer], null, 0);
        continue;
      }
      paintOrder += 1;
      const { frame } = item;
      if (frame.visible === false || frame.locked || frame.lockedByAgent || blocked.has(frame.id)) continue;
      const isUnder = consider({ frameId: frame.id, parentId: null }, frame.id, frame.children, 0, undefined);
      if (isUnder) walk(frame.children, frame, 1);
    }
    return found.sort((a, b) => b.depth - a.depth || b.paintOrder - a.paintOrder);
  };

  const insertion = (target: Candidate, point: Point): DropTarget | undefined => {
    const { children, location, isSource, container, containerBox } = target;
    const others = children.filter(({ id }) => id !== source.layer.id);
    if (others.length === 0 && (isSource || (location && isFullBleedWrapper(location)))) return undefined;
    const items = children.flatMap((child, index): FlowItem[] => {
      const isInFlow = child.visible !== false && child.style?.position !== 'absolute';
      const rect = isInFlow ? elements.stageRectOf(child.id) : undefined;
      return rect ? [{ id: child.id, index, rect }] : [];
    });
    const pointer = elements.toStageRect({ ...point, width: 0, height: 0 });
    const { index, indicator } = flowInsertion({
      ...flowAxis(styleOf(container), items),
      items: items.filter(({ id }) => id !== source.layer.id),
      sourceIndex: isSource ? source.index : undefined,
      pointer: { x: pointer.left, y: pointer.top },
      container: elements.toStageRect(containerBox),
    });
    return { ...target, kind: 'flow', index, indicator };
  };

  return (point, direct) => {
    const candidates = collect(point);
    const [first] = candidates;
    if (!first) {
      const [page] = store.getState().doc?.pages ?? [];
      return { kind: 'page', appendIndex: page ? getPageItems(page).length : 0 };
    }
    const inserted = first.isFlow && !direct ? insertion(first, point) : undefined;
    if (inserted) return inserted;
    const takesFree = ({ location, isFlow, container }: Candidate) =>
      !location || (!isFlow && !/hidden/.test(styleOf(container).overflow));
    const chosen = candidates.find(takesFree) ?? candidates.at(-1) ?? first;
    const isStatic = chosen.location && styleOf(chosen.container).position === 'static';
    return {
      ...chosen,
      kind: 'free',
      appendIndex: chosen.children.length,
      ensureRelativeId: isStatic ? chosen.location?.layer.id : undefined,
    };
  };
}

function isInside({ x, y }: Point, box: Box, margin: number): boolean {
  return (
    x >= box.x - margin && x <= box.x + box.width + margin && y >= box.y - margin && y <= box.y + box.height + margin
  );
}

export interface FlowItem {
  readonly id: string;
  /** Among all children of the container. */
  readonly index: number;
  readonly rect: StageRect;
}
interface FlowAxis {
  readonly axis: 'row' | 'column' | 'grid';
  readonly reversed: boolean;
}

const centreX = ({ left, width }: StageRect) => left + width / 2;
const centreY = ({ top, height }: StageRect) => top + height / 2;

/** In which direction a container lines its children up; what wraps counts as a grid. */
export function flowAxis(
  { display, flexDirection, flexWrap }: Pick<CSSStyleDeclaration, 'display' | 'flexDirection' | 'flexWrap'>,
  items: readonly FlowItem[],
): FlowAxis {
  const [first] = items;
  if (display.includes('flex')) {
    const reversed = flexDirection.endsWith('-reverse');
    const wraps = flexWrap !== '' && flexWrap !== 'nowrap';
    const isWrapped = wraps && first && items.some(({ rect }) => Math.abs(rect.top - first.rect.top) > 16);
    if (isWrapped) return { axis: 'grid', reversed };
    return { axis: flexDirection === '' || flexDirection.startsWith('row') ? 'row' : 'column', reversed };
  }
  if (!display.includes('grid') || items.length < 2) return { axis: 'column', reversed: false };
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
  return { axis: hasRow && hasColumn ? 'grid' : hasRow ? 'row' : 'column', reversed: false };
}

type InsertionBar = StageRect & { readonly orientation: 'vertical' | 'horizontal' };

interface FlowInput extends FlowAxis {
  /** Without the dragged layer. */
  readonly items: readonly FlowItem[];
  /** Where the dragged layer lies, when it is in this container. */
  readonly sourceIndex: number | undefined;
  readonly pointer: Point;
  readonly container: StageRect;
}

/** Between which children the pointer is, and the bar that shows it. */
export function flowInsertion({ axis, reversed, items, sourceIndex, pointer, container }: FlowInput): {
  index: number;
  indicator: InsertionBar;
} {
  /** The dragged layer leaves its place first, and those behind it move up. */
  const left = (index: number) => (sourceIndex !== undefined && index > sourceIndex ? index - 1 : index);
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
      index: left(nearest.index) + (isBefore === reversed ? 1 : 0),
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
  const index = next ? left(next.index) + (reversed ? 1 : 0) : left(previous?.index ?? 0) + (reversed ? 0 : 1);
  const before = previous && sides(previous);
  const after = next && sides(next);
  const place = before && after ? (before.end + after.start) / 2 - 1 : after ? after.start - 3 : (before?.end ?? 0) + 1;
  const from = Math.min(before?.from ?? Infinity, after?.from ?? Infinity);
  const length = Math.max(12, Math.max(before?.to ?? -Infinity, after?.to ?? -Infinity) - from);
  return {
    index: Math.max(0, index),
    indicator: isColumn
      ? { orientation: 'horizontal', left: from, top: place, width: length, height: 2 }
      : { orientation: 'vertical', left: place, top: from, width: 2, height: length },
  };
}
