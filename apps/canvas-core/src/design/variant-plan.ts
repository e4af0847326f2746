import { CanvasError } from '../document/canvas-error';
import type { Fields } from '../document/fields';
import { findFrameInDoc, findPageInDoc } from '../document/find-layer';
import { makeId } from '../document/ids';
import type { CanvasDocument } from '../document/types';
import { invalidInput, positiveNumber, requiredText } from './checked-arguments';
import { parseDesign, type VariantDesign } from './sketches';
import type { VariantPlace } from './variant-drawing';
import type { VariantDestination } from './variant-runner';

/** What an agent asks to be drawn. */
export interface VariantPlan {
  readonly place: VariantPlace;
  readonly designs: readonly { readonly targetId: string; readonly design: VariantDesign }[];
  /** Where the grid begins; absent for the next free place. */
  readonly x?: number;
  readonly y?: number;
  readonly columns?: number;
  readonly concurrency: number;
}

/** Reads the arguments against the document that they were made for. */
export function readVariantPlan(doc: CanvasDocument, args: Fields): VariantPlan {
  if (args.base_revision !== doc.revision) {
    throw new CanvasError('REVISION_CONFLICT', 'Read the current canvas, then name its revision as base_revision.', {
      currentRevision: doc.revision,
    });
  }
  const place = readPlace(doc, args);
  const { items } = args;
  if (!Array.isArray(items) || items.length === 0) throw invalidInput('Provide the requested alternatives in items.');
  const designs = items.map((item: unknown) => ({
    targetId: makeId(place.destination === 'frames' ? 'frm' : 'lyr'),
    design: parseDesign(item),
  }));
  const sharedText = readSharedText(args);
  const columns = args.columns === undefined ? undefined : positiveNumber(args, 'columns');
  if (columns !== undefined && !Number.isInteger(columns)) throw invalidInput('columns must be an integer.');
  const concurrency = args.concurrency === undefined ? 1 : positiveNumber(args, 'concurrency');
  if (!Number.isInteger(concurrency) || (place.board && concurrency !== 1)) {
    throw invalidInput('Use sequential writes on a shared board.');
  }
  return {
    place: { ...place, sharedText },
    designs,
    ...(isCoordinate(args.x) && { x: args.x }),
    ...(isCoordinate(args.y) && { y: args.y }),
    ...(columns !== undefined && { columns }),
    concurrency,
  };
}

function isCoordinate(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}

function readPlace(doc: CanvasDocument, args: Fields): Omit<VariantPlace, 'sharedText'> {
  const destination = readDestination(args.destination);
  const boardId = destination === 'board' ? requiredText(args, 'frame_id') : undefined;
  if (boardId === undefined && args.frame_id !== undefined) throw invalidInput('Use destination board with frame_id.');
  const found = boardId === undefined ? undefined : findFrameInDoc(doc, boardId);
  const page =
    typeof args.page_id === 'string' ? findPageInDoc(doc, args.page_id) : (found?.page ?? findPageInDoc(doc));
  if (!page) throw invalidInput('Page not found.');
  if (boardId !== undefined && (found?.page !== page || found.frame.locked)) {
    throw invalidInput('Select an editable board.');
  }
  const frame = found?.frame;
  return {
    destination,
    pageId: page.id,
    ...(frame && { board: { id: frame.id, width: frame.width, height: frame.height } }),
    width: positiveNumber(args, 'width'),
    height: positiveNumber(args, 'height'),
  };
}

function readDestination(value: unknown = 'page'): VariantDestination {
  if (value === 'page' || value === 'frames' || value === 'board') return value;
  throw invalidInput('Unknown variant destination.');
}

function readSharedText({ shared_text: facts = [] }: Fields): string[] {
  if (!Array.isArray(facts)) throw invalidInput('shared_text must be a list of literal facts.');
  return facts.map((fact: unknown) => requiredText({ shared_text: fact }, 'shared_text'));
}
