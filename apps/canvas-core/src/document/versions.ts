import { frozenLike } from './fields';
import { emptyTokens, mergeCanvasTokens } from './new-document';
import type { CanvasDocument, CanvasFrame, LayerNode } from './types';

/** Where a frame or layer was last seen: the id of the page, frame or container that holds it, and its index there. */
export interface Place {
  readonly isFrame: boolean;
  readonly holder: string;
  index: number;
}
export type Places = Map<string, Place>;

/**
 * The places of a document's records. All versions of one document share them,
 * so an entry may be out of date and is checked where it is used; but an id
 * without an entry is in none of these versions. A document is in this map
 * exactly when it is frozen throughout.
 */
const placesOfVersions = new WeakMap<CanvasDocument, Places>();

/**
 * A frozen copy that no caller can change; a document that is one already comes
 * back as it is. What equals the shown document, if there is one, stays the same
 * records, so that only what has changed is drawn anew.
 */
export function keepDocument(doc: CanvasDocument, shown?: CanvasDocument): CanvasDocument {
  if (placesOfVersions.has(doc)) return doc;
  const known = shown && placesOfVersions.has(shown) ? shown : undefined;
  const kept = frozenLike({ ...doc, tokens: mergeCanvasTokens(emptyTokens(), doc.tokens) }, known);
  if (placesOfVersions.has(kept)) return kept;
  placesOfVersions.set(kept, readPlaces(kept));
  return kept;
}

/** The document with other members, which are frozen already. Whoever adds frames or layers notes their places. */
export function nextVersion(doc: CanvasDocument, members: Partial<CanvasDocument>): CanvasDocument {
  const next = Object.freeze({ ...doc, ...members });
  const places = placesOfVersions.get(doc);
  if (places) placesOfVersions.set(next, places);
  return next;
}

export function placesOf(doc: CanvasDocument): Places {
  return placesOfVersions.get(doc) ?? readPlaces(doc);
}

/** Reads the places anew, after an entry turned out to be of another version. */
export function refreshedPlaces(doc: CanvasDocument): Places {
  const places = readPlaces(doc);
  if (placesOfVersions.has(doc)) placesOfVersions.set(doc, places);
  return places;
}

/** Back to front: where a stored document has an id twice, its first place stays. */
function readPlaces(doc: CanvasDocument): Places {
  const places: Places = new Map();
  for (const page of doc.pages.toReversed()) {
    backwards(page.frames, (frame, index) => noteFrame(places, page.id, frame, index));
    backwards(page.layers ?? [], (layer, index) => noteLayer(places, page.id, layer, index));
  }
  return places;
}

export function noteFrame(places: Places, pageId: string, frame: CanvasFrame, index: number): void {
  backwards(frame.children, (layer, at) => noteLayer(places, frame.id, layer, at));
  places.set(frame.id, { isFrame: true, holder: pageId, index });
}

export function noteLayer(places: Places, holder: string, layer: LayerNode, index: number): void {
  if (layer.kind === 'frame') backwards(layer.children, (child, at) => noteLayer(places, layer.id, child, at));
  places.set(layer.id, { isFrame: false, holder, index });
}

function backwards<T>(list: readonly T[], visit: (item: T, index: number) => void): void {
  list.reduceRight<void>((_, item, index) => visit(item, index), undefined);
}
