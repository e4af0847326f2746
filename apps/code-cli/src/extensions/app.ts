import type { AppCapabilities } from '@varnok/desktop/shared/code-records';

/** An app that users can connect, so that agents can use it for them. */
export interface App {
  /** Lower-case letters and digits; the names of its actions begin with it. */
  id: string;
  name: string;
  description: string;
  /** Address of its picture. */
  logo?: string;
  /** Those of some services are known only after the sign-in; it fails while the service can't be reached. */
  actions(key: string | undefined): Promise<readonly AppAction[]>;
  /** What a user could ask for. */
  examples: AppCapabilities['examples'];
  /** Starts a sign-in: answers the page to open, and tells how it ended. */
  signIn(done: (result: SignInResult) => void): Promise<{ url: string; cancel: () => void }>;
  /** Whether the key from a sign-in still counts. */
  accepts(key: string): Promise<boolean>;
  signOut(key: string): Promise<void>;
  close(): void;
}

/** The key that lets us in, and whose account it is; undefined when the user did not agree. */
export type SignInResult = { key: string; account?: string } | undefined;

export interface AppAction {
  /** Like TASKBOARD_CREATE_TASK; the page reads its words. */
  name: string;
  description: string;
  /** Changes something in the app, so the user is asked first. */
  write?: true;
  parameters: Record<string, unknown>;
  run(input: Record<string, unknown>): Promise<unknown>;
}

/** Why the page shows a banner over a failed step. */
export type AppFailureCode =
  'expired' | 'unavailable' | 'uncertain' | 'account_changed' | 'action_unavailable' | 'access_denied';

/** A failure that the agent reads; with a code the user sees what to do about it. */
export class AppFailure extends Error {
  constructor(
    message: string,
    readonly code?: AppFailureCode,
  ) {
    super(message);
  }
}
