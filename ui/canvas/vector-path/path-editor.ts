import type { PathLayerNode, PathPrimitive } from '@varnok/canvas-core/interface';
import { createStore, type StoreApi } from 'zustand';
import type { Point } from '../stage/viewport';
import {
  addPoint,
  applied,
  inverted,
  type Matrix,
  matrixOf,
  movePoints,
  type Outline,
  outlineOf,
  removePoints,
  segmentsOf,
  withOutline,
} from './path-points';

export type PathTool = 'cursor' | 'bend';

interface PathState {
  readonly shapes: readonly PathPrimitive[];
  /** The shape whose points are shown; -1 when none has points that can be edited. */
  readonly current: number;
  /** Points of that shape. */
  readonly chosen: ReadonlySet<number>;
  readonly tool: PathTool;
  readonly past: readonly (readonly PathPrimitive[])[];
  readonly future: readonly (readonly PathPrimitive[])[];
}

/** Where a path's drawing lies in its own units. */
export interface ViewBox {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

function readViewBox(text: string): ViewBox {
  const sides = text
    .trim()
    .split(/[\s,]+/)
    .map(Number);
  const [x, y, width, height] = sides as [number, number, number, number];
  const isBox = sides.length === 4 && sides.every(Number.isFinite) && width > 0 && height > 0;
  return isBox ? { x, y, width, height } : { x: 0, y: 0, width: 24, height: 24 };
}

/** The shapes of a path layer while one edits them, with a history of their own. */
export class PathEditor {
  readonly store: StoreApi<PathState>;
  readonly box: ViewBox;
  readonly #before: readonly PathPrimitive[];
  /** Arrow keys move by so much of the drawing. */
  readonly step: number;

  constructor({ primitives, viewBox }: Pick<PathLayerNode, 'primitives' | 'viewBox'>) {
    this.#before = primitives;
    this.box = readViewBox(viewBox);
    this.step = 10 ** Math.floor(Math.log10(Math.max(this.box.width, this.box.height) / 100));
    this.store = createStore<PathState>(() => ({
      shapes: primitives,
      current: primitives.findIndex((shape) => outlineOf(shape) !== undefined),
      chosen: new Set([0]),
      tool: 'cursor',
      past: [],
      future: [],
    }));
  }

  /** What has become of the shapes; nothing when all are as they were. */
  get result(): readonly PathPrimitive[] | undefined {
    const { shapes } = this.store.getState();
    return shapes.length === this.#before.length && shapes.every((shape, at) => shape === this.#before[at])
      ? undefined
      : shapes;
  }

  get outline(): Outline | undefined {
    const { shapes, current } = this.store.getState();
    const shape = shapes[current];
    return shape && outlineOf(shape);
  }

  /** From the current shape's units to those of the drawing. */
  get matrix(): Matrix {
    const { shapes, current } = this.store.getState();
    return matrixOf(shapes[current]?.attrs.transform);
  }

  /** A distance in the drawing, in the shape's units. */
  toShape(by: Point): Point {
    const [a, b, c, d] = inverted(this.matrix);
    return applied([a, b, c, d, 0, 0], by);
  }

  selectTool(tool: PathTool) {
    this.store.setState({ tool });
  }

  selectShape(current: number) {
    const shape = this.store.getState().shapes[current];
    if (shape && outlineOf(shape)) this.store.setState({ current, chosen: new Set() });
  }

  choose(points: Iterable<number>) {
    this.store.setState({ chosen: new Set(points) });
  }

  /** Puts another outline in place of the current one. What `goesOn` is undone together with the change before. */
  change(outline: Outline, { goesOn = false, chosen }: { goesOn?: boolean; chosen?: Iterable<number> } = {}) {
    const { shapes, current, past, chosen: last } = this.store.getState();
    const shape = shapes[current];
    if (!shape) return;
    const [a, b, c, d] = this.matrix;
    const scale = Math.sqrt(Math.abs(a * d - b * c)) || 1;
    const size = Math.max(this.box.width, this.box.height) / scale;
    // A ten-thousandth of the drawing is less than anybody sees.
    const decimals = Math.min(8, Math.max(0, 4 - Math.floor(Math.log10(size))));
    const next =
      outline.points.length > 0
        ? shapes.with(current, withOutline(shape, outline, decimals))
        : shapes.toSpliced(current, 1);
    this.store.setState({
      shapes: next,
      current: outline.points.length > 0 ? current : next.findIndex((one) => outlineOf(one) !== undefined),
      chosen: chosen ? new Set(chosen) : last,
      past: goesOn ? past : [...past, shapes],
      future: [],
    });
  }

  move(by: Point) {
    const { outline } = this;
    const { chosen } = this.store.getState();
    if (outline && chosen.size > 0) this.change(movePoints(outline, chosen, this.toShape(by)));
  }

  remove() {
    const { outline } = this;
    const { chosen } = this.store.getState();
    if (outline && chosen.size > 0) this.change(removePoints(outline, chosen), { chosen: [] });
  }

  /** A point in the middle behind each chosen one. */
  addBehind() {
    const { outline } = this;
    const [first] = this.store.getState().chosen;
    const segment = outline && segmentsOf(outline.contours).find(({ from }) => from === first);
    if (!segment) return;
    const added = addPoint(outline, segment, 0.5);
    this.change(added.outline, { chosen: [added.index] });
  }

  /** To the next or last point, for the keyboard. */
  chooseBeside(by: 1 | -1) {
    const count = this.outline?.points.length ?? 0;
    const [first = by > 0 ? -1 : 0] = this.store.getState().chosen;
    if (count > 0) this.choose([(first + by + count) % count]);
  }

  undo() {
    const { shapes, past, future } = this.store.getState();
    const last = past.at(-1);
    if (last) this.#show(last, past.slice(0, -1), [...future, shapes]);
  }

  redo() {
    const { shapes, past, future } = this.store.getState();
    const next = future.at(-1);
    if (next) this.#show(next, [...past, shapes], future.slice(0, -1));
  }

  #show(shapes: PathState['shapes'], past: PathState['past'], future: PathState['future']) {
    const { current } = this.store.getState();
    const shape = shapes[current];
    const isThere = shape !== undefined && outlineOf(shape) !== undefined;
    this.store.setState({
      shapes,
      past,
      future,
      current: isThere ? current : shapes.findIndex((one) => outlineOf(one) !== undefined),
      chosen: new Set(),
    });
  }
}
