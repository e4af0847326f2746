import { type CanvasDocument, CanvasError, CanvasSessionEngine } from '@varnok/canvas-core/interface';

export type DryRun =
  { readonly ok: true; readonly doc: CanvasDocument } | { readonly ok: false; readonly error: unknown };

/** Tries a change on a document, by the engine that the shell runs; the document itself stays as it is. */
export function tryOut(doc: CanvasDocument, change: (engine: CanvasSessionEngine) => void): DryRun {
  try {
    const engine = new CanvasSessionEngine(doc);
    change(engine);
    return { ok: true, doc: engine.snapshot() };
  } catch (error) {
    return { ok: false, error };
  }
}

// What the shell refuses crosses the bridge as a plain error with its message; only dry runs here keep the code.

export function isRevisionConflict(error: unknown): boolean {
  if (error instanceof CanvasError) return error.code === 'REVISION_CONFLICT';
  return /REVISION_CONFLICT|revision mismatch/i.test(messageOf(error));
}

export function isNotFoundError(error: unknown): boolean {
  if (error instanceof CanvasError) return error.code === 'NOT_FOUND';
  return /NOT_FOUND|\bnot found\b/i.test(messageOf(error));
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error ?? '');
}
