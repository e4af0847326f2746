import { wavFile } from './wav';

const DATABASE = 'varnok-dictation';
const STORE = 'audio';
const RETENTION_MS = 24 * 60 * 60 * 1000;

/**
 * A recording under "scope:id". While the microphone is on it is a row of parts,
 * with a number behind the key, that become one file when it stops.
 */
interface DictationAudioRecord {
  key: string;
  audio: Blob;
  /** Milliseconds since the epoch. */
  created: number;
  /** What the composer needs to take the text, as JSON. */
  recording?: string;
}

/** Later operations see what earlier ones wrote: the database opens in the order it was asked to. */
async function withAudioStore<T>(work: (store: IDBObjectStore, answer: (value: T) => void) => void) {
  const database = await open();
  try {
    return await new Promise<T | undefined>((resolve, reject) => {
      const transaction = database.transaction(STORE, 'readwrite');
      let result: T | undefined;
      transaction.oncomplete = () => resolve(result);
      transaction.onerror = () => reject(transaction.error);
      transaction.onabort = () => reject(transaction.error ?? new Error('Recording storage was interrupted.'));
      work(transaction.objectStore(STORE), (value) => {
        result = value;
      });
    });
  } finally {
    database.close();
  }
}

function open(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(DATABASE, 1);
    request.onupgradeneeded = () => request.result.createObjectStore(STORE, { keyPath: 'key' });
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/** A recording and its parts; a scope and its recordings. */
const under = (key: string) => IDBKeyRange.bound(`${key}:`, `${key}:\uffff`);

function removeRecording(store: IDBObjectStore, key: string) {
  store.delete(key);
  store.delete(under(key));
}

/** Keeps recordings across reloads and restarts of the application. */
export const dictationAudioStore = {
  put(key: string, audio: Blob, recording?: string) {
    return withAudioStore((store) => {
      removeRecording(store, key);
      store.put({ key, audio, created: Date.now(), recording } satisfies DictationAudioRecord);
    });
  },

  /** Adds a second or so of a recording that still goes on. */
  append(key: string, part: number, samples: Int16Array<ArrayBuffer>, recording: string) {
    return withAudioStore((store) => {
      store.put({
        key: `${key}:${String(part).padStart(4, '0')}`,
        audio: new Blob([samples]),
        created: Date.now(),
        recording,
      } satisfies DictationAudioRecord);
    });
  },

  /** The whole file, or what there is of a recording that was cut off. */
  async get(key: string): Promise<Blob | undefined> {
    return withAudioStore<Blob>((store, answer) => {
      const whole: IDBRequest<DictationAudioRecord | undefined> = store.get(key);
      const parts: IDBRequest<DictationAudioRecord[]> = store.getAll(under(key));
      parts.onsuccess = () => {
        if (whole.result) answer(whole.result.audio);
        else if (parts.result.length > 0) answer(wavFile(parts.result.map(({ audio }) => audio)));
      };
    });
  },

  /** The recording kept last, as it was described. */
  async newest(scope: string): Promise<string | undefined> {
    return withAudioStore<string | undefined>((store, answer) => {
      const request: IDBRequest<DictationAudioRecord[]> = store.getAll(under(scope));
      request.onsuccess = () => answer(request.result.toSorted((a, b) => b.created - a.created)[0]?.recording);
    });
  },

  remove(key: string) {
    return withAudioStore((store) => removeRecording(store, key));
  },

  removeUser(user: string) {
    return withAudioStore((store) => store.delete(under(user)));
  },

  /** Drops what nobody asked for in a day. */
  cleanup() {
    return withAudioStore((store) => {
      const request = store.openCursor();
      request.onsuccess = () => {
        const cursor = request.result;
        if (!cursor) return;
        const { created }: DictationAudioRecord = cursor.value;
        if (Date.now() - created > RETENTION_MS) cursor.delete();
        cursor.continue();
      };
    });
  },
};
