import { randomUUID } from 'node:crypto';
import type { FileContent } from '../files/file-content';
import { hasCommitted, rememberAll } from '../files/folder-memory';
import { shownPath } from '../files/paths';
import {
  BESIDE,
  beginCommand,
  endCommand,
  ends,
  keepChanges,
  keepPartly,
  noteTurn,
  tellOthers,
  without,
} from './command-changes';
import { keepState } from './file-states';
import { giveSigns } from './interrupted-commands';
import { forgetSecrets } from './kept-secrets';
import type { Session } from './session';
import { noteStashes, ownStashes } from './stashes';
import { noteStaged } from './still-staged';
import { waitFor } from './unsettled';

/*
 * What each turn changed. The tools for files say it beforehand. Commands don't, so the folder is
 * remembered before one and compared after it.
 */

/** Checkpoints of one turn. A subagent's changes belong to the turn that started it. */
export interface Checkpoints {
  /** Keeps a file's old and coming content. */
  of(path: string, before: FileContent | null, after: FileContent | null): Promise<{ withdraw(): void }>;
  /**
   * Remembers the whole folder before a command, and those `elsewhere` that it may change too. The answer
   * keeps what the command changed, names it, and must be called.
   */
  aroundCommand(elsewhere?: readonly string[]): Promise<() => Promise<string[]>>;
  /** To be told of changes on a canvas, which undo leaves as they are. */
  drawn(): void;
}

interface CheckpointOptions {
  session: Session;
  turn: string;
  store: string;
  cache: string;
  enabled: () => boolean;
}

/** The user hears that some may stay; why is for whoever looks into it. */
function notKnown(error: unknown): undefined {
  console.error(error);
}

export function createCheckpoints({ session, turn, store, cache, enabled }: CheckpointOptions): Checkpoints {
  const unguarded = () => {
    const { unguarded: turns } = session.records;
    if (!turns.includes(turn)) session.keep({ set: { unguarded: [...turns, turn] } });
  };

  /** Remembers the folders, and notes that the command runs in case the host is killed. */
  const remember = async (id: string, elsewhere: readonly string[]) => {
    const folders = [session.directory, ...elsewhere];
    const remembered = (
      await Promise.all(folders.map((folder) => rememberAll(cache, folder, ownStashes(session))))
    ).flat();
    const compares = remembered.filter((compare) => compare !== undefined);
    if (compares.length < remembered.length) keepPartly(session, turn);
    const [first] = compares;
    if (!first) return undefined;
    const endSigns = await giveSigns(cache, session, id);
    try {
      const marks = compares.map(({ mark }) => mark);
      session.keep({ set: { commands: [...(session.records.commands ?? []), { id, turn, marks }] } });
    } catch (error) {
      await endSigns();
      throw error;
    }
    return { compares, from: first.mark.from, endSigns };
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

    drawn: () => noteTurn(session, 'drawn', turn),

    async aroundCommand(elsewhere = []) {
      if (!enabled()) {
        unguarded();
        return async () => [];
      }
      const id = randomUUID();
      const command = beginCommand(session);
      const remembered = await remember(id, elsewhere).catch(notKnown);
      if (!remembered) {
        endCommand(command);
        keepPartly(session, turn);
        return async () => [];
      }
      const { compares, from, endSigns } = remembered;
      let settled = () => {};
      waitFor(session, new Promise((resolve) => (settled = resolve)));

      const changesMade = async () => {
        await forgetSecrets(session, store).catch(notKnown);
        const folders = await Promise.all(compares.map((compare) => compare().catch(notKnown)));
        const commits = await Promise.all(compares.map(({ mark }) => hasCommitted(mark)));
        if (commits.includes(true)) noteTurn(session, 'committed', turn);
        for (const [at, { mark, repository, staged }] of compares.entries()) {
          await staged()
            .then((paths) => noteStaged({ session, turn, store, folder: mark.directory, paths }))
            .catch(notKnown);
          const isKnown = folders[at]?.every(({ before }) => before !== undefined) ?? false;
          if (repository) await noteStashes({ session, turn, mark, repository, isKnown }).catch(notKnown);
        }
        const changes = await keepChanges({ id, session, turn, store, from, others: command.others }, folders);
        const shown = changes.filter(({ ignored }) => !ignored);
        return [...new Set(shown.map(({ path }) => shownPath(session.directory, path)))];
      };
      return async () => {
        try {
          return await ends.run(command.beside ? BESIDE : session.directory, changesMade);
        } catch (error) {
          // A full disk for example; the command itself has done its work.
          console.error(error);
          keepPartly(session, turn);
          session.keepIfPossible(without(session, id));
          return [];
        } finally {
          endCommand(command);
          await endSigns();
          settled();
        }
      };
    },
  };
}
