import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { FileChange, Session } from './session';

/*
 * What a session keeps of files that Git ignores may be secrets, which leave it as soon as neither undo
 * nor redo leads back to them.
 */

const hashesOf = (changes: readonly Pick<FileChange, 'before' | 'after'>[]) =>
  changes.flatMap(({ before, after }) => [before?.hash, after?.hash].filter((hash) => hash !== undefined));

/** Notes which contents are secrets, of all that a command changed. */
export function noteSecrets(session: Session, changes: readonly FileChange[]): void {
  const hashes = hashesOf(changes.filter(({ ignored }) => ignored));
  if (hashes.length === 0) return;
  session.keepIfPossible({ set: { secrets: [...new Set([...(session.records.secrets ?? []), ...hashes])] } });
}

export async function forgetSecrets(session: Session, store: string): Promise<void> {
  const { secrets = [], stepsBack } = session.records;
  if (secrets.length === 0) return;
  const redone = stepsBack.flatMap(({ files }) => files.map(({ from, to }) => ({ before: from, after: to })));
  const needed = new Set(hashesOf([...session.changes, ...redone]));
  const left = secrets.filter((hash) => !needed.has(hash));
  for (const hash of left) await rm(join(store, hash), { force: true });
  session.keepIfPossible({ set: { secrets: secrets.filter((hash) => needed.has(hash)) } });
}
