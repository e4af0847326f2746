import { CanvasError } from '../document/canvas-error';

/* What agents read when there is no browser that draws for them. */

export function noRuntime(): CanvasError {
  return new CanvasError('RUNTIME_UNAVAILABLE', 'Canvas Chromium runtime is not attached.');
}

export function noCapture(): CanvasError {
  return new CanvasError('CAPTURE_UNAVAILABLE', 'Canvas visual capture renderer is not attached.');
}
