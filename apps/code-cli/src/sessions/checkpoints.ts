import { randomUUID } from 'node:crypto';
import { lstat, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inGroups } from '@varnok/common/in-groups';
import { isInside } from '@varnok/common/is-inside';
import { createSerialQueue } from '@varnok/common/serial-queue';
import type { FileContent } from '../files/file-content';
import type { ChangedFile, FolderMark } from '../files/folder-mark';
import { changesSince, rememberAll } from '../files/folder-memory';
import { shownPath } from '../files/paths';
import type { FileChange, FileState, RunningCommand, Session } from './session';
import { currentState, keepState, same } from './snapshots';

/*
 * What each turn changed. The tools for files say it beforehand. Commands don't: what is different
 * after one is taken for its work, but for what other sessions did in the same folder meanwhile.
 */

/** Checkpoints of one turn. A subagent's changes belong to the turn that started it. */
export interface Checkpoints {
  /** Keeps a file's old and coming content. */
  of(path: string, before: FileContent | null, after: FileContent | null): Promise<{ withdraw(): void }>;
  /**
   * Remembers the whole folder before a command, and the one where it runs if that is `elsewhere`. The answer
   * keeps what the command changed, names it, and must be called.
   */
  aroundCommand(elsewhere?: string): Promise<() => Promise<string[]>>;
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

/** What moves files of a session, and hasn't ended yet. */
const unsettled = new WeakMap<Session, Set<Promise<void>>>();

/** Lets undo and others wait for a change of the session's files. */
export function waitFor(session: Session, end: Promise<void>): void {
  const ends = unsettled.get(session) ?? new Set();
  unsettled.set(session, ends.add(end));
  void end.then(() => ends.delete(end));
}

/** Completes when all is known that a session's commands changed: those that were stopped take a moment to end. */
export async function commandsEnded(session: Session): Promise<void> {
  const ends = unsettled.get(session);
  if (ends) await Promise.all(ends);
}

/** A change that another session made; its contents lie in that one's store. */
interface Write {
  store: string;
  path: string;
  before: FileState;
  after: FileState;
  /** The change was seen after a command, so it may be somebody else's. */
  command?: {
    /** When that command began, in milliseconds since 1970. */
    from: number;
    /** Leaves the change to whoever made it. */
    giveBack: () => void;
  };
}

/** Commands that run, with what other sessions wrote since they began. */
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

/** Tells the commands of other sessions what is none of theirs. */
export function tellOthers(session: Session, write: Write): void {
  for (const command of running) if (command.session !== session) command.others.push(write);
}

/** Of commands side by side the one that ended first tells the others what it changed. */
const ends = createSerialQueue();
const BESIDE = 'beside';

interface EndedCommand extends Omit<SessionFiles, 'cache'> {
  turn: string;
  from: number;
  slow: boolean;
  others: readonly Write[];
}

/** Keeps what a command changed, and answers it. */
async function keepChanges(command: EndedCommand, id: string, changed: readonly ChangedFile[]): Promise<FileChange[]> {
  const { session, store, from } = command;
  const paths = new Set(changed.map(({ path }) => path));
  const found = await inGroups(changed, FILES_AT_ONCE, (file) => changesOfFile(command, file, paths));
  const changes = found.flat();
  session.keep(...changes.map((file) => ({ file })), without(session, id));
  for (const change of changes) {
    const giveBack = () => {
      // What a tool wrote on top of it needs it.
      if (!session.changes.findLast(({ path }) => path === change.path)?.command) return;
      session.keepIfPossible({ file: { ...change, before: change.after, after: change.before } });
    };
    tellOthers(session, { ...change, store, command: { from, giveBack } });
  }
  return changes;
}

const FILES_AT_ONCE = 32;

/** What a command did to one file: all but what other sessions wrote there meanwhile. */
async function changesOfFile(
  { session, store, turn, slow, from, others }: EndedCommand,
  { path, before }: ChangedFile,
  paths: ReadonlySet<string>,
): Promise<FileChange[]> {
  if (before === undefined) {
    keepPartly(session, turn);
    return [];
  }
  const [first, last] = [await keepState(store, before), await currentState(store, path, paths)];
  const all = others.filter((each) => each.path === path);
  // Some may have been made before the file was remembered.
  let writes = all.slice(all.findLastIndex((write) => same(first, write.after)) + 1);
  let steps = stepsBeside(writes, first, last, from);
  if (steps.length > 0) {
    // Who goes on writing a file, a report for example, also wrote what was seen after another's command,
    // unless that one had changed it before this one began.
    const isTheirs = ({ command, before: old }: Write) => !command || (command.from < from && !same(first, old));
    for (const write of writes.toReversed()) if (!isTheirs(write)) write.command?.giveBack();
    writes = writes.filter(isTheirs);
    steps = stepsBeside(writes, first, last, from);
  }
  for (const write of writes) {
    await copyState(store, write.store, write.before);
    await copyState(store, write.store, write.after);
  }
  return steps.map((step) => ({ turn, slow, path, ...step, command: true }));
}

/** How a file went from its first to its last state, without the steps that others made. */
function stepsBeside(writes: readonly Write[], first: FileState, last: FileState, from: number) {
  const steps: Pick<FileChange, 'before' | 'after'>[] = [];
  let before = first;
  for (const write of writes) {
    // Another's command that had begun earlier was in the middle of its step at first.
    if (!write.command || write.command.from >= from) steps.push({ before, after: write.before });
    before = write.after;
  }
  steps.push({ before, after: last });
  return steps.filter((step) => !same(step.before, step.after));
}

async function copyState(store: string, from: string, state: FileState): Promise<void> {
  if (state) await keepState(store, { content: await readFile(join(from, state.hash)), mode: state.mode });
}

const without = (session: Session, command: string) => ({
  set: { commands: session.records.commands?.filter(({ id }) => id !== command) },
});

/** Some of what a command of the turn changed stays when the turn is undone. */
function keepPartly(session: Session, turn: string): void {
  const { partly = [] } = session.records;
  if (!partly.includes(turn)) session.keepIfPossible({ set: { partly: [...partly, turn] } });
}

/** Written anew while a command runs: after a kill it tells which session had one, and until when. */
const signsIn = (cache: string) => join(cache, 'running');
const lifeSign = (cache: string, session: Session, command: string) => join(signsIn(cache), `${session.id}.${command}`);
const SIGN_MS = 5000;

/** Within less nobody changes a file in an editor of their own. */
const SLOW_MS = 3000;

/**
 * After a kill, opens the sessions whose commands ran then: what these changed is best
 * told before anybody goes on working in their folders, and from all of them together.
 */
export async function openInterrupted(cache: string, open: (session: string) => Promise<Session>): Promise<Session[]> {
  const names = await readdir(signsIn(cache)).catch(() => []);
  const look = async (name: string) => {
    const [id = '', command] = name.split('.');
    const session = await open(id).catch(() => undefined);
    const isKnown = session?.records.commands?.some((each) => each.id === command);
    if (!isKnown) await rm(join(signsIn(cache), name), { force: true }).catch(() => {});
    return session && isKnown ? [session] : [];
  };
  return (await ends.run(BESIDE, () => Promise.all(names.map(look)))).flat();
}

/** Finds out what commands changed whose host was killed. Their processes have ended by now. */
export function settleCommands({ session, store, cache }: SessionFiles): void {
  const settle = async ({ id, turn, marks }: RunningCommand) => {
    const sign = lifeSign(cache, session, id);
    const command = begin(session);
    try {
      const { mtimeMs } = await lstat(sign);
      await ends.run(BESIDE, async () => {
        const since = (mark: FolderMark, at: number) =>
          changesSince(cache, mark).catch((error: unknown) => {
            // A repository inside may be gone altogether.
            if (at === 0) throw error;
          });
        const found = await Promise.all(marks.map(since));
        const all = found.flatMap((files) => files ?? []);
        // What was written later is the user's own work, perhaps of days.
        const changed = all.filter(({ written = 0 }) => written <= mtimeMs + 2 * SIGN_MS);
        if (found.includes(undefined) || changed.length < all.length) keepPartly(session, turn);
        const from = marks[0]?.from ?? 0;
        await keepChanges({ session, store, turn, from, slow: true, others: command.others }, id, changed);
      });
    } catch {
      session.keepIfPossible({ set: { unknown: [...(session.records.unknown ?? []), turn] } }, without(session, id));
    }
    running.delete(command);
    await rm(sign, { force: true }).catch(() => {});
  };
  for (const command of session.records.commands ?? []) waitFor(session, settle(command));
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
    async aroundCommand(elsewhere) {
      if (!enabled()) {
        unguarded();
        return async () => [];
      }
      const id = randomUUID();
      const sign = lifeSign(cache, session, id);
      const giveSign = () => writeFile(sign, '').catch(() => {});
      const remember = async () => {
        const remembered = await rememberAll(cache, session.directory);
        if (elsewhere) remembered.push(...(await rememberAll(cache, elsewhere)));
        const known = remembered.filter((compare) => compare !== undefined);
        if (known.length < remembered.length) keepPartly(session, turn);
        if (known.length === 0) return known;
        const marks = known.map(({ mark }) => mark);
        await mkdir(signsIn(cache), { recursive: true, mode: 0o700 });
        await giveSign();
        session.keep({ set: { commands: [...(session.records.commands ?? []), { id, turn, marks }] } });
        return known;
      };
      const command = begin(session);
      const compares = await remember().catch(() => []);
      const from = compares[0]?.mark.from;
      if (from === undefined) {
        running.delete(command);
        keepPartly(session, turn);
        return async () => [];
      }
      const signs = setInterval(giveSign, SIGN_MS);
      let known = () => {};
      waitFor(session, new Promise((resolve) => (known = resolve)));
      const changesMade = async (slow: boolean) => {
        const found = await Promise.all(compares.map((compare) => compare().catch(() => undefined)));
        if (found.includes(undefined)) keepPartly(session, turn);
        const changed = found.flatMap((files) => files ?? []);
        const changes = await keepChanges({ session, store, turn, from, slow, others: command.others }, id, changed);
        return [...new Set(changes.map(({ path }) => shownPath(session.directory, path)))];
      };
      return async () => {
        const slow = command.beside || Date.now() - from > SLOW_MS;
        try {
          return await ends.run(command.beside ? BESIDE : session.directory, () => changesMade(slow));
        } catch {
          // A full disk for example; the command itself has done its work.
          keepPartly(session, turn);
          session.keepIfPossible(without(session, id));
          return [];
        } finally {
          running.delete(command);
          clearInterval(signs);
          await rm(sign, { force: true }).catch(() => {});
          known();
        }
      };
    },
  };
}
