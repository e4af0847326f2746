import { constants } from 'node:fs';
import { copyFile, mkdir, mkdtemp, readdir, realpath, rm, stat } from 'node:fs/promises';
import { basename, dirname, join, parse, relative } from 'node:path';
import { inGroups } from '@varnok/common/in-groups';
import { isInside } from '@varnok/common/is-inside';
import type { RestoreDraft } from '@varnok/desktop/shared/code-records';
import { FILES_AT_ONCE, LINK } from '../files/file-content';
import type { FileChange, FileState, Move, Session } from './session';
import { listed } from './undo-notice';
import type { WayBack } from './ways-back';

/*
 * What undo takes away after a command may be the only one: the command had packed a file and deleted it,
 * say, or the user wrote it meanwhile. Redo brings it back, but only until the next message. So it also lies
 * here for a while, where people find it.
 */

interface Kept {
  path: string;
  state: FileState;
}

interface Step {
  turns: ReadonlySet<string>;
  changes: readonly FileChange[];
  ways: readonly WayBack[];
  moves: readonly Move[];
  stay: readonly string[];
}

/** Copies what would be lost by a step back, and answers where it lies if that is worth a word. */
export async function putAside(
  data: string,
  store: string,
  session: Session,
  step: Step,
): Promise<RestoreDraft['keptIn']> {
  const { partly = [], lost = [] } = session.records;
  const kept = leftNowhere(step);
  const folder = await copyAll(data, store, session.directory, [...kept, ...thrownAway(step)]);
  const isUnsure = [...partly, ...lost.map(({ turn }) => turn)].some((turn) => step.turns.has(turn));
  const last = perhapsLast(kept, step);
  // Mostly the agent alone had written it, or it was only moved.
  if (!folder || (!isUnsure && last.length === 0)) return undefined;
  const named = (stays: boolean) =>
    listed(
      session,
      last.filter((path) => step.stay.includes(path) === stays),
    );
  // Nothing takes away what stays, but what it was before lies there too.
  const [taken, old] = [named(false), named(true)];
  return { folder, files: [taken, old && `${old} from before the task`].filter(Boolean).join(', and ') };
}

/** What a step back takes away, and what it can't bring back since its place is taken. */
function leftNowhere({ ways, moves, stay }: Step): Kept[] {
  const goals = new Map(ways.map(({ path, to }) => [path, to?.hash]));
  const [moved, stays] = [new Set(moves.map(({ path }) => path)), new Set(stay)];
  // Of a file that somebody else took back, only steps in between are missing.
  const missing = ways.filter(({ path, to }) => stays.has(path) || (!moved.has(path) && goals.get(path) !== to?.hash));
  const written = new Set(moves.map(({ to }) => to?.hash));
  return [
    ...missing.map(({ path, to }) => ({ path, state: to })),
    ...moves.map(({ path, from }) => ({ path, state: from })),
  ].filter(({ state }) => state && !written.has(state.hash));
}

/** What was there between two commands, perhaps the user's, and what the later one threw away: no step back leads there. */
function thrownAway({ changes, moves }: Step): Kept[] {
  const last = new Map(changes.map(({ path, after }) => [path, after?.hash]));
  const known = new Set([...last.values(), ...moves.flatMap(({ from, to }) => [from?.hash, to?.hash])]);
  return changes.flatMap(({ command, path, before }) =>
    command && !known.has(before?.hash) ? [{ path, state: before }] : [],
  );
}

/**
 * The files that may be the only ones left: a command had to do with them, or some of them stays as it is, and
 * they lie in no other place. Those that were there before the task come first, since what only appeared with
 * a command is mostly its own.
 */
function perhapsLast(kept: readonly Kept[], { changes, ways, stay }: Step): string[] {
  const byCommands = new Set(changes.flatMap(({ command, path }) => (command ? [path] : [])));
  const there = new Map(changes.map(({ path, after }) => [path, after?.hash]));
  for (const { path, to } of ways) if (!stay.includes(path)) there.set(path, to?.hash);
  const hashes = new Set(there.values());
  const found = kept.filter(
    ({ path, state }) => (byCommands.has(path) || stay.includes(path)) && !hashes.has(state?.hash),
  );
  const old = new Set(ways.flatMap(({ path, to }) => (to ? [path] : [])));
  const paths = [...new Set(found.map(({ path }) => path))];
  return [...paths.filter((path) => old.has(path)), ...paths.filter((path) => !old.has(path))];
}

const KEPT_MS = 31 * 24 * 3600_000;
const placeIn = (data: string) => join(data, 'undone');

/** Contents that can lie in one folder, by path; null stands for a folder. */
type Layer = Map<string, string | null>;

/** A path may have been several files, or a file and a folder. */
const fits = (layer: Layer, path: string, hash: string) =>
  layer.get(path) === hash || (!layer.has(path) && foldersOf(path).every((folder) => !layer.get(folder)));

function foldersOf(path: string): string[] {
  const folder = dirname(path);
  return folder === path ? [] : [folder, ...foldersOf(folder)];
}

/** Copies contents, and answers in which folder they lie. Fails when one can't be copied. */
async function copyAll(
  data: string,
  store: string,
  directory: string,
  files: readonly Kept[],
): Promise<string | undefined> {
  const layers: Layer[] = [];
  for (const { path, state } of files) {
    if (!state || state.mode === LINK) continue;
    const fitting = layers.find((layer) => fits(layer, path, state.hash));
    const layer = fitting ?? new Map();
    if (!fitting) layers.push(layer);
    layer.set(path, state.hash);
    for (const above of foldersOf(path)) layer.set(above, null);
  }
  if (layers.length === 0) return undefined;
  const root = await realpath(directory).catch(() => directory);
  const time = new Date().toLocaleString('sv').slice(0, 'YYYY-MM-DD HH:MM'.length).replace(':', '.');
  await mkdir(placeIn(data), { recursive: true, mode: 0o700 });
  // Two steps back within a minute must not overwrite each other's files. Names can't be of any length.
  const folder = await mkdtemp(join(placeIn(data), `${basename(root).slice(0, 60)} ${time} `));
  try {
    for (const [at, layer] of layers.entries()) {
      const top = at > 0 ? join(folder, 'Earlier versions', String(at)) : folder;
      await inGroups([...layer], FILES_AT_ONCE, async ([path, hash]) => {
        if (!hash) return;
        const target = join(top, relative(isInside(root, path) ? root : parse(path).root, path));
        await mkdir(dirname(target), { recursive: true });
        await copyFile(join(store, hash), target, constants.COPYFILE_FICLONE);
      });
    }
  } catch (error) {
    // On a full disk the half of it would only take room.
    await rm(folder, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
  return folder;
}

export async function forgetPutAside(data: string): Promise<void> {
  for (const name of await readdir(placeIn(data)).catch(() => [])) {
    const folder = join(placeIn(data), name);
    if (Date.now() - (await stat(folder)).mtimeMs > KEPT_MS) await rm(folder, { recursive: true, force: true });
  }
}
