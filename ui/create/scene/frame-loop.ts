/** Called in each frame until it answers false; both times in milliseconds. */
export type Motion = (now: number, passed: number) => boolean;

/** After a pause everything goes on where it was. */
const LONGEST_STEP_MS = 64;

/** One loop for all that moves. What changed together is drawn once, and when nothing moves no frame is asked for. */
export class FrameLoop {
  readonly #motions = new Set<Motion>();
  readonly #draw: () => void;
  #frame: number | undefined;
  #last: number | undefined;
  #isStepping = false;
  #asked = 0;
  /** Milliseconds that frames let us wait lately; with a browser that keeps up, no more than one frame. */
  wait = 0;

  constructor(draw: () => void) {
    this.#draw = draw;
  }

  /** Answers the function that ends the motion early. */
  move(motion: Motion): () => void {
    this.#motions.add(motion);
    this.request();
    return () => void this.#motions.delete(motion);
  }

  /** Something has changed: the next frame draws it. */
  request(): void {
    if (this.#isStepping || this.#frame !== undefined) return;
    this.#asked = performance.now();
    this.#frame = requestAnimationFrame(this.#step);
  }

  end(): void {
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
    this.#motions.clear();
  }

  readonly #step = (now: number) => {
    const passed = Math.min(LONGEST_STEP_MS, now - (this.#last ?? now));
    this.wait += (performance.now() - this.#asked - this.wait) / 5;
    this.#isStepping = true;
    for (const motion of this.#motions) if (!motion(now, passed)) this.#motions.delete(motion);
    this.#isStepping = false;
    // What is asked for from here on belongs to the next frame.
    this.#frame = undefined;
    this.#draw();
    this.#last = this.#motions.size > 0 ? now : undefined;
    if (this.#motions.size > 0) this.request();
  };
}

export const easeOut = (progress: number) => 1 - (1 - progress) ** 3;
