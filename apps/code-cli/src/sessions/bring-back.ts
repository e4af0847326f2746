import { realpath } from 'node:fs/promises';
import { inGroups } from '@varnok/common/in-groups';
import { isInside } from '@varnok/common/is-inside';
import { messageOf } from '@varnok/desktop/shared/values';
import { mergeContent } from '../files/content-merge';
import { FILES_AT_ONCE, LINK } from '../files/file-content';
import { foldersAround, modesOf } from '../files/modes';
import { shownPath } from '../files/paths';
import { currentState, keepState, keptContent, same } from './file-states';
import { keepFolders, placeFile, removeEmptyAbove } from './place-file';
import { type LeftLines, refusalFor } from './refusal';
import type { FileState, Move } from './session';
import type { WayBack } from './ways-back';

/* Brings files back to what they were, for undo and redo, without what others have written into them since. */

/** What it takes to bring files back. */
export interface Plan {
  moves: Move[];
  /** Files that only commands had changed, and then someone else, and that can't be merged: they stay as they are. */
  stay: string[];
  /** Files of which some lines stay, or all, since someone else has changed these too. */
  parts: string[];
  /** Those of them that are no longer there: someone else has deleted, moved or renamed them. */
  gone: string[];
  /** Files that someone else had brought back before: only the way forward concerns them. */
  already: Move[];
}

async function planReturn(
  store: string,
  directory: string,
  files: readonly WayBack[],
  paths: ReadonlySet<string>,
  refusal?: string,
): Promise<Plan> {
  const stay = new Set<string>();
  const parts = new Set<string>();
  /** What stays only if the user agrees. */
  const unclear = new Map<string, LeftLines[]>();
  const plans = new Map<string, Move>();
  const goals = new Map(files.map(({ path, to }) => [path, to]));
  const states = await inGroups([...paths], FILES_AT_ONCE, async (path): Promise<[string, FileState]> => {
    return [path, await currentState(store, path, paths)];
  });
  const found = new Map(states);
  const leave = (path: string) => {
    plans.delete(path);
    unclear.delete(path);
    parts.delete(path);
    stay.add(path);
  };
  for (const { path, from, to, command, isNew } of files) {
    if (stay.has(path)) continue;
    const plan = plans.get(path);
    const now = plan ? plan.to : (found.get(path) ?? null);
    // Someone else may have taken it all back; what these changes did themselves still has to be.
    if (same(now, to) || (!same(now, from) && same(now, goals.get(path) ?? null))) continue;
    const { state, lines } = await mergeInto(store, now, from, to, isNew);
    if (lines?.length === 0 && command) {
      leave(path);
      continue;
    }
    plans.set(path, { path, from: plan ? plan.from : now, to: state });
    if (lines) parts.add(path);
    // A mere by-product holds nothing up.
    if (lines && !command) unclear.set(path, [...(unclear.get(path) ?? []), { state: now, lines }]);
  }
  if (unclear.size > 0) {
    const reason = await refusalFor(store, directory, unclear, found);
    if (reason !== refusal) throw new Error(reason);
  }
  // What a command had moved is the only one as long as something else lies in its old place. It may
  // have been moved over another file, which then can't come back either: the loop reaches that, too.
  for (const left of stay) {
    const missing = goals.get(left);
    for (const [path, { from }] of plans) {
      // Nor can a folder come back where a file stays.
      const isBelow = found.get(left) && isInside(left, path);
      if (isBelow || (missing && from?.hash === missing.hash)) leave(path);
    }
  }
  const moves = [...plans.values()].filter(({ from, to }) => from?.hash !== to?.hash || from?.mode !== to?.mode);
  const others = new Set([...moves.map(({ path }) => path), ...stay, ...parts]);
  return {
    // Files go first: one may stand where a folder has to be, or the other way round.
    moves: moves.sort((a, b) => Number(a.to !== null) - Number(b.to !== null)),
    stay: [...stay],
    parts: [...parts],
    gone: [...parts].filter((path) => !found.get(path)),
    already: await alreadyBack(
      store,
      files.filter(({ path }) => !others.has(path)),
      found,
    ),
  };
}

/** The moves that led to the files as they were `found`, but for those of which that isn't clear. */
async function alreadyBack(
  store: string,
  files: readonly WayBack[],
  found: ReadonlyMap<string, FileState>,
): Promise<Move[]> {
  const moves = new Map<string, Move>();
  const unclear = new Set<string>();
  for (const { path, from, to } of files.toReversed()) {
    const now = found.get(path) ?? null;
    const last = moves.get(path);
    const { state, lines } = await mergeInto(store, last ? last.from : now, to, from);
    if (lines) unclear.add(path);
    moves.set(path, { path, from: state, to: now });
  }
  return [...moves.values()].filter(({ path }) => !unclear.has(path));
}

/**
 * Brings files back. What someone else wrote into them since stays: it is merged when it concerns other
 * words. When it doesn't, nothing at all is written, unless the user has seen that very `refusal` before
 * and goes on: then such places stay as they are. In what only commands had changed they do at once, since it may
 * be a mere by-product.
 * Answers what was done, for the way forward, and tells the plan to `planned` before the first file changes.
 */
export async function bringBack(
  store: string,
  directory: string,
  files: readonly WayBack[],
  planned?: (plan: Plan) => unknown,
  refusal?: string,
): Promise<Move[]> {
  const paths = new Set(files.map(({ path }) => path));
  const plan = await planReturn(store, directory, files, paths, refusal);
  const { moves } = plan;
  const root = await realpath(directory).catch(() => directory);
  const going = moves.flatMap(({ path, to }) => (to ? [] : [path]));
  const modes = await modesOf(root, going);
  const emptied = going.flatMap((path) => foldersAround(modes, root, path));
  await keepFolders(store, emptied);
  await planned?.(plan);
  const done: Move[] = [];
  try {
    for (const move of moves) {
      await placeFile(store, move.path, move.to, async () => {
        // With many files this takes a while, in which others may write.
        if (same(await currentState(store, move.path, paths), move.from)) return;
        throw new Error(`“${shownPath(directory, move.path)}” was changed just now. Try again.`);
      });
      done.push(move);
    }
  } catch (error) {
    for (const { path, from, to } of done.reverse()) {
      if (same(await currentState(store, path, paths), to)) await placeFile(store, path, from).catch(() => {});
    }
    throw new Error(`The files couldn’t be restored: ${messageOf(error)}`);
  }
  for (const { path, to } of moves) if (!to) await removeEmptyAbove(path, root);
  return moves;
}

/**
 * The state with the change taken back, and the lines that someone else changed too, if any: they stay. An empty
 * list stands for the whole file.
 */
async function mergeInto(
  store: string,
  now: FileState,
  from: FileState,
  to: FileState,
  isNew?: boolean,
): Promise<{ state: FileState; lines?: number[] }> {
  // Without the rights that someone has taken from the file since.
  if (same(now, from)) return { state: now && from && to ? { ...to, mode: to.mode & ~(from.mode & ~now.mode) } : to };
  const whole = { state: now, lines: [] };
  if (!now || !from || !(to || isNew) || [now, from, to].some((state) => state?.mode === LINK)) return whole;
  const [base, theirs = null, mine] = await Promise.all([from, to, now].map((state) => keptContent(store, state)));
  const merged = base && mine && mergeContent(base, theirs, mine);
  if (!merged) return whole;
  const { content, unclear } = merged;
  // Someone else may have changed that too.
  const mode = to && now.mode === from.mode ? to.mode : now.mode;
  const state = await keepState(store, content && { content, mode });
  return { state, ...(unclear.length > 0 ? { lines: unclear } : {}) };
}
