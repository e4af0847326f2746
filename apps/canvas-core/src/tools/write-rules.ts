import { pageGeometry } from '../design/page-placement';
import { CanvasError } from '../document/canvas-error';
import type { Fields } from '../document/fields';
import { findPageInDoc } from '../document/find-layer';
import type { CanvasDocument, CanvasPage } from '../document/types';
import type { CanvasSessionEngine } from '../engine/session-engine';
import type { WriteMeta } from '../engine/write-guards';
import type { Known } from '../mcp/agent-sights';
import type { CanvasCall } from '../mcp/calls';
import type { CanvasMcpServer } from '../mcp/canvas-server';

/** The text of an argument without white space around it; nothing for an empty one. */
export function trimmed(value: unknown): string | undefined {
  return (typeof value === 'string' && value.trim()) || undefined;
}

export const numberOf = (value: unknown) => (typeof value === 'number' ? value : undefined);
export const textArgument = (value: unknown) => (typeof value === 'string' ? value : undefined);

/** The named page; without a name the first. */
export function targetPage(doc: CanvasDocument, pageId?: unknown): CanvasPage {
  const page = pageId === undefined ? findPageInDoc(doc) : doc.pages.find(({ id }) => id === pageId);
  if (!page) throw new CanvasError('NOT_FOUND', 'Canvas page not found. Read canvas_context again.');
  return page;
}

/** The page that a write goes to, which has to be that of the frame when both are named. */
export function pageOfWrite(doc: CanvasDocument, { page_id }: Fields, frameId: string | null): CanvasPage {
  const page = targetPage(doc, page_id);
  if (frameId && page_id !== undefined && !page.frames.some(({ id }) => id === frameId)) {
    throw new CanvasError('INVALID_INPUT', 'frame_id does not belong to page_id.');
  }
  return page;
}

/**
 * The canvas that something new goes to: the named one, else the one that the
 * window works on, else a new one. `fallbackName` tells what the new one is about.
 */
export async function canvasOfWrite(
  server: CanvasMcpServer,
  { projectDir }: CanvasCall,
  args: Fields,
  options: { takesActive: boolean; fallbackName: string },
): Promise<CanvasSessionEngine> {
  const named = trimmed(args.canvas_id);
  const active = options.takesActive && !named ? server.announcements.selection(projectDir).activeCanvasId : null;
  const canvasId = named === 'new' ? null : (named ?? active);
  if (canvasId) return server.getEngine(projectDir, canvasId);
  return server.canvases.create(projectDir, trimmed(args.canvas_name) ?? options.fallbackName);
}

/**
 * Who writes, and from what state: never a later one than the agent was shown. The revision that its own write
 * answered may come after changes of others that went together with it.
 */
export function writeMeta(
  { agentId, turnId }: CanvasCall,
  args: Fields,
  scope: Pick<WriteMeta, 'frameRevisionScope'> = {},
  { revision, limit = Number.POSITIVE_INFINITY, ...shown }: Known = {},
): WriteMeta {
  const named = numberOf(args.base_revision) ?? revision;
  const baseRevision = named === undefined ? undefined : Math.min(named, limit);
  const requestId = textArgument(args.request_id);
  return { actor: 'agent', agentId, turnId, requestId, baseRevision, ...shown, ...scope };
}

const MAX_PLACEMENTS = 8;

/**
 * Looks for a place on the page. Looking takes time in which others draw, so
 * an agent's look counts only when the canvas is still the same afterwards.
 */
export async function findPlace<Place>(
  { agentId, signal }: CanvasCall,
  engine: CanvasSessionEngine,
  look: (doc: CanvasDocument) => Promise<Place>,
  isSettled = !agentId,
): Promise<{ doc: CanvasDocument; place: Place }> {
  for (let count = 0; count < MAX_PLACEMENTS; count += 1) {
    signal?.throwIfAborted();
    const doc = engine.snapshot();
    const place = await look(doc);
    if (isSettled || engine.revision === doc.revision) return { doc, place };
  }
  throw new CanvasError('REVISION_CONFLICT', 'The page changed during placement. Read canvas_context and retry.');
}

/** The place right of everything on the page, unless one was asked for. */
export async function findFreeX(
  server: Pick<CanvasMcpServer, 'runtime'>,
  call: CanvasCall,
  engine: CanvasSessionEngine,
  pageId: string,
  givenX: number | undefined,
): Promise<{ doc: CanvasDocument; x: number }> {
  if (givenX !== undefined) return { doc: engine.snapshot(), x: givenX };
  const { doc, place } = await findPlace(call, engine, async (current) => {
    const page = targetPage(current, pageId);
    return (await pageGeometry(server.runtime, call.projectDir, current, page)).nextX();
  });
  return { doc, x: place };
}
