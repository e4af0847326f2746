import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inGroups } from '@varnok/common/in-groups';
import { isInside } from '@varnok/common/is-inside';
import { createSerialQueue } from '@varnok/common/serial-queue';
import { encodeText } from '@varnok/common/text-encoding';
import { FILES_AT_ONCE, type FileContent, readContent } from '../files/file-content';
import type { ChangedFile } from '../files/folder-mark';
import { storesIn } from '../files/folder-memory';
import { behindLinks } from '../files/paths';
import { currentState, keepState, same } from './file-states';
import { noteSecrets } from './kept-secrets';
import { noteWriter } from './known-files';
import { keepFolders } from './place-file';
import type { FileChange, FileState, Session, Write } from './session';

/*
 * What is different after a command is taken for its work, but for what other sessions did in the
 * same folder meanwhile. So all that run are known here, and each learns what others wrote.
 */

interface OtherWrite extends Write {
  /** The change was seen after a command, so it may be somebody else's. */
  command?: {
    /** When that command began, in milliseconds since 1970. */
    from: number;
    /** Leaves the change to whoever made it. */
    giveBack: () => void;
  };
}

interface Command {
  session: Session;
  /** What other sessions wrote since it began. */
  others: OtherWrite[];
  /** What was written before, as far as commands that still run know it. */
  earlier: ReadonlySet<OtherWrite>;
  /** Another session ran one in the same folder meanwhile; nobody can tell exactly which changed what. */
  beside: boolean;
}
const running = new Set<Command>();

/** To be called before the folder is remembered. */
export function beginCommand(session: Session): Command {
  const { directory } = session;
  const alongside = [...running].filter(
    ({ session: other }) =>
      other !== session && (isInside(other.directory, directory) || isInside(directory, other.directory)),
  );
  for (const other of alongside) other.beside = true;
  const earlier = new Set([...running].flatMap(({ others }) => others));
  const command = { session, others: [], earlier, beside: alongside.length > 0 };
  running.add(command);
  return command;
}

export const endCommand = (command: Command) => running.delete(command);

/**
 * Tells commands what is none of theirs: all but those of the session that writes. What a command did is told when it
 * has ended, and belongs before those writes that came `later`.
 */
export function tellOthers(session: Session | undefined, write: OtherWrite, later: readonly OtherWrite[] = []): void {
  for (const command of running) {
    const [following] = later;
    if (command.session === session || (following && command.earlier.has(following))) continue;
    const next = command.others.findIndex((each) => later.includes(each));
    command.others.splice(next < 0 ? command.others.length : next, 0, write);
    if (!write.command) keepWrite(command.session, write);
  }
}

/** After a kill of the host it would be taken for the command's work. */
function keepWrite(session: Session, write: Write): void {
  const commands = session.records.commands?.map((command) => {
    const { others = [] } = command;
    const last = others.at(-1);
    // Somebody who types saves every second.
    const isNext = last?.path === write.path && last.store === write.store && same(last.after, write.before);
    return {
      ...command,
      others: isNext ? [...others.slice(0, -1), { ...write, before: last.before }] : [...others, write],
    };
  });
  if (commands && commands.length > 0) session.keepIfPossible({ set: { commands } });
}

/** To be told right before an editor of Varnok saves a text of the user's. */
export async function userSaves(cache: string, file: string, text: string): Promise<void> {
  // Commands and agents know files by the path behind links only.
  const path = await behindLinks(file);
  noteWriter(path);
  if (running.size === 0) return;
  const store = join(storesIn(cache), 'saved');
  const there = (await readContent(path)) ?? null;
  const before = await keepState(store, there);
  const after = await keepState(store, { content: encodeText(text, there?.content), mode: there?.mode ?? 0o644 });
  tellOthers(undefined, { store, path, before, after });
}

/** Of commands side by side the one that ended first tells the others what it changed. */
export const ends = createSerialQueue();
export const BESIDE = 'beside';

interface EndedCommand {
  id: string;
  session: Session;
  turn: string;
  store: string;
  /** When it began, in milliseconds since 1970. */
  from: number;
  others: readonly OtherWrite[];
}

/** Of more only a few are named anyway. */
const MAX_LOST = 100;

/** Keeps what a command changed in each folder, and answers it. Undefined stands for a folder where that isn't known. */
export async function keepChanges(
  command: EndedCommand,
  folders: readonly (ChangedFile[] | undefined)[],
): Promise<FileChange[]> {
  const { id, session, turn, store, from } = command;
  const changed = folders.flatMap((files) => files ?? []);
  const left = changed.flatMap((file) => file.folders ?? []);
  await keepFolders(store, left);
  const known = changed.flatMap(({ before, ...file }) => (before === undefined ? [] : [{ ...file, before }]));
  const lost = changed.filter(({ before, written }) => before === undefined && written === undefined);
  if (folders.includes(undefined) || known.length + lost.length < changed.length) keepPartly(session, turn);
  if (lost.length > 0) {
    const paths = lost.slice(0, MAX_LOST).map(({ path }) => ({ turn, path }));
    session.keepIfPossible({ set: { lost: [...(session.records.lost ?? []), ...paths] } });
  }
  const paths = new Set(changed.map(({ path }) => path));
  const found = (await inGroups(known, FILES_AT_ONCE, (file) => changesOf(command, file, paths))).flat();
  const changes = found.map(({ change }) => change);
  noteSecrets(session, changes);
  session.keep(...changes.map((file) => ({ file })), without(session, id));
  for (const { change, later } of found) {
    const giveBack = () => {
      // What a tool wrote on top of it needs it.
      if (!session.changes.findLast(({ path }) => path === change.path)?.command) return;
      session.keepIfPossible({ file: { ...change, before: change.after, after: change.before } });
    };
    tellOthers(session, { ...change, store, command: { from, giveBack } }, later);
  }
  return changes;
}

/** What a command did to one file, but for what others wrote there meanwhile, and which of their writes came `later`. */
async function changesOf(
  { store, turn, from, others }: EndedCommand,
  { path, before, ignored }: ChangedFile & { before: FileContent | null },
  paths: ReadonlySet<string>,
): Promise<{ change: FileChange; later: OtherWrite[] }[]> {
  const [first, last] = [await keepState(store, before), await currentState(store, path, paths)];
  const all = others.filter((each) => each.path === path);
  // Some may have been made before the file was remembered: those up to the one that led to this state, and
  // those before the one that began with it.
  const end = all.findLastIndex((write) => same(first, write.after)) + 1;
  const start = all.findIndex((write) => same(first, write.before));
  const seen = all.slice(Math.max(start, end));
  // What others wrote alone isn't needed here, and may be gone with their session.
  if (stepsBeside(seen, first, last, from).length === 0) return [];
  // Who goes on writing a file, a report for example, also wrote what was seen after another's command,
  // unless that one had changed it before this one began.
  const isTheirs = ({ command, before: old }: OtherWrite) => !command || (command.from < from && !same(first, old));
  for (const write of seen.toReversed()) if (!isTheirs(write)) write.command?.giveBack();
  const writes = seen.filter(isTheirs);
  for (const write of writes) {
    await copyState(store, write.store, write.before);
    await copyState(store, write.store, write.after);
  }
  const steps = stepsBeside(writes, first, last, from);
  return steps.map(({ later, ...step }) => ({
    change: { turn, path, ...step, command: true, ...(ignored ? { ignored } : {}) },
    later,
  }));
}

/** How a file went from its first to its last state, without the steps that others made. */
function stepsBeside(writes: readonly OtherWrite[], first: FileState, last: FileState, from: number) {
  const steps: { before: FileState; after: FileState; later: OtherWrite[] }[] = [];
  let before = first;
  for (const [at, write] of writes.entries()) {
    // Another's command that had begun earlier was in the middle of its step at first.
    const isCut = write.command && write.command.from < from;
    if (!isCut) steps.push({ before, after: write.before, later: writes.slice(at) });
    before = write.after;
  }
  steps.push({ before, after: last, later: [] });
  return steps.filter((step) => !same(step.before, step.after));
}

async function copyState(store: string, from: string, state: FileState): Promise<void> {
  if (state) await keepState(store, { content: await readFile(join(from, state.hash)), mode: state.mode });
}

/** The session's records when a command no longer runs. */
export const without = (session: Session, command: string) => ({
  set: { commands: session.records.commands?.filter(({ id }) => id !== command) },
});

/** Some of what a command of the turn changed stays when the turn is undone. */
export const keepPartly = (session: Session, turn: string) => noteTurn(session, 'partly', turn);

export function noteTurn(session: Session, list: 'partly' | 'committed' | 'drawn', turn: string): void {
  const turns = session.records[list] ?? [];
  if (!turns.includes(turn)) session.keepIfPossible({ set: { [list]: [...turns, turn] } });
}
