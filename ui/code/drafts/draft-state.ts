import type { QueuedAppshot } from '@varnok/shell/appshots/appshot-queue';
import { shareEqual } from '@varnok/shell/lib/share-equal';
import { createStore } from 'zustand/vanilla';
import type { ComposerEditorHandle } from '../composer/editor/composer-editor';
import { type DraftFacts, draftFacts } from '../composer/send-rule';
import {
  type ComposerValue,
  type DraftDocument,
  EMPTY_COMPOSER_VALUE,
  joinValues,
  sameValue,
  type TokenBlock,
  withoutBlocks,
} from '../composer/value/composer-value';
import type { BrowserComment } from '../send/comment-text';
import type { DraftImage } from './image-drafts';
import { createSavedImages, readStoredDraft, type SavedImages, type StoredSend, storeDraft } from './stored-draft';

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
  attachRead: (items: readonly (DraftImage | DraftDocument)[], tooMany: number) => void;
}

/** A message that has left the draft. */
interface OnItsWay extends DraftContents {
  id: string;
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

/** The contents of one draft, stored at every change. */
export function createDraftState(key: string) {
  /** Of the time since it was loaded; nothing before. */
  let saved: SavedImages | undefined;
  let isFailureKnown = false;

  const storeText = () => {
    const { held, sent } = state;
    const value = sent && !sent.isShown ? joinValues(sent.value, held.value) : held.value;
    if (storeDraft(key, value, sent && storedSend(sent))) return;
    if (!isFailureKnown) state.notify('Could not save this draft for reopening.');
    isFailureKnown = true;
  };
  const saveImages = () => {
    const { sent, outline } = state;
    const { images } = outline.getState();
    saved?.save(sent && !sent.isShown ? [...sent.images, ...images] : images);
  };

  const state = {
    held: NOTHING,
    sent: undefined as OnItsWay | undefined,
    /** What was sent last: unchanged, it is sent again under the same id, so that it can't arrive twice. */
    last: undefined as { id: string; value: ComposerValue } | undefined,
    /** Nothing while no composer shows the draft. */
    editor: null as ComposerEditorHandle | null,
    /** Attached, but their tokens are not in the text yet. */
    arriving: new Set<string>(),
    /** Files that are being read, and who gets them. */
    readings: new Set<{ into: Receiver }>(),
    /** The text as it was stored, while nobody has changed it. */
    found: undefined as { value: ComposerValue; at: number } | undefined,
    /** An earlier message stands here now, and stored pictures that are still being read don't belong to it. */
    isRestored: false,
    outline: createStore<DraftOutline>(() => outlineOf(NOTHING, false)),
    notify: (_text: string) => {},

    hold(change: Partial<DraftContents>) {
      if (change.value && change.value !== state.held.value) state.found = undefined;
      state.held = { ...state.held, ...change };
      if (change.value) storeText();
      const before = state.outline.getState();
      const next = shareEqual(before, outlineOf(state.held, state.sent?.isAwaited === true)) as DraftOutline;
      if (next === before) return;
      if (next.blocks !== before.blocks) state.arriving.clear();
      state.outline.setState(next, true);
      saveImages();
    },
    /** Also in the editor. */
    write(value: ComposerValue, more: Partial<Attachments> = {}) {
      state.hold({ ...more, value });
      state.editor?.setValue(value);
    },

    load() {
      if (saved) return;
      const loading = createSavedImages(key, () => state.notify('Could not save these draft images for reopening.'));
      saved = loading;
      state.isRestored = false;
      const { value, at, sending } = readStoredDraft(key);
      const text = withoutBlocks(value, 'computer');
      if (sending) {
        state.sent = { ...NOTHING, ...sending, images: [], isShown: true, isAwaited: false };
        if (sameValue(text, sending.value)) state.last = { id: sending.id, value: text };
      }
      state.held = { ...state.held, value: text };
      state.found = at !== undefined && !sending ? { value: text, at } : undefined;
      state.hold({});
      void loading.read().then((found) => {
        if (saved !== loading) return;
        const isTheirs = ({ id }: DraftImage) => sending?.images.includes(id) === true;
        const isSettled = sending && state.sent?.id !== sending.id;
        if (sending && state.sent?.id === sending.id) state.sent.images = found.filter(isTheirs);
        const { images } = state.held;
        const left = state.isRestored ? [] : found.filter((image) => !isSettled || !isTheirs(image));
        state.hold({ images: [...left.slice(0, Math.max(0, MAX_IMAGES - images.length)), ...images] });
        saveImages();
      });
    },
    /** Pictures are large, and whoever comes back reads them again. */
    rest() {
      const { editor, sent, readings, held } = state;
      if (editor || sent?.isAwaited || readings.size > 0) return;
      saved = undefined;
      state.sent = undefined;
      held.images.forEach(release);
      state.held = { ...held, images: [] };
    },
  };
  return state;
}

export type DraftState = ReturnType<typeof createDraftState>;

function storedSend({ id, value, images }: OnItsWay): StoredSend {
  return { id, value, images: images.map((image) => image.id) };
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
