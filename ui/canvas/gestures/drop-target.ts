import { type Box, getPageItems, type LayerLocation, type LayerNode, parentIdOf } from '@varnok/canvas-core/interface';
import { isFullBleedWrapper } from '../stage/click-targets';
import type { StageRect } from '../stage/stage-elements';
import type { Point } from '../stage/viewport';
import type { CanvasParts } from '../state/canvas-state';
import { isPositioned } from '../state/tree-queries';

interface Holder {
  readonly frameId: string | null;
  /** Null at the top of a frame. */
  readonly parentId: string | null;
  readonly layer?: LayerNode;
  readonly container: Element;
  readonly children: readonly LayerNode[];
}

interface InContainer extends Holder {
  readonly containerBox: Box;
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
  /** What is dragged would change places with it, and goes into it only when that is asked for. */
  readonly isNeighbour: boolean;
  /** Absent for a frame. */
  readonly location: Pick<LayerLocation, 'frame' | 'layer' | 'list'> | undefined;
}

type Place = Pick<Holder, 'frameId' | 'parentId'>;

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
  const sizes = sources.flatMap(({ layer }) => elements.boxOf(layer.id) ?? []);
  const areFrames = sources.every(({ layer }) => layer.kind === 'frame');
  const areInFlow = sources.every((source) => !isPositioned(source));
  const [first] = sources;
  const areTogether = sources.every(({ list }) => list === first?.list);
  const isSourceOf = (place: Place) => areTogether && first !== undefined && liesIn(first, place);
  const isBeside = (layer: LayerNode) => !dragged.has(layer.id) && isInFlow(layer);
  /** It is the container that they come out of, or made like it, as the columns of a board are. */
  const isLikeHome = (container: LayerNode | undefined): boolean =>
    container !== undefined &&
    sources.every(({ layer, parent }) => {
      const home = parent?.layer;
      return home && likeness(container, home) > Math.max(likeness(container, layer), likeness(home, home) / 2);
    });

  /** Cards and sections change places with their like. They don't go into one another, where nobody would see them. */
  const isAlike = (layer: LayerNode, box: Box, { container, children, ...place }: Holder): boolean => {
    if (!areInFlow || !isSourceOf(place)) {
      // What is alone in an artboard holds all the rest.
      const isOneOfSeveral = children.filter(isBeside).length > 1 || isLikeHome(place.layer);
      return areFrames && isOneOfSeveral && !isLikeHome(layer) && sizes.some((size) => shareCovered(box, size) > 0.5);
    }
    const { display, flexDirection } = styleOf(container);
    const across = display.includes('flex') && flexDirection.startsWith('row') ? 'height' : 'width';
    const hasRoom = ({ width, height }: Box) => width < box.width - 1 && height < box.height - 1;
    return display.includes('grid') || sizes.some((size) => !hasRoom(size) || size[across] > box[across] * 0.6);
  };

  const collect = (point: Point, direct: boolean): Candidate[] => {
    const [page] = store.getState().doc?.pages ?? [];
    const { zoom } = live.shown;
    const isNeighbour = (layer: LayerNode, holder: Holder) => {
      const box = layer.kind === 'frame' ? elements.boxOf(layer.id) : undefined;
      return box !== undefined && isInside(point, box, 0) && isAlike(layer, box, holder);
    };
    const found: Candidate[] = [];
    let paintOrder = 0;
    const consider = (
      holder: Holder,
      id: string,
      more: Pick<Candidate, 'depth' | 'location' | 'isNeighbour'>,
    ): boolean => {
      const { container, children } = holder;
      const containerBox = elements.boxOf(id);
      if (!containerBox || containerBox.width * containerBox.height === 0) return false;
      const isFlow = /flex|grid/.test(styleOf(container).display);
      const isSource = isSourceOf(holder);
      // In a plain container sections follow one another too.
      const isRow = isFlow || (isSource && areInFlow && children.some(isBeside));
      // One has to pull a little before a layer leaves its row.
      const margin = isSource && isRow ? Math.max(8, Math.min(28, 14 * zoom)) / zoom : 0;
      if (!isInside(point, containerBox, margin)) return false;
      const isLinedUp = isRow || children.some((child) => isBeside(child) && isNeighbour(child, holder));
      found.push({ ...holder, ...more, containerBox, isSource, paintOrder, isFlow, isLinedUp });
      return true;
    };
    const walk = (list: readonly LayerNode[], frame: LayerLocation['frame'], depth: number, around?: Holder) => {
      for (const layer of list) {
        paintOrder += 1;
        if (dragged.has(layer.id) || layer.visible === false || layer.locked || layer.kind !== 'frame') continue;
        const isPassed = around !== undefined && isNeighbour(layer, around);
        if (isPassed && !direct) continue;
        const container = elements.layerElement(layer.id);
        const { id, children } = layer;
        const holder = container && { frameId: frame?.id ?? null, parentId: id, layer, container, children };
        if (holder) consider(holder, id, { depth, location: { frame, layer, list }, isNeighbour: isPassed });
        // Children may stick out of their container.
        walk(children, frame, depth + 1, holder);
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
      const container = elements.frameContent(frame.id);
      if (!container) continue;
      const holder = { frameId: frame.id, parentId: null, container, children: frame.children };
      const isUnder = consider(holder, frame.id, { depth: 0, location: undefined, isNeighbour: false });
      if (isUnder) walk(frame.children, frame, 1, holder);
    }
    return found.sort((a, b) => b.depth - a.depth || b.paintOrder - a.paintOrder);
  };

  const insertion = (target: Candidate, point: Point, isCopy: boolean): DropTarget | undefined => {
    const { children, location, isSource, container, containerBox } = target;
    const others = isCopy ? children : children.filter(({ id }) => !dragged.has(id));
    if (others.length === 0 && (isSource || (location && isFullBleedWrapper(location)))) return undefined;
    const itemsOf = (list: readonly LayerNode[]) =>
      list.flatMap((child, index): FlowItem[] => {
        const rect = isInFlow(child) ? elements.stageRectOf(child.id) : undefined;
        return rect ? [{ index, rect }] : [];
      });
    const all = itemsOf(children);
    const flow = flowAxis(styleOf(container), all);
    const { left: x, top: y } = elements.toStageRect({ ...point, width: 0, height: 0 });
    const isMoved = isSource && areInFlow && !isCopy;
    const taken = isMoved && placeTaken({ x, y }, all, (item) => dragged.has(children[item.index]?.id ?? ''), flow);
    const { index, indicator } = flowInsertion({
      ...flow,
      items: itemsOf(others),
      pointer: taken || { x, y },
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
    // What was placed freely in a card, such as a badge, stays free there and in the next one, also above rows in it.
    const areFree = sources.every(isPositioned);
    const own =
      candidates.find(({ isSource, location }) => isSource && (location ?? first.isSource)) ??
      candidates.find(({ layer }) => isLikeHome(layer));
    const home = !direct && areFree ? own : undefined;
    const neighbour = candidates.findLast(({ isNeighbour }) => isNeighbour);
    const row = direct ? neighbour?.isFlow && neighbour : !home && first.isLinedUp && first;
    const inserted = row && insertion(row, point, isCopy);
    if (inserted) return inserted;
    const takesFree = ({ location, isFlow, isSource, container }: Candidate) =>
      !location || (areFree && isSource) || (!isFlow && !/hidden/.test(styleOf(container).overflow));
    const chosen = home ?? neighbour ?? candidates.find(takesFree) ?? candidates.at(-1) ?? first;
    const isStatic = chosen.location && styleOf(chosen.container).position === 'static';
    return {
      ...chosen,
      kind: 'free',
      appendIndex: chosen.children.length,
      ensureRelativeId: isStatic ? chosen.location?.layer.id : undefined,
    };
  };
}

/** How many styles two layers have in common. */
function likeness(one: LayerNode, other: LayerNode): number {
  const stylesOf = ({ style, layout }: LayerNode) =>
    Object.entries({ ...style, ...layout }).map((entry) => JSON.stringify(entry));
  const others = new Set(stylesOf(other));
  return stylesOf(one).filter((style) => others.has(style)).length;
}

const isInFlow = ({ visible, style }: LayerNode) => visible !== false && style?.position !== 'absolute';

/** How much of a box something of this size would hide. */
function shareCovered(box: Box, { width, height }: Box): number {
  return (Math.min(width, box.width) * Math.min(height, box.height)) / (box.width * box.height);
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

/**
 * Where the pointer has to be for what is dragged over one of its neighbours to get that one's place,
 * by whichever corner it was taken hold of.
 */
function placeTaken(
  pointer: Point,
  items: readonly FlowItem[],
  isDragged: (item: FlowItem) => boolean,
  { reversed }: FlowAxis,
): Point | undefined {
  const isUnder = ({ rect: { left, top, width, height } }: FlowItem) =>
    pointer.x >= left && pointer.x <= left + width && pointer.y >= top && pointer.y <= top + height;
  const neighbour = items.find((item) => !isDragged(item) && isUnder(item));
  const from = items.findIndex(isDragged);
  if (!neighbour || from < 0) return undefined;
  const beyond = from < items.indexOf(neighbour) === reversed ? -1 : 1;
  return { x: centreX(neighbour.rect) + beyond, y: centreY(neighbour.rect) + beyond };
}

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
