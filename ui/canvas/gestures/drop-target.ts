import {
  type Box,
  type CanvasFrame,
  findLayerInDoc,
  getPageItems,
  type LayerLocation,
  type LayerNode,
} from '@varnok/canvas-core/interface';
import { isFullBleedWrapper } from '../stage/click-targets';
import type { Point } from '../stage/viewport';
import type { CanvasParts } from '../state/canvas-state';
import { type Container, DraggedLayers, isInFlow, isInside } from './dragged-layers';
import { flowAxis, flowInsertion, type InsertionBar, overNeighbour } from './flow-insertion';

interface TargetContainer extends Container {
  readonly containerBox: Box;
  /** All that is dragged lies in this container already. */
  readonly isSource: boolean;
}

/** Where a release would put what is dragged. */
export type DropTarget =
  | { readonly kind: 'page'; readonly appendIndex: number }
  | (TargetContainer & {
      readonly kind: 'flow';
      /** The child before which the layers go; nothing for the end. */
      readonly nextId: string | undefined;
      readonly indicator: InsertionBar;
    })
  | (TargetContainer & {
      readonly kind: 'free';
      readonly appendIndex: number;
      /** A container that has to be positioned before something can be placed in it. */
      readonly ensureRelativeId: string | undefined;
    });

interface Candidate extends TargetContainer {
  /** How many layers it lies in. */
  readonly depth: number;
  /** What is dragged would change places with it, and goes into it only when that is asked for. */
  readonly isNeighbour: boolean;
}

/** Finds where dragged layers would drop. All boxes are those measured when the drag began. */
export class DropFinder {
  readonly #canvas: CanvasParts;
  readonly #dragged: DraggedLayers;
  readonly #blockedFrames: ReadonlySet<string>;
  /** What the pointer was over when the drag began. */
  readonly #left: ReadonlySet<Element>;

  constructor(
    canvas: CanvasParts,
    sources: readonly LayerLocation[],
    blockedFrames: ReadonlySet<string>,
    start: Point,
  ) {
    this.#canvas = canvas;
    this.#dragged = new DraggedLayers(sources, canvas.elements);
    this.#blockedFrames = blockedFrames;
    this.#left = new Set(this.#containersAt(start, false).map(({ container }) => container));
  }

  /**
   * The first of these that fits:
   *
   * 1. What was placed freely stays free: in its card, as a badge does, in the next card too, and wherever it
   *    already lay over what is under it, as a word does that was written on a picture.
   * 2. A container that lines up its children gives it a place between them. Over a card like itself it gets
   *    that one's place.
   * 3. Elsewhere it is placed freely.
   *
   * With `direct` it goes into the card like itself, or else to a free place. Copies leave the layers
   * themselves where they are.
   */
  find(point: Point, direct: boolean, isCopy: boolean): DropTarget {
    const found = this.#containersAt(point, direct);
    const [innermost] = found;
    const outermost = found.at(-1);
    if (!innermost || !outermost) return { kind: 'page', appendIndex: this.#pageItems().length };
    const freePlace = found.find((target) => this.#takesFree(target)) ?? outermost;
    if (direct) {
      const neighbour = found.findLast(({ isNeighbour }) => isNeighbour);
      const between = neighbour && isFlow(neighbour) && this.#placeBetween(neighbour, point, isCopy);
      return between || placeFreely(neighbour ?? freePlace);
    }
    const home = this.#dragged.areFree && this.#homeIn(found);
    if (home) return placeFreely(home);
    if (this.#dragged.areFree && this.#left.has(innermost.container))
      return placeFreely(this.#ownHome(point) ?? freePlace);
    const between = this.#linesUp(innermost, point) && this.#placeBetween(innermost, point, isCopy);
    return between || placeFreely(freePlace);
  }

  #pageItems() {
    const [page] = this.#canvas.store.getState().doc?.pages ?? [];
    return page ? getPageItems(page) : [];
  }

  /** The containers under the pointer: inner ones before those around them, upper ones before those beneath. */
  #containersAt(point: Point, direct: boolean): Candidate[] {
    const { elements, live } = this.#canvas;
    const { zoom } = live.shown;
    // One has to pull a little before a layer leaves its row.
    const pull = Math.max(8, Math.min(28, 14 * zoom)) / zoom;
    const found: Candidate[] = [];
    const consider = (target: Container, id: string, depth: number, isNeighbour = false): boolean => {
      const containerBox = elements.boxOf(id);
      if (!containerBox || containerBox.width * containerBox.height === 0) return false;
      if (!isInside(point, containerBox, this.#isOwnRow(target) ? pull : 0)) return false;
      found.push({ ...target, containerBox, isSource: this.#dragged.comeFrom(target), depth, isNeighbour });
      return true;
    };
    const walk = (layers: readonly LayerNode[], frameId: string | null, depth: number, around?: Container) => {
      for (const layer of layers) {
        if (layer.kind !== 'frame' || layer.visible === false || layer.locked || this.#dragged.has(layer)) continue;
        const isNeighbour = around !== undefined && this.#dragged.changePlacesWith(layer, around, point);
        const { id, children } = layer;
        const container = elements.layerElement(id);
        if (!container || (isNeighbour && !direct)) continue;
        const target = { frameId, parentId: id, layer, container, children };
        consider(target, id, depth, isNeighbour);
        // Children may stick out of their container.
        walk(children, frameId, depth + 1, target);
      }
    };
    const enter = ({ id, children, visible, locked, lockedByAgent }: CanvasFrame) => {
      const container = elements.frameContent(id);
      if (!container || visible === false || locked || lockedByAgent || this.#blockedFrames.has(id)) return;
      const target = { frameId: id, parentId: null, container, children };
      if (consider(target, id, 0)) walk(children, id, 1, target);
    };
    for (const item of this.#pageItems()) {
      if (item.kind === 'frame') enter(item.frame);
      else walk([item.layer], null, 0);
    }
    // Later ones are painted over earlier ones.
    return found.toReversed().sort((a, b) => b.depth - a.depth);
  }

  /** Whether they are lined up in it now. In a plain container sections follow one another too. */
  #isOwnRow(target: Container): boolean {
    const { areInFlow } = this.#dragged;
    const hasOthers = () => this.#dragged.othersIn(target).length > 0;
    return this.#dragged.comeFrom(target) && (isFlow(target) || (areInFlow && hasOthers()));
  }

  /** A plain container does it for sections that are dragged over their like. */
  #linesUp(target: Container, point: Point): boolean {
    const isOverLike = () =>
      this.#dragged.othersIn(target).some((child) => this.#dragged.changePlacesWith(child, target, point));
    return isFlow(target) || this.#isOwnRow(target) || isOverLike();
  }

  /** The card that a free layer lies in, or one made like it. One that lies in the artboard itself may go into a card. */
  #homeIn(found: readonly Candidate[]): Candidate | undefined {
    const own = found.find(({ isSource, layer }, at) => isSource && (layer || at === 0));
    return own ?? found.find(({ layer }) => this.#dragged.isLikeHome(layer));
  }

  /** The card that free layers lie in, as long as they may still touch it: a seal sticks out of its picture. */
  #ownHome(point: Point): Candidate | undefined {
    const { home, reach } = this.#dragged;
    const containerBox = home && this.#canvas.elements.boxOf(home.layer.id);
    const container = home && this.#canvas.elements.layerElement(home.layer.id);
    if (!container || !containerBox || !isInside(point, containerBox, reach) || cutsOff(container)) return undefined;
    const { layer, frameId } = home;
    const { children } = layer;
    return {
      frameId,
      parentId: layer.id,
      layer,
      container,
      children,
      containerBox,
      isSource: true,
      depth: 0,
      isNeighbour: false,
    };
  }

  /** A row has no free places, and what is cut off could not be seen. */
  #takesFree(target: Candidate): boolean {
    if (!target.layer || (this.#dragged.areFree && target.isSource)) return true;
    return !isFlow(target) && !cutsOff(target.container);
  }

  /** Nothing where the dragged layers are all that the container has. */
  #placeBetween(target: Candidate, point: Point, isCopy: boolean): DropTarget | undefined {
    const { elements } = this.#canvas;
    const { children, isSource, container, containerBox } = target;
    const stays = (child: LayerNode) => isCopy || !this.#dragged.has(child);
    if (!children.some(stays) && (isSource || this.#isFullBleed(target))) return undefined;
    const items = children.flatMap((child, index) => {
      const rect = isInFlow(child) ? elements.stageRectOf(child.id) : undefined;
      return rect ? [{ index, rect, stays: stays(child) }] : [];
    });
    const others = items.filter((item) => item.stays);
    const flow = flowAxis(getComputedStyle(container), items);
    const { left: x, top: y } = elements.toStageRect({ ...point, width: 0, height: 0 });
    const moved = isSource && this.#dragged.areInFlow ? items.find((item) => !item.stays) : undefined;
    const { index, indicator } = flowInsertion({
      ...flow,
      items: others,
      pointer: moved ? overNeighbour({ x, y }, others, moved, flow) : { x, y },
      container: elements.toStageRect(containerBox),
    });
    return { ...target, kind: 'flow', nextId: children.slice(index).find(stays)?.id, indicator };
  }

  #isFullBleed({ layer }: Container): boolean {
    const { doc } = this.#canvas.store.getState();
    const location = doc && layer && findLayerInDoc(doc, layer.id);
    return location ? isFullBleedWrapper(location) : false;
  }
}

const cutsOff = (container: Element) => /hidden/.test(getComputedStyle(container).overflow);
const isFlow = ({ container }: Container) => /flex|grid/.test(getComputedStyle(container).display);

function placeFreely(target: Candidate): DropTarget {
  const { layer, container, children } = target;
  const isStatic = layer && getComputedStyle(container).position === 'static';
  return { ...target, kind: 'free', appendIndex: children.length, ensureRelativeId: isStatic ? layer.id : undefined };
}
