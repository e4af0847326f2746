/*
 * Builds the message that explains why undo or redo stops at files the user has changed since. For
 * each path in `left` it compares the text found now with each state that has lines left, and puts
 * the line numbers behind the shown name. The files are then split into those still there and
 * those gone, and each group gets a sentence of its own.
 */
import { inGroups } from '@varnok/common/in-groups';
import { decodeText } from '@varnok/common/text-encoding';
import { FILES_AT_ONCE } from '../files/file-content';
import { shownPath } from '../files/paths';
import { linesIn } from '../files/same-lines';
import { keptContent } from './file-states';
import type { FileState } from './session';

/* Tells the user which changes of their own hold up undo or redo. */

/** Lines that undo would leave as they are, in one state of a file. */
export interface LeftLines {
  state: FileState;
  lines: number[];
}

/** Why nothing is brought back, unless the user agrees; files are as they were `found`. */
export async function refusalFor(
  store: string,
  directory: string,
  left: ReadonlyMap<string, LeftLines[]>,
  found: ReadonlyMap<string, FileState>,
): Promise<string> {
  const names = await inGroups([...left], FILES_AT_ONCE, async ([path, places]) => {
    // A path missing from `found` counts as gone, the same as one with an empty state there.
    const text = await textOf(store, found.get(path) ?? null);
    const lines = places.map(async ({ state, lines: some }) => linesIn(text, await textOf(store, state), some));
    return {
      isGone: !found.get(path),
      name: `“${shownPath(directory, path)}”${linesNamed((await Promise.all(lines)).flat())}`,
    };
  });
  const those = (areGone: boolean) => names.flatMap(({ isGone, name }) => (isGone === areGone ? [name] : []));
  // Without the filter, an empty group would leave a stray space.
  return [changedSince(those(false)), goneSince(those(true))].filter(Boolean).join(' ');
}

const MAX_LINES = 3;
function linesNamed(found: readonly number[]): string {
  // Several states of one file can give the same line. The comparison is needed because a plain
  // sort would put 10 before 9.
  const lines = [...new Set(found)].sort((a, b) => a - b);
  if (lines.length === 0) return '';
  const more = lines.length > MAX_LINES ? ` and ${lines.length - MAX_LINES} more` : '';
  return ` (line${lines.length > 1 ? 's' : ''} ${lines.slice(0, MAX_LINES).join(', ')}${more})`;
}

/**
 * Three names give “a, b and c”; with one name the first part is empty and drops out.
 */
const inSentence = (names: readonly string[]) =>
  [names.slice(0, -1).join(', '), ...names.slice(-1)].filter(Boolean).join(' and ');

function changedSince(names: readonly string[]): string {
  if (names.length === 0) return '';
  return names.length > 1
    ? `${inSentence(names)} were changed in the same place since. Take those changes back, or try again to keep them.`
    : `${inSentence(names)} was changed in the same place since. Take that change back, or try again to keep it.`;
}

function goneSince(names: readonly string[]): string {
  if (names.length === 0) return '';
  return names.length > 1
    ? `${inSentence(names)} are no longer there under these names. Put them back, or try again to go on without them.`
    : `${inSentence(names)} is no longer there under this name. Put it back, or try again to go on without it.`;
}

const textOf = async (store: string, state: FileState) =>
  decodeText((await keptContent(store, state)) ?? Buffer.alloc(0)) ?? '';
