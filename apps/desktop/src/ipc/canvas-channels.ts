/*
 * Turns the untyped values of each canvas request into typed arguments, calls one method of
 * `CanvasCommands` and returns its answer unchanged. Channels that take a folder pass it through
 * `opened`, which throws unless the folder is allowed. The small readers at the end settle what a
 * value of the wrong type becomes: empty text, `undefined`, an empty list or an empty record. A
 * few channels throw instead, and do so before they look at the folder. `canvas:attach` goes to
 * `options.attach` and so works without commands.
 */
import type { RequestChannel, RequestResult } from '../shared/channels';
import { isRecord, oneOf } from '../shared/values';
import { type Handlers, notAvailable } from './register';

/**
 * Lets a command answer directly or with a promise; the handler passes on either.
 */
type Answer<C extends RequestChannel> = Promise<RequestResult<C>> | RequestResult<C>;
/**
 * A record whose values are still unknown: the channel has checked that it is an object, and
 * nothing about what it holds.
 */
type Fields = Record<string, unknown>;

/** What the page may do with the canvases of a folder. Ids, lists and numbers are of their type; the rest is as sent. */
export interface CanvasCommands {
  list(directory: string): Answer<'canvas:list'>;
  preferences(directory: string): Answer<'canvas:preferences'>;
  /**
   * The change arrives exactly as the page sent it, so its shape has to be checked by the
   * implementation.
   */
  changePreference(directory: string, change: unknown): Answer<'canvas:changePreference'>;
  /**
   * The name is 'Untitled canvas' when the page sent no string. An empty string is a string and
   * arrives as it is.
   */
  create(directory: string, name: string, activeStyle?: string): Answer<'canvas:create'>;
  /**
   * The id may be an empty string, which is what a missing or unusable value turns into; this
   * holds for the ids of the other commands too.
   */
  openSession(directory: string, canvasId: string): Answer<'canvas:open'>;
  /**
   * The revision is required here, and a request without a number is refused before this is
   * called. The items are known to be a list, but their contents are unchecked.
   */
  pasteLayers(
    directory: string,
    canvasId: string,
    items: readonly unknown[],
    baseRevision: number,
  ): Answer<'canvas:pasteLayers'>;
  /**
   * The batch id is read as text, and the target is `undefined` unless the page sent a string.
   */
  controlVariants(
    directory: string,
    canvasId: string,
    batchId: string,
    action: 'stop' | 'retry',
    target?: string,
  ): Answer<'canvas:controlVariants'>;
  /**
   * The revision is converted rather than checked: the text '4' arrives as 4, and a missing value
   * as NaN.
   */
  retryReview(directory: string, canvasId: string, revision: number): Answer<'canvas:retryReview'>;
  /**
   * A page that sends something other than a record as input gives an empty record here, not an
   * error.
   */
  createFrame(directory: string, canvasId: string, input: Fields, baseRevision?: number): Answer<'canvas:createFrame'>;
  createLayer(directory: string, canvasId: string, input: Fields, baseRevision?: number): Answer<'canvas:createLayer'>;
  convertIconToPath(
    directory: string,
    canvasId: string,
    input: Fields,
    baseRevision?: number,
  ): Answer<'canvas:convertIconToPath'>;
  /**
   * Anything but a list arrives as an empty list of patches; the entries of a real list are passed
   * on unread.
   */
  editLayers(
    directory: string,
    canvasId: string,
    patches: readonly unknown[],
    baseRevision?: number,
  ): Answer<'canvas:editLayers'>;
  /**
   * Each id has been made text one by one, so the list keeps its length: a number 2 becomes '2',
   * and an entry that is neither string nor number becomes ''.
   */
  deleteLayers(
    directory: string,
    canvasId: string,
    ids: readonly string[],
    baseRevision?: number,
  ): Answer<'canvas:deleteLayers'>;
  duplicateFrame(directory: string, canvasId: string, frameId: string, name?: string): Answer<'canvas:duplicateFrame'>;
  /**
   * An offset that is not a record is left out, while `drops` comes through unchecked.
   */
  duplicateLayers(
    directory: string,
    canvasId: string,
    ids: readonly string[],
    offset?: Fields,
    baseRevision?: number,
    drops?: unknown,
  ): Answer<'canvas:duplicateLayers'>;
  /**
   * `bounds` comes through as sent; the name and the revision are dropped when they are of the
   * wrong type.
   */
  groupLayers(
    directory: string,
    canvasId: string,
    ids: readonly string[],
    name?: string,
    baseRevision?: number,
    bounds?: unknown,
  ): Answer<'canvas:groupLayers'>;
  ungroupLayer(
    directory: string,
    canvasId: string,
    layerId: string,
    baseRevision?: number,
  ): Answer<'canvas:ungroupLayer'>;
  undo(directory: string, canvasId: string): Answer<'canvas:undo'>;
  redo(directory: string, canvasId: string): Answer<'canvas:redo'>;
  undoAgentTurn(directory: string, canvasId: string, turnId: string, agentId?: string): Answer<'canvas:undoAgentTurn'>;
  /**
   * Either no ids at all or a list in which every id has passed `isIdList`. The list may be empty,
   * which is distinct from `undefined`.
   */
  captureReference(directory: string, canvasId: string, ids?: readonly string[]): Answer<'canvas:captureReference'>;
  /**
   * Never null or undefined: the channel puts an empty selection without a canvas in their place.
   */
  setSelection(directory: string, state: unknown): Answer<'canvas:setSelection'>;
  getSuggestions(directory: string, canvasId: string): Answer<'canvas:suggestions'>;
  ensureFonts(directory: string, families: readonly string[]): Answer<'canvas:ensureFonts'>;
  /**
   * Takes no folder, so this request does not pass through `opened`.
   */
  ensureIcons(icons: readonly { catalog: 'varnok' | 'lucide'; iconName: string }[]): Answer<'canvas:ensureIcons'>;
}

export interface CanvasChannelsOptions {
  /**
   * A type guard, so that a folder that passes can be used as a string without a cast.
   */
  allowedFolder: (folder: unknown) => folder is string;
  /** Gives the Code host the folder's canvas endpoint. */
  attach: (directory: string) => Promise<void>;
  /** Absent until there are canvases. */
  commands?: CanvasCommands;
}

/** Reads the arguments of the canvas channels and hands them to the canvases. */
export function canvasChannels(options: CanvasChannelsOptions): Handlers<Extract<RequestChannel, `canvas:${string}`>> {
  // Read at each request and not once at the start. It runs before the arguments of the command
  // are worked out, so without commands the error is 'Not available' even for a folder that is not
  // allowed.
  const canvas = () => options.commands ?? notAvailable();
  const opened = (folder: unknown): string => {
    if (!options.allowedFolder(folder)) throw new Error('Open this folder in Varnok Code first');
    return folder;
  };

  return {
    'canvas:attach': (folder) => options.attach(opened(folder)),
    'canvas:list': (folder) => canvas().list(opened(folder)),
    'canvas:preferences': (folder) => canvas().preferences(opened(folder)),
    'canvas:changePreference': (folder, change) => canvas().changePreference(opened(folder), change),
    'canvas:create': (folder, name, style) =>
      canvas().create(opened(folder), textOr(name) ?? 'Untitled canvas', textOr(style)),
    'canvas:open': (folder, id) => canvas().openSession(opened(folder), text(id)),
    'canvas:pasteLayers': (folder, id, items, revision) => {
      // A missing revision is an error here and does not become `undefined`, as `numberOr` would
      // make it.
      if (!Array.isArray(items) || typeof revision !== 'number') throw new Error('Invalid canvas clipboard');
      return canvas().pasteLayers(opened(folder), text(id), items, revision);
    },
    'canvas:controlVariants': (folder, id, batch, action, target) => {
      // Narrows the value to one of the two words; 'start', for example, is refused.
      const known = oneOf(['stop', 'retry'], action);
      if (!known) throw new Error('Invalid variant action');
      return canvas().controlVariants(opened(folder), text(id), text(batch), known, textOr(target));
    },
    'canvas:retryReview': (folder, id, revision) => canvas().retryReview(opened(folder), text(id), Number(revision)),
    'canvas:createFrame': (folder, id, input, revision) =>
      canvas().createFrame(opened(folder), text(id), fields(input), numberOr(revision)),
    'canvas:createLayer': (folder, id, input, revision) =>
      canvas().createLayer(opened(folder), text(id), fields(input), numberOr(revision)),
    'canvas:convertIconToPath': (folder, id, input, revision) =>
      canvas().convertIconToPath(opened(folder), text(id), fields(input), numberOr(revision)),
    'canvas:editLayers': (folder, id, patches, revision) =>
      canvas().editLayers(opened(folder), text(id), list(patches), numberOr(revision)),
    'canvas:deleteLayers': (folder, id, ids, revision) =>
      canvas().deleteLayers(opened(folder), text(id), list(ids).map(text), numberOr(revision)),
    'canvas:duplicateFrame': (folder, id, frame, name) =>
      canvas().duplicateFrame(opened(folder), text(id), text(frame), textOr(name)),
    'canvas:duplicateLayers': (folder, id, ids, offset, revision, drops) =>
      canvas().duplicateLayers(
        opened(folder),
        text(id),
        list(ids).map(text),
        isRecord(offset) ? offset : undefined,
        numberOr(revision),
        drops,
      ),
    'canvas:groupLayers': (folder, id, ids, name, revision, bounds) =>
      canvas().groupLayers(opened(folder), text(id), list(ids).map(text), textOr(name), numberOr(revision), bounds),
    'canvas:ungroupLayer': (folder, id, layer, revision) =>
      canvas().ungroupLayer(opened(folder), text(id), text(layer), numberOr(revision)),
    'canvas:undo': (folder, id) => canvas().undo(opened(folder), text(id)),
    'canvas:redo': (folder, id) => canvas().redo(opened(folder), text(id)),
    'canvas:undoAgentTurn': (folder, id, turn, agent) =>
      canvas().undoAgentTurn(opened(folder), text(id), text(turn), textOr(agent)),
    'canvas:captureReference': (folder, id, ids) => {
      // Only `undefined` means that no ids were given; `null` is refused like any other value that
      // is not a list.
      if (ids !== undefined && !isIdList(ids)) throw new Error('Invalid canvas selection');
      return canvas().captureReference(opened(folder), text(id), ids);
    },
    'canvas:setSelection': (folder, state) =>
      canvas().setSelection(opened(folder), state ?? { canvasId: null, selectedIds: [] }),
    'canvas:suggestions': (folder, id) => canvas().getSuggestions(opened(folder), text(id)),
    'canvas:ensureFonts': (folder, families) => canvas().ensureFonts(opened(folder), list(families).map(text)),
    'canvas:ensureIcons': (icons) => canvas().ensureIcons(list(icons).flatMap(readIcon)),
  };
}

/**
 * Numbers are accepted as ids, so 2 becomes '2'. Everything else gives '' and does not throw,
 * which leaves the command to answer for an id it does not know.
 */
const text = (value: unknown): string => (typeof value === 'string' || typeof value === 'number' ? String(value) : '');
/**
 * Keeps an empty string, so `??` after it replaces only values that were not strings.
 */
const textOr = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);
/**
 * Does not convert: the text '3' counts as no revision.
 */
const numberOr = (value: unknown): number | undefined => (typeof value === 'number' ? value : undefined);
const list = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);
const fields = (value: unknown): Fields => (isRecord(value) ? value : {});

/**
 * One bad id refuses the whole list. 'lyr_1' passes, '../x' fails on its dots and slash, and ''
 * fails because at least one character is needed; an empty list passes.
 */
function isIdList(value: unknown): value is readonly string[] {
  return Array.isArray(value) && value.every((id) => typeof id === 'string' && /^[A-Za-z0-9_-]+$/.test(id));
}

/**
 * Gives a list of one or none, so that `flatMap` drops unusable entries and keeps the others in
 * order.
 */
function readIcon(value: unknown): { catalog: 'varnok' | 'lucide'; iconName: string }[] {
  if (!isRecord(value) || typeof value.iconName !== 'string') return [];
  // Builds a new object with these two fields only. Any catalog other than 'varnok' is read as
  // 'lucide'.
  return [{ catalog: value.catalog === 'varnok' ? 'varnok' : 'lucide', iconName: value.iconName }];
}
