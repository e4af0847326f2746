import { randomUUID } from 'node:crypto';
import type { RequestListener } from 'node:http';
import { addAccount, openAccounts, readEmail, signedOut } from './account/account-records';
import { createDeletion } from './account/deletion';
import { deviceSignInRoutes } from './account/device-sign-in';
import { emailChangeRoutes } from './account/email-change';
import { createMailFile, type SendMail } from './account/mail';
import { pageAssets } from './account/page';
import { createPasswordCheck, hashPassword } from './account/passwords';
import { profileRoutes, removeLoosePhotos, removePhotos } from './account/profile';
import { digestOf } from './account/secrets';
import { sessionRoutes } from './account/sessions';
import { signInPageRoutes } from './account/sign-in-page';
import { openTranscriptions } from './files/transcriptions';
import { json, Refusal } from './http/answer';
import { createRouter } from './http/router';
import { modelRoutes } from './models';
import { openProducts } from './products/open-products';
import type { Engines } from './results/engines';
import { openStore } from './store';
import { openUsage } from './usage';

const FRESH_MS = 24 * 3_600_000;

/** An account that is there from the start, for tests and development. */
export interface Seed {
  email: string;
  password: string;
  /** Opens a session without signing in. */
  token?: string;
}

export interface ServiceOptions {
  /** Keeps everything that has to outlive the process. */
  folder: string;
  /** Where the service is reached. */
  origin: string;
  seed?: Seed;
  now?: () => number;
  freshForMs?: number;
  /** What development builds are told when they try out updating. */
  updateVersion?: string;
  /** Requests that an account may make in a week; without it there is no limit. */
  weeklyRequests?: number;
  /** How long a temporary chat or canvas lives after the last thing that happened in it. */
  temporaryForMs?: number;
  /** Folder with the built programs, of which one reads documents. */
  programs: string;
  /** In place of those that the settings name. */
  engines?: Partial<Engines>;
  sendMail?: SendMail;
}

export interface Service {
  listener: RequestListener;
  /** Stores what is still being written. Nothing may be asked afterwards. */
  close: () => void;
}

/** The hosted service of one computer: accounts, usage, dictation, Chat and Create. */
export async function openService(options: ServiceOptions): Promise<Service> {
  const { folder, origin, seed, now = Date.now, freshForMs = FRESH_MS } = options;
  const store = await openStore(folder);
  const records = await openAccounts(store);
  const usage = await openUsage(store, options.weeklyRequests, now);
  const products = await openProducts({ ...options, store, usage, now });
  const { engines, endings } = products;
  const transcriptions = await openTranscriptions(store, engines.transcribe, endings, now);
  const passwords = createPasswordCheck();
  const deletion = createDeletion({
    records,
    passwords,
    now,
    removeData: (account) =>
      Promise.all([
        usage.forget(account),
        transcriptions.forget(account),
        removePhotos(store, account),
        products.forget(account),
      ]),
  });
  if (seed) await plant(seed);
  // What can't be finished now is tried again with the next start, and keeps nothing else from starting.
  await deletion.resume().catch((error: unknown) => console.error(error));
  await removeLoosePhotos(records, store);

  async function plant({ email, password, token }: Seed): Promise<void> {
    const address = readEmail(email);
    if (!address) throw new Error('The seeded account needs an email address.');
    const passwordHash = await hashPassword(password);
    await records.change((draft) => {
      const account =
        draft.accounts.find((entry) => entry.email === address) ?? addAccount(draft, address, passwordHash);
      account.passwordHash = passwordHash;
      if (!token) return;
      const tokenHash = digestOf(token);
      const times = { createdAt: now(), passwordAt: now() };
      draft.sessions = draft.sessions.filter((session) => session.tokenHash !== tokenHash);
      draft.sessions.push({ id: randomUUID(), account: account.id, tokenHash, userAgent: 'varnok', ...times });
    });
  }

  const emailChange = emailChangeRoutes({
    records,
    sendMail: options.sendMail ?? createMailFile(store),
    page: `${origin}/change-email`,
    now,
  });
  const listener = createRouter({
    origin,
    open: {
      ...pageAssets,
      ...deviceSignInRoutes({ records, page: `${origin}/device`, now }),
      ...signInPageRoutes({ records, passwords, now }),
      ...emailChange.open,
      ...deletion.routes,
      'GET /test-update': () => json({ version: options.updateVersion ?? '0.0.0' }),
    },
    signedIn: {
      ...sessionRoutes({ records, passwords, now, freshForMs }),
      ...profileRoutes(records, store),
      ...emailChange.signedIn,
      ...usage.routes,
      ...modelRoutes(engines),
      ...transcriptions.routes,
      ...products.routes,
    },
    callerOf(token) {
      const tokenHash = digestOf(token ?? '');
      const session = records.value.sessions.find((entry) => entry.tokenHash === tokenHash);
      if (session) return { account: session.account, session: session.id };
      if (deletion.hasEnded(tokenHash)) throw new Refusal(401, 'This account was deleted.', 'ACCOUNT_DELETED');
      throw signedOut();
    },
  });
  return { listener, close: products.close };
}
