import { lstat, readFile } from 'node:fs/promises';
import { inGroups } from '@varnok/common/in-groups';
import { decodeText } from '@varnok/common/text-encoding';
import type { DiffFile } from '@varnok/desktop/shared/code-records';
import { currentDiff } from '../files/current-diff';
import type { TextStep } from '../files/own-change';
import { shownPath } from '../files/paths';
import { keptContent, same } from './file-states';
import type { FileChange } from './session';
import { type WayBack, waysBack } from './ways-back';

/* Diffs of what an agent changed. */

const DIFFS_AT_ONCE = 16;

/** What the given turns changed, one diff a file. What others wrote in between is no part of it. */
export async function changesAsDiffs(
  store: string,
  directory: string,
  changes: readonly FileChange[],
): Promise<DiffFile[]> {
  const hidden = new Set(changes.flatMap(({ ignored, path }) => (ignored ? [path] : [])));
  const files = new Map<string, WayBack[]>();
  for (const way of waysBack(changes)) {
    if (!hidden.has(way.path)) files.set(way.path, [way, ...(files.get(way.path) ?? [])]);
  }
  // In groups, so that the host answers others in between.
  const diffs = await inGroups([...files], DIFFS_AT_ONCE, async ([path, ways]) => {
    if (same(ways[0]?.to ?? null, ways.at(-1)?.from ?? null)) return [];
    const steps = await Promise.all(
      ways.map(async ({ from, to }) => ({
        before: await keptContent(store, to),
        after: await keptContent(store, from),
      })),
    );
    return [diffOf(shownPath(directory, path), steps, await contentNow(path))];
  });
  return diffs.flat().sort((a, b) => a.file.localeCompare(b.file, 'en'));
}

/** Bytes of a file that may have grown since. */
const MOST_COMPARED = 500_000;

async function contentNow(path: string): Promise<Buffer | undefined> {
  const stats = await lstat(path).catch(() => undefined);
  return stats?.isFile() && stats.size <= MOST_COMPARED ? readFile(path).catch(() => undefined) : undefined;
}

/** The diff of one file; null stands for no file. Contents that are no text have counts of 0. */
export const fileDiff = (file: string, before: Buffer | null, after: Buffer | null): DiffFile =>
  diffOf(file, [{ before, after }]);

/** The diff of one file that was changed in several steps, oldest first, and maybe by others since. */
function diffOf(
  file: string,
  steps: readonly { before: Buffer | null; after: Buffer | null }[],
  now?: Buffer,
): DiffFile {
  const isNew = steps[0]?.before === null;
  const status = isNew ? { status: 'added' } : steps.at(-1)?.after === null ? { status: 'deleted' } : {};
  const texts: TextStep[] = [];
  for (const step of steps) {
    const [before, after] = [step.before, step.after].map((content) =>
      content ? decodeText(content, { keepMark: true }) : '',
    );
    if (before === undefined || after === undefined) return { file, patch: '', additions: 0, deletions: 0, ...status };
    texts.push({ before, after });
  }
  return { file, ...currentDiff(texts, now && decodeText(now, { keepMark: true })), ...status };
}
