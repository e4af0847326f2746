import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type FileContent, keepContent, LINK, readContent } from '../files/file-content';
import type { FileState } from './session';

/* Files as they were at some moment: a session keeps their contents, for diffs and to bring them back. */

/** Keeps a content in the session's store. */
export async function keepState(store: string, file: FileContent | null): Promise<FileState> {
  return file && { hash: await keepContent(store, file.content), mode: file.mode };
}

/** What a state holds; null for no file. */
export const keptContent = async (store: string, state: FileState): Promise<Buffer | null> =>
  state && readFile(join(store, state.hash));

/** What lies at the path now, kept. What lies behind a link is elsewhere, when that link is one of the `others` that changed. */
export async function currentState(store: string, path: string, others: ReadonlySet<string>): Promise<FileState> {
  for (let folder = dirname(path); folder !== dirname(folder); folder = dirname(folder)) {
    if (others.has(folder) && (await readContent(folder))?.mode === LINK) return null;
  }
  return keepState(store, (await readContent(path)) ?? null);
}

/** Of the mode only what git keeps too counts: whether a file runs, and whether it is a link. */
export const same = (a: FileState, b: FileState) => a?.hash === b?.hash && kind(a) === kind(b);
const kind = (state: FileState) => state && (state.mode === LINK ? 'link' : (state.mode & 0o100) !== 0);
