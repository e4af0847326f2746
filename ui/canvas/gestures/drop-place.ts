import type { CanvasFrame, LayerNode, PageItem } from '@varnok/canvas-core/interface';
import { isFullBleedWrapper } from '../stage/click-targets';
import { type Point, unionBounds } from '../stage/viewport';
import { type Beside, type Container, type DraggedLayers, isInside, type LookAt } from './dragged-layers';

/** A container under the pointer. */
export interface Candidate extends Container {
  /** All that is dragged lies in this container already. */
  readonly isSource: boolean;
  /** How many layers it lies in. */
  readonly depth: number;
  /** What is dragged would change places with it, and goes into it only when that is asked for. */
  readonly isNeighbour: boolean;
  /** It fills its artboard. */
  readonly isFullBleed: boolean;
}

/** Where a release would put what is dragged: nowhere else, onto the page, or into a container. */
export type DropPlace =
  { readonly kind: 'stay' | 'page' } | { readonly kind: 'between' | 'free'; readonly into: Candidate };

export interface DropScene {
  readonly items: readonly PageItem[];
  readonly look: LookAt;
  /** Artboards that take nothing now. */
  readonly blocked: ReadonlySet<string>;
  readonly zoom: number;
}

interface Wish {
  /** Into the card under the pointer, or else to a free place. */
  readonly direct: boolean;
  /** The layers themselves stay where they are. */
  readonly isCopy: boolean;
  /** Where the pointer was when the drag began. */
  readonly start: Point;
}

/**
 * The first of these that fits:
 *
 * 1. What was placed freely stays free: in its card, as a badge does, in the next card too, and wherever it
 *    already lay over what is under it, as a word does that was written on a picture.
 * 2. A container that lines up its children gives it a place between them. Over a card like itself it gets
 *    that one's place. Words go into the card.
 * 3. Elsewhere it is placed freely.
 */
export function dropPlace(scene: DropScene, dragged: DraggedLayers, point: Point, wish: Wish): DropPlace {
  const { direct, isCopy, start } = wish;
  const found = containersAt(scene, dragged, point, direct);
  const [innermost] = found;
  const outermost = found.at(-1);
  if (!innermost || !outermost) return { kind: 'page' };
  const free = (into = found.find((target) => takesFree(target, dragged)) ?? outermost): DropPlace => ({
    kind: 'free',
    into,
  });
  if (direct) {
    const neighbour = found.findLast(({ isNeighbour }) => isNeighbour);
    if (!neighbour || !isFlow(neighbour) || !hasPlaces(neighbour, dragged, isCopy)) return free(neighbour);
    return { kind: 'between', into: neighbour };
  }
  if (dragged.areFree) {
    const home = homeIn(found, dragged);
    if (home) return free(home);
    // Words that were written on a card stay on it, also over a row that one doesn't see.
    const card = dragged.areTexts && found.find(({ layer, look }) => layer && look.hasGround);
    const seen = card || innermost;
    const isStillThere = containersAt(scene, dragged, start, false).some(({ id }) => id === seen.id);
    if (isStillThere) return dragged.canStay(point) ? { kind: 'stay' } : free();
  }
  const isLinedUp = linesUp(innermost, dragged, scene.look, point) && hasPlaces(innermost, dragged, isCopy);
  return isLinedUp ? { kind: 'between', into: innermost } : free();
}

/** The containers under the pointer: inner ones before those around them, upper ones before those beneath. */
function containersAt(
  { items, look: lookAt, blocked, zoom }: DropScene,
  dragged: DraggedLayers,
  point: Point,
  direct: boolean,
): Candidate[] {
  // One has to pull a little before a layer leaves its row.
  const pull = Math.max(8, Math.min(28, 14 * zoom)) / zoom;
  const found: Candidate[] = [];
  const consider = (target: Container, more: Pick<Candidate, 'depth' | 'isNeighbour' | 'isFullBleed'>): boolean => {
    if (!isInside(point, target.look.box, isOwnRow(target, dragged) ? pull : 0)) return false;
    found.push({ ...target, ...more, isSource: dragged.comeFrom(target) });
    return true;
  };
  const walk = (
    layers: readonly LayerNode[],
    frame: CanvasFrame | null,
    depth: number,
    around?: Container,
    outer?: Beside,
  ) => {
    for (const layer of layers) {
      if (layer.kind !== 'frame' || layer.visible === false || layer.locked || dragged.has(layer)) continue;
      const { id, children } = layer;
      const look = lookAt(id);
      const target = look && { id, frameId: frame?.id ?? null, parentId: id, layer, children, look };
      const beside = look ? dragged.passed(layer, look, around, outer, point, direct ? 0 : pull) : outer;
      if (target && dragged.mayGoInto(layer, target.look, beside, direct)) {
        const isFullBleed = isFullBleedWrapper({ frame, layer, list: layers });
        consider(target, { depth, isNeighbour: beside !== outer, isFullBleed });
      }
      // Children may stick out of their container.
      walk(children, frame, depth + 1, target, beside);
    }
  };
  for (const item of items) {
    if (item.kind === 'layer') {
      walk([item.layer], null, 0);
      continue;
    }
    const { frame } = item;
    const { id, children, visible, locked, lockedByAgent } = frame;
    const look = visible === false || locked || lockedByAgent || blocked.has(id) ? undefined : lookAt(id);
    const target = look && { id, frameId: id, parentId: null, children, look };
    if (target && consider(target, { depth: 0, isNeighbour: false, isFullBleed: false })) {
      walk(children, frame, 1, target);
    }
  }
  // Later ones are painted over earlier ones.
  return found.toReversed().sort((a, b) => b.depth - a.depth);
}

const isFlow = ({ look }: Container) => look.display !== 'plain';

/** Whether they are lined up in it now. In a plain container sections follow one another too. */
function isOwnRow(target: Container, dragged: DraggedLayers): boolean {
  const hasOthers = () => dragged.othersIn(target).length > 0;
  return dragged.comeFrom(target) && (isFlow(target) || (dragged.areInFlow && hasOthers()));
}

/**
 * A plain container does it for sections that are dragged over their like. A plain card does it for words, and for
 * all that would else hide what stands there.
 */
function linesUp(target: Container, dragged: DraggedLayers, look: LookAt, point: Point): boolean {
  if (isFlow(target) || isOwnRow(target, dragged)) return true;
  const others = dragged.othersIn(target);
  if (others.some((child) => dragged.changePlacesWith(child, target, point))) return true;
  const taken = unionBounds(others.flatMap(({ id }) => look(id)?.box ?? []));
  if (!target.layer || !taken || !dragged.areInFlow) return false;
  return dragged.areTexts || isInside(point, taken);
}

/** The card that a free layer lies in, or one made like it. One that lies in the artboard itself may go into a card. */
function homeIn(found: readonly Candidate[], dragged: DraggedLayers): Candidate | undefined {
  const own = found.find(({ isSource, layer }, at) => isSource && (layer || at === 0));
  return own ?? found.find(({ layer }) => dragged.isLikeHome(layer));
}

/** A row has no free places, and what is cut off could not be seen. */
function takesFree(target: Candidate, dragged: DraggedLayers): boolean {
  if (!target.layer || (dragged.areFree && target.isSource)) return true;
  return !isFlow(target) && !target.look.cutsOff;
}

/** Where the dragged layers are all that a container has, there is nothing to be placed between. */
function hasPlaces({ children, isSource, isFullBleed }: Candidate, dragged: DraggedLayers, isCopy: boolean): boolean {
  return !(isSource || isFullBleed) || children.some((child) => isCopy || !dragged.has(child));
}
