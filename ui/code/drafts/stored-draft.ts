import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { persistent } from '@varnok/shell/lib/storage';
import { type ComposerValue, readStoredValue, sameValue, sliceComposerValue } from '../message/composer-value';
import type { BrowserComment } from '../send/comment-text';
import {
  type DraftImage,
  readDraftComments,
  readDraftImages,
  writeDraftComments,
  writeDraftImages,
  writeDraftMarks,
} from './image-drafts';

/** Goes before the key of a draft in the storage. */
export const DRAFT_KEY = 'varnok-code-draft:';

/** A message at the front of a stored draft that may have arrived. */
export interface StoredSend {
  id: string;
  value: ComposerValue;
  /** Ids of its pictures and comments. */
  images: readonly string[];
}

interface StoredDraft {
  /** Of the message that it becomes. The oldest drafts have none. */
  id?: string;
  value: ComposerValue;
  sending?: StoredSend;
}

export function readStoredDraft(key: string): StoredDraft {
  const stored = readStored(DRAFT_KEY + key);
  const value = readStoredValue(stored);
  const own = isPlainObject(stored) ? optionalString(stored.id) : undefined;
  const { id, length, images } = isPlainObject(stored) && isPlainObject(stored.sending) ? stored.sending : {};
  if (typeof id !== 'string' || typeof length !== 'number' || !Array.isArray(images)) return { id: own, value };
  const sending = { id, value: sliceComposerValue(value, 0, length), images: images.map(String) };
  return { id: own, value, sending };
}

function readStored(key: string): unknown {
  const text = persistent.read(key);
  try {
    return JSON.parse(text ?? 'null');
  } catch {
    // The oldest drafts are bare texts.
    return text;
  }
}

/** Answers whether it is stored. */
export function storeDraft(key: string, id: string, value: ComposerValue, sending?: StoredSend): boolean {
  const length = sending?.value.text.length ?? 0;
  const isInFront = sending && sameValue(sliceComposerValue(value, 0, length), sending.value);
  return persistent.writeJson(DRAFT_KEY + key, {
    ...value,
    ...(value.text !== '' && { id }),
    ...(isInFront && { sending: { id: sending.id, length, images: sending.images } }),
  });
}

/** The stored pictures of one draft. `failed` is told once. */
export function createSavedImages(key: string, failed: () => void) {
  /** What is stored; nothing while that isn't known. */
  let saved: readonly DraftImage[] | undefined;
  let isRead = false;
  let isReported = false;
  let writing = Promise.resolve();
  return {
    /** Settles when all that was to be stored is, as far as it could be. */
    written: () => writing,
    async read(): Promise<readonly DraftImage[]> {
      isRead = false;
      saved = await readDraftImages(key).catch(() => []);
      isRead = true;
      return saved;
    },
    /** Writes what has changed; nothing before the stored ones are read. */
    save(images: readonly DraftImage[]) {
      const last = saved;
      if (!isRead || (last?.length === images.length && images.every((image, at) => image === last[at]))) return;
      saved = images;
      const isMarking = last?.length === images.length && images.every((image, at) => isSamePicture(image, last[at]));
      const write = isMarking ? writeDraftMarks : writeDraftImages;
      writing = write(key, images).catch(() => {
        saved = undefined;
        if (images.length === 0 || isReported) return;
        isReported = true;
        failed();
      });
    },
  };
}

export type SavedImages = ReturnType<typeof createSavedImages>;

/** The stored comments of one draft. */
export function createSavedComments(key: string) {
  /** What is stored; nothing before it is read. */
  let saved: readonly BrowserComment[] | undefined;
  return {
    async read(): Promise<readonly BrowserComment[]> {
      saved = await readDraftComments(key).catch(() => []);
      return saved;
    },
    save(comments: readonly BrowserComment[]) {
      if (!saved || (saved.length === comments.length && saved.every((comment, at) => comment === comments[at])))
        return;
      saved = comments;
      writeDraftComments(key, comments).catch(() => (saved = []));
    },
  };
}

export type SavedComments = ReturnType<typeof createSavedComments>;

/** Whatever is marked on it. */
function isSamePicture(one: DraftImage, other: DraftImage | undefined): boolean {
  return one.id === other?.id && one.data === other.data && one.name === other.name && one.inline === other.inline;
}
