import { same } from './file-states';
import type { FileChange, FileState, Move } from './session';

/* Which way leads back from what an agent has changed. */

/** A file to bring back to `to`, from the state it was left in. */
export interface WayBack extends Move {
  /** Only commands changed it. */
  command?: true;
  /** The agent wrote it anew: what others have added to it stays when the rest goes. */
  isNew?: boolean;
}

/**
 * What it takes to be where the first of these changes began, newest first. What
 * someone else wrote into a file between two of them is no part of it.
 */
export function waysBack(changes: readonly FileChange[]): WayBack[] {
  const files = new Map<string, FileChange[][]>();
  for (const change of changes) {
    const runs = files.get(change.path) ?? [];
    files.set(change.path, runs);
    // Commands that ran side by side may each tell of the same changes.
    const isKnown = (state: FileState) =>
      runs.flat().some((each) => same(each.before, state) || same(each.after, state));
    if (isKnown(change.before)) runs.at(-1)?.push(change);
    else runs.push([change]);
  }
  return [...files.values()].flatMap((runs) => runs.reverse().flatMap(wayOver));
}

/** One way over all these changes of a file, oldest first. */
function wayOver(changes: readonly FileChange[]): WayBack[] {
  const [first, last] = [changes[0], changes.at(-1)];
  if (!first || !last || same(first.before, last.after)) return [];
  const command = changes.every((change) => change.command) || undefined;
  // What a command made may only have been moved, and then belongs together.
  return [{ path: last.path, from: last.after, to: first.before, command, isNew: !first.before && !command }];
}

/** From where such moves lead to where they began. */
export const reversed = (moves: readonly Move[]): Move[] =>
  moves.map(({ path, from, to }) => ({ path, from: to, to: from }));
