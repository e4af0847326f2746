import { createHash } from 'node:crypto';
import { lstat, mkdir, readFile, readlink, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '@varnok/common/error-code';

/** A file's content and mode; a link's content is where it leads, and its mode is `LINK`. */
export interface FileContent {
  content: Buffer;
  mode: number;
}
export const LINK = 0o120000;

/** More would be many open files, and much memory. */
export const FILES_AT_ONCE = 32;

/** Judged by the beginning, as Git does it: no text holds a zero byte. */
export const isText = (content: Uint8Array) => !content.subarray(0, 8192).includes(0);

/** What lies at a path now; null for nothing, undefined for what is neither file nor link. */
export async function readContent(path: string): Promise<FileContent | null | undefined> {
  try {
    const stats = await lstat(path);
    if (stats.isSymbolicLink()) return { content: Buffer.from(await readlink(path)), mode: LINK };
    return stats.isFile() ? { content: await readFile(path), mode: stats.mode & 0o777 } : undefined;
  } catch (error) {
    const code = errorCode(error);
    if (code === 'ENOENT' || code === 'ENOTDIR') return null;
    throw error;
  }
}

/** Keeps a list under its hash. */
export const keepList = (folder: string, list: readonly unknown[]) =>
  keepContent(folder, Buffer.from(JSON.stringify(list)));

export const hashOf = (content: Buffer) => createHash('sha256').update(content).digest('hex');

/** Keeps a content under its hash. */
export async function keepContent(folder: string, content: Buffer): Promise<string> {
  const hash = hashOf(content);
  const target = join(folder, hash);
  const there = await lstat(target).catch(() => undefined);
  if (there?.size === content.length) return hash;
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const temporary = `${target}.${process.pid}.${Math.random().toString(36).slice(2)}.tmp`;
  try {
    await writeFile(temporary, content, { mode: 0o600 });
    await rename(temporary, target);
  } catch (error) {
    // Half of it would keep a full disk full.
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
  return hash;
}
