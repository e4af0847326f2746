import { isAscii } from 'node:buffer';
import { lstatSync, realpathSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, resolve } from 'node:path';
import { writeFileAtomically } from '@varnok/common/atomic-file';
import { isInside } from '@varnok/common/is-inside';
import { createSerialQueue } from '@varnok/common/serial-queue';
import { decodeText, encodeText, encodingOf, isBroken } from '@varnok/common/text-encoding';
import { isWriteProtected } from '@varnok/common/write-protected';
import { folderKey } from '../code/folders';
import { notFound } from '../pages/interface-files';
import type { FileInfo } from '../shared/desktop-records';
import { createFileWatches } from './file-watches';
import { readStart } from './read-start';
import { serveFile } from './serve-file';

export interface LocalFilesOptions {
  /** Folders whose files are allowed; asked at each check. */
  projects: () => readonly string[];
  roots: () => readonly string[];
  platform?: NodeJS.Platform;
  /** Told right before a text is saved. */
  saving?: (path: string, text: string) => Promise<void>;
}
/** Files of the user's computer, inside allowed folders only. Arguments may be anything. */
export interface LocalFiles {
  allowed(file: unknown): file is string;
  /** The resolved path, or a failure when the file is not allowed. */
  check(file: unknown): string;
  /** Allows one file. */
  grant(file: unknown): void;
  info(file: unknown): Promise<FileInfo>;
  readText(file: unknown): Promise<{ text: string; modified: number }>;
  /** Answers the new modification time; with the last one seen, writes only over that. */
  writeText(file: unknown, text: unknown, seen?: unknown): Promise<number | 'changed' | 'deleted'>;
  /** Completes when everything is written. */
  written(): Promise<void>;
  serve(request: Request, file: unknown): Promise<Response>;
  /** Calls back with the resolved path after each change; answers a function that ends the watch. */
  watch(file: unknown, changed: (path: string) => void): () => void;
}

const SAMPLE_BYTES = 8192;
const HEAD_BYTES = 256;
const TEXT_LIMIT_BYTES = 20 * 1024 * 1024;
const REFUSED = 'This file is not open in Varnok';
const NO_TEXT = 'This file is not text. Open it with another app.';

export function createLocalFiles({ projects, roots, platform, saving }: LocalFilesOptions): LocalFiles {
  const granted = new Set<string>();
  const writes = createSerialQueue();
  /** Of files that were opened with more than plain letters in them. While a text is edited those may be gone for a while. */
  const encodings = new Map<string, string | undefined>();
  const keyOf = (path: string) => folderKey(path, platform);
  const folders = () => [...projects(), ...roots()];

  function allowed(file: unknown): file is string {
    if (typeof file !== 'string' || !isAbsolute(file)) return false;
    const key = keyOf(file);
    return granted.has(key) || folders().some((folder) => isInside(keyOf(folder), key));
  }

  function check(file: unknown): string {
    if (!allowed(file)) throw new Error(REFUSED);
    return resolve(file);
  }

  /**
   * A linked file is written where it really lies, if that place is allowed too.
   * Found at once: while it was awaited, a later save could overtake an earlier one.
   */
  function writeTarget(path: string): string {
    if (!lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) return path;
    const target = realpathSync(path);
    if (allowed(target)) return target;
    // The folders themselves may be reached through links.
    if (folders().some((folder) => isInside(keyOf(realFolder(folder)), keyOf(target)))) return target;
    throw new Error(REFUSED);
  }

  const watchFile = createFileWatches(keyOf);

  return {
    allowed,
    check,
    grant(file) {
      if (typeof file !== 'string' || !isAbsolute(file)) return;
      granted.add(keyOf(file));
      try {
        granted.add(keyOf(realpathSync(file)));
      } catch {
        // Gone already, or not there yet.
      }
    },
    info: async (file) => readInfo(check(file)),
    async readText(file) {
      const path = check(file);
      const { bytes, modified } = await readWhole(path);
      const text = exactText(bytes);
      if (!isAscii(bytes)) encodings.set(keyOf(path), encodingOf(bytes));
      return { text, modified };
    },
    async writeText(file, text, seen) {
      const path = check(file);
      if (typeof text !== 'string') throw new Error('Invalid text');
      const target = writeTarget(path);
      return writes.run(keyOf(target), async () => {
        const other = await otherThanSeen(target, seen);
        if (other) return other;
        if (await isWriteProtected(target)) throw new Error('This file is write-protected');
        // A file may be new, and its folder when the user wants it back, but not the project: that one has moved.
        const project = seen === null && folders().find((folder) => isInside(keyOf(folder), keyOf(path)));
        const needed = project || dirname(target);
        await stat(needed).catch(() => Promise.reject(new Error(`The folder ${needed} is gone`)));
        let answer: number | 'changed' | 'deleted' = 0;
        const content = encodeText(text, await readFile(target).catch(() => undefined), encodings.get(keyOf(path)));
        await writeFileAtomically(target, content, {
          usersFile: true,
          async mayReplace(modified) {
            // Writing takes a while, and so does telling: somebody else may have been faster.
            const isAsSeen = async () => {
              answer = (await otherThanSeen(target, seen)) ?? modified;
              return answer === modified;
            };
            if (!(await isAsSeen())) return false;
            await saving?.(target, text);
            return isAsSeen();
          },
        });
        return answer;
      });
    },
    written: () => writes.settled(),
    serve: async (request, file) => (allowed(file) ? serveFile(request, resolve(file)) : notFound()),
    watch(file, changed) {
      const path = check(file);
      return watchFile(path, () => changed(path));
    },
  };
}

/** What became of a file that an editor knows; nothing when it is as it was, or wasn't asked for. */
async function otherThanSeen(target: string, seen: unknown): Promise<'changed' | 'deleted' | undefined> {
  if (seen === undefined) return undefined;
  const modified = await stat(target).then(
    ({ mtimeMs }) => mtimeMs,
    () => null,
  );
  if (modified === seen) return undefined;
  return modified === null ? 'deleted' : 'changed';
}

function realFolder(folder: string): string {
  try {
    return realpathSync(folder);
  } catch {
    return folder;
  }
}

async function readInfo(path: string): Promise<FileInfo> {
  const stats = await stat(path);
  const record = { path, name: basename(path), modified: stats.mtimeMs };
  if (stats.isDirectory()) return { ...record, size: 0, kind: 'folder', head: [] };
  // Reading a pipe or a device may never end.
  if (!stats.isFile()) return { ...record, size: 0, kind: 'binary', head: [] };
  const sample = await readStart(path, SAMPLE_BYTES);
  const kind = encodingOf(Buffer.from(sample)) ? 'text' : 'binary';
  return { ...record, size: stats.size, kind, head: [...sample.subarray(0, HEAD_BYTES)] };
}

async function readWhole(path: string): Promise<{ bytes: Buffer; modified: number }> {
  const stats = await stat(path);
  if (stats.size > TEXT_LIMIT_BYTES) {
    throw new Error('This file is too large to edit here. Open it with another app.');
  }
  // Reading a pipe or a device may never end.
  if (!stats.isFile()) throw new Error(NO_TEXT);
  return { bytes: await readFile(path), modified: stats.mtimeMs };
}

/** The exact text: an editor saves what it was given, and anything lost here would be lost in the file. */
function exactText(bytes: Buffer): string {
  const text = decodeText(bytes, { keepMark: true });
  if (text === undefined) throw new Error(NO_TEXT);
  if (isBroken(bytes)) {
    throw new Error('This file holds broken characters, which saving would spoil. Open it with another app.');
  }
  return text;
}
