import { CanvasError } from '../document/canvas-error';
import { type CanvasReference, canvasUri, parseCanvasUri } from '../document/canvas-uri';
import { isRecord } from '../document/fields';
import { findItemInDoc, isFrameLocation } from '../document/find-layer';
import { getPageItems } from '../document/page-items';
import type { CanvasDocument } from '../document/types';
import type { CanvasSessionEngine } from '../engine/session-engine';
import type { CanvasPreferenceChange } from '../storage/records';
import { targetPage } from './write-rules';

type FindCanvas = (canvasId: string) => Promise<CanvasSessionEngine>;
type Preference = NonNullable<CanvasPreferenceChange['previous']>;

/** What the store is asked to do, and the name of the design that the preference speaks of. */
export interface PreparedChange {
  readonly change: CanvasPreferenceChange;
  readonly sourceName?: string;
}

/** Checks a change that agents or the window ask for, and pins the design it links to its page and revision. */
export async function preparePreferenceChange(asked: unknown, find: FindCanvas): Promise<PreparedChange> {
  const change = readChange(asked);
  if (!isRecord(asked) || !('reference' in asked)) return { change };
  if (change.action !== 'add' || change.scope !== 'project') {
    throw new CanvasError('INVALID_INPUT', 'Only new project preferences can link a Canvas reference.');
  }
  const reference = typeof asked.reference === 'string' ? parseCanvasUri(asked.reference) : undefined;
  if (!reference) {
    throw new CanvasError('INVALID_INPUT', 'reference takes a whole varnok://canvas URI, exactly as it was given.');
  }
  const doc = (await find(reference.canvasId)).snapshot();
  const { uri, sourceName } = pin(doc, reference);
  return { change: { ...change, reference: uri }, sourceName };
}

function readChange(asked: unknown): CanvasPreferenceChange {
  if (!isRecord(asked)) throw new CanvasError('INVALID_INPUT', 'Expected a preference change.');
  const { scope, action, text } = asked;
  const incomplete = () =>
    new CanvasError('INVALID_INPUT', 'Specify scope, action, preference text and the previous entry for edits.');
  if (scope !== 'personal' && scope !== 'project') throw incomplete();
  if (action !== 'add' && action !== 'update' && action !== 'remove') throw incomplete();
  const newText = typeof text === 'string' && text.trim() ? text : undefined;
  const previous = readPrevious(asked.previous);
  if ((action !== 'remove' && newText === undefined) || (action !== 'add' && !previous)) throw incomplete();
  return { scope, action, text: newText, previous };
}

function readPrevious(value: unknown): Preference | undefined {
  if (!isRecord(value) || typeof value.id !== 'string' || typeof value.text !== 'string') return undefined;
  const { id, text, reference } = value;
  return { id, text, ...(typeof reference === 'string' && { reference }) };
}

function pin(doc: CanvasDocument, reference: CanvasReference): { uri: string; sourceName: string } {
  const targets = reference.layerIds.map((id) => {
    const item = findItemInDoc(doc, id);
    if (!item) throw new CanvasError('NOT_FOUND', `Target "${id}" not found.`);
    return { page: item.page, name: (isFrameLocation(item) ? item.frame : item.layer).name };
  });
  const page = targetPage(doc, reference.pageId ?? targets[0]?.page.id);
  if (getPageItems(page).length === 0) throw new CanvasError('INVALID_INPUT', 'Choose a saved design.');
  if (targets.some((target) => target.page !== page)) {
    throw new CanvasError('NOT_FOUND', 'Reference moved to a different page.');
  }
  if (reference.sentRevision !== undefined && reference.sentRevision !== doc.revision) {
    throw new CanvasError('REVISION_CONFLICT', 'The reference changed. Inspect it again before saving.');
  }
  const { canvasId, layerIds } = reference;
  const names = targets.length > 0 ? targets.map(({ name }) => name) : [page.name];
  return {
    uri: canvasUri({ canvasId, layerIds, pageId: page.id, sentRevision: doc.revision }),
    sourceName: [doc.name, ...names].join(' / '),
  };
}

/** The canvas, or these items of it, as they are now. */
export function referenceTo(doc: CanvasDocument, ids: readonly string[]): CanvasReference {
  const wanted = new Set(ids.flatMap((id) => findItemInDoc(doc, id)?.page ?? []));
  const page = doc.pages.find((each) => wanted.has(each)) ?? targetPage(doc);
  return { canvasId: doc.id, layerIds: [...ids], pageId: page.id, sentRevision: doc.revision };
}
