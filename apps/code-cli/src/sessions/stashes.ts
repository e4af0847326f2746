import type { FolderMark } from '../files/folder-mark';
import { findRepository, type Repository } from '../files/git';
import { isInFiles, listedStashes, stashAgain, stashesIn } from '../files/stashes';
import type { Session } from './session';

/*
 * A command may bring the user's work out of a stash and drop that, or only drop it. Once undo has taken
 * the work out of the files, it would be nowhere.
 */

interface EndedCommand {
  session: Session;
  turn: string;
  mark: FolderMark;
  repository: Repository;
  /** Whether undo can bring back all that the command changed in the folder. */
  isKnown: boolean;
}

/** Notes which stashes a command made, and which are gone since. */
export async function noteStashes({ session, turn, mark, repository, isKnown }: EndedCommand): Promise<void> {
  const { directory: folder, stashes: before = [] } = mark;
  const [listed, left] = [await listedStashes(repository), await stashesIn(repository)];
  const noted = [
    // Where undo can’t bring back everything, a stash may hold the only copy of the user’s work.
    ...(isKnown ? listed : []).filter((stash) => !before.includes(stash)).map((stash) => ({ stash, isNew: true })),
    ...before.filter((stash) => !left.includes(stash)).map((stash) => ({ stash, isNew: false })),
  ].map((each) => ({ turn, folder, ...each }));
  if (noted.length > 0) session.keepIfPossible({ set: { stashes: [...(session.records.stashes ?? []), ...noted] } });
}

/** Those that commands of the session made. */
export const ownStashes = (session: Session): string[] =>
  (session.records.stashes ?? []).flatMap(({ stash, isNew }) => (isNew ? [stash] : []));

/**
 * Stashes again what is gone since these turns and isn't in the files, now that the turns are undone, `wholly` or but
 * for some files. Answers the names of these stashes.
 */
export async function restoreStashes(session: Session, turns: ReadonlySet<string>, wholly: boolean): Promise<string[]> {
  const noted = (session.records.stashes ?? []).filter(({ turn }) => turns.has(turn));
  // What these turns had stashed themselves is in the files again then, or was their own work.
  const own = new Set(noted.flatMap(({ stash, isNew }) => (isNew && wholly ? [stash] : [])));
  const names: string[] = [];
  for (const { folder, stash } of noted) {
    const repository = own.has(stash) ? undefined : await findRepository(folder);
    if (!repository || (await stashesIn(repository)).includes(stash)) continue;
    // Git may have forgotten it after some weeks.
    const name = await isInFiles(repository, stash)
      .then((isThere) => (isThere ? undefined : stashAgain(repository, stash)))
      .catch(() => undefined);
    if (name) names.push(name);
  }
  return names;
}
