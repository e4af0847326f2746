import { getPageItems, type LayerLocation, type LayerNode } from '@varnok/canvas-core/interface';
import { hasGround } from '../stage/measured-box';
import type { Point } from '../stage/viewport';
import type { CanvasParts } from '../state/canvas-state';
import { isInFlow } from '../state/tree-queries';
import { DraggedLayers, type Look } from './dragged-layers';
import { type Candidate, type DropScene, dropPlace } from './drop-place';
import { flowAxis, flowInsertion, type InsertionBar, overNeighbour, placesAround } from './flow-insertion';

interface TargetContainer extends Candidate {
  readonly container: Element;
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

/** Reads from the stage what decides where dragged layers drop, and shows their place in a row. */
export class DropFinder {
  readonly #canvas: CanvasParts;
  readonly #dragged: DraggedLayers;
  readonly #blockedFrames: ReadonlySet<string>;
  readonly #looks = new Map<string, Look>();
  readonly #start: Point;

  constructor(
    canvas: CanvasParts,
    sources: readonly LayerLocation[],
    blockedFrames: ReadonlySet<string>,
    start: Point,
  ) {
    this.#canvas = canvas;
    this.#blockedFrames = blockedFrames;
    this.#dragged = new DraggedLayers(sources, this.#look);
    this.#start = start;
  }

  /** Nothing where they only shift within their containers. */
  find(point: Point, direct: boolean, isCopy: boolean): DropTarget | undefined {
    const scene = this.#scene();
    const place = dropPlace(scene, this.#dragged, point, { direct, isCopy, start: this.#start });
    if (place.kind === 'stay') return undefined;
    const container = 'into' in place ? this.#elementOf(place.into.id) : undefined;
    if (!('into' in place) || !container) return { kind: 'page', appendIndex: scene.items.length };
    const target = { ...place.into, container };
    return place.kind === 'between' ? this.#placeBetween(target, point, isCopy) : placeFreely(target);
  }

  #scene(): DropScene {
    const [page] = this.#canvas.store.getState().doc?.pages ?? [];
    const { zoom } = this.#canvas.live.shown;
    return { items: page ? getPageItems(page) : [], look: this.#look, blocked: this.#blockedFrames, zoom };
  }

  #elementOf(id: string): Element | undefined {
    const { elements } = this.#canvas;
    return elements.frameContent(id) ?? elements.layerElement(id);
  }

  readonly #look = (id: string): Look | undefined => {
    const box = this.#canvas.elements.boxOf(id);
    const known = this.#looks.get(id);
    // Measured anew after a change of the document.
    if (known && known.box === box) return known;
    const element = this.#elementOf(id);
    if (!element || !box || box.width * box.height === 0) return undefined;
    const look = { box, ...lookOf(element) };
    this.#looks.set(id, look);
    return look;
  };

  #placeBetween(target: TargetContainer, point: Point, isCopy: boolean): DropTarget {
    const { elements } = this.#canvas;
    const { children, isSource, container, look } = target;
    const stays = (child: LayerNode) => isCopy || !this.#dragged.has(child);
    const items = children.flatMap((child, index) => {
      const rect = isInFlow(child) ? elements.stageRectOf(child.id) : undefined;
      return rect ? [{ index, rect, stays: stays(child) }] : [];
    });
    const flow = flowAxis(getComputedStyle(container), items);
    const { left: x, top: y } = elements.toStageRect({ ...point, width: 0, height: 0 });
    const others = placesAround({ x, y }, items, flow);
    const moved = isSource && this.#dragged.areInFlow ? items.find((item) => !item.stays) : undefined;
    const { index, indicator } = flowInsertion({
      ...flow,
      items: others,
      pointer: moved ? overNeighbour({ x, y }, others, moved, flow) : { x, y },
      container: elements.toStageRect(look.box),
    });
    return { ...target, kind: 'flow', nextId: children.slice(index).find(stays)?.id, indicator };
  }
}

function lookOf(element: Element): Omit<Look, 'box'> {
  const style = getComputedStyle(element);
  const { display, flexDirection, gridTemplateColumns, overflow, lineHeight, fontSize } = style;
  const isGrid = display.includes('grid');
  const isFlex = display.includes('flex');
  const isColumn = flexDirection.startsWith('column');
  const room = element.clientHeight - Number.parseFloat(style.paddingTop) - Number.parseFloat(style.paddingBottom);
  return {
    display: isGrid ? 'grid' : isFlex ? (isColumn ? 'column' : 'row') : 'plain',
    isStack: isGrid ? !gridTemplateColumns.includes(' ') : isFlex ? isColumn : !/^(?:inline|table(?!-c))/.test(display),
    hasGround: hasGround(style),
    cutsOff: /hidden|clip/.test(overflow),
    lines: room / (Number.parseFloat(lineHeight) || Number.parseFloat(fontSize) * 1.35),
  };
}

function placeFreely(target: TargetContainer): DropTarget {
  const { layer, container, children } = target;
  const isStatic = layer && getComputedStyle(container).position === 'static';
  return { ...target, kind: 'free', appendIndex: children.length, ensureRelativeId: isStatic ? layer.id : undefined };
}
