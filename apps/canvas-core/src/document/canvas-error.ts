export type CanvasErrorCode =
  | 'NOT_FOUND'
  | 'INVALID_INPUT'
  | 'REVISION_CONFLICT'
  | 'REQUEST_ID_REUSED'
  | 'INVALID_SUBSET'
  | 'RUNTIME_UNAVAILABLE'
  | 'CAPTURE_UNAVAILABLE'
  | 'UNKNOWN_TOOL'
  | 'INTERNAL_ERROR';

/** The message is one sentence that agents and users read; agents also get the code and the details. */
export class CanvasError extends Error {
  override readonly name = 'CanvasError';

  constructor(
    readonly code: CanvasErrorCode,
    message: string,
    readonly details?: Readonly<Record<string, unknown>>,
  ) {
    super(message);
  }
}
