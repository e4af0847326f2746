/*
 * The browser writes `localStorage` to disk up to a minute late, and a killed browser
 * loses that minute. So every change is written here too, which takes milliseconds, and
 * at the start what is newer here goes back.
 */

interface KeptText {
  key: string;
  /** Null when the key was removed. */
  text: string | null;
  /** Of two changes the later one has the greater number. */
  change: number;
}

const DATABASE = 'varnok-storage';
const STORE = 'texts';
/** In `localStorage`: the number of the last change that it holds. */
const LAST_CHANGE = 'varnok-storage-change';
/** A database that doesn't answer must not keep the application from starting. */
const OPEN_LIMIT_MS = 3000;
/** Long after this the browser has written everything. */
const SETTLED_MS = 24 * 60 * 60 * 1000;

let database: IDBDatabase | undefined;
const waiting = new Map<string, KeptText>();
let lastChange = 0;
let isWriting = false;
let isLeaving = false;

/** Call it after the change, so that a number on disk never comes without its text. */
export function keepText(key: string, text: string | null): void {
  if (!database) return;
  // Times are numbers that go on growing also when the database or the storage was lost.
  lastChange = Math.max(lastChange + 1, Date.now());
  localStorage.setItem(LAST_CHANGE, String(lastChange));
  waiting.set(key, { key, text, change: lastChange });
  if (!isWriting || isLeaving) write();
}

function write(): void {
  if (!database || waiting.size === 0) return;
  try {
    const transaction = database.transaction(STORE, 'readwrite', { durability: 'strict' });
    const store = transaction.objectStore(STORE);
    for (const text of waiting.values()) store.put(text);
    waiting.clear();
    isWriting = true;
    transaction.oncomplete = transaction.onabort = () => {
      isWriting = false;
      write();
    };
    // By itself it would wait for an answer, and the page may be about to go.
    transaction.commit();
  } catch {
    // The connection was closed under us; `localStorage` still has everything.
    database = undefined;
  }
}

/** Brings `localStorage` up to date. */
export async function restoreKeptTexts(): Promise<void> {
  try {
    const opened = await open();
    if (!opened) return;
    const store = opened.transaction(STORE, 'readwrite').objectStore(STORE);
    const texts = await answerOf<KeptText[]>(store.getAll());
    const stored = Number(localStorage.getItem(LAST_CHANGE));
    lastChange = stored;
    for (const { key, text, change } of texts.toSorted((a, b) => a.change - b.change)) {
      if (change > stored) {
        if (text === null) localStorage.removeItem(key);
        else localStorage.setItem(key, text);
        lastChange = change;
      } else if (change < Date.now() - SETTLED_MS) store.delete(key);
    }
    if (lastChange > stored) localStorage.setItem(LAST_CHANGE, String(lastChange));
    database = opened;
    addEventListener('pagehide', () => {
      isLeaving = true;
      write();
    });
  } catch (error) {
    console.error('Recent changes of the storage could not be read', error);
  }
}

async function open(): Promise<IDBDatabase | undefined> {
  const request = indexedDB.open(DATABASE, 1);
  request.onupgradeneeded = () => request.result.createObjectStore(STORE, { keyPath: 'key' });
  const limit = new Promise<undefined>((resolve) => setTimeout(resolve, OPEN_LIMIT_MS, undefined));
  return await Promise.race([answerOf(request), limit]);
}

function answerOf<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
