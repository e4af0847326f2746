import type { BoxChange } from '../audit/compare-roots';
import { summarizeAgentRenderWarnings } from '../audit/warning-texts';
import type { CanvasReview } from '../audit/write-reviews';
import type { Fields } from '../document/fields';
import { findLayerInDoc } from '../document/find-layer';
import type { CanvasDocument } from '../document/types';
import type { CanvasSessionEngine } from '../engine/session-engine';
import type { WriteResult } from '../engine/write-guards';
import type { CanvasCall } from '../mcp/calls';
import type { CanvasMcpServer } from '../mcp/canvas-server';
import type { SourceStylesById } from '../render/render-records';

export interface AgentWrite {
  /** What the write was planned on. */
  readonly before: CanvasDocument;
  readonly result: WriteResult;
  readonly writtenFrameId?: string;
  /** What the written HTML asked for, by layer id. */
  readonly source?: SourceStylesById;
  readonly compileWarnings?: readonly string[];
  /** Layers that were written as a whole; who wrote them knows that what is in them changed. */
  readonly rewrittenIds?: readonly string[];
}

/** What every writing tool answers, beside what is its own. */
export interface Confirmation {
  readonly doc: CanvasDocument;
  readonly fields: Fields;
}

const MAX_CHANGES = 24;
/** Pixels by which a layer has to lie elsewhere before anybody notices. */
const SEEN = 0.5;

/** Saves and announces an agent's write, then looks at what it did to the picture. */
export async function confirmWrite(
  server: CanvasMcpServer,
  call: CanvasCall,
  engine: CanvasSessionEngine,
  { before, result, writtenFrameId, source, compileWarnings = [], rewrittenIds = [] }: AgentWrite,
): Promise<Confirmation> {
  const { projectDir, agentId } = call;
  const { changedIds, replayed } = result;
  let doc = engine.snapshot();
  if (replayed) await server.saves.settled(engine);
  else doc = await server.saveAndNotify(engine, { projectDir, changedIds, call, writtenFrameId });
  const revision = replayed ? result.revision : doc.revision;

  if (!replayed && agentId) server.teams.record(engine, agentId, changedIds);
  const reviews = server.reviewsOf(engine, projectDir);
  const isUnchanged = replayed || before.revision === doc.revision;
  const latest = reviews.latest?.revision === revision ? reviews.latest : undefined;
  const review = isUnchanged ? latest : await reviews.start(before, doc, changedIds, source);
  const rendered = summarizeAgentRenderWarnings([
    ...compileWarnings,
    ...(review?.roots.flatMap(({ warnings = [] }) => warnings) ?? []),
  ]);
  return {
    doc,
    fields: {
      saved: true,
      revision,
      changed_ids: changedIds,
      review: review ? shortened(review, doc, new Set(rewrittenIds)) : { status: 'unavailable', revision },
      ...(engine.revision !== revision && { current_revision: engine.revision, stale: true }),
      warnings: [...new Set([...result.warnings, ...rendered])],
      ...(rendered.length > 0 && { render_warnings: rendered }),
    },
  };
}

/** Without what stands beside it, and without layers that only moved along with their container. */
function shortened(
  { changed_ids: _ids, ...review }: CanvasReview,
  doc: CanvasDocument,
  rewritten: ReadonlySet<string>,
): Fields {
  const roots = review.roots.map(({ warnings: _warnings, ...root }) => {
    if (!root.changes) return root;
    const changes = ownChanges(root.changes, doc, rewritten);
    return {
      ...root,
      change_count: changes.length,
      changes: changes.slice(0, MAX_CHANGES),
      ...(changes.length > MAX_CHANGES && { truncated: true }),
    };
  });
  return { ...review, roots };
}

function ownChanges(
  changes: readonly BoxChange[],
  doc: CanvasDocument,
  rewritten: ReadonlySet<string>,
): readonly BoxChange[] {
  const known = new Map(changes.map((change) => [change.id, change]));
  return changes.filter(({ id, dx, dy, dw, dh, indirect }) => {
    if (!indirect) return true;
    const { parent, frame } = findLayerInDoc(doc, id) ?? {};
    for (let around = parent; around; around = around.parent) if (rewritten.has(around.layer.id)) return false;
    const { dx: alongX, dy: alongY } = known.get(parent?.layer.id ?? frame?.id ?? '') ?? { dx: 0, dy: 0 };
    return [dx - alongX, dy - alongY, dw, dh].some((difference) => Math.abs(difference) >= SEEN);
  });
}
