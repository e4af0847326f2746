import { getPageItems, type PageItem } from '../document/page-items';
import type { Box, CanvasDocument } from '../document/types';
import type { CanvasSessionEngine } from '../engine/session-engine';
import type { SourceStylesById } from '../render/render-records';
import { compareRoots, lostProperties, newlyCutTexts, type RootComparison } from './compare-roots';
import { type AuditFrame, MeasuredRoots, recordOf, usedTokens } from './measured-roots';
import { CritiqueTracker } from './stalled-defects';
import { formatRenderWarnings, type RenderWarning, summarizeAgentRenderWarnings } from './warning-texts';

export type { AuditFrame } from './measured-roots';

export type ReviewStatus = 'checking' | 'checked' | 'pending' | 'stale';

/** What the editor is told of a review. */
export interface CanvasReviewHead {
  readonly canvasId: string;
  readonly revision: number;
  readonly status: ReviewStatus;
  /** How many warnings there are. */
  readonly observations: number;
}

/** How a canvas looks after an agent's write. */
export interface CanvasReview extends CanvasReviewHead {
  readonly changed_ids: readonly string[];
  readonly roots: readonly ReviewRoot[];
}

/** One frame or loose layer that the write touched. */
export interface ReviewRoot extends Partial<RootComparison> {
  readonly id: string;
  readonly status: 'removed' | 'hidden' | 'pending' | 'checked';
  readonly warnings?: readonly string[];
  /** Whether there was an earlier state, and both could be measured. */
  readonly comparison?: 'new' | 'unavailable' | 'measured';
  /** The same technical defects were there again and again. */
  readonly stalled?: { readonly observations: number; readonly evidence: string };
  /** Why the root could not be checked. */
  readonly reason?: string;
}

/** What a root is compared with, and what its HTML asked for. */
interface Baseline {
  readonly before: CanvasDocument;
  readonly source: SourceStylesById;
}

/** A review on its way. */
interface Journal extends Baseline {
  review: CanvasReview;
  readonly after: CanvasDocument;
  /** Roots that the write can't have changed: they only use none of its new tokens. */
  readonly untouched: ReadonlySet<string>;
  run?: Promise<CanvasReview>;
}

/** Defects that are no matter of taste. */
const TECHNICAL = ['text-clip', 'out-of-frame', 'property-loss', 'icon-unresolved', 'font-unloaded'];

/** Looks at each write of an agent: draws what it touched, and tells what is wrong, what moved and what was mended. */
export class CanvasReviews {
  #latest: Journal | undefined;
  /** Changed roots whose check has not come to its end. */
  readonly #unfinished = new Map<string, Baseline>();
  readonly #tracker = new CritiqueTracker();
  readonly #measured: MeasuredRoots | undefined;

  constructor(
    private readonly engine: CanvasSessionEngine,
    projectDir: string,
    audit?: AuditFrame,
    private readonly notify?: (head: CanvasReviewHead) => void,
  ) {
    this.#measured = audit && new MeasuredRoots(projectDir, audit);
  }

  get latest(): CanvasReview | undefined {
    return this.#latest?.review;
  }

  /** Completes when all that can be checked is checked. */
  start(
    before: CanvasDocument,
    after: CanvasDocument,
    changedIds: readonly string[],
    source: SourceStylesById = {},
  ): Promise<CanvasReview> {
    const earlier = itemsOf(before);
    const later = itemsOf(after);
    const hasNewTokens = JSON.stringify(before.tokens) !== JSON.stringify(after.tokens);
    const untouched = new Set<string>();
    const roots: ReviewRoot[] = [];
    for (const id of new Set([...earlier.keys(), ...later.keys()])) {
      const [old, item] = [earlier.get(id), later.get(id)];
      if (!item) {
        this.#forget(id);
        roots.push({ id, status: 'removed' });
        continue;
      }
      const isSame = old !== undefined && recordOf(old) === recordOf(item);
      if (isSame && !hasNewTokens && !this.#unfinished.has(id)) continue;
      if (recordOf(item).visible === false) {
        this.#unfinished.delete(id);
        roots.push({ id, status: 'hidden' });
        continue;
      }
      if (!isSame || (hasNewTokens && usedTokens(before, old) !== usedTokens(after, item))) {
        this.#unfinished.set(id, { before, source });
      } else if (!this.#unfinished.has(id)) untouched.add(id);
      roots.push({ id, status: 'pending' });
    }
    const review: CanvasReview = {
      canvasId: after.id,
      revision: after.revision,
      status: 'checking',
      observations: 0,
      changed_ids: [...new Set(changedIds)],
      roots,
    };
    this.#latest = { review, before, source, after, untouched };
    return this.#run(this.#latest);
  }

  /** The user changed something: what agents tried before says nothing any more. */
  manualChange(): void {
    this.#tracker.reset();
    this.#unfinished.clear();
    if (this.#latest) this.#latest.review = { ...this.#latest.review, status: 'stale' };
  }

  /** Tries again what could not be checked; nothing when the canvas has moved on. */
  async resume(): Promise<CanvasReview | undefined> {
    const journal = this.#latest;
    if (!journal || journal.review.revision !== this.engine.revision) return undefined;
    if (journal.run) return journal.run;
    return journal.review.status === 'pending' ? this.#run(journal) : journal.review;
  }

  /** Where the layers of a frame or loose layer are drawn; nothing when nobody can tell. */
  async boxesIn(doc: CanvasDocument, id: string): Promise<ReadonlyMap<string, Box>> {
    const item = itemsOf(doc).get(id);
    const root = item && (await this.#measured?.measure(doc, item).catch(() => undefined));
    return root?.boxes ?? new Map<string, Box>();
  }

  #forget(id: string): void {
    this.#unfinished.delete(id);
    this.#tracker.reset(id);
    this.#measured?.forget(id);
  }

  #run(journal: Journal): Promise<CanvasReview> {
    const run = this.#check(journal).finally(() => {
      journal.run = undefined;
    });
    journal.run = run;
    return run;
  }

  async #check(journal: Journal): Promise<CanvasReview> {
    this.#update(journal, { status: 'checking' });
    const { revision, roots } = journal.review;
    const isCurrent = () => this.engine.revision === revision;
    const checked: ReviewRoot[] = [];
    for (const row of roots) {
      checked.push(row.status === 'pending' && isCurrent() ? await this.#checkRoot(journal, row.id) : row);
    }
    const isPending = checked.some(({ status }) => status === 'pending');
    this.#update(journal, {
      roots: checked,
      observations: checked.reduce((sum, { warnings = [] }) => sum + warnings.length, 0),
      status: !isCurrent() ? 'stale' : isPending ? 'pending' : 'checked',
    });
    return journal.review;
  }

  /** Only the newest review of the present state is news. */
  #update(journal: Journal, members: Partial<CanvasReview>): void {
    journal.review = { ...journal.review, ...members };
    const { canvasId, revision, status, observations } = journal.review;
    if (journal !== this.#latest || revision !== this.engine.revision) return;
    this.notify?.({ canvasId, revision, status, observations });
  }

  async #checkRoot(journal: Journal, id: string): Promise<ReviewRoot> {
    try {
      if (!this.#measured) throw new Error('Renderer unavailable');
      return await this.#measureRoot(this.#measured, journal, id);
    } catch (error) {
      return { id, status: 'pending', reason: error instanceof Error ? error.message : 'Review failed' };
    }
  }

  async #measureRoot(measured: MeasuredRoots, journal: Journal, id: string): Promise<ReviewRoot> {
    const { after, untouched, review } = journal;
    const item = itemsOf(after).get(id);
    if (!item) throw new Error('Review failed');
    if (untouched.has(id)) {
      const warnings = summarizeAgentRenderWarnings(measured.known(after, item)?.warnings ?? []);
      const same = { introduced: [], resolved: [], change_count: 0, changes: [] };
      return { id, status: 'checked', warnings, comparison: 'measured', ...same };
    }
    const { before, source } = this.#unfinished.get(id) ?? journal;
    const old = itemsOf(before).get(id);
    // Asked first: the next measurement takes its place.
    const known = old && measured.known(before, old);
    const root = await measured.measureNewest(after, item);
    const isCompared = old !== undefined && recordOf(old).visible !== false;
    const earlier = isCompared ? (known ?? (await measured.measure(before, old))) : undefined;
    const changed = [...lostProperties(root, source), ...(earlier ? newlyCutTexts(earlier, root) : [])];
    const issues = [...root.findings, ...changed];
    const warnings = summarizeAgentRenderWarnings([...root.warnings, ...formatRenderWarnings(changed)]);
    let row: ReviewRoot = { id, status: 'checked', warnings, comparison: 'new' };
    if (earlier) {
      const isMeasured = earlier.boxes.size > 0 && root.boxes.size > 0;
      row = isMeasured
        ? { ...row, comparison: 'measured', ...compareRoots(earlier, root, issues, review.changed_ids) }
        : { ...row, comparison: 'unavailable' };
    }
    if (this.engine.revision !== review.revision) return row;
    this.#unfinished.delete(id);
    return { ...row, ...this.#stalled(id, issues) };
  }

  #stalled(id: string, issues: readonly RenderWarning[]): Pick<ReviewRoot, 'stalled'> {
    const technical = issues.filter(({ code }) => TECHNICAL.includes(code));
    const { stalledDefectSignature, consecutiveNoImprovement } = this.#tracker.recordAttempt(id, technical);
    if (stalledDefectSignature === null) return {};
    return { stalled: { observations: consecutiveNoImprovement, evidence: stalledDefectSignature } };
  }
}

function itemsOf(doc: CanvasDocument): Map<string, PageItem> {
  return new Map(doc.pages.flatMap(getPageItems).map((item) => [item.id, item]));
}
