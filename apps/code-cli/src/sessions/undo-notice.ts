import type { StagedFile } from '../files/git';
import { shownPath } from '../files/paths';
import type { Plan } from './bring-back';
import type { Session } from './session';

/* Tells the user what isn't as it was before the turns that they have undone. */

const PARTLY = 'Some of what commands changed may have stayed: not all of it could be remembered.';

const COMMITTED = 'Commits stay in the history: undo takes back files only.';

const DRAWN = 'Canvases stay as they are now. To take back what was drawn, undo it there.';

const MAX_NAMED = 3;
export function listed(session: Session, paths: readonly string[]): string {
  const names = paths.slice(0, MAX_NAMED).map((path) => shownPath(session.directory, path));
  return names.join(', ') + (paths.length > MAX_NAMED ? ` and ${paths.length - MAX_NAMED} more` : '');
}

interface Undone {
  session: Session;
  turns: ReadonlySet<string>;
  plan: Plan;
  /** Files left as they are, since a merge is complete. */
  merged: readonly string[];
  /** What the next commit would still take. */
  staged: readonly StagedFile[];
  /** Names of what was stashed again. */
  stashed: readonly string[];
}

export function undoNotice({ session, turns, plan, merged, staged, stashed }: Undone): string {
  const { lost = [], partly, committed, drawn } = session.records;
  const isAmong = (list: readonly string[] = []) => list.some((turn) => turns.has(turn));
  const about = (paths: readonly string[], said: string) => paths.length > 0 && `${said}: ${listed(session, paths)}.`;
  const forgotten = lost.flatMap(({ turn, path }) => (turns.has(turn) ? [path] : []));
  const changed = plan.parts.filter((path) => !plan.gone.includes(path));
  const sentences = [
    about(forgotten, 'Not brought back, since it wasn’t remembered'),
    isAmong(partly) && PARTLY,
    isAmong(committed) && COMMITTED,
    isAmong(drawn) && DRAWN,
    staged.length > 0 && `Still staged for the next commit: ${staging(session, staged)}.`,
    stashed.length > 0 && `Stashed again: ${stashed.map((name) => `“${name}”`).join(', ')}.`,
    about(plan.stay, 'Not taken back, since it was changed again after a command'),
    about(changed, 'Not all taken back, since it was changed in the same place'),
    about(plan.gone, 'Not taken back, since it is no longer there under this name'),
    about(merged, 'Left as merged, since the merge is complete'),
  ];
  return sentences.filter(Boolean).join(' ');
}

/** Deletions first: they take files out of the repository that are there again. */
function staging(session: Session, files: readonly StagedFile[]): string {
  const names = (group: readonly StagedFile[]) =>
    listed(
      session,
      group.map(({ path }) => path),
    );
  const deleted = names(files.filter(({ hash }) => !hash));
  const kept = names(files.filter(({ hash }) => hash));
  return [deleted && `the deletion of ${deleted}`, kept].filter(Boolean).join(', and ');
}
