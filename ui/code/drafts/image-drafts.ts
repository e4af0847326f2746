import { isPlainObject } from '@varnok/desktop/shared/values';
import { type ImageMarks, isValidImageMarks } from '../images/marks-record';
import type { BrowserComment } from '../send/comment-text';

/** Pictures that a message carries as pictures; all other files go by their path. */
const INLINE_IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'] as const;
export const MAX_INLINE_IMAGE_BYTES = 8 * 1024 * 1024;

type InlineImageType = (typeof INLINE_IMAGE_TYPES)[number];

export function isInlineImageType(type: unknown): type is InlineImageType {
  return INLINE_IMAGE_TYPES.some((known) => known === type);
}

interface StoredDraftImage {
  id: string;
  mime: InlineImageType;
  /** Base64. */
  data: string;
  name: string;
  /** Belongs to a token: shown and sent only while that token is in the text. */
  inline: boolean;
  /** Of a file that was chosen. */
  path?: string;
  marks?: ImageMarks;
}

export interface DraftImage extends StoredDraftImage {
  url: string;
}

/*
 * Pictures are too large for the storage that keeps a draft's text, so they lie
 * in a database of their own under the same key. So do comments on web pages, which
 * have a picture each.
 */

const STORE = 'drafts';
/** Marks that are newer than those of the stored pictures. */
const marksKey = (key: string) => [key, 'marks'];
const commentsKey = (key: string) => [key, 'comments'];
let opened: Promise<IDBDatabase> | undefined;

/** One connection for as long as the page lives; a failed one is tried again. */
function openImageDraftStore(): Promise<IDBDatabase> {
  opened ??= new Promise<IDBDatabase>((resolve, reject) => {
    const request = indexedDB.open('varnok-code-image-drafts', 1);
    request.onupgradeneeded = () => request.result.createObjectStore(STORE);
    request.onsuccess = () => {
      request.result.onclose = forget;
      resolve(request.result);
    };
    request.onerror = () => reject(request.error);
  }).catch((error: unknown) => {
    forget();
    throw error;
  });
  return opened;
}

function forget() {
  opened = undefined;
}

/** Completes when what `work` changed is on disk. */
async function change(work: (store: IDBObjectStore) => void): Promise<void> {
  const database = await openImageDraftStore();
  await new Promise<void>((resolve, reject) => {
    const transaction = database.transaction(STORE, 'readwrite', { durability: 'strict' });
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error);
    work(transaction.objectStore(STORE));
  });
}

export async function readDraftImages(key: string): Promise<DraftImage[]> {
  const database = await openImageDraftStore();
  const store = database.transaction(STORE).objectStore(STORE);
  const [stored, newer] = await Promise.all([read(store, key), read(store, marksKey(key))]);
  if (!Array.isArray(stored)) return [];
  const newerMarks: ReadonlyMap<unknown, unknown> = newer instanceof Map ? newer : new Map();
  return stored.filter(isStoredImage).map(({ marks: before, ...image }) => {
    const marks = newerMarks.has(image.id) ? newerMarks.get(image.id) : before;
    return {
      ...image,
      ...(isValidImageMarks(marks) && { marks }),
      url: `data:${image.mime};base64,${image.data}`,
    };
  });
}

function read(store: IDBObjectStore, key: IDBValidKey): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const request = store.get(key);
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

function isStoredImage(value: unknown): value is StoredDraftImage {
  return (
    isPlainObject(value) &&
    typeof value.id === 'string' &&
    typeof value.data === 'string' &&
    typeof value.name === 'string' &&
    isInlineImageType(value.mime)
  );
}

export function writeDraftImages(key: string, images: readonly DraftImage[]): Promise<void> {
  const stored = images.map(
    ({ id, mime, data, name, inline, path, marks }): StoredDraftImage => ({
      id,
      mime,
      data,
      name,
      inline,
      ...(path && { path }),
      ...(marks && { marks }),
    }),
  );
  return change((store) => {
    store.delete(marksKey(key));
    put(store, key, stored);
  });
}

/** Stores nothing but the marks of these pictures, which must be stored already: large photos would hold up drawing. */
export function writeDraftMarks(key: string, images: readonly DraftImage[]): Promise<void> {
  return change((store) => {
    store.put(new Map(images.map(({ id, marks }) => [id, marks])), marksKey(key));
    // By itself it would wait for an answer, and the page may be about to go.
    store.transaction.commit();
  });
}

function put(store: IDBObjectStore, key: string, images: readonly unknown[]) {
  if (images.length > 0) {
    store.put(images, key);
    return;
  }
  store.delete(key);
  store.delete(marksKey(key));
}

export async function readDraftComments(key: string): Promise<BrowserComment[]> {
  const database = await openImageDraftStore();
  const stored = await read(database.transaction(STORE).objectStore(STORE), commentsKey(key));
  return Array.isArray(stored) ? stored.filter(isComment) : [];
}

function isComment(value: unknown): value is BrowserComment {
  if (!isPlainObject(value)) return false;
  const { id, url, comment, selector, tag, text, image } = value;
  const texts = [id, url, comment, selector, tag, text, image ?? ''];
  return texts.every((each) => typeof each === 'string');
}

export function writeDraftComments(key: string, comments: readonly BrowserComment[]): Promise<void> {
  return change((store) => {
    if (comments.length > 0) store.put(comments, commentsKey(key));
    else store.delete(commentsKey(key));
    // The page may be about to go.
    store.transaction.commit();
  });
}
