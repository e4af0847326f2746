import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inGroups } from '@varnok/common/in-groups';
import { isCheckoutOf } from '../files/commits-of-others';
import { FILES_AT_ONCE, keepList } from '../files/file-content';
import { keptByGit, type StagedFile, stagedFiles } from '../files/git';
import type { Move, Session } from './session';

/*
 * Undo leaves Git's index to the user. So it has to say what the next commit would take of an undone
 * task: what commands staged, though the files themselves may never have changed, and what the user
 * staged of the agent's work.
 */

interface Staging {
  session: Session;
  turn: string;
  store: string;
  folder: string;
  paths: readonly string[];
}

/** Notes what a command staged in a folder. */
export async function noteStaged({ session, turn, store, folder, paths }: Staging): Promise<void> {
  if (paths.length === 0) return;
  const noted = { turn, folder, paths: await keepList(store, paths) };
  session.keepIfPossible({ set: { staged: [...(session.records.staged ?? []), noted] } });
}

/** What is still staged of all turns that are undone, of which the last step back moved these files. */
export async function stillStaged(session: Session, store: string, moved: readonly Move[]): Promise<StagedFile[]> {
  const visible = new Set(session.visible().map(({ id }) => id));
  const noted = (session.records.staged ?? []).filter(({ turn }) => !visible.has(turn) && session.message(turn));
  const lists = await inGroups(noted, FILES_AT_ONCE, ({ paths }) =>
    readFile(join(store, paths), 'utf8')
      .then(JSON.parse)
      .catch(() => []),
  );
  const byCommands = new Set<string>(lists.flat());
  const before = new Map(moved.map(({ path, from }) => [path, from]));
  const folders = new Set([session.directory, ...noted.map(({ folder }) => folder)]);
  const found = await inGroups([...folders], 4, async (folder) => {
    const files = (await stagedFiles(folder)).filter(({ path }) => byCommands.has(path) || before.has(path));
    return inGroups(files, FILES_AT_ONCE, async (file) => {
      if (byCommands.has(file.path)) return [file];
      const from = before.get(file.path);
      const content = from ? await readFile(join(store, from.hash)) : undefined;
      const staged = file.hash ? await keptByGit(folder, file.hash) : undefined;
      return isCheckoutOf(content, staged) ? [file] : [];
    });
  });
  // The folder of the session may be known by a link, too.
  return [...new Map(found.flat(2).map((file) => [file.path, file])).values()];
}
