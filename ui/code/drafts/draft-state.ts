import type { QueuedAppshot } from '@varnok/shell/appshots/appshot-queue';
import { shareEqual } from '@varnok/shell/lib/share-equal';
import { createStore } from 'zustand/vanilla';
import type { ComposerEditorHandle, ComposerPlace } from '../composer/editor/editor-handle';
import {
  type ComposerValue,
  type DraftDocument,
  EMPTY_COMPOSER_VALUE,
  joinValues,
  sameValue,
  type TokenBlock,
  withoutBlocks,
} from '../message/composer-value';
import type { BrowserComment } from '../send/comment-text';
import type { DraftImage } from './image-drafts';
import { type DraftFacts, draftFacts } from './send-rule';
import {
  createSavedComments,
  createSavedImages,
  readStoredDraft,
  type SavedComments,
  type SavedImages,
  type StoredSend,
  storeDraft,
} from './stored-draft';

export const MAX_IMAGES = 8;

/** What a message carries beside its text. */
export interface Attachments {
  images: readonly DraftImage[];
  /** Those without a token; the others stand in the text. */
  documents: readonly DraftDocument[];
  shots: readonly QueuedAppshot[];
  comments: readonly BrowserComment[];
}

/** Its pictures include those whose token was deleted: an undo in the text brings it back. */
export interface DraftContents extends Attachments {
  value: ComposerValue;
}

/** Gets files that have been read. */
export interface Receiver {
  /** Into the text at this place, else at the caret. */
  attachRead: (items: readonly (DraftImage | DraftDocument)[], tooMany: number, place?: ComposerPlace) => void;
}

/** Files that are being read, who gets them, and where they were put. */
export interface Reading {
  into: Receiver;
  place: ComposerPlace | undefined;
}

/** All that is there for the next message, with the id that this message will have. */
interface Written extends DraftContents {
  id: string;
}

/** A message that has left the draft. */
interface OnItsWay extends Written {
  /** The draft shows these words, too: it was opened again meanwhile, or the message was refused. */
  isShown: boolean;
  /** False after a reload or a failure: nobody hears whether it arrived. */
  isAwaited: boolean;
}

/** What is drawn of a draft. It stays the same record while only words change. */
interface DraftOutline extends Attachments {
  facts: DraftFacts;
  blocks: readonly TokenBlock[];
  /** A message of this draft is on its way. */
  isSending: boolean;
}

export const NOTHING: DraftContents = {
  value: EMPTY_COMPOSER_VALUE,
  images: [],
  documents: [],
  shots: [],
  comments: [],
};

export function newMessageId(): string {
  return `msg_${crypto.randomUUID().replaceAll('-', '')}`;
}

/** The contents of one draft, stored at every change. */
export function createDraftState(key: string) {
  /** Of the time since it was loaded; nothing before. */
  let saved: SavedImages | undefined;
  let savedComments: SavedComments | undefined;
  let isLoading = false;
  let isFailureKnown = false;

  const storeText = () => {
    const { held, sent } = state;
    const value = sent && !sent.isShown ? joinValues(sent.value, held.value) : held.value;
    if (storeDraft(key, held.id, value, sent && storedSend(sent))) return;
    if (!isFailureKnown) state.notify('Could not save this draft for reopening.');
    isFailureKnown = true;
  };
  const saveAttachments = () => {
    const { sent, outline } = state;
    const { images, comments } = outline.getState();
    const isApart = sent && !sent.isShown;
    saved?.save(isApart ? [...sent.images, ...images] : images);
    savedComments?.save(isApart ? [...sent.comments, ...comments] : comments);
  };

  const state = {
    held: { ...NOTHING, id: newMessageId() } as Written,
    sent: undefined as OnItsWay | undefined,
    /** Nothing while no composer shows the draft. */
    editor: null as ComposerEditorHandle | null,
    /** Attached, but their tokens are not in the text yet. */
    arriving: new Set<string>(),
    /** In the order in which they were added. */
    readings: new Set<Reading>(),
    /** What is stored of it has been read. */
    loaded: Promise.resolve() as Promise<unknown>,
    /** Its pictures are on disk. */
    written: async () => saved?.written(),
    /** An earlier message stands here now, and stored pictures that are still being read don't belong to it. */
    isRestored: false,
    outline: createStore<DraftOutline>(() => outlineOf(NOTHING, false)),
    notify: (_text: string) => {},

    hold(change: Partial<Written>) {
      const { held, sent } = state;
      // A message that may have arrived goes again under its id, or it could arrive twice; changed, it is another one.
      const id = sent?.id === held.id ? newMessageId() : held.id;
      state.held = { ...held, id, ...change };
      if (change.value || state.held.id !== held.id) storeText();
      const before = state.outline.getState();
      const next = shareEqual(before, outlineOf(state.held, state.sent?.isAwaited === true)) as DraftOutline;
      if (next === before) return;
      if (next.blocks !== before.blocks) state.arriving.clear();
      state.outline.setState(next, true);
      saveAttachments();
    },
    /** Also in the editor. */
    write(value: ComposerValue, more: Partial<Written> = {}) {
      state.hold({ ...more, value });
      state.editor?.setValue(value);
    },

    load() {
      if (saved) return;
      const loading = createSavedImages(key, () => state.notify('Could not save these draft images for reopening.'));
      saved = loading;
      const loadingComments = createSavedComments(key);
      savedComments = loadingComments;
      state.isRestored = false;
      const { id = newMessageId(), value, sending } = readStoredDraft(key);
      const text = withoutBlocks(value, 'computer');
      if (sending) state.sent = { ...NOTHING, ...sending, images: [], isShown: true, isAwaited: false };
      const isUnchanged = sending && sameValue(text, sending.value);
      state.held = { ...state.held, id: isUnchanged ? sending.id : id, value: text };
      state.hold({ id: state.held.id });
      const isTheirs = ({ id }: { id: string }) => sending?.images.includes(id) === true;
      const hasArrived = () => sending !== undefined && state.sent?.id !== sending.id;
      const comments = loadingComments.read().then((found) => {
        if (savedComments !== loadingComments) return;
        const left = hasArrived() ? found.filter((comment) => !isTheirs(comment)) : found;
        if (sending && state.sent?.id === sending.id) state.sent.comments = found.filter(isTheirs);
        state.hold({ id: state.held.id, comments: [...left, ...state.held.comments] });
        saveAttachments();
      });
      const pictures = loading.read().then((found) => {
        if (saved !== loading) return;
        const isSettled = hasArrived();
        if (sending && state.sent?.id === sending.id) state.sent.images = found.filter(isTheirs);
        const { id: current, images } = state.held;
        const left = state.isRestored ? [] : found.filter((image) => !isSettled || !isTheirs(image));
        state.hold({ id: current, images: [...left, ...images] });
        saveAttachments();
      });
      isLoading = true;
      state.loaded = Promise.all([comments, pictures]).finally(() => (isLoading = false));
    },
    /** Pictures are large, those of comments too, and whoever comes back reads them again. */
    rest() {
      const { editor, sent, readings, held } = state;
      if (editor || sent?.isAwaited || readings.size > 0) return;
      if (isLoading) {
        // What was attached meanwhile is stored only then.
        void state.loaded.then(state.rest);
        return;
      }
      saved = undefined;
      savedComments = undefined;
      state.sent = undefined;
      held.images.forEach(release);
      state.held = { ...held, images: [], comments: [] };
    },
  };
  return state;
}

export type DraftState = ReturnType<typeof createDraftState>;

function storedSend({ id, value, images, comments }: OnItsWay): StoredSend {
  return { id, value, images: [...images, ...comments].map((part) => part.id) };
}

function outlineOf({ value, ...attachments }: DraftContents, isSending: boolean): DraftOutline {
  const blocks = value.blocks.map(({ start: _start, end: _end, ...block }) => block);
  const named = new Set(blocks.flatMap((block) => (block.kind === 'attachment-image' ? [block.id] : [])));
  return {
    ...attachments,
    facts: draftFacts(value),
    blocks,
    images: attachments.images.filter(({ id, inline }) => !inline || named.has(id)),
    documents: [...attachments.documents, ...tokenDocuments(blocks)],
    isSending,
  };
}

function tokenDocuments(blocks: readonly TokenBlock[]): DraftDocument[] {
  return blocks.flatMap((block) => (block.kind === 'attachment-file' ? [block.file] : []));
}

export function release({ url }: DraftImage) {
  if (url.startsWith('blob:')) URL.revokeObjectURL(url);
}
