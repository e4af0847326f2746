import { CanvasError } from '../document/canvas-error';
import { isValidCanvasId } from '../document/ids';
import { createCanvasDocument } from '../document/new-document';
import { CanvasSessionEngine } from '../engine/session-engine';
import type { CanvasStore } from '../storage/canvas-store';
import { isMissingFile } from '../storage/design-preferences';
import { projectHash } from '../storage/project-folders';

/** Names a canvas among those of all folders. */
export function engineKey(projectDir: string, canvasId: string): string {
  return `${projectHash(projectDir)}:${canvasId}`;
}

/**
 * The one engine of each canvas, shared by its editor and all agents. Engines
 * stay for good, and with them the history: a canvas that was emptied, and so
 * lost its file, comes back by an undo.
 */
export class OpenCanvases {
  readonly #engines = new Map<string, CanvasSessionEngine>();

  constructor(private readonly store: CanvasStore) {}

  async get(projectDir: string, canvasId: string): Promise<CanvasSessionEngine> {
    if (!isValidCanvasId(canvasId)) throw new CanvasError('INVALID_INPUT', `Invalid canvas_id "${canvasId}".`);
    const key = engineKey(projectDir, canvasId);
    const open = this.#engines.get(key);
    if (open) return open;
    const doc = await this.store.load(projectDir, canvasId).catch((error: unknown) => {
      if (!isMissingFile(error)) throw error;
      throw new CanvasError('NOT_FOUND', `Canvas "${canvasId}" not found in this project.`);
    });
    // Somebody else may have opened it meanwhile.
    return this.#engines.get(key) ?? this.#keep(key, new CanvasSessionEngine(doc));
  }

  /** A new canvas gets its file with its first content. */
  create(projectDir: string, name: string, options?: { id?: string; activeStyle?: string }): CanvasSessionEngine {
    const doc = createCanvasDocument(name, options);
    return this.#keep(engineKey(projectDir, doc.id), new CanvasSessionEngine(doc));
  }

  #keep(key: string, engine: CanvasSessionEngine): CanvasSessionEngine {
    this.#engines.set(key, engine);
    return engine;
  }
}
