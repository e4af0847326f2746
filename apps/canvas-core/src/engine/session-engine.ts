import { CanvasError } from '../document/canvas-error';
import { frozenCopy } from '../document/fields';
import { findFrameInDoc } from '../document/find-layer';
import { makeId } from '../document/ids';
import { nowIso, type PartialTokens } from '../document/new-document';
import type { CanvasDocument, CanvasFrame, CanvasTokens, LayerNode } from '../document/types';
import { keepDocument, nextVersion } from '../document/versions';
import { applyOpForward, type CanvasOp, inverseOf } from './apply-ops';
import {
  type CopyItem,
  copyItems,
  type DuplicateFrameInput,
  type DuplicateLayersInput,
  planCopies,
  planFrameCopy,
} from './copies';
import {
  type CreatedLayer,
  type CreateFrameInput,
  type CreateLayerInput,
  planDeletion,
  planFrame,
  planLayer,
  planTokens,
} from './create-and-delete';
import { Draft, type Plan } from './draft';
import { type GroupInput, planGroup, planUngroup } from './groups';
import { type Change, invalidateFrameRevisions, raiseFrameRevisions, type UndoEntry } from './history';
import { type IconToPathInput, planIconToPath } from './icon-to-path';
import { checkLocks } from './locks';
import type { Edits } from './merge-test';
import { type LayerPatch, planEdits } from './plan-edits';
import { planRedo } from './redo';
import { planSections, type WriteSectionsInput } from './section-writes';
import { type PreservedChange, planTurnUndo } from './undo-turn';
import {
  checkIdempotency,
  checkRevision,
  checkScope,
  checkSight,
  checkWords,
  type Receipts,
  recordReceipt,
  type WriteMeta,
  type WriteResult,
} from './write-guards';

export interface TurnUndoResult {
  readonly reverted: boolean;
  readonly revision: number;
  readonly revertedOps: number;
  readonly preserved: readonly PreservedChange[];
}

/** What of a write may go together with what others changed meanwhile; nothing for one that never does. */
type Mergeable = (draft: Draft) => Edits | undefined;
const never: Mergeable = () => undefined;
const asPlanned: Mergeable = (draft) => draft;

/**
 * Holds one canvas document and is the only way it changes. Every write is
 * planned on a draft first, so one that fails leaves everything as it was.
 * All records that go out are frozen and shared.
 */
export class CanvasSessionEngine {
  #doc: CanvasDocument;
  readonly #undoStack: UndoEntry[] = [];
  /** What was taken back, each with the document that this left. */
  readonly #redoStack: { readonly entry: UndoEntry; readonly left: CanvasDocument }[] = [];
  readonly #changes: Change[] = [];
  readonly #receipts: Receipts = new Map();

  constructor(doc: CanvasDocument) {
    this.#doc = keepDocument(doc);
  }

  /** The document as it is now; later writes don't change it. */
  snapshot(): CanvasDocument {
    return this.#doc;
  }

  get revision(): number {
    return this.#doc.revision;
  }

  get canUndo(): boolean {
    return this.#undoStack.length > 0;
  }

  get canRedo(): boolean {
    return this.#redoStack.length > 0;
  }

  /** Oldest first. */
  history(): readonly UndoEntry[] {
    return [...this.#undoStack];
  }

  /** All steps since the canvas was opened, oldest first. */
  changes(): readonly Change[] {
    return [...this.#changes];
  }

  createFrame(input: CreateFrameInput, meta: WriteMeta): WriteResult<{ frame: CanvasFrame }> {
    const payload = { op: 'createFrame', input: meta.creationIntent ?? input };
    const plan = (draft: Draft) => planFrame(draft, input, meta.actor);
    if (!input.tokens) return this.#write(meta, payload, asPlanned, plan);
    const replay = this.#replay<{ frame: CanvasFrame }>(meta, payload);
    if (replay) return replay;
    // Two steps of undo, so that the frame can stay when only its tokens don't please.
    const { tokens } = this.#doc;
    const withTokens: Mergeable = ({ ops }) => ({
      ops: [...ops, { kind: 'tokens_set', before: tokens, after: tokens }],
    });
    const created = this.#write({ ...meta, requestId: undefined }, payload, withTokens, plan);
    const { actor, agentId, turnId } = meta;
    const { revision } = this.setTokens(input.tokens, { actor, agentId, turnId });
    const changedIds = Object.freeze([...created.changedIds, 'tokens']);
    const result = Object.freeze({ ...created, revision, changedIds });
    recordReceipt(this.#receipts, meta, payload, result);
    return result;
  }

  createLayer(input: CreateLayerInput, meta: WriteMeta): WriteResult<CreatedLayer> {
    const payload = { op: 'createLayer', input: meta.creationIntent ?? input };
    // Last in its container it goes with whatever is there by now.
    const mergeable = input.index === undefined ? asPlanned : never;
    return this.#write(meta, payload, mergeable, (draft) => planLayer(draft, input, meta.actor));
  }

  duplicateFrame(input: DuplicateFrameInput, meta: WriteMeta): WriteResult<{ frame: CanvasFrame }> {
    const { measured: _measured, ...request } = input;
    const payload = { op: 'duplicateFrame', input: request };
    return this.#write(meta, payload, never, (draft) => planFrameCopy(draft, input, meta.actor));
  }

  duplicateLayers(input: DuplicateLayersInput, meta: WriteMeta): WriteResult<{ createdIds: readonly string[] }> {
    const { ids, offset, drops } = input;
    return this.#write(meta, { op: 'duplicateLayers', input }, never, (draft) => {
      const items = copyItems(draft.doc, ids);
      if (drops && (items.length === 0 || items.some(({ kind }) => kind !== 'layer'))) {
        throw new CanvasError('INVALID_INPUT', 'Only copies of existing layers can be dropped.');
      }
      return planCopies(draft, items, meta.actor, offset, drops);
    });
  }

  pasteLayers(
    input: { readonly items: readonly CopyItem[] },
    meta: WriteMeta,
  ): WriteResult<{ createdIds: readonly string[] }> {
    return this.#write(meta, { op: 'pasteLayers', input }, never, (draft) =>
      planCopies(draft, input.items, meta.actor),
    );
  }

  deleteLayers(ids: readonly string[], meta: WriteMeta): WriteResult<{ deletedIds: readonly string[] }> {
    return this.#write(meta, { op: 'deleteLayers', ids }, asPlanned, (draft) => planDeletion(draft, ids));
  }

  setTokens(tokens: PartialTokens, meta: WriteMeta): WriteResult<{ tokens: CanvasTokens }> {
    return this.#write(meta, { op: 'setTokens', tokens }, never, (draft) => planTokens(draft, tokens));
  }

  groupLayers(input: GroupInput, meta: WriteMeta): WriteResult<{ group: LayerNode }> {
    return this.#write(meta, { op: 'groupLayers', input }, never, (draft) => planGroup(draft, input, meta.actor));
  }

  ungroupLayer(input: { readonly layerId: string }, meta: WriteMeta): WriteResult<{ childIds: readonly string[] }> {
    return this.#write(meta, { op: 'ungroupLayer', input }, never, (draft) => planUngroup(draft, input.layerId));
  }

  editLayers(patches: readonly LayerPatch[], meta: WriteMeta): WriteResult<{ updatedIds: readonly string[] }> {
    return this.#write(meta, { op: 'editLayers', patches: meta.creationIntent ?? patches }, asPlanned, (draft) =>
      planEdits(draft, patches, meta.actor, this.#changes),
    );
  }

  convertIconToPath(input: IconToPathInput, meta: WriteMeta): WriteResult<{ layer: LayerNode }> {
    return this.#write(meta, { op: 'convertIconToPath', input }, never, (draft) => planIconToPath(draft, input));
  }

  writeSections(input: WriteSectionsInput, meta: WriteMeta): WriteResult<{ layerIds: readonly string[] }> {
    const { pageId, frameId = null, sections, replaceAll, frameChanges, tokens } = input;
    const payload = {
      op: 'writeSections',
      frameChanges,
      tokens,
      input: input.idempotencyKeyInput ?? { pageId, frameId, sections, replaceAll },
    };
    const inWhole: Mergeable = ({ ops }) => (frameId ? { ops, renewedFrame: frameId } : undefined);
    return this.#write(meta, payload, replaceAll ? inWhole : asPlanned, (draft) =>
      planSections(draft, input, meta.actor, this.#undoStack),
    );
  }

  undo(): boolean {
    const entry = this.#undoStack.pop();
    if (!entry) return false;
    this.#restore(entry.ops.toReversed().map(inverseOf));
    this.#redoStack.push({ entry, left: this.#doc });
    return true;
  }

  /** False also for a change that can't come again, because of what an agent wrote since; it is forgotten then. */
  redo(): boolean {
    const undone = this.#redoStack.pop();
    if (!undone) return false;
    const { entry, left } = undone;
    const draft = new Draft(this.#doc);
    if (!planRedo(draft, left, entry.ops)) return false;
    this.#restore(draft.ops);
    this.#undoStack.push(Object.freeze({ ...entry, ops: draft.ops }));
    return true;
  }

  /** Takes back one agent's turn in one step, except what somebody changed afterwards. */
  undoAgentTurn(turnId: string, agentId?: string): TurnUndoResult {
    const draft = new Draft(this.#doc);
    const preserved = planTurnUndo(draft, this.#undoStack, turnId, agentId);
    const { ops } = draft;
    if (ops.length > 0) {
      const change = this.#restore(ops);
      this.#undoStack.push(Object.freeze({ ...change, entryId: makeId('op'), actor: 'user', timestamp: nowIso() }));
      this.#redoStack.length = 0;
    }
    return { reverted: ops.length > 0, revision: this.revision, revertedOps: ops.length, preserved };
  }

  /** Revisions only rise, also when an earlier state comes back. */
  #restore(ops: readonly CanvasOp[]): Change {
    const before = this.#doc;
    const restored = ops.reduce(applyOpForward, before);
    this.#doc = nextVersion(invalidateFrameRevisions(restored, ops), {
      revision: before.revision + 1,
      updatedAt: nowIso(),
    });
    const frames = this.#doc.pages.flatMap((page) => page.frames);
    const touched = frames.filter(({ id, revision }) => findFrameInDoc(before, id)?.frame.revision !== revision);
    return this.#noted(touched, ops);
  }

  #noted(touched: readonly CanvasFrame[], ops: readonly CanvasOp[], agentId?: string): Change {
    const change: Change = Object.freeze({
      ...(agentId !== undefined && { agentId }),
      revision: this.revision,
      frameRevisions: Object.freeze(Object.fromEntries(touched.map((frame) => [frame.id, frame.revision]))),
      ops: Object.freeze(ops),
    });
    this.#changes.push(change);
    return change;
  }

  #replay<Data>(meta: WriteMeta, payload: unknown): WriteResult<Data> | undefined {
    // The same payload was answered by the same command, so the data is of its type.
    return checkIdempotency(this.#receipts, meta, payload) as WriteResult<Data> | undefined;
  }

  #write<Data>(
    meta: WriteMeta,
    payload: unknown,
    mergeable: Mergeable,
    plan: (draft: Draft) => Plan<Data>,
  ): WriteResult<Data> {
    const replay = this.#replay<Data>(meta, payload);
    if (replay) return replay;
    const state = { doc: this.#doc, changes: this.#changes };
    // Only agents' writes merge, so everybody else learns of a conflict before anything is planned.
    if (!meta.agentId) checkRevision(state, meta);
    const draft = new Draft(this.#doc);
    const planned = plan(draft);
    if (meta.agentId) checkRevision(state, meta, mergeable(draft));
    checkSight(state, meta, draft.ops);
    checkWords(this.#doc, meta, draft.ops);
    checkLocks(this.#doc, meta, draft.ops);
    return this.#commit(meta, payload, draft, planned);
  }

  #commit<Data>(meta: WriteMeta, payload: unknown, draft: Draft, plan: Plan<Data>): WriteResult<Data> {
    const { ops, touchedFrames } = draft;
    checkScope(meta, ops);
    if (ops.length > 0) {
      this.#doc = nextVersion(raiseFrameRevisions(draft.doc, touchedFrames), {
        revision: this.#doc.revision + 1,
        updatedAt: nowIso(),
      });
      this.#undoStack.push(this.#entryOf(meta, draft));
      // What the user took back may come again though agents go on.
      if (meta.actor !== 'agent') this.#redoStack.length = 0;
    }
    const { frameRevisionScope: scope } = meta;
    const frame = scope === undefined ? undefined : findFrameInDoc(this.#doc, scope)?.frame;
    const result: WriteResult<Data> = Object.freeze({
      revision: this.revision,
      ...(frame && { frameRevision: frame.revision }),
      changedIds: frozenCopy(plan.changedIds),
      warnings: frozenCopy(plan.warnings ?? []),
      data: frozenMembers(plan.data),
    });
    recordReceipt(this.#receipts, meta, payload, result);
    return result;
  }

  #entryOf({ actor, agentId, turnId }: WriteMeta, { ops, touchedFrames }: Draft): UndoEntry {
    const touched = [...touchedFrames].flatMap((id) => findFrameInDoc(this.#doc, id)?.frame ?? []);
    return Object.freeze({
      ...this.#noted(touched, ops, agentId),
      entryId: makeId('op'),
      actor,
      ...(turnId && { turnId }),
      timestamp: this.#doc.updatedAt,
    });
  }
}

/** Documents' records in an answer are frozen already; its own lists are not. */
function frozenMembers<Data>(data: Data): Data {
  for (const member of Object.values(Object(data))) Object.freeze(member);
  return Object.freeze(data);
}
