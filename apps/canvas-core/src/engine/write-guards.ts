import { CanvasError } from '../document/canvas-error';
import { isRecord } from '../document/fields';
import { findFrameInDoc, findLayerInDoc } from '../document/find-layer';
import type { Actor, CanvasDocument } from '../document/types';
import type { CanvasOp } from './apply-ops';
import type { Change } from './history';
import { canMerge, changedSince, type Edits } from './merge-test';
import { lostTexts, type Text, textsIn } from './replaced-texts';
import { unseenParts } from './unseen-parts';

/** Who writes, and from which state. */
export interface WriteMeta {
  readonly actor: Actor;
  readonly agentId?: string;
  readonly turnId?: string;
  /** Makes a repeated request answer as it did the first time, instead of writing twice; empty is none. */
  readonly requestId?: string;
  /** The revision that the writer read; without it the write is not checked. */
  readonly baseRevision?: number;
  /** A frame id: `baseRevision` is that frame's, and the write stays inside the frame. */
  readonly frameRevisionScope?: string;
  /**
   * The document's revision when the writer last saw what lies in a frame or layer: the list of it, or all of it. What
   * others changed there since can't be drawn anew, nor counted in, from memory.
   */
  readonly shownAt?: (id: string, isWhole: boolean) => number;
  /**
   * Which of the texts that a write overwrites or deletes have words that the writer can't know: it must not.
   * `isRewritten` says that it puts new layers in the place of old ones.
   */
  readonly unseenWords?: (lost: readonly Text[], isRewritten: boolean) => readonly Text[];
  /** Stands for the input when requests are compared: places that were looked for differ each time. */
  readonly creationIntent?: Readonly<Record<string, unknown>>;
}

export interface WriteResult<Data = unknown> {
  readonly revision: number;
  readonly frameRevision?: number;
  /** Ids of frames and layers; the word "tokens" stands for the document's tokens. */
  readonly changedIds: readonly string[];
  readonly warnings: readonly string[];
  readonly data: Data;
  readonly replayed?: true;
}

export interface WriteReceipt {
  readonly requestId: string;
  /** The canonical text of the request itself: the page has no digest that answers at once. */
  readonly payloadHash: string;
  readonly result: WriteResult;
}
/** In the order they were recorded. */
export type Receipts = Map<string, WriteReceipt>;

const MAX_RECEIPTS = 256;

function receiptKey({ agentId, requestId }: WriteMeta): string {
  return JSON.stringify([agentId ?? null, requestId]);
}

/** The same text for requests that differ only in field order or absent fields. */
function canonicalPayload(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalPayload).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null';
  const fields = Object.keys(value)
    .filter((name) => value[name] !== undefined)
    .sort()
    .map((name) => `${JSON.stringify(name)}:${canonicalPayload(value[name])}`);
  return `{${fields.join(',')}}`;
}

/** The recorded answer of a request that came before. */
export function checkIdempotency(receipts: Receipts, meta: WriteMeta, payload: unknown): WriteResult | undefined {
  const receipt = meta.requestId ? receipts.get(receiptKey(meta)) : undefined;
  if (!receipt) return undefined;
  if (receipt.payloadHash !== canonicalPayload(payload)) {
    const { requestId } = receipt;
    throw new CanvasError('REQUEST_ID_REUSED', `request_id "${requestId}" was already used with a different payload.`, {
      requestId,
    });
  }
  return { ...receipt.result, replayed: true };
}

export function recordReceipt(receipts: Receipts, meta: WriteMeta, payload: unknown, result: WriteResult): void {
  if (!meta.requestId) return;
  receipts.set(receiptKey(meta), { requestId: meta.requestId, payloadHash: canonicalPayload(payload), result });
  const [oldest] = receipts.keys();
  if (receipts.size > MAX_RECEIPTS && oldest !== undefined) receipts.delete(oldest);
}

/** What the guards read of an engine. */
export interface EngineState {
  readonly doc: CanvasDocument;
  readonly changes: readonly Change[];
}

/** Refuses a write from an older revision, unless its edits can be merged. */
export function checkRevision({ doc, changes }: EngineState, meta: WriteMeta, edits?: Edits): void {
  const { baseRevision, frameRevisionScope: scope } = meta;
  if (baseRevision === undefined || canMerge(doc, changes, meta, edits)) return;
  const frame = scope === undefined ? undefined : findFrameInDoc(doc, scope)?.frame;
  if (scope !== undefined && !frame) throw new CanvasError('NOT_FOUND', `Frame "${scope}" not found.`);
  const currentRevision = (frame ?? doc).revision;
  if (currentRevision === baseRevision) return;
  const subject = frame ? `Frame "${frame.id}"` : `Canvas "${doc.id}"`;
  throw new CanvasError(
    'REVISION_CONFLICT',
    `${subject} revision mismatch: expected ${baseRevision}, actual ${currentRevision}.`,
    {
      ...(frame
        ? {
            scope: 'frame',
            reread: { tool: 'canvas_get_tree', canvas_id: doc.id, frame_id: frame.id },
            frameId: frame.id,
          }
        : { scope: 'document', canvasId: doc.id, reread: { tool: 'canvas_context', canvas_id: doc.id } }),
      expectedRevision: baseRevision,
      currentRevision,
      changedIds: changedSince(changes, meta),
    },
  );
}

/** Refuses to put back, unseen, what others have put in order, recoloured or deleted; also from the newest revision. */
export function checkSight(state: EngineState, meta: WriteMeta, ops: readonly CanvasOp[]): void {
  const parts = unseenParts(state, meta, ops);
  if (parts.length === 0) return;
  const layer_ids = [...new Set(parts.map(({ id }) => id))];
  throw new CanvasError(
    'REVISION_CONFLICT',
    `Others have changed what lies in ${layer_ids.join(', ')} since you read it as a whole. Read it again first.`,
    {
      changedIds: [...new Set(parts.flatMap(({ changedIds }) => changedIds))],
      reread: { tool: 'canvas_get_tree', canvas_id: state.doc.id, layer_ids },
    },
  );
}

/** Refuses to overwrite or delete words that the writer can't know, also in a write from the newest revision. */
export function checkWords(doc: CanvasDocument, { unseenWords }: WriteMeta, ops: readonly CanvasOp[]): void {
  if (!unseenWords) return;
  const reworded = ops.flatMap((op) => {
    const isReworded = op.kind === 'layer_prop' && op.field === 'content';
    return (isReworded && findLayerInDoc(doc, op.layerId)?.layer) || [];
  });
  const removed = ops.flatMap((op) =>
    op.kind === 'layer_remove' ? op.layer : op.kind === 'frame_remove' ? op.frame.children : [],
  );
  const added = ops.flatMap((op) => (op.kind === 'layer_add' ? op.layer : []));
  const lost = [...textsIn(reworded), ...lostTexts(removed, added)];
  const ids = lost.length > 0 ? unseenWords(lost, added.length > 0).map(({ id }) => id) : [];
  if (ids.length === 0) return;
  throw new CanvasError(
    'REVISION_CONFLICT',
    `Others have written new words in ${ids.join(', ')} since you read them. Read them again first.`,
    { changedIds: ids, reread: { tool: 'canvas_get_tree', canvas_id: doc.id, layer_ids: ids } },
  );
}

/** A write checked against a frame's revision only must not reach beyond that frame; document tokens may change with it. */
export function checkScope({ frameRevisionScope: scope }: WriteMeta, ops: readonly CanvasOp[]): void {
  if (scope === undefined || ops.every((op) => isInsideFrame(op, scope))) return;
  throw new CanvasError('INVALID_INPUT', `Changes outside frame ${scope} require the document revision.`);
}

function isInsideFrame(op: CanvasOp, scope: string): boolean {
  switch (op.kind) {
    case 'tokens_set':
      return true;
    case 'frame_add':
    case 'frame_remove':
      return op.frame.id === scope;
    case 'layer_move':
      return op.fromFrameId === scope && op.toFrameId === scope;
    case 'page_order_move':
      return op.itemId === scope;
    default:
      return op.frameId === scope;
  }
}
