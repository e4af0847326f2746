import { makeId } from '../document/ids';

/** Where the alternatives of a batch are drawn: loose on a page, in frames of their own, or in one frame together. */
export type VariantDestination = 'page' | 'frames' | 'board';

/** A batch as the window shows it. */
export interface VariantBatchState {
  readonly batchId: string;
  readonly canvasId: string;
  readonly exploration: string;
  readonly aspects: readonly string[];
  readonly destination: VariantDestination;
  /** How many alternatives are drawn at once, at most. */
  readonly concurrency: number;
  /** Until the next retry. */
  readonly stopped: boolean;
  readonly items: readonly VariantBatchItem[];
}

export interface VariantBatchItem {
  /** The target: a frame, on pages and boards a layer. */
  readonly frameId: string;
  readonly name: string;
  readonly direction: string;
  readonly status: 'queued' | 'drawing' | 'ready' | 'failed' | 'stopped';
  /** How often it was begun. */
  readonly attempt: number;
  /** Why the last attempt failed. */
  readonly error?: string;
}

export type VariantWorker = (item: VariantBatchItem, signal: AbortSignal) => Promise<'committed'>;

export interface VariantBatchPlan {
  readonly canvasId: string;
  readonly destination: VariantDestination;
  readonly concurrency?: number;
  readonly items: readonly Pick<VariantBatchItem, 'frameId' | 'name' | 'direction'>[];
}

const DEFAULT_VARIANT_CONCURRENCY = 4;

/** Draws alternatives, a few at a time. One that fails leaves the others alone. */
export class VariantBatchRunner {
  #state: VariantBatchState;
  readonly #queue: string[];
  readonly #drawing = new Map<string, AbortController>();
  readonly #listeners = new Set<(state: VariantBatchState) => void>();
  #waiting: ((state: VariantBatchState) => void)[] = [];

  constructor(
    { canvasId, destination, concurrency = DEFAULT_VARIANT_CONCURRENCY, items }: VariantBatchPlan,
    private readonly worker: VariantWorker,
  ) {
    this.#queue = items.map(({ frameId }) => frameId);
    this.#state = {
      batchId: makeId('op'),
      canvasId,
      exploration: 'explore',
      aspects: [],
      destination,
      concurrency: Math.max(1, Math.floor(concurrency)),
      stopped: false,
      items: items.map((item) => ({ ...item, status: 'queued', attempt: 0 })),
    };
  }

  /** The state at this moment; it doesn't change any more. */
  snapshot(): VariantBatchState {
    return this.#state;
  }

  /** Called at once, then after each change. */
  subscribe(listener: (state: VariantBatchState) => void): () => void {
    this.#listeners.add(listener);
    listener(this.#state);
    return () => void this.#listeners.delete(listener);
  }

  /** Completes when nothing is drawn or waits any more. */
  start(): Promise<VariantBatchState> {
    this.#pump();
    return this.whenIdle();
  }

  whenIdle(): Promise<VariantBatchState> {
    if (this.#isIdle()) return Promise.resolve(this.#state);
    return new Promise((resolve) => this.#waiting.push(resolve));
  }

  /** What is being drawn ends by itself: as ready when it was saved already. */
  stopAll(): VariantBatchState {
    this.#queue.length = 0;
    for (const controller of this.#drawing.values()) controller.abort();
    const items = this.#state.items.map((item) =>
      item.status === 'queued' ? { ...item, status: 'stopped' as const } : item,
    );
    this.#update({ stopped: true, items });
    this.#pump();
    return this.#state;
  }

  /** Does nothing unless the alternative failed or was stopped; others that were stopped stay so. */
  retryFrame(frameId: string): Promise<VariantBatchState> {
    const item = this.#item(frameId);
    const isRetryable = (item?.status === 'failed' || item?.status === 'stopped') && !this.#drawing.has(frameId);
    if (!isRetryable) return Promise.resolve(this.#state);
    this.#queue.push(frameId);
    this.#update({ stopped: false });
    this.#change(frameId, { status: 'queued' });
    return this.start();
  }

  #item(frameId: string): VariantBatchItem | undefined {
    return this.#state.items.find((item) => item.frameId === frameId);
  }

  #isIdle(): boolean {
    return this.#drawing.size === 0 && this.#queue.length === 0;
  }

  #pump(): void {
    while (!this.#state.stopped && this.#drawing.size < this.#state.concurrency) {
      const item = this.#item(this.#queue.shift() ?? '');
      if (!item) break;
      void this.#draw(item.frameId, item.attempt + 1);
    }
    if (!this.#isIdle()) return;
    for (const resolve of this.#waiting.splice(0)) resolve(this.#state);
  }

  async #draw(frameId: string, attempt: number): Promise<void> {
    const controller = new AbortController();
    const { signal } = controller;
    this.#drawing.set(frameId, controller);
    this.#change(frameId, { status: 'drawing', attempt });
    let outcome: Pick<VariantBatchItem, 'status' | 'error'> = { status: 'ready' };
    try {
      const item = this.#item(frameId);
      // The window learns of the beginning before the work takes its time.
      await Promise.resolve();
      if (item) await this.worker(item, signal);
    } catch (error) {
      outcome = signal.aborted ? { status: 'stopped' } : { status: 'failed', error: messageOf(error) };
    }
    this.#drawing.delete(frameId);
    this.#change(frameId, outcome);
    this.#pump();
  }

  /** An error stays only while the alternative has failed. */
  #change(frameId: string, members: Partial<VariantBatchItem>): void {
    const items = this.#state.items.map((item) => {
      if (item.frameId !== frameId) return item;
      const { error: _error, ...others } = item;
      return { ...others, ...members };
    });
    this.#update({ items });
  }

  #update(members: Partial<VariantBatchState>): void {
    this.#state = { ...this.#state, ...members };
    for (const listener of this.#listeners) listener(this.#state);
  }
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error ?? '') || 'Generation failed';
}

export interface Position {
  readonly x: number;
  readonly y: number;
}

interface GridOptions {
  readonly startX?: number;
  readonly startY?: number;
  readonly gapX?: number;
  readonly gapY?: number;
  readonly columns?: number;
}

/** Places alternatives side by side, row by row. */
export function computeSiblingFramePositions(
  specs: readonly { readonly width: number; readonly height: number }[],
  { startX = 0, startY = 0, gapX = 28, gapY = 36, columns = columnsFor(specs.length) }: GridOptions = {},
): Position[] {
  const positions: Position[] = [];
  let [x, y, rowHeight] = [startX, startY, 0];
  for (const [at, { width, height }] of specs.entries()) {
    if (at > 0 && at % Math.max(1, columns) === 0) [x, y, rowHeight] = [startX, y + rowHeight + gapY, 0];
    positions.push({ x, y });
    x += Math.max(1, width) + gapX;
    rowHeight = Math.max(rowHeight, height, 1);
  }
  return positions;
}

function columnsFor(count: number): number {
  return count > 1 && count <= 4 ? 2 : Math.ceil(Math.sqrt(count));
}
