import type { Session } from './session';

/** What still moves a session's files, or has yet to find out what did. */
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
