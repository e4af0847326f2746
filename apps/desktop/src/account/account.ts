import type { AccountStatus } from '../shared/desktop-records';
import type { CoreClient } from './core-client';

export interface AccountOptions {
  core: Pick<CoreClient, 'call'>;
  /** The only origin whose sign-in page is opened. */
  accountOrigin: string;
  /** Development builds: used instead of the account's token. */
  fixedToken?: string;
  openBrowser(address: string): Promise<void>;
  /** Tells the page that the account may have changed. */
  changed(): void;
}
export interface Account {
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

export function createAccount(_options: AccountOptions): Account {
  throw new Error('Not available');
}
