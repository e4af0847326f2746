import { type Box, type LayerLocation, type LayerNode, parentIdOf } from '@varnok/canvas-core/interface';
import type { Point } from '../stage/viewport';
import { isInFlow, isPositioned, outwards } from '../state/tree-queries';

/** All that a drag has to know of how a layer or artboard is drawn. */
export interface Look {
  /** In the world, as it was when the drag began. */
  readonly box: Box;
  /** How it lines up what is in it. In a plain one that follows as paragraphs do. */
  readonly display: 'row' | 'column' | 'grid' | 'plain';
  /** What is in it stands one below the other. */
  readonly isStack: boolean;
  /** One sees the container itself, not only what is in it. */
  readonly hasGround: boolean;
  readonly cutsOff: boolean;
  /** How many lines of its text there is room for. */
  readonly lines: number;
}

/** Nothing for what isn't drawn or takes no room. */
export type LookAt = (id: string) => Look | undefined;

/** An artboard, or a layer that holds others. */
export interface Container {
  readonly id: string;
  readonly frameId: string | null;
  /** Null for an artboard. */
  readonly parentId: string | null;
  /** Absent for an artboard. */
  readonly layer?: LayerNode;
  readonly children: readonly LayerNode[];
  readonly look: Look;
}

type Place = Pick<Container, 'frameId' | 'parentId'>;

/** The layer lies in this container already, not deeper. */
export function liesIn(layer: LayerLocation, { frameId, parentId }: Place): boolean {
  return frameId === (layer.frame?.id ?? null) && parentId === parentIdOf(layer);
}

/** What stands beside dragged layers: they are dragged past it, but words go into a card. */
export type Beside = 'neighbour' | 'card';

/** What is dragged, and how it stands to the layers that it is dragged over. */
export class DraggedLayers {
  /** All have a place of their own. */
  readonly areFree: boolean;
  /** None has: they stand where their row or column puts them. */
  readonly areInFlow: boolean;
  readonly areTexts: boolean;
  readonly areContainers: boolean;
  readonly #sources: readonly LayerLocation[];
  readonly #ids: ReadonlySet<string>;
  /** All that they lie in. */
  readonly #around: ReadonlySet<string>;
  readonly #look: LookAt;
  /** As large as they were when the drag began. */
  readonly #boxes: readonly Box[];

  constructor(sources: readonly LayerLocation[], look: LookAt) {
    this.#sources = sources;
    this.#ids = new Set(sources.map(({ layer }) => layer.id));
    this.#around = new Set(sources.flatMap((source) => Array.from(outwards(source), ({ id }) => id)));
    this.#look = look;
    this.#boxes = sources.flatMap(({ layer }) => look(layer.id)?.box ?? []);
    this.areFree = sources.every(isPositioned);
    this.areInFlow = sources.every((source) => !isPositioned(source));
    this.areTexts = sources.every(({ layer }) => layer.kind === 'text');
    this.areContainers = sources.every(({ layer }) => layer.kind === 'frame');
  }

  /**
   * Whether they may keep their containers at a point: while they touch them, as a seal does that sticks out
   * of its picture, and lie hidden beyond no edge.
   */
  canStay(point: Point): boolean {
    const reach = Math.max(0, ...this.#boxes.flatMap(({ width, height }) => [width, height]));
    return this.#sources.every(({ frame, parent }) => {
      const home = parent ? this.#look(parent.layer.id) : frame && this.#look(frame.id);
      return home && isInside(point, home.box, home.cutsOff ? 0 : reach);
    });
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
    const look = layer.kind === 'frame' && !this.#around.has(layer.id) ? this.#look(layer.id) : undefined;
    if (!look || !isInside(point, look.box)) return false;
    const isTheirRow = this.areInFlow && this.comeFrom(around);
    if (!isTheirRow) return this.#wouldHide(layer, look.box, around);
    if (this.areTexts) return true;
    return this.#hardlyFitInto(look.box, around.look) && !this.#isGroupOfLike(layer, look, around.look);
  }

  /**
   * What they come past on their way into a layer, if it or something around it stands beside them. Near the far
   * side of a card the pointer is on its way out again.
   */
  passed(
    layer: LayerNode,
    look: Look,
    around: Container | undefined,
    outer: Beside | undefined,
    point: Point,
    margin: number,
  ): Beside | undefined {
    const beside = outer ?? (around && this.changePlacesWith(layer, around, point) ? 'neighbour' : undefined);
    const [from] = this.#boxes;
    if (!beside || !from || !this.areTexts || !look.hasGround || !hasRoom(layer, look)) return beside;
    return isLeaving(point, look.box, from, margin) ? beside : 'card';
  }

  /** Words never go into a button or a field, and of what stands beside them only into the lines of cards. */
  mayGoInto(layer: LayerNode, look: Look, beside: Beside | undefined, direct: boolean): boolean {
    if (this.#around.has(layer.id)) return true;
    if (!direct && this.#overlook(look)) return false;
    if (!this.areTexts) return !beside || direct;
    const isOpen = !look.hasGround || hasRoom(layer, look);
    return isOpen && (!beside || (beside === 'card' && look.isStack));
  }

  /** One doesn't see the row of a price and a button, and means the card: for a line of words, or what is far higher. */
  #overlook({ hasGround, display, box }: Look): boolean {
    if (hasGround || display !== 'row' || !this.areInFlow) return false;
    const areLines =
      this.areTexts && this.#sources.every(({ parent }) => parent && this.#look(parent.layer.id)?.isStack);
    return areLines || this.#boxes.some(({ height }) => height > 2 * box.height);
  }

  /** For one that stands in the same row or column. In a grid all are alike. */
  #hardlyFitInto(box: Box, { display }: Look): boolean {
    if (display === 'grid') return true;
    const across = display === 'row' ? 'height' : 'width';
    const fits = ({ width, height }: Box) => width < box.width - 1 && height < box.height - 1;
    return this.#boxes.some((size) => !fits(size) || size[across] > box[across] * 0.6);
  }

  /** Several like them in a row within the row: one doesn't see the group, and means the place of one in it. */
  #isGroupOfLike(layer: LayerNode, { hasGround, display }: Look, row: Look): boolean {
    if (layer.kind !== 'frame' || layer.children.length < 2 || hasGround || display !== row.display) return false;
    return layer.children.every((child) => {
      const box = child.kind === 'frame' ? this.#look(child.id)?.box : undefined;
      return box !== undefined && this.#boxes.every((size) => isAlike(size, box));
    });
  }

  /** For one in another container, unless it takes layers of their kind, as the next column of a board does. */
  #wouldHide(layer: LayerNode, box: Box, around: Container): boolean {
    // What is alone in an artboard holds all the rest.
    const isOneOfSeveral = this.othersIn(around).length > 1 || this.isLikeHome(around.layer);
    if (!this.areContainers || !isOneOfSeveral || this.isLikeHome(layer)) return false;
    return this.#boxes.some(({ width, height }) => {
      const hidden = Math.min(width, box.width) * Math.min(height, box.height);
      return hidden > (box.width * box.height) / 2;
    });
  }
}

function isAlike(a: Box, b: Box): boolean {
  const common = Math.min(a.width, b.width) * Math.min(a.height, b.height);
  return common > Math.max(a.width, b.width) * Math.max(a.height, b.height) * 0.6;
}

/** For several lines, as in a card. */
const hasRoom = ({ tag }: LayerNode, { lines }: Look) => lines > 1.5 && tag !== 'button';

/** Whether a point lies at the side of a box that is turned away from another one. */
function isLeaving(point: Point, box: Box, from: Box, margin: number): boolean {
  return (['x', 'y'] as const).some((axis) => {
    const size = axis === 'x' ? 'width' : 'height';
    const [start, end] = [box[axis], box[axis] + box[size]];
    const edge = Math.min(margin, box[size] / 4);
    if (from[axis] + from[size] <= start) return point[axis] > end - edge;
    return from[axis] >= end && point[axis] < start + edge;
  });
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
