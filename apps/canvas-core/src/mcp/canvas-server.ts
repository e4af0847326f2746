import { resolve } from 'node:path';
import { type CanvasReview, type CanvasReviewHead, CanvasReviews } from '../audit/write-reviews';
import type { CanvasStyleRegistry } from '../design/styles';
import { CanvasTeams } from '../design/teams';
import { AgentVariants } from '../design/variant-batches';
import type { VariantBatchState } from '../design/variant-runner';
import { CanvasError } from '../document/canvas-error';
import type { CanvasReference } from '../document/canvas-uri';
import { makeId } from '../document/ids';
import type { CanvasDocument } from '../document/types';
import type { CanvasSessionEngine } from '../engine/session-engine';
import { noCapture, noRuntime } from '../render/no-browser';
import type { CanvasRuntime } from '../render/render-records';
import { CanvasStore } from '../storage/canvas-store';
import type { CanvasPreferences } from '../storage/records';
import { CANVAS_MCP_TOOLS } from '../tools/arguments/catalogue';
import { preparePreferenceChange, referenceTo } from '../tools/change-preferences';
import type { CanvasToolResult } from '../tools/tool-result';
import { AgentSights } from './agent-sights';
import { type AnnouncementOptions, Announcements, type Change } from './announcements';
import { CallsInFlight } from './calls';
import { CanvasEndpoint, type ProjectEndpoint, type ReceivedCall } from './endpoint';
import { CANVAS_MCP_INSTRUCTIONS } from './instructions';
import { OpenCanvases } from './open-canvases';
import { executeTool } from './run-tool';
import { CanvasSaves } from './saves';

export interface CanvasServerOptions extends AnnouncementOptions {
  store?: CanvasStore;
  /** Where documents are kept, unless a store is given. */
  codeHome?: string;
  /** Draws, measures and photographs. Without it agents read, edit and undo all the same. */
  runtime?: CanvasRuntime;
  /** The folder with the icons that came with the application. */
  repoRoot?: string;
  /** What agents are told of a folder, and of a task in it, in place of the built-in texts. */
  getInstructions?: (projectDir: string, task?: string) => Promise<string | undefined>;
  styleRegistry?: CanvasStyleRegistry;
  onReview?: (review: CanvasReviewHead) => void;
  onVariantBatch?: (batch: VariantBatchState) => void;
  /** A folder's preferences changed; null stands for the personal ones. */
  onPreferencesChanged?: (projectDir: string | null) => void;
}

/** The canvases of all folders, for the window's editor and for agents. */
export class CanvasMcpServer {
  readonly store: CanvasStore;
  readonly canvases: OpenCanvases;
  readonly saves: CanvasSaves;
  readonly announcements: Announcements;
  readonly sights = new AgentSights();
  readonly teams = new CanvasTeams();
  readonly #reviews = new WeakMap<CanvasSessionEngine, CanvasReviews>();
  readonly #variants = new WeakMap<CanvasSessionEngine, AgentVariants>();
  readonly #calls = new CallsInFlight();
  readonly #endpoint: CanvasEndpoint;

  constructor(readonly options: CanvasServerOptions) {
    this.store = options.store ?? new CanvasStore(options.codeHome);
    this.canvases = new OpenCanvases(this.store);
    this.saves = new CanvasSaves(this.store);
    this.announcements = new Announcements(options);
    this.#endpoint = new CanvasEndpoint({
      instructions: async (projectDir) => (await options.getInstructions?.(projectDir)) ?? CANVAS_MCP_INSTRUCTIONS,
      tools: () => CANVAS_MCP_TOOLS,
      callTool: (projectDir, call, signal) => this.callTool(projectDir, call, signal),
    });
  }

  registerProject(folder: string): Promise<ProjectEndpoint> {
    return this.#endpoint.register(folder);
  }

  unregisterProject(folder: string): void {
    this.#endpoint.unregister(folder);
  }

  callTool(
    folder: string,
    { name, args, turnId, agentId }: ReceivedCall,
    signal?: AbortSignal,
  ): Promise<CanvasToolResult> {
    const projectDir = resolve(folder);
    return this.#calls.run(projectDir, agentId, signal, (either) =>
      executeTool(this, { tool: name, projectDir, turnId: turnId || makeId('trn'), agentId, signal: either }, args),
    );
  }

  /** Ends the calls that an agent's session still has open. */
  cancelSession(projectDir: string, agentId: string): void {
    this.#calls.cancelSession(projectDir, agentId);
  }

  /** Ends agents' calls, then saves what isn't saved yet. */
  async close(): Promise<void> {
    await this.#endpoint.close();
    await this.saves.close();
  }

  getEngine(projectDir: string, canvasId: string): Promise<CanvasSessionEngine> {
    return this.canvases.get(projectDir, canvasId);
  }

  createCanvas(projectDir: string, name: string, options?: { activeStyle?: string }): CanvasDocument {
    return this.canvases.create(projectDir, name, options).snapshot();
  }

  /** Saves a change and tells the window. One that can't be saved is told too: it stays, and is saved later. */
  async saveAndNotify(engine: CanvasSessionEngine, change: Change): Promise<CanvasDocument> {
    if (!change.call) this.#reviews.get(engine)?.manualChange();
    const event = this.announcements.changeOf(engine, change);
    try {
      await this.saves.save(change.projectDir, engine);
    } finally {
      this.announcements.changed(event, change.call);
    }
    return event.doc;
  }

  get runtime(): CanvasRuntime | undefined {
    return this.options.runtime;
  }

  mustRender(): CanvasRuntime {
    if (this.runtime) return this.runtime;
    throw noRuntime();
  }

  captureFrame(): CanvasRuntime['captureFrame'] {
    const { runtime } = this;
    if (runtime) return (request) => runtime.captureFrame(request);
    throw noCapture();
  }

  getReview(engine: CanvasSessionEngine): CanvasReview | undefined {
    return this.#reviews.get(engine)?.latest;
  }

  reviewsOf(engine: CanvasSessionEngine, projectDir: string): CanvasReviews {
    const { runtime, onReview } = this.options;
    const audit = runtime && ((request: Parameters<CanvasRuntime['auditFrame']>[0]) => runtime.auditFrame(request));
    const reviews = this.#reviews.get(engine) ?? new CanvasReviews(engine, projectDir, audit, onReview);
    this.#reviews.set(engine, reviews);
    return reviews;
  }

  /** Goes on with the checks of the newest review, as long as the canvas is still what it saw. */
  async retryReview(engine: CanvasSessionEngine, revision: number): Promise<void> {
    if (engine.revision !== revision) {
      throw new CanvasError('REVISION_CONFLICT', 'The canvas has changed. Read the updated selection.');
    }
    await this.#reviews.get(engine)?.resume();
  }

  getVariants(engine: CanvasSessionEngine): AgentVariants | undefined {
    return this.#variants.get(engine);
  }

  variantsOf(engine: CanvasSessionEngine, projectDir: string): AgentVariants {
    const variants =
      this.#variants.get(engine) ??
      new AgentVariants(engine, projectDir, this.mustRender(), this.options.onVariantBatch);
    this.#variants.set(engine, variants);
    return variants;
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
