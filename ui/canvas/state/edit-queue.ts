import { type CanvasDocument, type CanvasSessionEngine, keepDocument } from '@varnok/canvas-core/interface';
import { failure } from '@varnok/shell/bridge';
import { isNotFoundError, isRevisionConflict, tryOut } from './user-edits';

/** A change the user sees at once and the shell saves a moment later. */
export interface UserWrite {
  /** The same change by the page's own engine; it has to give the same result each time. */
  readonly apply: (engine: CanvasSessionEngine) => void;
  readonly commit: (baseRevision: number) => Promise<{ readonly doc: CanvasDocument }>;
  /** Which values it sets. One that still waits is not sent when the next sets the same ones: a key may be held down. */
  readonly sets?: string;
  /** What is said when the shell refuses it; otherwise the sentences for reverted edits. */
  readonly refused?: (error: unknown) => string;
  /** What is done, in place of a notice, when somebody else has taken its layer away. */
  readonly removed?: () => void;
}

interface EditQueueOptions {
  /** The queue changed the document on screen by itself. */
  readonly onDocChange: (doc: CanvasDocument) => void;
  readonly onNotice: (text: string) => void;
  readonly fetchLatest: () => Promise<CanvasDocument>;
}

/** How often one write is sent again because somebody else wrote first. */
export const MOST_RETRIES = 4;

const REMOVED = 'Change reverted: target layer was removed.';
const NOT_APPLIED = 'Change reverted: could not apply edit to the latest canvas.';
const NOT_SAVED = 'Change reverted: could not save edit to the canvas.';

/**
 * Keeps the last document that the shell confirmed and the user's writes since.
 * On screen is the one with the others applied. Writes go to the shell one after
 * the other, each with the revision it was made on.
 */
export class OptimisticEditQueue {
  readonly #options: EditQueueOptions;
  #confirmed: CanvasDocument | undefined;
  #optimistic: CanvasDocument | undefined;
  #pending: readonly UserWrite[] = [];
  #draining = false;
  #disposed = false;
  #waiting: (() => void)[] = [];

  constructor(options: EditQueueOptions) {
    this.#options = options;
  }

  get confirmed(): CanvasDocument | undefined {
    return this.#confirmed;
  }

  /** Takes a document of the shell, unless it is older than the known one. Answers the one to show. */
  syncConfirmed(doc: CanvasDocument, force = false): CanvasDocument {
    if (force || !this.#confirmed || doc.revision >= this.#confirmed.revision) {
      // Compared with what is on screen, so that only what differs is drawn anew.
      this.#confirmed = keepDocument(doc, this.#optimistic);
    }
    return this.#recompute() ?? doc;
  }

  enqueue(write: UserWrite): void {
    if (!this.#confirmed) return;
    const [sent, ...waiting] = this.#pending;
    const last = waiting.at(-1);
    const rest = write.sets !== undefined && last?.sets === write.sets ? waiting.slice(0, -1) : waiting;
    this.#pending = sent ? [sent, ...rest, write] : [write];
    this.#report(this.#optimistic && tryOut(this.#optimistic, write.apply));
    void this.#drain();
  }

  /** Something is on its way to the shell. */
  get isSaving(): boolean {
    return this.#draining;
  }

  /** Until nothing is on its way any more. */
  async whenIdle(): Promise<void> {
    while (this.#draining || this.#pending.length > 0) await new Promise<void>((resume) => this.#waiting.push(resume));
  }

  /** The view is gone. What the user has drawn is still saved, but nobody is told. */
  dispose(): void {
    this.#disposed = true;
  }

  #report(result?: ReturnType<typeof tryOut>): void {
    if (result?.ok) this.#optimistic = result.doc;
    else this.#recompute();
    if (!this.#disposed && this.#optimistic) this.#options.onDocChange(this.#optimistic);
  }

  /** Writes that no longer apply are passed over; their turn to be dropped comes. */
  #recompute(): CanvasDocument | undefined {
    this.#optimistic = this.#pending.reduce((doc, { apply }) => {
      const result = doc && tryOut(doc, apply);
      return result?.ok ? result.doc : doc;
    }, this.#confirmed);
    return this.#optimistic;
  }

  async #drain(): Promise<void> {
    if (this.#draining) return;
    this.#draining = true;
    for (let [first] = this.#pending; first; [first] = this.#pending) await this.#send(first);
    this.#draining = false;
    for (const resume of this.#waiting.splice(0)) resume();
  }

  async #send(write: UserWrite): Promise<void> {
    for (let retries = 0; this.#confirmed; retries += 1) {
      const tried = tryOut(this.#confirmed, write.apply);
      if (!tried.ok) return this.#drop(write, isNotFoundError(tried.error) ? REMOVED : NOT_APPLIED);
      try {
        const { doc } = await write.commit(this.#confirmed.revision);
        this.#remove(write);
        this.#adopt(doc);
        return this.#report();
      } catch (error) {
        const latest = await this.#options.fetchLatest().catch(() => undefined);
        if (latest) this.#adopt(latest);
        if (!isRevisionConflict(error) || retries >= MOST_RETRIES)
          return this.#drop(write, this.#reasonFor(write, error));
        this.#report();
      }
    }
  }

  /** The shell may hold a write that it couldn't save yet: then nothing is reverted, and its own words say so. */
  #reasonFor(write: UserWrite, error: unknown): string {
    const again = this.#confirmed && tryOut(this.#confirmed, write.apply);
    if (again?.ok && again.doc === this.#confirmed) return failure(error);
    if (write.refused) return write.refused(error);
    return isNotFoundError(error) ? REMOVED : NOT_SAVED;
  }

  #adopt(doc: CanvasDocument): void {
    if (!this.#confirmed || doc.revision >= this.#confirmed.revision) {
      this.#confirmed = keepDocument(doc, this.#optimistic);
    }
  }

  #remove(write: UserWrite): void {
    this.#pending = this.#pending.filter((other) => other !== write);
  }

  #drop(write: UserWrite, notice: string): void {
    this.#remove(write);
    this.#report();
    if (this.#disposed) return;
    if (notice === REMOVED && write.removed) write.removed();
    else this.#options.onNotice(notice);
  }
}
