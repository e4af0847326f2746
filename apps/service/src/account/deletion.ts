/*
 * Deletes an account in two stages and reports how far that is. `start` replaces the account, its
 * sessions and its pending email changes with a deletion record in one change; `finish` then
 * removes the remaining data and marks the record done. The record keeps the hashes of the ended
 * session tokens, which lets a repeated request or a status question be matched after the sessions
 * are gone. `resume` runs `finish` for records that are not done yet.
 */
import { json, Refusal, type Routes } from '../http/answer';
import { readJson } from '../http/request-body';
import { isWithin, type Stored } from '../store';
import { type AccountRecords, endSessions, findAccount, signedOut } from './account-records';
import { type PasswordCheck, WRONG_PASSWORD } from './passwords';
import { digestOf } from './secrets';

/**
 * 30 days. Older records are dropped when `start` next runs; from then on their tokens are no
 * longer recognised.
 */
const KEPT_MS = 30 * 24 * 3_600_000;

export interface DeletionOptions {
  records: Stored<AccountRecords>;
  passwords: PasswordCheck;
  /** Removes everything else that the account owns; may run again after a kill. */
  removeData: (account: string) => Promise<unknown>;
  now: () => number;
}

/**
 * Deletes accounts. The token that asks ends with its account, but is still recognised here:
 * the answer may have been lost, and the application then asks how far the deletion is.
 */
export function createDeletion({ records, passwords, removeData, now }: DeletionOptions) {
  const deletionsOf = (tokenHash: string) =>
    records.value.deletions.filter(({ tokenHashes }) => tokenHashes.includes(tokenHash));
  const sessionOf = (tokenHash: string) => records.value.sessions.find((entry) => entry.tokenHash === tokenHash);

  async function finish(account: string): Promise<void> {
    // Must succeed before the record is marked: if it fails, `done` stays false and a repeated
    // request or `resume` tries again.
    await removeData(account);
    await records.change((draft) => {
      for (const deletion of draft.deletions) if (deletion.account === account) deletion.done = true;
    });
  }

  async function start(account: string, operation: string): Promise<void> {
    await records.change((draft) => {
      // Throws if another request deleted the account during the password check, before this draft
      // is touched.
      findAccount(draft, account);
      // Has to be read before `endSessions` below removes these sessions from the draft.
      const tokenHashes = draft.sessions.filter((entry) => entry.account === account).map((entry) => entry.tokenHash);
      draft.deletions = draft.deletions.filter((entry) => isWithin(KEPT_MS, entry.createdAt, now()));
      draft.deletions.push({ account, operation, done: false, tokenHashes, createdAt: now() });
      draft.accounts = draft.accounts.filter(({ id }) => id !== account);
      draft.emailChanges = draft.emailChanges.filter((entry) => entry.account !== account);
      endSessions(draft, (entry) => entry.account === account);
    });
  }

  const routes: Routes = {
    'POST /api/account/delete': async ({ token, request }) => {
      const { password, operation } = await readJson(request);
      const tokenHash = digestOf(token ?? '');
      const [earlier] = deletionsOf(tokenHash);
      const session = sessionOf(tokenHash);
      // A repeated request needs no password, since the account and its hash are already gone; it
      // just runs `finish` again.
      if (earlier) await finish(earlier.account);
      else if (!session) throw signedOut();
      else {
        const account = findAccount(records.value, session.account);
        if (!(await passwords.isRight(account, password))) {
          throw new Refusal(403, WRONG_PASSWORD);
        }
        await start(account.id, typeof operation === 'string' ? operation : '');
        await finish(account.id);
      }
      return json();
    },

    'GET /api/account/delete': ({ token, headers }) => {
      const operation = headers['x-deletion-operation'];
      const tokenHash = digestOf(token ?? '');
      const deletions = deletionsOf(tokenHash);
      // With an operation named, only its own record counts, otherwise the latest one. A signed-in
      // token without a matching record gets the state null.
      const deletion = operation ? deletions.find((entry) => entry.operation === operation) : deletions.at(-1);
      if (deletions.length === 0 && !sessionOf(tokenHash)) throw signedOut();
      return json({ state: deletion ? (deletion.done ? 'deleted' : 'closing') : null });
    },
  };

  return {
    routes,
    /** Goes on with what a kill interrupted. */
    resume: () =>
      Promise.all(records.value.deletions.filter(({ done }) => !done).map(({ account }) => finish(account))),
    /** Whether the token ended with its account. */
    hasEnded: (tokenHash: string) => deletionsOf(tokenHash).length > 0,
  };
}
