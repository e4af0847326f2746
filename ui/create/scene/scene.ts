import type { CreateEdge } from '@varnok/desktop/shared/service-records';
import type { Point } from '../graph/graph-records';
import type { BodyShape, GlassBody, Size } from './bubble-shape';
import type { Curve } from './connection-curve';
import { FrameLoop, type Motion } from './frame-loop';

/** Where the world's middle lies on the stage, in pixels, and how large a unit is. */
export interface CreateView extends Point {
  scale: number;
}

/** The way out of a chosen connection, which its thread flows into. */
export interface ControlBody extends Point {
  halfWidth: number;
  halfHeight: number;
}

/** Glass over the stage, in its pixels. */
export interface FloatingBody extends Point, BodyShape {}

/** The bubble nearest to the pointer leans toward it; strength from 0 to 1. */
export interface NearPull {
  id: string;
  angle: number;
  strength: number;
}

type Listener = () => void;

/** Two frames of a screen that shows 60 a second. */
const LATE_MS = 33;

/**
 * What changes with every move of the pointer, outside of React: the view, what is dragged, and
 * all that is made of glass. Whoever changes something says so, and the next frame shows it.
 */
export class Scene {
  view: CreateView = { x: 0, y: 0, scale: 1 };
  size: Size = { width: 0, height: 0 };
  /** Where the stage begins in the window. */
  origin: Point = { x: 0, y: 0 };
  /** Without glass, bubbles have outlines and threads are lines. */
  hasGlass = false;
  /** Places of bubbles that are being dragged, or whose new place is being saved. */
  readonly moves = new Map<string, Point>();
  near: NearPull | undefined;
  /** Ways of connections while they are being bent. */
  readonly bends = new Map<string, CreateEdge['bend']>();
  /** A connection on its way out of a bubble. */
  tip: (Point & { source: string }) | undefined;

  /** Middles of all bubbles, also of those that aren't made of glass. */
  readonly centres = new Map<string, Point>();
  readonly bodies = new Map<string, GlassBody>();
  readonly threads = new Map<string, Curve>();
  readonly controls = new Map<string, ControlBody>();
  readonly packets = new Map<string, GlassBody>();
  readonly floating = new Map<string, FloatingBody>();

  readonly #shapers = new Map<string, Listener>();
  readonly #followers = new Map<string, Set<Listener>>();
  readonly #viewers = new Set<Listener>();
  readonly #painters = new Set<Listener>();
  readonly #dirty = new Set<string>();
  #viewChanged = false;
  /** What follows the bubbles is being brought up to date; the painters come right after it. */
  #isFollowing = false;
  readonly #loop = new FrameLoop(() => this.#draw());

  /** The browser doesn't keep up with what it has to draw. */
  get isLate(): boolean {
    return this.#loop.wait > LATE_MS;
  }

  /** Moves something in each frame until it answers false. */
  move(motion: Motion): () => void {
    return this.#loop.move(motion);
  }

  /** Something made of glass has changed, but no bubble. */
  redraw(): void {
    if (!this.#isFollowing) this.#loop.request();
  }

  /** This bubble has to take its shape anew. */
  reshape(id: string): void {
    this.#dirty.add(id);
    this.#loop.request();
  }

  setView(view: CreateView): void {
    if (view === this.view) return;
    this.view = view;
    this.#viewChanged = true;
    this.#loop.request();
  }

  setSize(size: Size): void {
    this.size = size;
    this.#viewChanged = true;
    this.#loop.request();
  }

  setGlass(hasGlass: boolean): void {
    if (hasGlass === this.hasGlass) return;
    this.hasGlass = hasGlass;
    for (const id of this.#shapers.keys()) this.reshape(id);
  }

  setNear(near: NearPull | undefined): void {
    if (!near && !this.near) return;
    if (this.near && this.near.id !== near?.id) this.reshape(this.near.id);
    this.near = near;
    if (near) this.reshape(near.id);
  }

  setTip(tip: Scene['tip']): void {
    const source = tip?.source ?? this.tip?.source;
    this.tip = tip;
    if (source !== undefined) this.reshape(source);
  }

  /** `shape` brings a bubble's body up to date; it is called once a frame at most. */
  addBody(id: string, shape: Listener): () => void {
    this.#shapers.set(id, shape);
    this.reshape(id);
    return () => {
      if (this.#shapers.get(id) !== shape) return;
      this.#shapers.delete(id);
      this.bodies.delete(id);
      this.centres.delete(id);
      this.reshape(id);
    };
  }

  /** Listens to changes of these bodies; several in one frame are one call. */
  follow(ids: readonly string[], listener: Listener): () => void {
    for (const id of ids) {
      const listeners = this.#followers.get(id) ?? new Set();
      this.#followers.set(id, listeners.add(listener));
    }
    return () => {
      for (const id of ids) {
        const listeners = this.#followers.get(id);
        listeners?.delete(listener);
        if (listeners?.size === 0) this.#followers.delete(id);
      }
    };
  }

  followView(listener: Listener): () => void {
    this.#viewers.add(listener);
    return () => void this.#viewers.delete(listener);
  }

  /** Draws at the end of each frame in which anything changed. */
  paint(painter: Listener): () => void {
    this.#painters.add(painter);
    this.#loop.request();
    return () => void this.#painters.delete(painter);
  }

  end(): void {
    this.#loop.end();
  }

  #draw(): void {
    this.#isFollowing = true;
    if (this.#viewChanged) {
      this.#viewChanged = false;
      for (const listener of this.#viewers) listener();
    }
    const changed = [...this.#dirty];
    this.#dirty.clear();
    for (const id of changed) this.#shapers.get(id)?.();
    const listeners = new Set(changed.flatMap((id) => [...(this.#followers.get(id) ?? [])]));
    for (const listener of listeners) listener();
    this.#isFollowing = false;
    for (const painter of this.#painters) painter();
  }
}

export const toWorld = ({ x, y, scale }: CreateView, point: Point): Point => ({
  x: (point.x - x) / scale,
  y: (point.y - y) / scale,
});
export const toStage = ({ x, y, scale }: CreateView, point: Point): Point => ({
  x: x + point.x * scale,
  y: y + point.y * scale,
});
