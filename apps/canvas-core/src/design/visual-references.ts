/*
 * Turns references to stored canvases into PNG images, with one row of facts for each. The input
 * is checked and expanded into requests before the first capture, so a malformed source or a
 * missing target fails the call before a picture is taken. Requests for one canvas share a single
 * snapshot, taken when that canvas is first named. Captures run one after another, and only after
 * the last is each row's revision compared with the engine's, which tells whether the canvas moved
 * on meanwhile.
 */
import { summarizeAgentRenderWarnings } from '../audit/warning-texts';
import { CanvasError } from '../document/canvas-error';
import { type CanvasReference, parseCanvasUri } from '../document/canvas-uri';
import { isRecord } from '../document/fields';
import { type FrameLocation, findItemInDoc, findPageInDoc, isFrameLocation } from '../document/find-layer';
import { getPageItems } from '../document/page-items';
import { changeFrame, changeLayer } from '../document/revise';
import type { CanvasDocument, CanvasFrame, CanvasPage, LayerNode } from '../document/types';
import type { CanvasSessionEngine } from '../engine/session-engine';
import type { CanvasRuntime } from '../render/render-records';
import { invalidInput } from './checked-arguments';

/** A frame, or a layer anywhere, with its page: what a picture can show. */
export type CaptureTarget =
  | { readonly page: CanvasPage; readonly frame: CanvasFrame; readonly targetLayer?: undefined }
  | { readonly page: CanvasPage; readonly targetLayer: LayerNode; readonly frame?: undefined };

export interface ImagePart {
  readonly type: 'image';
  readonly mimeType: 'image/png';
  /** Base64. */
  readonly data: string;
}

/** What an agent is told of one picture. */
export interface VisualReference {
  /** From 1. */
  readonly image: number;
  readonly canvas_id: string;
  readonly canvas_name: string;
  readonly page_id: string;
  readonly target_id?: string;
  readonly name: string;
  /**
   * Revision of the snapshot that was drawn; `current_revision` is read from the engine after the
   * last capture.
   */
  readonly revision: number;
  /**
   * Present together with `changed_since_send`, and only when the reference carried a revision.
   */
  readonly sent_revision?: number;
  readonly changed_since_send?: boolean;
  readonly width: number;
  readonly height: number;
  readonly warnings: readonly string[];
  readonly current_revision: number;
  /** Whether the canvas changed while the pictures were taken. */
  readonly stale: boolean;
}

export function resolveCaptureTarget(doc: CanvasDocument, id: string): CaptureTarget {
  const item = findItemInDoc(doc, id);
  if (!item) throw new CanvasError('NOT_FOUND', `Target "${id}" not found.`);
  const { page } = item;
  return isFrameLocation(item) ? { page, frame: item.frame } : { page, targetLayer: item.layer };
}

/** The document as a picture of the target needs it: a hidden piece would give an empty picture that says nothing. */
export function withVisibleTarget(doc: CanvasDocument, id: string): { doc: CanvasDocument; wasHidden: boolean } {
  const item = findItemInDoc(doc, id);
  if (!item) return { doc, wasHidden: false };
  let shown = doc;
  const showFrame = ({ frame }: Pick<FrameLocation, 'frame'>) => {
    // Only an explicit false hides; an absent `visible` counts as shown.
    if (frame.visible === false) shown = changeFrame(shown, frame.id, (hidden) => ({ ...hidden, visible: true }));
  };
  if (isFrameLocation(item)) showFrame(item);
  else {
    // Starts at the layer itself and climbs through its containers, since one hidden ancestor is
    // enough to hide it. A hidden layer in a hidden box in a hidden frame takes three changes,
    // each made by id on the result of the one before.
    for (let at: typeof item | typeof item.parent = item; at; at = at.parent) {
      const { layer } = at;
      if (layer.visible === false) shown = changeLayer(shown, layer.id, (hidden) => ({ ...hidden, visible: true }));
    }
    if (item.frame) showFrame({ frame: item.frame });
  }
  // Without a change `shown` is still the very object passed in, so identity answers the question.
  return { doc: shown, wasHidden: shown !== doc };
}

export const HIDDEN_TARGET = 'hidden';

interface Source {
  readonly engine: CanvasSessionEngine;
  /** One state for all pictures of a canvas. */
  readonly doc: CanvasDocument;
}
interface Request extends Source {
  readonly page: CanvasPage;
  /** Absent for an overview of the page. */
  readonly targetId?: string;
  readonly sentRevision?: number;
}

/** Pictures of earlier designs, one for each target in the order asked for. Nothing is changed. */
export async function readVisualReferences(
  sources: unknown,
  projectDir: string,
  load: (canvasId: string) => CanvasSessionEngine | Promise<CanvasSessionEngine>,
  capture: CanvasRuntime['captureFrame'],
): Promise<{ images: ImagePart[]; references: VisualReference[] }> {
  if (!Array.isArray(sources) || sources.length === 0) throw malformedSource();
  const canvases = new Map<string, Source>();
  const requests: Request[] = [];
  // The whole list is checked before the first canvas is loaded.
  for (const reference of sources.map(readSource)) {
    let source = canvases.get(reference.canvasId);
    if (!source) {
      const engine = await load(reference.canvasId);
      source = { engine, doc: engine.snapshot() };
      canvases.set(reference.canvasId, source);
    }
    // Repeats are kept: a target named twice gives two pictures.
    requests.push(...requestsFor(reference, source));
  }
  const images: ImagePart[] = [];
  const rows: Omit<VisualReference, 'current_revision' | 'stale'>[] = [];
  for (const request of requests) {
    const { doc, page, targetId, sentRevision } = request;
    const { doc: shown, wasHidden } =
      targetId === undefined ? { doc, wasHidden: false } : withVisibleTarget(doc, targetId);
    // Looked up again in `shown`, because the record in `doc` may still be the hidden one.
    const target = targetId === undefined ? undefined : resolveCaptureTarget(shown, targetId);
    // The document is cut down to the one page. For an overview, frame and layer are both
    // undefined. A failed capture rejects the whole call, including pictures already taken.
    const picture = await capture({
      projectDir,
      doc: { ...shown, pages: shown.pages.filter(({ id }) => id === page.id) },
      frame: target?.frame,
      targetLayer: target?.targetLayer,
      scale: 1,
    });
    images.push({ type: 'image', mimeType: 'image/png', data: picture.pngBase64 });
    rows.push({
      image: images.length,
      canvas_id: doc.id,
      canvas_name: doc.name,
      page_id: page.id,
      target_id: targetId,
      name: (target?.frame ?? target?.targetLayer ?? page).name,
      revision: doc.revision,
      ...(sentRevision !== undefined && {
        sent_revision: sentRevision,
        changed_since_send: sentRevision !== doc.revision,
      }),
      width: picture.width,
      height: picture.height,
      warnings: [...(wasHidden ? [HIDDEN_TARGET] : []), ...summarizeAgentRenderWarnings(picture.warnings)],
    });
  }
  // Rows and requests have the same order, so the index pairs them. Drawn at revision 7 with the
  // engine now at 9, a row gets current_revision 9 and stale true; with a sent revision of 7,
  // changed_since_send stays false.
  const references = rows.map((row, at) => {
    const current = requests[at]?.engine.revision ?? row.revision;
    return { ...row, current_revision: current, stale: current !== row.revision };
  });
  return { images, references };
}

function malformedSource(): CanvasError {
  return invalidInput('Provide a pinned Canvas URI or canvas_id with optional page_id and target_ids.');
}

const isText = (value: unknown) => typeof value === 'string';
const isFilledText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

function readSource(source: unknown): CanvasReference {
  if (!isRecord(source)) throw malformedSource();
  const { reference, canvas_id: canvasId, page_id: pageId, target_ids: targetIds } = source;
  if (reference !== undefined) {
    const others = [canvasId, pageId, targetIds];
    const parsed = typeof reference === 'string' ? parseCanvasUri(reference) : undefined;
    // A URI excludes the separate fields, even when they agree with it; a null field counts as
    // given.
    if (!parsed || others.some((value) => value !== undefined)) throw malformedSource();
    return parsed;
  }
  if (typeof canvasId !== 'string' || (pageId !== undefined && !isText(pageId))) throw malformedSource();
  // An empty list is refused instead of being read as the whole page, and one blank id spoils the
  // list.
  if (targetIds !== undefined && !(Array.isArray(targetIds) && targetIds.length > 0 && targetIds.every(isFilledText))) {
    throw malformedSource();
  }
  return { canvasId, layerIds: targetIds ?? [], ...(typeof pageId === 'string' && { pageId }) };
}

function requestsFor({ layerIds, pageId, sentRevision }: CanvasReference, source: Source): Request[] {
  const { doc } = source;
  if (layerIds.length > 0) {
    return layerIds.map((targetId) => {
      const { page } = resolveCaptureTarget(doc, targetId);
      // A target that now sits on another page than the reference names counts as changed, not as
      // found.
      if (pageId !== undefined && page.id !== pageId) throw movedTarget();
      return { ...source, page, targetId, sentRevision };
    });
  }
  const page = findPageInDoc(doc, pageId);
  if (!page) throw movedTarget();
  // Looks at top-level items only: a visible frame passes even if the layers in it are hidden.
  const isShown = getPageItems(page).some(
    (item) => (item.kind === 'frame' ? item.frame : item.layer).visible !== false,
  );
  if (!isShown) throw new CanvasError('NOT_FOUND', 'Reference page has no visible content.');
  return [{ ...source, page, sentRevision }];
}

function movedTarget(): CanvasError {
  return new CanvasError('NOT_FOUND', 'Reference page or target changed. Inspect canvas_context.');
}
