import type { AccountStatus } from '../shared/desktop-records';
import { isRecord } from '../shared/values';
import type { CoreClient } from './core-client';

export interface AccountOptions {
  core: Pick<CoreClient, 'call'>;
  /** The only origin whose sign-in page is opened. */
  accountOrigin: string;
  /** Development builds: used instead of the account's token. */
  fixedToken?: string;
  openBrowser: (address: string) => Promise<void>;
  /** Tells the page that the account may have changed. */
  changed: () => void;
  /** Told of each answer to whether somebody is signed in. */
  known: (signedIn: boolean) => void;
}
export interface Account {
  /** Asks for the status ahead of the page, which needs it first of all. */
  prepareStatus(): void;
  /** Bearer token of the hosted service, or null when there is none. */
  currentToken(): Promise<string | null>;
  /** The service refused the token it was sent. */
  accountChanged(): void;
  status(): Promise<AccountStatus>;
  login(): Promise<{ userCode: string }>;
  reopen(): Promise<void>;
  wait(): Promise<AccountStatus>;
  cancel(): Promise<unknown>;
  logout(): Promise<unknown>;
}

export function createAccount(options: AccountOptions): Account {
  const { core, accountOrigin, fixedToken, openBrowser, changed, known } = options;
  /** The core's last answer; undefined: ask again. */
  let token: string | null | undefined;
  /** Counts the moments at which the account may have changed; an answer asked for before the last one is void. */
  let age = 0;
  let loginURL: string | undefined;
  let firstStatus: Promise<unknown> | undefined;

  const dropAnswers = () => {
    token = undefined;
    firstStatus = undefined;
    age++;
  };

  async function askToken(): Promise<string | null> {
    const asked = age;
    let answer: unknown;
    try {
      answer = await core.call('account.token');
    } catch {
      // The next request asks again.
      return null;
    }
    if (asked !== age) return currentToken();
    token = isRecord(answer) && typeof answer.token === 'string' && answer.token !== '' ? answer.token : null;
    return token;
  }

  async function currentToken(): Promise<string | null> {
    return fixedToken || (token === undefined ? askToken() : token);
  }

  return {
    currentToken,
    accountChanged() {
      dropAnswers();
      changed();
    },
    prepareStatus() {
      firstStatus = core.call('account.status');
      // Whoever asks for it hears of its failure.
      firstStatus.catch(() => {});
    },
    async status() {
      const answer = firstStatus ?? core.call('account.status');
      dropAnswers();
      const status = readStatus(await answer);
      known(status.signedIn);
      return status;
    },
    async login() {
      const start = await core.call('account.loginStart');
      const { url, userCode } = isRecord(start) ? start : {};
      if (typeof url !== 'string' || !URL.canParse(url) || new URL(url).origin !== accountOrigin) {
        throw new Error('Unexpected sign-in address');
      }
      loginURL = url;
      await openBrowser(url);
      return { userCode: String(userCode) };
    },
    async reopen() {
      if (loginURL) await openBrowser(loginURL);
    },
    async wait() {
      const waitedFor = loginURL;
      let status: AccountStatus | undefined;
      try {
        status = readStatus(await core.call('account.loginWait'));
        return status;
      } finally {
        dropAnswers();
        // The user may have begun anew meanwhile.
        if (loginURL === waitedFor) loginURL = undefined;
        // The page that waited may have been loaded anew, and nobody would tell the next one.
        if (status?.signedIn) changed();
      }
    },
    cancel: () => core.call('account.loginCancel'),
    async logout() {
      const result = await core.call('account.logout');
      dropAnswers();
      known(false);
      return result;
    },
  };
}

function readStatus(value: unknown): AccountStatus {
  const { signedIn, expired, user } = isRecord(value) ? value : {};
  const status: AccountStatus = { signedIn: signedIn === true };
  if (typeof expired === 'boolean') status.expired = expired;
  if (isRecord(user) && typeof user.id === 'string') {
    status.user = {
      id: user.id,
      email: typeof user.email === 'string' ? user.email : '',
      name: typeof user.name === 'string' ? user.name : '',
      image: typeof user.image === 'string' ? user.image : null,
    };
  }
  return status;
}
