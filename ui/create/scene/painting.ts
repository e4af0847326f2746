import type { Point } from '../graph/graph-records';
import type { Scene } from './scene';

/** How long the zoom has to rest before faces are painted for it; until then they are only scaled. */
const ZOOM_RESTS_MS = 150;
/** What a frame may spend on what can wait. The browser draws faces after us, which takes as long again. */
const BUDGET_MS = 4;
const FACES = 3;
/** Pixels; more than the world has. */
const AFTER_FACES = 1e6;

interface Work {
  isFace?: boolean;
  paint: () => void;
  /** Where it is in the world. */
  place: () => Point | undefined;
}

/** Faces of bubbles, and whatever else can wait: a few in each frame, those in the middle first. */
export class Painting {
  /** The zoom that faces are painted for. */
  zoom = 1;
  readonly #scene: Scene;
  readonly #works = new Map<string, Work>();
  readonly #waiting = new Set<string>();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  /** Follows the stage from now on; answers the function that ends it. */
  begin(): () => void {
    const scene = this.#scene;
    const stops = [
      scene.paint(() => this.#paintSome()),
      scene.followView(() => {
        clearTimeout(this.#timer);
        if (this.#works.size === 0) this.zoom = scene.view.scale;
        if (scene.view.scale !== this.zoom) this.#timer = setTimeout(() => this.#settle(), ZOOM_RESTS_MS);
      }),
    ];
    return () => {
      clearTimeout(this.#timer);
      for (const stop of stops) stop();
    };
  }

  /** Each name stands for one thing to paint. */
  add(id: string, work: Work): () => void {
    this.#works.set(id, work);
    this.soon(id);
    return () => {
      if (this.#works.get(id) === work) this.#works.delete(id);
    };
  }

  /** For what moves: it is part of this frame. */
  now(id: string): void {
    this.#waiting.delete(id);
    this.#works.get(id)?.paint();
  }

  soon(id: string): void {
    this.#waiting.add(id);
    this.#scene.redraw();
  }

  #settle(): void {
    this.zoom = this.#scene.view.scale;
    for (const id of this.#works.keys()) this.soon(id);
  }

  #paintSome(): void {
    if (this.#waiting.size === 0) return;
    const { view, size } = this.#scene;
    const rankOf = (id: string) => {
      const work = this.#works.get(id);
      const { x, y } = work?.place() ?? { x: 0, y: 0 };
      const distance = Math.hypot(view.x + x * view.scale - size.width / 2, view.y + y * view.scale - size.height / 2);
      return work?.isFace ? distance : AFTER_FACES + distance;
    };
    const waiting = [...this.#waiting].map((id) => ({ id, rank: rankOf(id) }));
    const begun = performance.now();
    let faces = 0;
    for (const { id } of waiting.toSorted((a, b) => a.rank - b.rank)) {
      if (this.#works.get(id)?.isFace) faces += 1;
      this.now(id);
      if (faces === FACES || performance.now() - begun > BUDGET_MS) break;
    }
    if (this.#waiting.size > 0) this.#scene.redraw();
  }
}
