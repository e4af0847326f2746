import { keepText, restoreKeptTexts } from './kept-texts';

/** Keys that more than one part of the interface reads or writes. */
export const storedKeys = {
  /** "light" or "dark"; anything else follows the system. */
  theme: 'varnok-theme',
  /** Last shown route, path and query. */
  route: 'varnok-desktop-route',
  /** Conversation of the Code workspace that last had the focus. */
  codeActive: 'varnok-code-active',
  codeModel: 'varnok-code-model',
} as const;

export const windowKeys = {
  /** "Chat", "Create" or "Code". */
  product: 'varnok-desktop-product',
  /** With the user's id behind it: the chat to come back to. */
  chatReturn: 'varnok-chat-return:',
} as const;

/**
 * A storage area of the page that never throws: it may be full, switched off or
 * gone, and then it counts as empty.
 */
function guarded(area: () => Storage, changed = (_key: string, _text: string | null) => {}) {
  const attempt = <T>(work: (storage: Storage) => T, otherwise: T): T => {
    try {
      return work(area());
    } catch {
      return otherwise;
    }
  };
  const write = (storage: Storage, key: string, text: string): true => {
    storage.setItem(key, text);
    changed(key, text);
    return true;
  };
  return {
    read: (key: string) => attempt((storage) => storage.getItem(key), null),
    /** Answers whether the text is stored, as `writeJson` does. */
    write: (key: string, text: string) => attempt((storage) => write(storage, key, text), false),
    remove: (key: string) =>
      attempt((storage) => {
        storage.removeItem(key);
        changed(key, null);
      }, undefined),
    keys: () => attempt((storage) => Object.keys(storage), []),
    /** The stored JSON; nothing when it is absent or broken. */
    readJson: (key: string): unknown =>
      attempt((storage) => JSON.parse(storage.getItem(key) ?? 'null') ?? undefined, undefined),
    writeJson: (key: string, value: unknown) => attempt((storage) => write(storage, key, JSON.stringify(value)), false),
  };
}

/** Kept across restarts, and on disk at once. */
export const persistent = guarded(() => localStorage, keepText);
/** Kept across reloads of this window's page only. */
export const perWindow = guarded(() => sessionStorage);

// Nobody reads before: whoever imports this waits for it.
await restoreKeptTexts();
