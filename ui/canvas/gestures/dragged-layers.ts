import { type Box, type LayerLocation, type LayerNode, parentIdOf } from '@varnok/canvas-core/interface';
import { hasGround } from '../stage/measured-box';
import type { StageElements } from '../stage/stage-elements';
import type { Point } from '../stage/viewport';
import { isPositioned, outwards } from '../state/tree-queries';

/** An artboard, or a layer that holds others. */
export interface Container {
  readonly frameId: string | null;
  /** Null for an artboard. */
  readonly parentId: string | null;
  /** Absent for an artboard. */
  readonly layer?: LayerNode;
  readonly container: Element;
  readonly children: readonly LayerNode[];
}

type Place = Pick<Container, 'frameId' | 'parentId'>;

/** The layer lies in this container already, not deeper. */
export function liesIn(layer: LayerLocation, { frameId, parentId }: Place): boolean {
  return frameId === (layer.frame?.id ?? null) && parentId === parentIdOf(layer);
}

export const isInFlow = ({ visible, style }: LayerNode) => visible !== false && style?.position !== 'absolute';

/** What is dragged, and how it stands to the layers that it is dragged over. */
export class DraggedLayers {
  /** All have a place of their own. */
  readonly areFree: boolean;
  /** None has: they stand where their row or column puts them. */
  readonly areInFlow: boolean;
  readonly #sources: readonly LayerLocation[];
  readonly #ids: ReadonlySet<string>;
  /** All that they lie in. */
  readonly #around: ReadonlySet<string>;
  readonly #elements: StageElements;
  /** As large as they were when the drag began. */
  readonly #sizes: readonly Box[];

  constructor(sources: readonly LayerLocation[], elements: StageElements) {
    this.#sources = sources;
    this.#ids = new Set(sources.map(({ layer }) => layer.id));
    this.#around = new Set(sources.flatMap((source) => Array.from(outwards(source), ({ id }) => id)));
    this.#elements = elements;
    this.#sizes = sources.flatMap(({ layer }) => elements.boxOf(layer.id) ?? []);
    this.areFree = sources.every(isPositioned);
    this.areInFlow = sources.every((source) => !isPositioned(source));
  }

  /** The one layer that holds them all. */
  get home() {
    const [first] = this.#sources;
    const layer = first?.parent?.layer;
    const isCommon = this.#sources.every(({ list }) => list === first?.list);
    return layer && isCommon ? { layer, frameId: first.frame?.id ?? null } : undefined;
  }

  /** The longest side of any of them. */
  get reach(): number {
    return Math.max(0, ...this.#sizes.flatMap(({ width, height }) => [width, height]));
  }

  has({ id }: LayerNode): boolean {
    return this.#ids.has(id);
  }

  /** All of them lie in this container. */
  comeFrom(place: Place): boolean {
    const [first] = this.#sources;
    return first !== undefined && liesIn(first, place) && this.#sources.every(({ list }) => list === first.list);
  }

  /** It is the container that they come out of, or made like it, as the columns of a board are. */
  isLikeHome(container: LayerNode | undefined): boolean {
    if (!container) return false;
    return this.#sources.every(({ layer, parent }) => {
      const home = parent?.layer;
      return home && likeness(container, home) > Math.max(likeness(container, layer), likeness(home, home) / 2);
    });
  }

  /** What stays in the container's rows or columns. */
  othersIn({ children }: Pick<Container, 'children'>): LayerNode[] {
    return children.filter((child) => !this.has(child) && isInFlow(child));
  }

  /**
   * Whether the pointer is over their like. Cards and sections change places with it: they don't go into
   * one another, where nobody would see them.
   */
  changePlacesWith(layer: LayerNode, around: Container, point: Point): boolean {
    const box = layer.kind === 'frame' && !this.#around.has(layer.id) ? this.#elements.boxOf(layer.id) : undefined;
    if (!box || !isInside(point, box)) return false;
    const isTheirRow = this.areInFlow && this.comeFrom(around);
    if (!isTheirRow) return this.#wouldHide(layer, box, around);
    return this.#hardlyFitInto(box, around.container) && !this.#isGroupOfLike(layer, around.container);
  }

  /** For one that stands in the same row or column. In a grid all are alike. */
  #hardlyFitInto(box: Box, row: Element): boolean {
    const { display, flexDirection } = getComputedStyle(row);
    if (display.includes('grid')) return true;
    const across = display.includes('flex') && flexDirection.startsWith('row') ? 'height' : 'width';
    const fits = ({ width, height }: Box) => width < box.width - 1 && height < box.height - 1;
    return this.#sizes.some((size) => !fits(size) || size[across] > box[across] * 0.6);
  }

  /** Several like them in a row within the row: one doesn't see the group, and means the place of one in it. */
  #isGroupOfLike(layer: LayerNode, row: Element): boolean {
    const element = this.#elements.layerElement(layer.id);
    if (!element || layer.kind !== 'frame' || layer.children.length < 2) return false;
    const [style, { display, flexDirection }] = [getComputedStyle(element), getComputedStyle(row)];
    if (hasGround(style) || style.display !== display || style.flexDirection !== flexDirection) return false;
    return layer.children.every((child) => {
      const box = child.kind === 'frame' ? this.#elements.boxOf(child.id) : undefined;
      return box !== undefined && this.#sizes.every((size) => isAlike(size, box));
    });
  }

  /** For one in another container, unless it takes layers of their kind, as the next column of a board does. */
  #wouldHide(layer: LayerNode, box: Box, around: Container): boolean {
    const areContainers = this.#sources.every((source) => source.layer.kind === 'frame');
    // What is alone in an artboard holds all the rest.
    const isOneOfSeveral = this.othersIn(around).length > 1 || this.isLikeHome(around.layer);
    if (!areContainers || !isOneOfSeveral || this.isLikeHome(layer)) return false;
    return this.#sizes.some(({ width, height }) => {
      const hidden = Math.min(width, box.width) * Math.min(height, box.height);
      return hidden > (box.width * box.height) / 2;
    });
  }
}

function isAlike(a: Box, b: Box): boolean {
  const common = Math.min(a.width, b.width) * Math.min(a.height, b.height);
  return common > Math.max(a.width, b.width) * Math.max(a.height, b.height) * 0.6;
}

/** How many styles two layers have in common. */
function likeness(one: LayerNode, other: LayerNode): number {
  const stylesOf = ({ style, layout }: LayerNode) =>
    Object.entries({ ...style, ...layout }).map((entry) => JSON.stringify(entry));
  const others = new Set(stylesOf(other));
  return stylesOf(one).filter((style) => others.has(style)).length;
}

/** Up to the edge, or a margin beyond it. */
export function isInside({ x, y }: Point, box: Box, margin = 0): boolean {
  return (
    x >= box.x - margin && x <= box.x + box.width + margin && y >= box.y - margin && y <= box.y + box.height + margin
  );
}
