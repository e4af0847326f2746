import { CanvasError } from '../document/canvas-error';
import { findPageInDoc } from '../document/find-layer';
import type { CanvasDocument, CanvasPage } from '../document/types';

/** The named page; without a name the first. */
export function targetPage(doc: CanvasDocument, pageId?: string): CanvasPage {
  const page = pageId === undefined ? findPageInDoc(doc) : doc.pages.find(({ id }) => id === pageId);
  if (!page) throw new CanvasError('NOT_FOUND', 'Canvas page not found. Read canvas_context again.');
  return page;
}
