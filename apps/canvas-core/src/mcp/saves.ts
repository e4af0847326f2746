import { hasCanvasContent } from '../document/page-items';
import type { CanvasSessionEngine } from '../engine/session-engine';
import type { CanvasStore } from '../storage/canvas-store';

const RETRY_MS = 2000;

interface SaveState {
  readonly projectDir: string;
  readonly engine: CanvasSessionEngine;
  /** The last save that began. */
  running?: Promise<void>;
  /** The one save behind it; it takes the document as it is once it begins, so it answers for everybody who waits. */
  waiting?: Promise<void>;
  hasFailed: boolean;
  retry?: NodeJS.Timeout;
}

/** Writes canvases to their files, one save at a time for each; what can't be written is tried again until it can. */
export class CanvasSaves {
  readonly #states = new Map<CanvasSessionEngine, SaveState>();

  constructor(private readonly store: CanvasStore) {}

  /** Completes when the canvas as it is now, or a newer state, is on disk. */
  save(projectDir: string, engine: CanvasSessionEngine): Promise<void> {
    const state = this.#states.get(engine) ?? { projectDir, engine, hasFailed: false };
    this.#states.set(engine, state);
    clearTimeout(state.retry);
    state.waiting ??= this.#saveAfterRunning(state);
    return state.waiting;
  }

  /** Completes when everything that was to be saved is on disk; what had failed is tried at once. */
  async settled(engine: CanvasSessionEngine): Promise<void> {
    const state = this.#states.get(engine);
    if (!state) return;
    await (state.waiting ?? (state.hasFailed ? this.save(state.projectDir, engine) : state.running));
  }

  /** Tries a last time to save what isn't yet. */
  async close(): Promise<void> {
    const engines = [...this.#states.keys()];
    // The save that was on its way may fail only now.
    await Promise.allSettled(engines.map((engine) => this.settled(engine).catch(() => this.settled(engine))));
    for (const { retry } of this.#states.values()) clearTimeout(retry);
  }

  async #saveAfterRunning(state: SaveState): Promise<void> {
    await state.running?.catch(() => {});
    state.waiting = undefined;
    state.running = this.#write(state);
    await state.running;
  }

  async #write(state: SaveState): Promise<void> {
    const { projectDir, engine } = state;
    const doc = engine.snapshot();
    try {
      if (hasCanvasContent(doc)) await this.store.save(projectDir, doc);
      else await this.store.remove(projectDir, doc.id);
      state.hasFailed = false;
    } catch (cause) {
      state.hasFailed = true;
      state.retry = setTimeout(() => void this.save(projectDir, engine).catch(() => {}), RETRY_MS).unref();
      throw new Error('The canvas could not be saved yet. Varnok keeps trying.', { cause });
    }
  }
}
