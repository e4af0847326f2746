import { chmod, lstat, mkdir, readdir, readFile, realpath, rm, rmdir, symlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { saveJson, writeFileAtomically } from '@varnok/common/atomic-file';
import { errorCode } from '@varnok/common/error-code';
import { inGroups } from '@varnok/common/in-groups';
import { isInside } from '@varnok/common/is-inside';
import { createSerialQueue } from '@varnok/common/serial-queue';
import { decodeText } from '@varnok/common/text-encoding';
import type { DiffFile } from '@varnok/desktop/shared/code-records';
import { messageOf } from '@varnok/desktop/shared/values';
import { mergeContent } from '../files/content-merge';
import { currentDiff } from '../files/current-diff';
import { type FileContent, keepContent, LINK, readContent } from '../files/file-content';
import { type FolderMode, foldersAround, modesOf } from '../files/modes';
import type { TextStep } from '../files/own-change';
import { shownPath } from '../files/paths';
import { linesIn } from '../files/same-lines';
import type { FileChange, FileState, StepBack } from './session';

/*
 * Contents of files before and after an agent changed them: for diffs, and to
 * take changes back.
 */

/** Keeps a content in the session's store. */
export async function keepState(store: string, file: FileContent | null): Promise<FileState> {
  return file && { hash: await keepContent(store, file.content), mode: file.mode };
}

const FILES_AT_ONCE = 32;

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

/** One change a file over many: from before the first to after the last. */
function combine(changes: readonly FileChange[]): FileChange[] {
  const files = new Map<string, FileChange>();
  for (const change of changes) {
    const first = files.get(change.path);
    const command = first ? first.command && change.command : change.command;
    files.set(change.path, { ...change, before: first ? first.before : change.before, command });
  }
  return [...files.values()].filter(({ before, after }) => !same(before, after));
}

const DIFFS_AT_ONCE = 16;

/** What the given turns changed, one diff a file. What others wrote in between is no part of it. */
export async function changesAsDiffs(
  store: string,
  directory: string,
  changes: readonly FileChange[],
): Promise<DiffFile[]> {
  const hidden = new Set(changes.flatMap(({ ignored, path }) => (ignored ? [path] : [])));
  const files = new Map<string, Return[]>();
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

const keptContent = async (store: string, state: FileState) => (state ? readFile(join(store, state.hash)) : null);

/** A file to bring back to `to`, from the state it was left in. */
export interface Return {
  path: string;
  from: FileState;
  to: FileState;
  /** Only commands changed it. */
  command?: true;
  /** The agent wrote it anew: what others have added to it stays when the rest goes. */
  isNew?: boolean;
}

/**
 * What it takes to be where the first of these changes began, newest first. What
 * someone else wrote into a file between two of them is no part of it.
 */
export function waysBack(changes: readonly FileChange[]): Return[] {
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
  return [...files.values()].flatMap((runs) =>
    runs.reverse().flatMap((run) =>
      combine(run).map(({ path, before, after, command }) => ({
        path,
        from: after,
        to: before,
        command,
        // What a command made may only have been moved, and then belongs together.
        isNew: !before && !command,
      })),
    ),
  );
}

/** What it takes to bring files back. */
export interface Plan {
  moves: StepBack['files'];
  /** Files that only commands had changed, and then someone else, and that can't be merged: they stay as they are. */
  stay: string[];
  /** Files of which some lines stay, or all, since someone else has changed these too. */
  parts: string[];
  /** Those of them that are no longer there: someone else has deleted, moved or renamed them. */
  gone: string[];
  /** Files that someone else had brought back before: only the way forward concerns them. */
  already: StepBack['files'];
}

async function planReturn(
  store: string,
  directory: string,
  files: readonly Return[],
  paths: ReadonlySet<string>,
  refusal?: string,
): Promise<Plan> {
  const stay = new Set<string>();
  const parts = new Set<string>();
  /** Lines that stay if the user agrees, and in which state of the file they are. */
  const unclear = new Map<string, { state: FileState; lines: number[] }[]>();
  const plans = new Map<string, StepBack['files'][number]>();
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
    const names = await inGroups([...unclear], FILES_AT_ONCE, async ([path, places]) => {
      const text = await textOf(store, found.get(path) ?? null);
      const lines = places.map(async ({ state, lines: some }) => linesIn(text, await textOf(store, state), some));
      return `“${shownPath(directory, path)}”${linesNamed((await Promise.all(lines)).flat())}`;
    });
    const isGone = [...unclear.keys()].map((path) => !found.get(path));
    const reason = [changedSince(names.filter((_, at) => !isGone[at])), goneSince(names.filter((_, at) => isGone[at]))]
      .join(' ')
      .trim();
    if (reason !== refusal) throw new Error(reason);
  }
  // What a command had moved is the only one as long as something else lies in its old place. It may
  // have been moved over another file, which then can't come back either: the loop reaches that, too.
  for (const left of stay) {
    const missing = goals.get(left);
    for (const [path, { from }] of plans) {
      // Nor can a folder come back where a file stays.
      const isBelow = found.get(left) && isInside(left, path);
      if (!isBelow && (!missing || from?.hash !== missing.hash)) continue;
      leave(path);
    }
  }
  const moves = [...plans.values()].filter(({ from, to }) => from?.hash !== to?.hash || from?.mode !== to?.mode);
  const others = new Set([...moves.map(({ path }) => path), ...stay, ...parts]);
  const forward = new Map(found);
  for (const { path, from, to } of files.toReversed()) {
    if (others.has(path)) continue;
    const { state, lines } = await mergeInto(store, forward.get(path) ?? null, to, from);
    if (lines) others.add(path);
    else forward.set(path, state);
  }
  const already = [...found].filter(([path]) => !others.has(path));
  return {
    // Files go first: one may stand where a folder has to be, or the other way round.
    moves: moves.sort((a, b) => Number(a.to !== null) - Number(b.to !== null)),
    stay: [...stay],
    parts: [...parts],
    gone: [...parts].filter((path) => !found.get(path)),
    already: already.map(([path, to]) => ({ path, from: forward.get(path) ?? null, to })),
  };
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
  files: readonly Return[],
  planned?: (plan: Plan) => unknown,
  refusal?: string,
): Promise<StepBack['files']> {
  const paths = new Set(files.map(({ path }) => path));
  const plan = await planReturn(store, directory, files, paths, refusal);
  const { moves } = plan;
  const root = await realpath(directory).catch(() => directory);
  const going = moves.flatMap(({ path, to }) => (to ? [] : [path]));
  const modes = await modesOf(root, going);
  const emptied = going.flatMap((path) => foldersAround(modes, root, path));
  await keepFolders(store, emptied);
  await planned?.(plan);
  const done: typeof moves = [];
  try {
    for (const move of moves) {
      await place(store, move.path, move.to, async () => {
        // With many files this takes a while, in which others may write.
        if (same(await currentState(store, move.path, paths), move.from)) return;
        throw new Error(`“${shownPath(directory, move.path)}” was changed just now. Try again.`);
      });
      done.push(move);
    }
  } catch (error) {
    for (const { path, from, to } of done.reverse()) {
      if (same(await currentState(store, path, paths), to)) await place(store, path, from).catch(() => {});
    }
    throw new Error(`The files couldn’t be restored: ${messageOf(error)}`);
  }
  for (const { path, to } of moves) if (!to) await removeEmptyAbove(path, root);
  return moves;
}

const MAX_LINES = 3;
function linesNamed(found: readonly number[]): string {
  const lines = [...new Set(found)].sort((a, b) => a - b);
  if (lines.length === 0) return '';
  const more = lines.length > MAX_LINES ? ` and ${lines.length - MAX_LINES} more` : '';
  return ` (line${lines.length > 1 ? 's' : ''} ${lines.slice(0, MAX_LINES).join(', ')}${more})`;
}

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

/** Puts a state in place; `check` fails when that would overwrite something else, and is asked right before. */
async function place(store: string, path: string, state: FileState, check = async () => {}): Promise<void> {
  if (!state) {
    await check();
    return rm(path, { force: true });
  }
  const content = await readFile(join(store, state.hash));
  await removeEmptyFolder(path);
  await remakeFolder(store, dirname(path));
  if (state.mode !== LINK) {
    const mayReplace = async () => {
      await check();
      return true;
    };
    return writeFileAtomically(path, content, { usersFile: true, mode: state.mode, mayReplace });
  }
  await check();
  await rm(path, { force: true });
  await symlink(content.toString('utf8'), path);
}

const foldersFile = (store: string) => join(store, 'folders.json');
const keptFolders = async (store: string): Promise<Map<string, number>> =>
  new Map(
    await readFile(foldersFile(store), 'utf8')
      .then(JSON.parse)
      .catch(() => []),
  );
const writes = createSerialQueue();

/** Keeps the modes of folders that may go with their last file. */
export async function keepFolders(store: string, folders: readonly FolderMode[]): Promise<void> {
  if (folders.length === 0) return;
  await writes.run(store, async () => {
    await saveJson(foldersFile(store), [...new Map([...(await keptFolders(store)), ...folders])]);
  });
}

/** Makes a folder again that is gone, for those who could enter it before. */
async function remakeFolder(store: string, folder: string): Promise<void> {
  // The topmost is missing with its drive.
  if (dirname(folder) === folder || (await lstat(folder).catch(() => undefined))) return;
  await remakeFolder(store, dirname(folder));
  const kept = (await keptFolders(store)).get(folder);
  // Its files have yet to be written, even if it was write-protected.
  const mode = kept && kept | 0o700;
  await mkdir(folder, { recursive: true, mode });
  // The mode given to `mkdir` is narrowed by the process's umask.
  if (mode) await chmod(folder, mode);
}

/** Folders go with their last file, as Git does it. */
async function removeEmptyAbove(path: string, root: string): Promise<void> {
  for (let folder = dirname(path); folder !== root && isInside(root, folder); folder = dirname(folder)) {
    const gone = await rmdir(folder).then(
      () => true,
      (error: unknown) => errorCode(error) === 'ENOENT',
    );
    if (!gone) return;
  }
}

/** Removes a folder in which no files are left. Fails when there are some. */
async function removeEmptyFolder(path: string): Promise<void> {
  const stats = await lstat(path).catch(() => undefined);
  if (!stats?.isDirectory()) return;
  for (const name of await readdir(path)) await removeEmptyFolder(join(path, name));
  await rmdir(path);
}
