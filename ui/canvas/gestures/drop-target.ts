import { type Box, getPageItems, type LayerLocation, type LayerNode, parentIdOf } from '@varnok/canvas-core/interface';
import { isFullBleedWrapper } from '../stage/click-targets';
import type { StageRect } from '../stage/stage-elements';
import type { Point } from '../stage/viewport';
import type { CanvasParts } from '../state/canvas-state';
import { isPositioned } from '../state/tree-queries';

interface InContainer {
  readonly frameId: string | null;
  /** Null at the top of a frame. */
  readonly parentId: string | null;
  readonly container: Element;
  readonly containerBox: Box;
  readonly children: readonly LayerNode[];
  /** All that is dragged lies in this container already. */
  readonly isSource: boolean;
}

/** Where a release would put what is dragged. */
export type DropTarget =
  | { readonly kind: 'page'; readonly appendIndex: number }
  | (InContainer & {
      readonly kind: 'flow';
      /** The child before which the layers go; nothing for the end. */
      readonly nextId: string | undefined;
      readonly indicator: InsertionBar;
    })
  | (InContainer & {
      readonly kind: 'free';
      readonly appendIndex: number;
      /** A container that has to be positioned before something can be placed in it. */
      readonly ensureRelativeId: string | undefined;
    });

interface Candidate extends InContainer {
  readonly depth: number;
  /** Later ones are painted over earlier ones. */
  readonly paintOrder: number;
  readonly isFlow: boolean;
  /** What is dragged gets a place between the others. */
  readonly isLinedUp: boolean;
  /** Absent for a frame. */
  readonly location: Pick<LayerLocation, 'frame' | 'layer' | 'list'> | undefined;
}

type Place = Pick<InContainer, 'frameId' | 'parentId'>;

/** The layer lies in this container already, not deeper. */
export function liesIn(layer: LayerLocation, { frameId, parentId }: Place): boolean {
  return frameId === (layer.frame?.id ?? null) && parentId === parentIdOf(layer);
}

/**
 * Finds where dragged layers would drop, or copies of them, which leave the
 * layers themselves where they are. Boxes are those measured when the drag
 * began, and a container's computed style is read once.
 */
export function dropFinder(
  { store, elements, live }: CanvasParts,
  sources: readonly LayerLocation[],
  blocked: ReadonlySet<string>,
): (point: Point, direct: boolean, isCopy: boolean) => DropTarget {
  const dragged = new Set(sources.map(({ layer }) => layer.id));
  const styles = new Map<Element, CSSStyleDeclaration>();
  const styleOf = (element: Element) => {
    const style = styles.get(element) ?? getComputedStyle(element);
    styles.set(element, style);
    return style;
  };

  const isRow = (container: Element) => /flex|grid/.test(styleOf(container).display);
  const isFlowing = sources.every((source) => !isPositioned(source));
  // Sections follow one another in a plain container too, and change places there.
  const isOwnStack = (list: readonly LayerNode[]) =>
    isFlowing &&
    sources.every(({ layer }) => list.includes(layer)) &&
    list.some(({ id, visible, style }) => !dragged.has(id) && visible !== false && style?.position !== 'absolute');
  const sizes = sources.map(({ layer }) => elements.boxOf(layer.id));
  const hasRoom = (id: string) => {
    const box = elements.boxOf(id);
    return !box || sizes.every((size) => !size || (size.width < box.width - 1 && size.height < box.height - 1));
  };

  const areCards = sources.every(({ layer }) => layer.kind === 'frame');
  const wouldCover = (id: string) => {
    const box = elements.boxOf(id);
    const covers = (size: Box, { width, height }: Box) => size.height > height - 1 && size.width * 1.5 > width;
    return areCards && !!box && sizes.some((size) => !!size && covers(size, box));
  };

  const collect = (point: Point, direct: boolean): Candidate[] => {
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
      const isFlow = isRow(container);
      const isSource = sources.every((source) => liesIn(source, place));
      const isLinedUp = isFlow || isOwnStack(children);
      // One has to pull a little before a layer leaves its row.
      const margin = isSource && isLinedUp ? Math.max(8, Math.min(28, 14 * zoom)) / zoom : 0;
      if (!isInside(point, containerBox, margin)) return false;
      found.push({
        ...place,
        container,
        containerBox,
        isSource,
        children,
        depth,
        paintOrder,
        isFlow,
        isLinedUp,
        location,
      });
      return true;
    };
    const walk = (list: readonly LayerNode[], frame: LayerLocation['frame'], depth: number, parent?: Element) => {
      const isOwn = sources.every(({ layer }) => list.includes(layer));
      const isOwnRow = !direct && parent && isOwn && (isRow(parent) || isOwnStack(list));
      for (const layer of list) {
        paintOrder += 1;
        if (dragged.has(layer.id) || layer.visible === false || layer.locked || layer.kind !== 'frame') continue;
        // Cards in a row change places; one doesn't go into another that has no room for it.
        if (isOwnRow && !hasRoom(layer.id)) continue;
        // Nor does one from elsewhere go into a card in a row that it would cover.
        if (!direct && parent && isRow(parent) && wouldCover(layer.id)) continue;
        const place = { frameId: frame?.id ?? null, parentId: layer.id };
        consider(place, layer.id, layer.children, depth, { frame, layer, list });
        // Children may stick out of their container.
        walk(layer.children, frame, depth + 1, elements.layerElement(layer.id));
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
      if (isUnder) walk(frame.children, frame, 1, elements.frameContent(frame.id));
    }
    return found.sort((a, b) => b.depth - a.depth || b.paintOrder - a.paintOrder);
  };

  const insertion = (target: Candidate, point: Point, isCopy: boolean): DropTarget | undefined => {
    const { children, location, isSource, container, containerBox } = target;
    const others = isCopy ? children : children.filter(({ id }) => !dragged.has(id));
    if (others.length === 0 && (isSource || (location && isFullBleedWrapper(location)))) return undefined;
    const inFlow = (list: readonly LayerNode[]) =>
      list.flatMap((child, index): FlowItem[] => {
        const isInFlow = child.visible !== false && child.style?.position !== 'absolute';
        const rect = isInFlow ? elements.stageRectOf(child.id) : undefined;
        return rect ? [{ index, rect }] : [];
      });
    const pointer = elements.toStageRect({ ...point, width: 0, height: 0 });
    const { index, indicator } = flowInsertion({
      ...flowAxis(styleOf(container), inFlow(children)),
      items: inFlow(others),
      pointer: { x: pointer.left, y: pointer.top },
      container: elements.toStageRect(containerBox),
    });
    return { ...target, kind: 'flow', nextId: others[index]?.id, indicator };
  };

  return (point, direct, isCopy) => {
    const candidates = collect(point, direct);
    const [first] = candidates;
    if (!first) {
      const [page] = store.getState().doc?.pages ?? [];
      return { kind: 'page', appendIndex: page ? getPageItems(page).length : 0 };
    }
    // What was placed freely in a container, such as a badge, stays free there, also above the rows in it.
    const own = candidates.find(({ isSource, location }) => isSource && (location ?? first.isSource));
    const home = !direct && sources.every(isPositioned) ? own : undefined;
    const inserted = first.isLinedUp && !direct && !home ? insertion(first, point, isCopy) : undefined;
    if (inserted) return inserted;
    const takesFree = ({ location, isFlow, container }: Candidate) =>
      !location || (!isFlow && !/hidden/.test(styleOf(container).overflow));
    const chosen = home ?? candidates.find(takesFree) ?? candidates.at(-1) ?? first;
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

/**
 * The place of each layer in the list of a container that they go into one after
 * the other; it counts once the layer has left its old one. And whether the list
 * is the same afterwards.
 */
export function flowIndexes(
  { children, nextId }: Pick<InContainer, 'children'> & { readonly nextId: string | undefined },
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

export interface FlowItem {
  /** Among the children that stay. */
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
