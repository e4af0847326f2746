/*
 * Checks values that are to become canvas documents or parts of them, and writes documents as JSON
 * text. A stored document is checked for its structure: ids, lists and nesting. Layers and frames
 * from outside are checked for what drawing needs, while their ids may be missing. Checked values
 * are passed on as they are, with nothing filled in. The writer walks down the lists of records
 * and leaves smaller parts to JSON.stringify, so that the text arrives in portions.
 */
import { type Fields, isRecord } from '../document/fields';
import { isValidCanvasId } from '../document/ids';
import type { CanvasDocument, CanvasFrame, LayerNode } from '../document/types';

/** A stored value as a document, or an error that says what is wrong with it. */
export function validateCanvasDocument(value: unknown): CanvasDocument {
  if (typeof value !== 'object' || value === null) throw new Error('Invalid canvas document: expected JSON object');
  const { schema, id, name, revision, pages } = value as Record<string, unknown>;
  // Checked before the other fields, so a document of another schema is reported as such and not
  // as a broken one.
  if (schema !== 1) throw new Error(`Unsupported canvas schema version: ${String(schema)}`);
  if (typeof id !== 'string' || !isValidCanvasId(id)) throw new Error('Invalid canvas document id');
  if (typeof name !== 'string') throw new Error('Invalid canvas document name');
  if (!Number.isInteger(revision) || Number(revision) < 0) throw new Error('Invalid canvas document revision');
  if (!Array.isArray(pages) || !pages.every(isPage)) throw new Error('Invalid canvas document pages');
  return value as CanvasDocument;
}

function isPage(page: unknown): boolean {
  if (!isRecord(page) || typeof page.id !== 'string') return false;
  // `frames` is required; `layers` and `order` may be absent. Of `order` only its being a list is
  // checked.
  return isListOf(page.frames, isContainer) && isListOf(page.layers ?? [], isLayer) && Array.isArray(page.order ?? []);
}

/**
 * Calls `isContainer` for frames, which calls this for each child, so the check reaches every
 * depth. Children of other kinds aren't looked at.
 */
function isLayer(layer: unknown): boolean {
  return isRecord(layer) && typeof layer.id === 'string' && (layer.kind !== 'frame' || isContainer(layer));
}

function isContainer(node: unknown): boolean {
  return isRecord(node) && typeof node.id === 'string' && isListOf(node.children, isLayer);
}

const MAPS = ['layout', 'style', 'effects', 'typography'];

/** What a layer of each kind can't be drawn without. */
const NEEDS: Readonly<Record<LayerNode['kind'], (layer: Fields) => boolean>> = {
  // One unfit child makes the whole frame unfit.
  frame: ({ children }) => isListOf(children, isNewLayer),
  text: ({ content }) => typeof content === 'string',
  shape: ({ shape }) => typeof shape === 'string',
  icon: ({ iconName, size }) => typeof iconName === 'string' && typeof size === 'number',
  path: ({ viewBox, primitives }) => typeof viewBox === 'string' && Array.isArray(primitives),
  image: ({ assetId }) => typeof assetId === 'string',
};

/** Whether a record from outside may enter a document as a layer; ids that are missing are given there. */
export function isNewLayer(layer: unknown): layer is LayerNode {
  if (!hasFieldsOfItem(layer)) return false;
  const { kind, pseudoCss = [] } = layer;
  // `hasOwn` keeps a kind such as "toString" from finding an inherited function. An unknown kind
  // has no entry and is refused.
  const needs = typeof kind === 'string' && Object.hasOwn(NEEDS, kind) ? NEEDS[kind as LayerNode['kind']] : undefined;
  return needs?.(layer) === true && isListOf(pseudoCss, (rule) => isRecord(rule) && isRecord(rule.decls));
}

/** The same for a top-level frame. */
export function isNewFrame(frame: unknown): frame is CanvasFrame {
  if (!hasFieldsOfItem(frame)) return false;
  const { x, y, width, height, children = [] } = frame;
  // Number.isFinite converts nothing, so "10" is refused along with NaN. A top-level frame may
  // lack `children`, which a nested one may not.
  return [x, y, width, height].every(Number.isFinite) && isListOf(children, isNewLayer);
}

function hasFieldsOfItem(item: unknown): item is Fields {
  return isRecord(item) && typeof item.name === 'string' && MAPS.every((map) => isRecord(item[map] ?? {}));
}

/**
 * An empty list passes.
 */
function isListOf(list: unknown, isItem: (item: unknown) => boolean): boolean {
  return Array.isArray(list) && list.every(isItem);
}

/**
 * A lower bound for all pieces but the last: a piece ends once it holds 131072 characters, and may
 * run over by the length of its last part.
 */
const PIECE_CHARACTERS = 128 * 1024;

/**
 * The text of JSON.stringify(doc, null, 2) and a final newline, in pieces:
 * made at once, the text of a large document would hold up the application.
 */
export function* documentText(doc: CanvasDocument): Generator<string> {
  let piece = '';
  for (const part of recordText({ ...doc }, '')) {
    piece += part;
    if (piece.length < PIECE_CHARACTERS) continue;
    yield piece;
    piece = '';
  }
  // Comes even when nothing is left over, as the final newline is still due.
  yield `${piece}\n`;
}

const LISTS_OF_RECORDS = ['pages', 'frames', 'layers', 'children'];

function* recordText(record: Readonly<Record<string, unknown>>, indent: string): Generator<string> {
  const lists = LISTS_OF_RECORDS.filter((name) => Array.isArray(record[name]));
  // A record without such lists is written in one go; otherwise field by field, going into the
  // lists.
  if (lists.length === 0) {
    yield indented(record, indent);
    return;
  }
  let separator = '{';
  for (const [name, value] of Object.entries(record)) {
    // JSON.stringify leaves undefined fields out too. The separator changes only after a written
    // field, so a skipped first one leaves no stray comma.
    if (value === undefined) continue;
    yield `${separator}\n${indent}  ${JSON.stringify(name)}: `;
    separator = ',';
    if (lists.includes(name) && Array.isArray(value)) yield* listText(value, `${indent}  `);
    else yield indented(value, `${indent}  `);
  }
  yield `\n${indent}}`;
}

function* listText(list: readonly unknown[], indent: string): Generator<string> {
  // The loop below doesn't run for an empty list, so both brackets are written here.
  if (list.length === 0) yield '[]';
  for (const [index, item] of list.entries()) {
    yield `${index === 0 ? '[' : ','}\n${indent}  `;
    if (isRecord(item)) yield* recordText(item, `${indent}  `);
    else yield indented(item ?? null, `${indent}  `);
    if (index === list.length - 1) yield `\n${indent}]`;
  }
}

/**
 * Line breaks within strings are escaped in JSON, so only those of the layout get the indent.
 * `value` must not be undefined, for which JSON.stringify gives no text; the callers see to that.
 */
function indented(value: unknown, indent: string): string {
  return JSON.stringify(value, null, 2).replaceAll('\n', `\n${indent}`);
}
