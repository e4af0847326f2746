import { randomUUID } from 'node:crypto';
import { chmod, lstat, mkdir, readdir, readFile, realpath, rm, rmdir, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { writeFileAtomically } from '@varnok/common/atomic-file';
import { errorCode } from '@varnok/common/error-code';
import { inGroups } from '@varnok/common/in-groups';
import { isInside } from '@varnok/common/is-inside';
import { createSerialQueue } from '@varnok/common/serial-queue';
import type { DiffFile } from '@varnok/desktop/shared/code-records';
import { messageOf } from '@varnok/desktop/shared/values';
import {
  type ChangedFile,
  changesSince,
  type FileContent,
  keepContent,
  LINK,
  readContent,
  rememberFolder,
} from '../files/folder-memory';
import { mergeChange, unifiedDiff } from '../files/line-diff';
import { isText, shownPath } from '../files/paths';
import type { FileChange, FileState, RunningCommand, Session, StepBack } from './session';

/*
 * Contents of files before and after an agent changed them: for diffs, and to
 * take changes back.
 */

/** Keeps a content in the session's store. */
async function keepState(store: string, file: FileContent | null): Promise<FileState> {
  return file && { hash: await keepContent(store, file.content), mode: file.mode };
}

const FILES_AT_ONCE = 32;

/** What lies at the path now, kept. What lies behind a link is elsewhere, when that link is one of the `others` that changed. */
async function currentState(store: string, path: string, others: ReadonlySet<string>): Promise<FileState> {
  for (let folder = dirname(path); folder !== dirname(folder); folder = dirname(folder)) {
    if (others.has(folder) && (await readContent(folder))?.mode === LINK) return null;
  }
  return keepState(store, (await readContent(path)) ?? null);
}

/** Of the mode only what git keeps too counts: whether a file runs, and whether it is a link. */
const same = (a: FileState, b: FileState) => a?.hash === b?.hash && kind(a) === kind(b);
const kind = (state: FileState) => state && (state.mode === LINK ? 'link' : (state.mode & 0o100) !== 0);

/** Checkpoints of one turn. A subagent's changes belong to the turn that started it. */
export interface Checkpoints {
  /** Keeps a file's old and coming content. */
  of(path: string, before: FileContent | null, after: FileContent | null): Promise<{ withdraw(): void }>;
  /** Remembers the whole folder before a command; the answer keeps what the command changed, names it, and must be called. */
  aroundCommand(): Promise<() => Promise<string[]>>;
}

/** Commands of which it isn't known yet what they changed. */
const open = new WeakMap<Session, Set<Promise<void>>>();

function waitFor(session: Session, end: Promise<void>) {
  const commands = open.get(session) ?? new Set();
  open.set(session, commands.add(end));
  void end.then(() => commands.delete(end));
}

/** Completes when all is known that a session's commands changed: those that were stopped take a moment to end. */
export async function commandsEnded(session: Session): Promise<void> {
  const commands = open.get(session);
  if (commands) await Promise.all(commands);
}

interface SessionFiles {
  session: Session;
  store: string;
  cache: string;
}

interface CheckpointOptions extends SessionFiles {
  turn: string;
  enabled: () => boolean;
}

/** A change that another session made; its contents lie in that one's store. */
interface Write {
  store: string;
  path: string;
  before: FileState;
  after: FileState;
}

/** What a command changed, as changes of its turn: all but what others wrote meanwhile. */
async function commandChanges(
  store: string,
  made: Pick<FileChange, 'turn' | 'slow'>,
  changed: readonly ChangedFile[],
  others: readonly Write[] = [],
): Promise<FileChange[]> {
  const paths = new Set(changed.map(({ path }) => path));
  const changes = await inGroups(changed, FILES_AT_ONCE, async ({ path, before }) => {
    const own: FileChange[] = [];
    let from = await keepState(store, before);
    const add = (after: FileState) => {
      if (!same(from, after)) own.push({ ...made, path, before: from, after, command: true });
    };
    const writes = others.filter((each) => each.path === path);
    // Some may have been made before the file was remembered.
    const known = writes.findLastIndex((write) => same(from, write.after));
    for (const write of writes.slice(known + 1)) {
      add(await copyState(store, write.store, write.before));
      from = await copyState(store, write.store, write.after);
    }
    add(await currentState(store, path, paths));
    return own;
  });
  return changes.flat();
}

async function copyState(store: string, from: string, state: FileState): Promise<FileState> {
  return state && keepState(store, { content: await readFile(join(from, state.hash)), mode: state.mode });
}

const without = (session: Session, command: string) => ({
  set: { commands: session.records.commands?.filter(({ id }) => id !== command) },
});

/** Some of what a command of the turn changed stays when the turn is undone. */
function keepPartly(session: Session, turn: string): void {
  const { partly = [] } = session.records;
  if (!partly.includes(turn)) session.keepIfPossible({ set: { partly: [...partly, turn] } });
}

/** Written anew while a command runs: after a kill it tells until when that was. */
const lifeSign = (store: string, command: string) => join(store, `${command}.running`);
const SIGN_MS = 5000;

/** Within less nobody changes a file in an editor of their own. */
const SLOW_MS = 3000;

/** Finds out what commands changed whose host was killed. Their processes have ended by now. */
export function settleCommands({ session, store, cache }: SessionFiles): void {
  const settle = async ({ id, turn, mark }: RunningCommand) => {
    try {
      const { mtimeMs } = await lstat(lifeSign(store, id));
      const changed = await changesSince(cache, session.directory, mark, mtimeMs + 2 * SIGN_MS);
      if (!changed) keepPartly(session, turn);
      const changes = await commandChanges(store, { turn, slow: true }, changed ?? []);
      session.keep(...changes.map((file) => ({ file })), without(session, id));
    } catch {
      session.keepIfPossible({ set: { unknown: [...(session.records.unknown ?? []), turn] } }, without(session, id));
    }
    await rm(lifeSign(store, id), { force: true }).catch(() => {});
  };
  for (const command of session.records.commands ?? []) waitFor(session, settle(command));
}

/** Commands that run, with what others wrote since they began. */
interface Command {
  session: Session;
  others: Write[];
  /** Another session ran one in the same folder meanwhile; nobody can tell exactly which changed what. */
  beside: boolean;
}
const running = new Set<Command>();

function begin(session: Session): Command {
  const { directory } = session;
  const alongside = [...running].filter(
    ({ session: other }) =>
      other !== session && (isInside(other.directory, directory) || isInside(directory, other.directory)),
  );
  for (const other of alongside) other.beside = true;
  const command = { session, others: [], beside: alongside.length > 0 };
  running.add(command);
  return command;
}

/** The command that ended first tells the others what it changed, so that they don't take it for their own. */
const ends = createSerialQueue();

/** Tells the commands of other sessions what is none of theirs. */
export function tellOthers(session: Session, write: Write): void {
  for (const command of running) if (command.session !== session) command.others.push(write);
}

export function createCheckpoints({ session, turn, store, cache, enabled }: CheckpointOptions): Checkpoints {
  const unguarded = () => {
    const { unguarded: turns } = session.records;
    if (!turns.includes(turn)) session.keep({ set: { unguarded: [...turns, turn] } });
  };
  return {
    async of(path, before, after) {
      if (!enabled()) {
        unguarded();
        return { withdraw() {} };
      }
      const [old, next] = [await keepState(store, before), await keepState(store, after)];
      session.keep({ file: { turn, path, before: old, after: next } });
      tellOthers(session, { store, path, before: old, after: next });
      return {
        withdraw() {
          session.keepIfPossible({ file: { turn, path, before: old, after: old } });
          tellOthers(session, { store, path, before: next, after: old });
        },
      };
    },
    async aroundCommand() {
      if (!enabled()) {
        unguarded();
        return async () => [];
      }
      const id = randomUUID();
      const sign = () => writeFile(lifeSign(store, id), '').catch(() => {});
      const remember = async () => {
        const compare = await rememberFolder(cache, session.directory);
        if (!compare) return undefined;
        await mkdir(store, { recursive: true, mode: 0o700 });
        await sign();
        session.keep({ set: { commands: [...(session.records.commands ?? []), { id, turn, mark: compare.mark }] } });
        return compare;
      };
      const command = begin(session);
      const compare = await remember().catch(() => undefined);
      if (!compare) {
        running.delete(command);
        keepPartly(session, turn);
        return async () => [];
      }
      const signs = setInterval(sign, SIGN_MS);
      let known = () => {};
      waitFor(session, new Promise((resolve) => (known = resolve)));
      const changesMade = async (slow: boolean) => {
        const changed = await compare().catch(() => undefined);
        if (!changed) keepPartly(session, turn);
        const changes = await commandChanges(store, { turn, slow }, changed ?? [], command.others);
        session.keep(...changes.map((file) => ({ file })), without(session, id));
        for (const change of changes) tellOthers(session, { ...change, store });
        return [...new Set(changes.map(({ path }) => shownPath(session.directory, path)))];
      };
      return async () => {
        const slow = command.beside || Date.now() - compare.mark.from > SLOW_MS;
        try {
          return await ends.run(session.directory, () => changesMade(slow));
        } catch {
          // A full disk for example; the command itself has done its work.
          keepPartly(session, turn);
          session.keepIfPossible(without(session, id));
          return [];
        } finally {
          running.delete(command);
          clearInterval(signs);
          await rm(lifeSign(store, id), { force: true }).catch(() => {});
          known();
        }
      };
    },
  };
}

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

/** What the given turns changed, one diff a file. */
export async function changesAsDiffs(
  store: string,
  directory: string,
  changes: readonly FileChange[],
): Promise<DiffFile[]> {
  // In groups, so that the host answers others in between.
  const diffs = await inGroups(combine(changes), DIFFS_AT_ONCE, async ({ path, before, after }) => {
    const [old, now] = await Promise.all([keptContent(store, before), keptContent(store, after)]);
    return fileDiff(shownPath(directory, path), old, now);
  });
  return diffs.sort((a, b) => a.file.localeCompare(b.file, 'en'));
}

/** The diff of one file; null stands for no file. Contents that are no text have counts of 0. */
export function fileDiff(file: string, before: Buffer | null, after: Buffer | null): DiffFile {
  const status = before === null ? { status: 'added' } : after === null ? { status: 'deleted' } : {};
  const binary = [before, after].some((content) => content && !isText(content));
  if (binary) return { file, patch: '', additions: 0, deletions: 0, ...status };
  return { file, ...unifiedDiff(before?.toString('utf8') ?? '', after?.toString('utf8') ?? ''), ...status };
}

const keptContent = (store: string, state: FileState) => (state ? readFile(join(store, state.hash)) : null);

/** A file to bring back to `to`, from the state it was left in. */
export interface Return {
  path: string;
  from: FileState;
  to: FileState;
  /** Only commands changed it. */
  command?: true;
  /** The user may have changed it too, while a command ran. */
  slow?: boolean;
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
        slow: run.some(({ slow }) => slow),
      })),
    ),
  );
}

/**
 * Brings files back. What someone else wrote into them since stays: it is merged
 * when it concerns other lines; when it doesn't, nothing at all is written. Only a
 * command's by-products stay as they are then. Answers what was done, for the way forward, and tells
 * it to `planned` before the first file changes, with the paths that stay.
 */
export async function bringBack(
  store: string,
  directory: string,
  files: readonly Return[],
  planned?: (moves: StepBack['files'], stay: string[]) => void,
): Promise<StepBack['files']> {
  const stay = new Set<string>();
  const plans = new Map<string, StepBack['files'][number]>();
  const goals = new Map(files.map(({ path, to }) => [path, to]));
  const paths = new Set(goals.keys());
  const states = await inGroups([...paths], FILES_AT_ONCE, async (path): Promise<[string, FileState]> => {
    return [path, await currentState(store, path, paths)];
  });
  const found = new Map(states);
  for (const { path, from, to, command } of files) {
    const plan = plans.get(path);
    const now = plan ? plan.to : (found.get(path) ?? null);
    // Someone else may have taken it all back; what these changes did themselves still has to be.
    if (same(now, to) || (!same(now, from) && same(now, goals.get(path) ?? null))) continue;
    const target = same(now, from) ? { state: to } : await mergeInto(store, now, from, to);
    if (target) plans.set(path, { path, from: plan ? plan.from : now, to: target.state });
    else if (command) stay.add(path);
    else {
      const name = shownPath(directory, path);
      throw new Error(`“${name}” was changed in the same place since. Take that change back, then try again.`);
    }
  }
  // Files go first: one may stand where a folder has to be, or the other way round.
  const moves = [...plans.values()].sort((a, b) => Number(a.to !== null) - Number(b.to !== null));
  planned?.(moves, [...stay]);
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
  const root = await realpath(directory).catch(() => directory);
  for (const { path, to } of moves) if (!to) await removeEmptyAbove(path, root);
  return moves;
}

/** Ends a step back in the middle of which the host was killed: the session shows it as done. */
export function finishStepBack(session: Session, store: string): void {
  const step = session.records.stepsBack.at(-1);
  if (!step?.unfinished) return;
  // What the user has changed since stays.
  const files = step.files.map((file): Return => ({ ...file, command: true }));
  const finish = async () => {
    await bringBack(store, session.directory, files);
    markStepBack(session, false);
  };
  waitFor(
    session,
    finish().catch(() => {}),
  );
}

/** Notes whether the files of the last step back are still being moved. */
export function markStepBack(session: Session, unfinished: boolean): void {
  const { stepsBack } = session.records;
  const step = stepsBack.at(-1);
  if (step) session.keepIfPossible({ set: { stepsBack: [...stepsBack.slice(0, -1), { ...step, unfinished }] } });
}

async function mergeInto(store: string, now: FileState, from: FileState, to: FileState) {
  if (!now || !from || !to || [now, from, to].some(({ mode }) => mode === LINK)) return undefined;
  const texts = await Promise.all([from, to, now].map((state) => readFile(join(store, state.hash))));
  if (!texts.every(isText)) return undefined;
  // Keeps every byte, whatever the file's characters are.
  const [base = '', theirs = '', mine = ''] = texts.map((content) => content.toString('latin1'));
  const merged = mergeChange(base, theirs, mine);
  return merged === undefined
    ? undefined
    : { state: await keepState(store, { content: Buffer.from(merged, 'latin1'), mode: now.mode }) };
}

/** Puts a state in place; `check` fails when that would overwrite something else, and is asked right before. */
async function place(store: string, path: string, state: FileState, check = async () => {}): Promise<void> {
  if (!state) {
    await check();
    return rm(path, { force: true });
  }
  const content = await readFile(join(store, state.hash));
  await removeEmptyFolder(path);
  if (state.mode !== LINK) {
    const mayReplace = async () => {
      await check();
      return true;
    };
    await writeFileAtomically(path, content, { usersFile: true, mayReplace });
    return chmod(path, state.mode);
  }
  await mkdir(dirname(path), { recursive: true });
  await check();
  await rm(path, { force: true });
  await symlink(content.toString('utf8'), path);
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
