import type { Scene } from './scene';

/** How long the zoom has to rest before faces are painted for it; until then they are only scaled. */
const ZOOM_RESTS_MS = 150;
/** What a frame may spend on faces that can wait. */
const BUDGET_MS = 4;

/** Paints the faces of bubbles: a few in each frame, those in sight first. */
export class Painting {
  /** The zoom that faces are painted for. */
  zoom: number;
  readonly #scene: Scene;
  readonly #faces = new Map<string, () => void>();
  readonly #waiting = new Set<string>();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isPainting = false;

  constructor(scene: Scene) {
    this.#scene = scene;
    this.zoom = scene.view.scale;
  }

  /** Follows the zoom from now on; answers the function that ends it. */
  begin(): () => void {
    const stop = this.#scene.followView(() => {
      clearTimeout(this.#timer);
      if (this.#scene.view.scale !== this.zoom) this.#timer = setTimeout(() => this.#settle(), ZOOM_RESTS_MS);
    });
    return () => {
      clearTimeout(this.#timer);
      stop();
    };
  }

  /** A bubble has one face at a time. */
  add(id: string, paint: () => void): () => void {
    this.#faces.set(id, paint);
    this.soon(id);
    return () => {
      if (this.#faces.get(id) === paint) this.#faces.delete(id);
    };
  }

  /** For a face that moves: it is part of this frame. */
  now(id: string): void {
    this.#waiting.delete(id);
    this.#faces.get(id)?.();
  }

  soon(id: string): void {
    this.#waiting.add(id);
    if (this.#isPainting) return;
    this.#isPainting = true;
    this.#scene.move(() => {
      this.#paintSome();
      this.#isPainting = this.#waiting.size > 0;
      return this.#isPainting;
    });
  }

  #settle(): void {
    this.zoom = this.#scene.view.scale;
    for (const id of this.#faces.keys()) this.soon(id);
  }

  #paintSome(): void {
    const { view, size, bodies } = this.#scene;
    const distance = (id: string) => {
      const body = bodies.get(id);
      if (!body) return Infinity;
      return Math.hypot(view.x + body.x * view.scale - size.width / 2, view.y + body.y * view.scale - size.height / 2);
    };
    const begun = performance.now();
    for (const id of [...this.#waiting].toSorted((a, b) => distance(a) - distance(b))) {
      this.now(id);
      if (performance.now() - begun > BUDGET_MS) return;
    }
  }
}
