import { readFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { inGroups } from '@varnok/common/in-groups';
import { isCheckoutOf, lastLine, logSince, staysInPlace, stepsOfOthers, withChange } from './commits-of-others';
import { FILES_AT_ONCE, keepList, LINK } from './file-content';
import { asUnknown, type FolderMark, MAX_CHANGED, type Memory } from './folder-mark';
import { type Repository, stagedFiles } from './git';
import { type Difference, type Entry, gitStore, isSame, REPOSITORY } from './git-store';
import { modesOf } from './modes';
import { keepSettings } from './settings-files';
import { stashesIn } from './stashes';

/*
 * Remembers the files of a repository by git itself. What Git brought while a command ran, by a pull
 * for example, isn't the command's: taken back here, that would undo the work of others.
 */

export function repositoryMemory(folder: string, repository: Repository, directory: string): Memory {
  const { top } = repository;
  const part = relative(top, directory).replaceAll(sep, '/') || '.';
  const store = gitStore(folder, repository, part);
  const place = (name: string) => join(repository.folder, name);
  const state = (name: string) => readFile(place(name), 'utf8').catch(() => '');

  /** The log of the head since the mark; undefined when the files are those of another commit by now. */
  const logInPlace = async ({ head, lastLog, merge = '' }: FolderMark) => {
    const log = logSince(await state('logs/HEAD'), lastLog);
    const headNow = await state('HEAD');
    if (log === undefined || (headNow !== head && !staysInPlace(log, headNow))) return undefined;
    // A merge that has come to a halt is completed by the next commit.
    const mergeNow = await state('MERGE_HEAD');
    return mergeNow && mergeNow !== merge ? undefined : log;
  };

  /** What pulls, merges and rebases changed, by file, and what came out of a stash that is gone since. */
  const broughtByGit = async (log: string, stashed: readonly string[]) => {
    const left = new Set(await stashesIn(repository));
    const popped = stashed.filter((stash) => !left.has(stash));
    const files = await Promise.all([
      ...stepsOfOthers(log).map(({ from, to }) => store.differences(from, to)),
      ...popped.map((stash) => store.differences(`${stash}^`, stash)),
      // New files have a commit of their own, if there were any.
      ...popped.map((stash) => store.differences(`${stash}^3`).catch(() => [])),
    ]);
    const brought = new Map<string, Difference[]>();
    for (const file of files.flat()) brought.set(file.name, [...(brought.get(file.name) ?? []), file]);
    return brought;
  };

  return {
    ignored: store.ignored,
    async remember() {
      await store.prepare();
      const [{ hash, files, inner, large }, ignored, staged] = await Promise.all([
        store.tree(),
        store.ignored(),
        stagedFiles(directory),
      ]);
      const [head, lines, merge] = [await state('HEAD'), await state('logs/HEAD'), await state('MERGE_HEAD')];
      const settings = await keepSettings(folder, ignored);
      const lists = {
        inner,
        large: await keepList(folder, large),
        modes: await keepList(folder, await modesOf(directory, [...files(), ...settings.paths])),
        ignored: await keepList(folder, ignored),
        staged: await keepList(folder, staged),
        settings: settings.kept,
        stashes: await stashesIn(repository),
      };
      return { tree: hash, head, log: place('logs/HEAD'), lastLog: lastLine(lines), merge, ...lists };
    },
    async changes(mark) {
      const { tree: before = '', stashes = [], ownStashes = [] } = mark;
      const { hash: after, ...apart } = await store.tree();
      if (after === before) return asUnknown(apart);
      const log = await logInPlace(mark);
      if (log === undefined) return undefined;
      const brought = await broughtByGit(
        log,
        stashes.filter((stash) => !ownStashes.includes(stash)),
      );
      const edits = (await store.differences(before, after)).flatMap((file) => editOf(file, brought.get(file.name)));
      if (edits.length > MAX_CHANGED) return undefined;
      const contents = await store.contents(edits.flatMap(contentsFor));
      const files = await inGroups(edits, FILES_AT_ONCE, async (edit) => {
        const path = join(top, edit.name);
        const content = contentBefore(edit, contents);
        const { old, now, wasBrought } = edit;
        if (wasBrought && old.mode === now.mode && isCheckoutOf(contents.get(now.hash), content)) return [];
        return [{ path, before: content ? { content, mode: modeOf(old) } : null }];
      });
      return [...files.flat(), ...asUnknown(apart)];
    },
  };
}

/** What a command did to a file. */
interface Edit extends Difference {
  /** Steps of Git that have yet to be merged into `old`, since the user had changed the file too. */
  mixed: Difference[];
  wasBrought: boolean;
}

/** What Git brought is there with or without the command, so the file is compared with that. */
function editOf({ name, old, now }: Difference, brought: readonly Difference[] = []): Edit[] {
  const mixed: Difference[] = [];
  for (const step of brought) {
    if (isSame(old, step.old)) old = step.now;
    else mixed.push(step);
  }
  // A repository inside this one has a history of its own. A name that isn't in UTF-8 would make another file.
  const isLeftOut = old.mode === REPOSITORY || now.mode === REPOSITORY || name.includes('\ufffd');
  return isLeftOut || isSame(old, now) ? [] : [{ name, old, now, mixed, wasBrought: brought.length > 0 }];
}

/** The hashes of all contents that it takes to say how the file was. */
function contentsFor({ old, now, mixed, wasBrought }: Edit): string[] {
  const entries = [old, ...(wasBrought ? [now] : []), ...mixed.flatMap((step) => [step.old, step.now])];
  return entries.flatMap(({ mode, hash }) => (Number.parseInt(mode, 8) ? [hash] : []));
}

const contentBefore = ({ old, mixed }: Edit, contents: ReadonlyMap<string, Buffer>) =>
  mixed.reduce(
    (content, step) => withChange(content, contents.get(step.old.hash), contents.get(step.now.hash)),
    contents.get(old.hash),
  );

function modeOf(entry: Entry): number {
  const mode = Number.parseInt(entry.mode, 8);
  return mode === LINK ? LINK : mode & 0o777;
}
