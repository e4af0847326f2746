import { CanvasError } from './canvas-error';

/** Deeper ones cost most of a document's text, and a canvas that is stored with thousands of levels opens no more. */
export const MOST_LEVELS = 100;

export function tooDeep(sectionId?: string): CanvasError {
  const message = `Elements are nested deeper than ${MOST_LEVELS} levels; use fewer containers in each other.`;
  return new CanvasError('INVALID_SUBSET', message, { ...(sectionId && { sectionId }), errors: [message] });
}
