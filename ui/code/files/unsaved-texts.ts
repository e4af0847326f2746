import { isRecord } from '@varnok/desktop/shared/values';
import { persistent } from '@varnok/shell/lib/storage';
import type { TextChange } from './text-changes';

/** What was typed into a file and is not on disk yet. */
export interface UnsavedText {
  /** The whole file as it would be saved. */
  text: string;
  /** When the file was changed last before that was typed. */
  modified: number;
  /** What makes of the text the file as it was then. */
  undo?: readonly TextChange[];
}

const KEY = 'varnok-code-unsaved:';
/** Texts too large for the page's storage, as long as the page lives. */
const inMemory = new Map<string, UnsavedText>();

/** Keeps the text under the file's path, beyond its tab and a crash. */
export function holdText(path: string, unsaved: UnsavedText) {
  if (persistent.writeJson(KEY + path, unsaved)) inMemory.delete(path);
  else {
    // An older text would come back in place of this one.
    persistent.remove(KEY + path);
    inMemory.set(path, unsaved);
  }
}

export function heldText(path: string): UnsavedText | undefined {
  const stored = inMemory.get(path) ?? persistent.readJson(KEY + path);
  if (!isRecord(stored) || typeof stored.text !== 'string' || typeof stored.modified !== 'number') return undefined;
  const { text, modified, undo } = stored;
  return { text, modified, ...(Array.isArray(undo) && undo.every(isChange) && { undo }) };
}

const isChange = (value: unknown): value is TextChange =>
  isRecord(value) && [value.from, value.to].every(Number.isSafeInteger) && typeof value.insert === 'string';

export function releaseText(path: string) {
  persistent.remove(KEY + path);
  inMemory.delete(path);
}

/** The files in a folder that have such a text, each with its path there. */
export function unsavedFiles(folder: string): { file: string; path: string }[] {
  const stored = persistent.keys().flatMap((key) => (key.startsWith(KEY) ? [key.slice(KEY.length)] : []));
  const start = `${withSlashes(folder).replace(/\/$/, '')}/`;
  return [...new Set([...stored, ...inMemory.keys()])]
    .filter((file) => withSlashes(file).startsWith(start))
    .map((file) => ({ file, path: withSlashes(file).slice(start.length) }));
}

/** Windows takes both kinds, and both come. */
const withSlashes = (path: string) => path.replaceAll('\\', '/');

/** Would be lost with the page. */
export const hasTextsInMemory = () => inMemory.size > 0;
