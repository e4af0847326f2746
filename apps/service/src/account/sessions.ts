import { json, Refusal, type SignedInRoutes } from '../http/answer';
import { readJson } from '../http/request-body';
import { isWithin, type Stored } from '../store';
import { type AccountRecords, endSessions, findAccount, readEmail, userOf } from './account-records';
import { hashPassword, type PasswordCheck, SHORTEST_PASSWORD, TOO_SHORT, WRONG_PASSWORD } from './passwords';

export interface SessionOptions {
  records: Stored<AccountRecords>;
  passwords: PasswordCheck;
  now: () => number;
  /** How long after the password was given the device list is shown. */
  freshForMs: number;
}

/** Devices and passwords of the account that asks. */
export function sessionRoutes({ records, passwords, now, freshForMs }: SessionOptions): SignedInRoutes {
  return {
    'GET /api/auth/get-session': ({ account, session }) =>
      json({ session: { token: session }, user: userOf(findAccount(records.value, account)) }),

    'POST /api/auth/sign-out': async ({ session }) => {
      await records.change((draft) => endSessions(draft, ({ id }) => id === session));
      return json();
    },

    'GET /api/auth/list-sessions': ({ account, session }) => {
      const own = records.value.sessions.find(({ id }) => id === session);
      if (!own || !isWithin(freshForMs, own.passwordAt, now())) {
        throw new Refusal(403, 'Sign in again to view your connected devices.', 'SESSION_NOT_FRESH');
      }
      const devices = records.value.sessions
        .filter((entry) => entry.account === account)
        .toSorted((a, b) => b.createdAt - a.createdAt)
        .map(({ id, userAgent, createdAt }) => ({
          token: id,
          userAgent,
          createdAt: new Date(createdAt).toISOString(),
        }));
      return json(devices);
    },

    // Makes the asking session fresh. A new one would be of no use: its token can't reach the page.
    'POST /api/auth/sign-in/email': async ({ account, session, request }) => {
      const { email, password } = await readJson(request);
      const own = findAccount(records.value, account);
      if (readEmail(email) !== own.email || !(await passwords.isRight(own, password))) {
        throw new Refusal(400, WRONG_PASSWORD, 'INVALID_EMAIL_OR_PASSWORD');
      }
      await records.change((draft) => {
        for (const entry of draft.sessions) if (entry.id === session) entry.passwordAt = now();
      });
      return json({ user: userOf(own) });
    },

    'POST /api/auth/change-password': async ({ account, session, request }) => {
      const { currentPassword, newPassword } = await readJson(request);
      if (typeof newPassword !== 'string' || newPassword.length < SHORTEST_PASSWORD) {
        throw new Refusal(400, TOO_SHORT, 'PASSWORD_TOO_SHORT');
      }
      if (!(await passwords.isRight(findAccount(records.value, account), currentPassword))) {
        throw new Refusal(400, WRONG_PASSWORD, 'INVALID_PASSWORD');
      }
      const passwordHash = await hashPassword(newPassword);
      await records.change((draft) => {
        findAccount(draft, account).passwordHash = passwordHash;
        for (const entry of draft.sessions) if (entry.id === session) entry.passwordAt = now();
        // The asking session keeps its token, since the page can't be given a new one.
        endSessions(draft, (entry) => entry.account === account && entry.id !== session);
      });
      return json({ status: true });
    },

    // A session that is gone counts as ended, so that asking again after a lost answer works.
    'POST /api/auth/revoke-session': async ({ account, request }) => {
      const { token } = await readJson(request);
      await records.change((draft) => endSessions(draft, (entry) => entry.account === account && entry.id === token));
      return json({ status: true });
    },
  };
}
