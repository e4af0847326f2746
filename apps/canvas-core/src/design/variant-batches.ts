import { createSerialQueue } from '@varnok/common/serial-queue';
import { CanvasError } from '../document/canvas-error';
import type { Fields } from '../document/fields';
import { findItemInDoc, isFrameLocation } from '../document/find-layer';
import type { CanvasDocument } from '../document/types';
import type { CanvasSessionEngine } from '../engine/session-engine';
import type { WriteResult } from '../engine/write-guards';
import type { CanvasRuntime, SourceStylesById } from '../render/render-records';
import { invalidInput, requiredText } from './checked-arguments';
import { pageGeometry } from './page-placement';
import { parseDesign, type VariantDesign } from './sketches';
import { drawVariant, type VariantPlace, writeVariant } from './variant-drawing';
import { readVariantPlan, type VariantPlan } from './variant-plan';
import {
  computeSiblingFramePositions,
  type Position,
  type VariantBatchItem,
  VariantBatchRunner,
  type VariantBatchState,
  type VariantDestination,
} from './variant-runner';
import { fingerprint } from './variant-targets';

/** What an agent is told of one of its writes. */
export type WriteFields = Readonly<Record<string, unknown>>;

/** Saves and announces a write, has it reviewed, and tells how it went. */
export type CommitWrite = (
  before: CanvasDocument,
  result: WriteResult,
  source: SourceStylesById,
  warnings: readonly string[],
) => Promise<WriteFields>;

export interface VariantReport {
  readonly canvas_id: string;
  readonly revision: number;
  readonly batch_id: string;
  readonly destination: VariantDestination;
  /** Whether every alternative is there. */
  readonly complete: boolean;
  readonly items: readonly VariantReportItem[];
}
interface VariantReportItem {
  readonly name: string;
  readonly direction: string;
  readonly status: VariantBatchItem['status'] | 'removed';
  readonly attempt: number;
  readonly error?: string;
  readonly target_id: string;
  readonly target_revision?: string;
  readonly result?: WriteFields;
}

/** An alternative that waits for somebody to try again. */
export interface PendingVariant {
  readonly batch_id: string;
  readonly target_id: string;
  readonly name: string;
  readonly status: 'failed' | 'stopped';
  readonly error?: string;
}

/** A batch until all its alternatives are there. */
interface ActiveBatch {
  readonly request: string;
  /** Of the arguments: a repeated request has the same. */
  readonly payload: string;
  readonly runner: VariantBatchRunner;
  readonly place: VariantPlace;
  /** Right edge on the page. */
  readonly right: number;
  /** By target id. */
  readonly designs: Map<string, VariantDesign>;
  readonly results: Map<string, WriteFields>;
  /** Of the call that waits for the alternatives. */
  signal: AbortSignal | undefined;
}

/** Who asked for a batch; all its writes are theirs. */
interface Writer {
  readonly agentId: string | undefined;
  readonly turnId: string;
  readonly commit: CommitWrite;
}

const MAX_RECEIPTS = 256;
/** Pixels between a batch and the next one on its right. */
const BATCH_GAP = 32;

/** Between rows of frames stand their names, which don't shrink when one zooms out to see all of them. */
const roomForNames = (height: number) => Math.max(60, Math.round(height / 6));

/** Draws several alternatives of one design on a canvas, and remembers which of them are still missing. */
export class AgentVariants {
  #latest: VariantBatchRunner | undefined;
  #isPreparing = false;
  readonly #active = new Map<string, ActiveBatch>();
  /** Of complete batches, by request. */
  readonly #receipts = new Map<string, { readonly payload: string; readonly state: VariantBatchState }>();
  readonly #writes = createSerialQueue();

  constructor(
    private readonly engine: CanvasSessionEngine,
    private readonly projectDir: string,
    private readonly runtime: Pick<CanvasRuntime, 'compileSections' | 'measureRoots'>,
    private readonly notify?: (batch: VariantBatchState) => void,
  ) {}

  get busy(): boolean {
    const items = this.snapshot()?.items ?? [];
    return this.#isPreparing || items.some(({ status }) => status === 'queued' || status === 'drawing');
  }

  /** The newest batch. */
  snapshot(): VariantBatchState | undefined {
    return this.#latest?.snapshot();
  }

  pending(): PendingVariant[] {
    return [...this.#active.values()].flatMap(({ runner }) => {
      const { batchId, items } = runner.snapshot();
      return items.flatMap(({ frameId, name, status, error }) =>
        status === 'failed' || status === 'stopped'
          ? [{ batch_id: batchId, target_id: frameId, name, status, ...(error !== undefined && { error }) }]
          : [],
      );
    });
  }

  /** Draws a new batch, or one alternative of an earlier one again, and completes when it has settled. */
  async execute(
    args: Fields,
    turnId: string,
    commit: CommitWrite,
    agentId: string | undefined,
    signal?: AbortSignal,
  ): Promise<VariantReport> {
    if (args.batch_id !== undefined) return this.retry(args.batch_id, args.target_id, args.replacement, signal);
    const request = requiredText(args, 'request_id');
    const payload = fingerprint(args);
    const earlier = this.#reportOf(request, payload);
    if (earlier) return earlier;
    if (this.busy) throw stillRunning();
    const doc = this.engine.snapshot();
    const plan = readVariantPlan(doc, args);
    this.#isPreparing = true;
    let batch: ActiveBatch;
    try {
      const positions = await this.#positions(doc, plan);
      batch = this.#begin(request, payload, plan, positions, { agentId, turnId, commit }, signal);
    } finally {
      this.#isPreparing = false;
    }
    return this.#finish(batch, await batch.runner.start());
  }

  /** Tries one alternative again, as it was or with a corrected design. */
  async retry(batchId: unknown, target: unknown, replacement?: unknown, signal?: AbortSignal): Promise<VariantReport> {
    if (this.busy) throw stillRunning();
    const batch = this.#activeBatch(batchId);
    const targetId = requiredText({ target_id: target }, 'target_id');
    const item = batch.runner.snapshot().items.find(({ frameId }) => frameId === targetId);
    if (item?.status !== 'failed' && item?.status !== 'stopped') {
      throw invalidInput('Only failed or stopped alternatives can be retried.');
    }
    if (replacement !== undefined) {
      const design = parseDesign(replacement);
      if (design.name !== item.name || design.direction !== item.direction) {
        throw invalidInput('Keep the original alternative name and direction.');
      }
      batch.designs.set(targetId, design);
    }
    batch.signal = signal;
    this.#latest = batch.runner;
    return this.#finish(batch, await batch.runner.retryFrame(targetId));
  }

  /** Alternatives that are being saved still come. */
  stop(batchId: string): void {
    const { runner } = this.#activeBatch(batchId);
    if (runner === this.#latest) runner.stopAll();
  }

  #activeBatch(batchId: unknown): ActiveBatch {
    const batch = typeof batchId === 'string' ? this.#active.get(batchId) : undefined;
    if (!batch) throw invalidInput('Batch is no longer active. Read canvas_context.');
    return batch;
  }

  /** A request that came before is answered, not drawn again. */
  #reportOf(request: string, payload: string): VariantReport | undefined {
    const receipt = this.#receipts.get(request);
    const batch = [...this.#active.values()].find((candidate) => candidate.request === request);
    const known = receipt ?? batch;
    if (known && known.payload !== payload) {
      throw new CanvasError('REQUEST_ID_REUSED', 'Use a different request_id for a new batch.');
    }
    if (receipt) return this.#report(receipt.state);
    return batch && this.#report(batch.runner.snapshot(), batch.results);
  }

  async #positions(doc: CanvasDocument, { place, x, y, columns, designs }: VariantPlan): Promise<Position[]> {
    const { destination, board, width, height } = place;
    const startX = x ?? (board ? 0 : await this.#freeX(doc, place.pageId));
    if (this.engine.revision !== doc.revision) {
      throw new CanvasError('REVISION_CONFLICT', 'Canvas changed while placing alternatives.');
    }
    const specs = designs.map(() => ({ width, height }));
    const positions = computeSiblingFramePositions(specs, {
      startX,
      startY: y ?? 0,
      gapY: destination === 'frames' ? roomForNames(height) : undefined,
      columns,
    });
    const fits = (at: Position) =>
      !board || (at.x >= 0 && at.y >= 0 && at.x + width <= board.width && at.y + height <= board.height);
    if (!positions.every(fits)) {
      throw invalidInput('Alternatives do not fit this board. Adjust origin, columns or size.');
    }
    return positions;
  }

  /** Right of all that is there, and of what earlier batches still leave room for. */
  async #freeX(doc: CanvasDocument, pageId: string): Promise<number> {
    const page = doc.pages.find(({ id }) => id === pageId);
    const next = page ? (await pageGeometry(this.runtime, this.projectDir, doc, page)).nextX() : 0;
    const waiting = new Set(this.pending().map(({ batch_id }) => batch_id));
    const edges = [...this.#active]
      .filter(([id, { place }]) => waiting.has(id) && place.pageId === pageId && !place.board)
      .map(([, { right }]) => right + BATCH_GAP);
    return Math.max(next, ...edges);
  }

  #begin(
    request: string,
    payload: string,
    { place, designs, concurrency }: VariantPlan,
    positions: readonly Position[],
    writer: Writer,
    signal: AbortSignal | undefined,
  ): ActiveBatch {
    const items = designs.map(({ targetId, design }) => ({
      frameId: targetId,
      name: design.name,
      direction: design.direction,
    }));
    const runner = new VariantBatchRunner(
      { canvasId: this.engine.snapshot().id, destination: place.destination, concurrency, items },
      (item, stopped) => this.#draw(batch, item, positions, writer, stopped),
    );
    const batch: ActiveBatch = {
      request,
      payload,
      runner,
      place,
      right: Math.max(...positions.map(({ x }) => x + place.width)),
      designs: new Map(designs.map(({ targetId, design }) => [targetId, design])),
      results: new Map(),
      signal,
    };
    this.#active.set(runner.snapshot().batchId, batch);
    this.#latest = runner;
    runner.subscribe((state) => this.notify?.(state));
    return batch;
  }

  async #draw(
    batch: ActiveBatch,
    { frameId: targetId, direction }: VariantBatchItem,
    positions: readonly Position[],
    { commit, ...writer }: Writer,
    stopped: AbortSignal,
  ): Promise<'committed'> {
    const { place, runner } = batch;
    const { batchId, items } = runner.snapshot();
    const index = items.findIndex(({ frameId }) => frameId === targetId);
    const [design, position] = [batch.designs.get(targetId), positions[index]];
    if (!design || !position) throw new Error('Generation failed');
    const spec = { targetId, design, position, variant: { batchId, index, direction } };
    const throwIfEnded = () => {
      stopped.throwIfAborted();
      if (batch.signal?.aborted) throw new Error('The request was cancelled.');
    };
    throwIfEnded();
    const drawn = await drawVariant(this.runtime, this.projectDir, this.engine.snapshot(), place, spec);
    await this.#writes.run('write', async () => {
      throwIfEnded();
      const { before, result } = writeVariant(this.engine, place, spec, drawn.layer, writer);
      const warnings = [...drawn.warnings, ...result.warnings];
      batch.results.set(targetId, await commit(before, result, drawn.sourceStyles, warnings));
      batch.designs.delete(targetId);
    });
    return 'committed';
  }

  #finish(batch: ActiveBatch, state: VariantBatchState): VariantReport {
    if (state.items.every(({ status }) => status === 'ready')) {
      this.#active.delete(state.batchId);
      this.#receipts.set(batch.request, { payload: batch.payload, state });
      const [oldest] = this.#receipts.keys();
      if (this.#receipts.size > MAX_RECEIPTS && oldest !== undefined) this.#receipts.delete(oldest);
    }
    return this.#report(state, batch.results);
  }

  #report(
    { batchId, canvasId, destination, items }: VariantBatchState,
    results?: ReadonlyMap<string, WriteFields>,
  ): VariantReport {
    const doc = this.engine.snapshot();
    const rows = items.map(({ frameId, status, ...item }): VariantReportItem => {
      const found = findItemInDoc(doc, frameId);
      const result = results?.get(frameId);
      return {
        name: item.name,
        direction: item.direction,
        status: status === 'ready' && !found ? 'removed' : status,
        attempt: item.attempt,
        ...(item.error !== undefined && { error: item.error }),
        target_id: frameId,
        ...(found && { target_revision: fingerprint(isFrameLocation(found) ? found.frame : found.layer) }),
        ...(result && { result }),
      };
    });
    const complete = rows.every(({ status }) => status === 'ready');
    return { canvas_id: canvasId, revision: doc.revision, batch_id: batchId, destination, complete, items: rows };
  }
}

function stillRunning(): CanvasError {
  return invalidInput('Wait for the running batch to settle.');
}
