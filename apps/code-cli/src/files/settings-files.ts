import { randomUUID } from 'node:crypto';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inGroups } from '@varnok/common/in-groups';
import { FILES_AT_ONCE, isText, readContent } from './file-content';
import type { ChangedFile } from './folder-mark';
import { statsOf } from './modes';

/*
 * Files that git ignores and that stand by themselves, `.env` for example: mostly settings and secrets
 * of which there is no second copy. They lie here only while a command runs, in a file of its own.
 */

const MAX_BYTES = 1024 * 1024;
/** More of them are a tool's, as object files beside their sources are. The small ones count. */
const MAX_FILES = 50;
const MAX_ALL_BYTES = 10 * 1024 * 1024;

type Kept = [path: string, inode: number | undefined, mode: number, content: string];

/** Remembers those of the ignored paths that are such files, and answers them and what they are kept in. */
export async function keepSettings(
  store: string,
  ignored: readonly string[],
): Promise<{ kept?: string; paths: string[] }> {
  const found = ignored.flatMap((path) => {
    const stats = statsOf(path);
    const isFile = stats?.isFile() || stats?.isSymbolicLink();
    return stats && isFile && stats.size <= MAX_BYTES ? [{ path, size: stats.size }] : [];
  });
  let bytes = 0;
  const chosen = found
    .sort((a, b) => a.size - b.size)
    .slice(0, MAX_FILES)
    .filter(({ size }) => (bytes += size) <= MAX_ALL_BYTES);
  if (chosen.length === 0) return { paths: [] };
  const files = await inGroups(chosen, FILES_AT_ONCE, async ({ path }): Promise<Kept[]> => {
    const file = await readContent(path).catch(() => undefined);
    return file ? [[path, statsOf(path)?.ino, file.mode, file.content.toString('base64')]] : [];
  });
  const kept = `settings-${randomUUID()}`;
  await writeFile(join(store, kept), JSON.stringify(files.flat()), { mode: 0o600 });
  return { kept, paths: files.flat().map(([path]) => path) };
}

/** What is no longer as it was, of the files kept in `kept`, and to which of the `newOnes` they were moved. Forgets them. */
export async function changedSettings(
  store: string,
  kept: string | undefined,
  newOnes: () => Promise<string[]>,
): Promise<ChangedFile[]> {
  if (!kept) return [];
  // After a kill it may be gone.
  const files: Kept[] = JSON.parse(await readFile(join(store, kept), 'utf8').catch(() => '[]'));
  await rm(join(store, kept), { force: true });
  const found = await inGroups(files, FILES_AT_ONCE, async ([path, inode, mode, text]) => {
    const content = Buffer.from(text, 'base64');
    // One that can't be read any more stays as it is.
    const now = await readContent(path).catch(() => ({ content, mode }));
    // Programs of the user's go on writing their logs and databases.
    const isAtWork = () =>
      now && statsOf(path)?.ino === inode && (!isText(content) || startsWith(now.content, content));
    return now?.content.equals(content) || isAtWork() ? [] : [{ path, before: { content, mode }, isGone: !now }];
  });
  const changed = found.flat().map(({ path, before }): ChangedFile => ({ path, before, ignored: true }));
  const gone = found.flat().flatMap(({ isGone, before }) => (isGone ? [before.content] : []));
  const places = gone.length > 0 ? await newOnes() : [];
  const moved = await inGroups(places, FILES_AT_ONCE, async (path): Promise<ChangedFile[]> => {
    const size = statsOf(path)?.size;
    if (!gone.some(({ length }) => length === size)) return [];
    const now = await readContent(path).catch(() => undefined);
    return gone.some((content) => now?.content.equals(content)) ? [{ path, before: null, ignored: true }] : [];
  });
  return [...changed, ...moved.flat()];
}

const startsWith = (content: Buffer, start: Buffer) => content.subarray(0, start.length).equals(start);
