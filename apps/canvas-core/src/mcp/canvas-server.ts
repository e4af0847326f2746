import { resolve } from 'node:path';
import { CanvasError } from '../document/canvas-error';
import type { CanvasReference } from '../document/canvas-uri';
import type { CanvasDocument } from '../document/types';
import type { CanvasSessionEngine } from '../engine/session-engine';
import { CanvasStore } from '../storage/canvas-store';
import type { CanvasPreferences } from '../storage/records';
import { type AnnouncementOptions, Announcements, type Change } from './announcements';
import { CallsInFlight } from './calls';
import { preparePreferenceChange, referenceTo } from './change-preferences';
import { CanvasEndpoint, type ProjectEndpoint } from './endpoint';
import { OpenCanvases } from './open-canvases';
import { CanvasSaves } from './saves';
import { errJson } from './tool-result';

export interface CanvasServerOptions extends AnnouncementOptions {
  store?: CanvasStore;
  /** Where documents are kept, unless a store is given. */
  codeHome?: string;
  /** A folder's preferences changed; null stands for the personal ones. */
  onPreferencesChanged?: (projectDir: string | null) => void;
}

/** The canvases of all folders, for the window's editor and for agents. */
export class CanvasMcpServer {
  readonly store: CanvasStore;
  readonly canvases: OpenCanvases;
  readonly saves: CanvasSaves;
  readonly announcements: Announcements;
  readonly calls = new CallsInFlight();
  readonly #endpoint = new CanvasEndpoint({
    instructions: async () => '',
    tools: () => [],
    callTool: async (_projectDir, { name }) => errJson('UNKNOWN_TOOL', `Unknown Canvas tool "${String(name)}".`),
  });

  constructor(readonly options: CanvasServerOptions) {
    this.store = options.store ?? new CanvasStore(options.codeHome);
    this.canvases = new OpenCanvases(this.store);
    this.saves = new CanvasSaves(this.store);
    this.announcements = new Announcements(options);
  }

  getEngine(projectDir: string, canvasId: string): Promise<CanvasSessionEngine> {
    return this.canvases.get(projectDir, canvasId);
  }

  createCanvas(projectDir: string, name: string, options?: { activeStyle?: string }): CanvasDocument {
    return this.canvases.create(projectDir, name, options).snapshot();
  }

  /** Saves a change and tells the window. One that can't be saved is told too: it stays, and is saved later. */
  async saveAndNotify(engine: CanvasSessionEngine, change: Change): Promise<CanvasDocument> {
    const event = this.announcements.changeOf(engine, change);
    try {
      await this.saves.save(change.projectDir, engine);
    } finally {
      this.announcements.changed(event, change.call);
    }
    return event.doc;
  }

  /** Goes on with the checks of the newest review, as long as the canvas is still what it saw. */
  retryReview(engine: CanvasSessionEngine, revision: number): void {
    if (engine.revision !== revision) {
      throw new CanvasError('REVISION_CONFLICT', 'The canvas has changed. Read the updated selection.');
    }
  }

  registerProject(folder: string): Promise<ProjectEndpoint> {
    return this.#endpoint.register(folder);
  }

  unregisterProject(folder: string): void {
    this.#endpoint.unregister(folder);
  }

  cancelSession(projectDir: string, agentId: string): void {
    this.calls.cancelSession(projectDir, agentId);
  }

  /** Ends agents' calls, then saves what isn't saved yet. */
  async close(): Promise<void> {
    await this.#endpoint.close();
    await this.saves.close();
  }

  async changePreference(folder: string, asked: unknown): Promise<CanvasPreferences> {
    const projectDir = resolve(folder);
    const { change, sourceName } = await preparePreferenceChange(asked, (id) => this.getEngine(projectDir, id));
    const preferences = await this.store.changeMemory(projectDir, change, sourceName);
    this.options.onPreferencesChanged?.(change.scope === 'personal' ? null : projectDir);
    return preferences;
  }

  /** Without ids the window's selection counts, when it is on this canvas. */
  async captureReference(projectDir: string, canvasId: string, ids?: readonly string[]): Promise<CanvasReference> {
    const selection = this.announcements.selection(projectDir);
    const selected = selection.canvasId === canvasId ? selection.selectedIds : [];
    return referenceTo((await this.getEngine(projectDir, canvasId)).snapshot(), ids ?? selected);
  }
}
