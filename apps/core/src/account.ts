import { setTimeout as wait } from 'node:timers/promises';
import { createSerialQueue } from '@varnok/common/serial-queue';
import type { AccountStatus } from '@varnok/desktop/shared/desktop-records';
import type { AccountService, DeviceCode } from './device-sign-in';
import { readSession, type Session, type User, writeSession } from './session-file';

export interface AccountOptions {
  service: AccountService;
  /** Origin of the service. */
  origin: string;
  file: string;
}

/** How long the service may take to confirm a session. */
const PATIENCE_MS = 1500;

interface SignIn {
  code: DeviceCode;
  cancel: AbortController;
  result?: Promise<AccountStatus>;
}

/** The methods of the account core, by the names under which they are called. */
export function createAccountMethods({ service, origin, file }: AccountOptions): Record<string, () => unknown> {
  const name = serviceName(origin);
  const writes = createSerialQueue();
  let loaded: Promise<Session | undefined> | undefined;
  let signIn: SignIn | undefined;

  const load = () => {
    loaded ??= readSession(file).catch((error: unknown) => {
      loaded = undefined;
      throw error;
    });
    return loaded;
  };

  const current = async () => {
    const session = await load();
    return session?.service === name ? session : undefined;
  };

  /** Puts another session in the place of the one that `replaces` accepts. */
  const keep = (next: Session | undefined, replaces: (session: Session | undefined) => boolean = () => true) =>
    writes.run(file, async () => {
      if (!replaces(await load())) return;
      await writeSession(file, next);
      loaded = Promise.resolve(next);
    });

  async function status(): Promise<AccountStatus> {
    const session = await current();
    if (!session) return { signedIn: false };
    const { token, user } = session;
    // Several refused requests each lead to a question; all of them have to hear why.
    if (token === null) return { signedIn: false, expired: true };
    // The page shows nothing before it knows this; a late answer counts from the next question on.
    await Promise.race([refresh(session, token), wait(PATIENCE_MS)]);
    // Somebody may have signed in or out meanwhile; either way what is kept now tells.
    return (await current()) === session ? { signedIn: true, user } : status();
  }

  /** Keeps what the service knows of a session. */
  async function refresh(session: Session, token: string): Promise<void> {
    const answer = await service.readUser(token).catch(() => undefined);
    // Without an answer the token may still be good, and the work on this computer can go on.
    if (!answer || ('user' in answer && isSameUser(answer.user, session.user))) return;
    const next = 'user' in answer ? { ...session, user: answer.user } : { ...session, token: null };
    const isDeleted = 'refused' in answer && answer.refused === 'deleted';
    await keep(isDeleted ? undefined : next, (kept) => kept === session);
  }

  async function waitForApproval({ code, cancel: { signal } }: SignIn): Promise<AccountStatus> {
    const end = performance.now() + code.lifeMs;
    let interval = code.intervalMs;
    let token: string | undefined;
    let user: User | undefined;
    while (!user && !signal.aborted && performance.now() < end) {
      await wait(interval, undefined, { signal }).catch(() => {});
      if (signal.aborted) break;
      try {
        if (!token) {
          const answer = await service.requestToken(code.deviceCode);
          if ('refused' in answer) throw new Refused(answer.refused);
          if ('wait' in answer) {
            if (answer.wait === 'longer') interval += 5000;
            continue;
          }
          token = answer.token;
        }
        const answer = await service.readUser(token);
        if ('refused' in answer) return { signedIn: false };
        user = answer.user;
      } catch (error) {
        // The service may be away for a moment; the code outlives that.
        if (error instanceof Refused) throw error;
      }
    }
    if (token && user && !signal.aborted) {
      await keep({ service: name, token, user });
      return { signedIn: true, user };
    }
    if (token) await service.endSession(token).catch(() => {});
    throw new Error(signal.aborted ? 'Sign in was cancelled.' : 'The sign-in code has expired.');
  }

  return {
    'account.status': status,
    async 'account.loginStart'() {
      const code = await service.requestCode();
      signIn?.cancel.abort();
      signIn = { code, cancel: new AbortController() };
      return { url: code.url, userCode: code.userCode };
    },
    'account.loginWait'() {
      if (!signIn) throw new Error('No sign-in has been started.');
      signIn.result ??= waitForApproval(signIn);
      return signIn.result;
    },
    'account.loginCancel'() {
      signIn?.cancel.abort();
      return {};
    },
    async 'account.logout'() {
      const session = await current();
      await keep(undefined);
      // Nobody has the token any more, so signing out works without a connection too.
      if (session?.token) await service.endSession(session.token).catch(() => {});
      return {};
    },
    async 'account.token'() {
      return { token: (await current())?.token ?? null };
    },
  };
}

class Refused extends Error {}

/** The service of this computer may move to another port. */
function serviceName(origin: string): string {
  const { hostname } = new URL(origin);
  return ['127.0.0.1', 'localhost', '[::1]'].includes(hostname) ? 'local' : origin;
}

function isSameUser(a: User, b: User): boolean {
  return a.id === b.id && a.email === b.email && a.name === b.name && a.image === b.image;
}
