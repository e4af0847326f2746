import { hashOf } from '../files/file-content';
import type { FileChange, Session } from './session';

/** By session and path: the hash of what the agent read or wrote last. */
const known = new WeakMap<Session, Map<string, string>>();

function filesOf(session: Session): Map<string, string> {
  const files = known.get(session) ?? new Map<string, string>();
  known.set(session, files);
  return files;
}

export const noteFile = (session: Session, path: string, content: Buffer) =>
  void filesOf(session).set(path, hashOf(content));

/** What an agent's own command made of a file that it knew, a formatter for example, is no news to it. */
export function noteCommand(session: Session, changes: readonly FileChange[]): void {
  const files = filesOf(session);
  for (const { path, before, after } of changes) {
    if (before && after && files.get(path) === before.hash) files.set(path, after.hash);
  }
}

/** Undo and redo bring back what the agent knew at another time. */
export const forgetFile = (session: Session, path: string) => void filesOf(session).delete(path);

/** Somebody else changed it since the agent saw it: a whole new text would take their work away. */
export function isOutdated(session: Session, path: string, content: Buffer): boolean {
  const files = filesOf(session);
  // After a restart its own changes tell how it left the file.
  const last = files.get(path) ?? session.changes.findLast((change) => change.path === path)?.after?.hash;
  if (last === undefined) return false;
  files.set(path, last);
  return last !== hashOf(content);
}
