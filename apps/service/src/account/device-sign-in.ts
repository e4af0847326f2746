import { randomInt, randomUUID } from 'node:crypto';
import { json, type Routes } from '../http/answer';
import { readJson } from '../http/request-body';
import { isWithin, type Stored } from '../store';
import type { AccountRecords, DeviceCode } from './account-records';
import { digestOf, newSecret } from './secrets';

const LIFE_MS = 15 * 60_000;
/** Seconds between two questions of a waiting device. */
const INTERVAL = 1;
/** No vowels, so that no code is a word. */
const LETTERS = 'BCDFGHJKLMNPQRSTVWXZ';

export interface DeviceSignInOptions {
  records: Stored<AccountRecords>;
  /** Address of the page that approves a code. */
  page: string;
  now: () => number;
}

/** A device asks for a code, shows it, and asks for its token until the code is approved or denied. */
export function deviceSignInRoutes({ records, page, now }: DeviceSignInOptions): Routes {
  return {
    'POST /api/auth/device/code': async ({ request, headers }) => {
      await readJson(request);
      const secret = newSecret();
      const userCode = newUserCode();
      await records.change((draft) => {
        draft.deviceCodes = draft.deviceCodes.filter((code) => isAlive(code, now()));
        draft.deviceCodes.push({
          id: randomUUID(),
          codeHash: digestOf(secret),
          userCode,
          userAgent: headers['user-agent'] ?? '',
          createdAt: now(),
          account: null,
          denied: false,
        });
      });
      return json({
        device_code: secret,
        user_code: userCode,
        verification_uri: page,
        verification_uri_complete: `${page}?user_code=${userCode}`,
        expires_in: LIFE_MS / 1000,
        interval: INTERVAL,
      });
    },

    'POST /api/auth/device/token': async ({ request }) => {
      const { device_code: secret } = await readJson(request);
      const hash = typeof secret === 'string' ? digestOf(secret) : '';
      const code = records.value.deviceCodes.find(({ codeHash }) => codeHash === hash);
      if (!code || !isAlive(code, now())) return json({ error: 'expired_token' }, 400);
      if (code.denied) return json({ error: 'access_denied' }, 400);
      const account = code.account;
      if (account === null) return json({ error: 'authorization_pending' }, 400);
      // Asked again, the last answer was lost: the session gets a new token, since only the old one's hash is left.
      const token = newSecret();
      await records.change((draft) => {
        const known = draft.sessions.find(({ id }) => id === code.id);
        if (known) known.tokenHash = digestOf(token);
        else {
          const { id, userAgent } = code;
          const times = { createdAt: now(), passwordAt: now() };
          draft.sessions.push({ id, account, tokenHash: digestOf(token), userAgent, ...times });
        }
      });
      return json({ access_token: token, token_type: 'Bearer' });
    },
  };
}

export function isAlive(code: DeviceCode, now: number): boolean {
  return isWithin(LIFE_MS, code.createdAt, now);
}

function newUserCode(): string {
  const part = () => Array.from({ length: 4 }, () => LETTERS[randomInt(LETTERS.length)]).join('');
  return `${part()}-${part()}`;
}
