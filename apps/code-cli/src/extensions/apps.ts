/*
 * Keeps which apps the user has connected, and leads each one through sign-in, use and sign-out.
 * Connections are stored in `apps.json` by app id, while attempts to sign in live in memory and
 * end with the host. `connect` starts an attempt and hands out its id and page; `open`, `status`
 * and `cancel` then work on that attempt, and a key is stored only if its result comes while the
 * attempt still waits. The state an app is shown with is worked out on each reading from the
 * stored key, the app's own answer and the waiting attempts.
 */
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AppCapabilities, AppIssue, AppRecord, AppSignInLink } from '@varnok/desktop/shared/code-records';
import * as v from 'valibot';
import { type CodeHost, perHost } from '../host/code-host';
import { folder, type MethodGroup, method } from '../host/method';
import { openPage } from '../host/open-page';
import { type App, type AppAction, AppFailure, type SignInResult } from './app';
import { serviceEntries } from './catalog/apps';
import { createServiceApp } from './service-app';
import { storedValue } from './stored-value';
import { createTaskBoard } from './task-board';

/*
 * Apps that agents can use for the user once they are connected.
 *
 * `VARNOK_APP_CATALOG` names a JSON file with further entries to show, such as
 * `{ "apps": [{ "id": "tides", "name": "Tides", "status": "needs_attention" }] }`.
 * They have a state, but nothing behind them, unless they name the "address" of an MCP
 * server. `{ "unavailable": true }` makes the whole catalog fail.
 */

export interface ConnectedApp {
  app: App;
  account?: string;
  /**
   * As stored, so the service may have withdrawn it since; `run` asks before it is used.
   */
  key: string;
}

export interface Apps {
  catalog(): Promise<AppRecord[]>;
  capabilities(id: string): Promise<AppCapabilities>;
  connect(id: string): Promise<AppSignInLink>;
  /** Opens a sign-in page that `connect` named. */
  open(url: string): Promise<void>;
  /**
   * Answers `connecting`, `connected`, `cancelled` or `expired`; an unknown attempt counts as
   * expired.
   */
  status(attempt: string): Promise<string>;
  cancel(attempt: string): Promise<string>;
  disconnect(id: string): Promise<void>;
  issue(ids: readonly string[]): Promise<AppIssue | undefined>;
  /** Apps the agent can use now. */
  connected(): Promise<ConnectedApp[]>;
  /** Runs an action; fails with what agent and user should know. */
  run(connected: ConnectedApp, action: AppAction, input: Record<string, unknown>): Promise<unknown>;
}

/**
 * Keyed by app id, so an app has one connection at most and a new sign-in replaces it.
 */
const connections = v.record(
  v.string(),
  v.object({ key: v.string(), account: v.optional(v.string()), since: v.string() }),
);

/**
 * The fallback covers the whole array: a single entry that doesn't fit, such as an id with a
 * capital letter, leaves no entries at all.
 */
const shownApps = v.object({
  unavailable: v.optional(v.boolean()),
  apps: v.fallback(
    v.array(
      v.looseObject({
        id: v.pipe(v.string(), v.regex(/^[a-z0-9_-]{1,40}$/)),
        name: v.string(),
        description: v.optional(v.string(), ''),
        address: v.optional(v.pipe(v.string(), v.url())),
        status: v.optional(v.picklist(['available', 'connecting', 'connected', 'needs_attention']), 'available'),
      }),
    ),
    [],
  ),
});

interface Attempt {
  id: string;
  app: string;
  url: string;
  expires: number;
  /**
   * Expiry is not stored here; `statusOf` derives it from `expires`.
   */
  status: 'connecting' | 'connected' | 'cancelled';
  cancel: () => void;
}

/**
 * Ten minutes, counted from just before the sign-in starts.
 */
const ATTEMPT_MS = 10 * 60_000;

export const apps = perHost((host: CodeHost): Apps => {
  const stored = storedValue(join(host.paths.config, 'apps.json'), connections, {});
  const known: App[] = [
    createTaskBoard(host.paths.data),
    ...serviceEntries.map((entry) => createServiceApp(host, entry)),
  ];
  const attempts = new Map<string, Attempt>();
  // Goes over `known` as it is at the end, so apps added later from the catalog file are closed
  // too.
  host.atEnd(() => {
    for (const app of known) app.close();
  });

  const shownOnly = async () => {
    // The file is read for each catalog, so changes to it show without a restart.
    const list = process.env.VARNOK_APP_CATALOG;
    if (!list) return [];
    const { apps: entries, unavailable } = v.parse(shownApps, JSON.parse(await readFile(list, 'utf8')));
    // The page knows this sentence and keeps the apps it has.
    if (unavailable) throw new Error('Apps aren’t available right now. Try again later.');
    // Entries with an address become real apps and join `known`; the check of the id keeps a
    // second reading from adding them twice. Those without one are only returned, to be shown with
    // the status they name.
    for (const { id, name, description, address } of entries) {
      if (address === undefined || known.some((app) => app.id === id)) continue;
      known.push(createServiceApp(host, { id, name, description, address, examples: [] }));
    }
    return entries.filter(({ address }) => address === undefined);
  };
  const appOf = (id: string) => {
    const found = known.find((app) => app.id === id);
    if (!found) throw new Error('This app can’t be connected here.');
    return found;
  };
  const keep = async (app: App, { key, account }: NonNullable<SignInResult>) => {
    // Has to be read before the change, which overwrites the key that is signed out below.
    const old = (await stored.read())[app.id];
    await stored.change((all) => ({ ...all, [app.id]: { key, account, since: new Date().toISOString() } }));
    // The new key takes the place of the old one.
    if (old && old.key !== key) await app.signOut(old.key);
  };
  const waits = ({ status, expires }: Attempt) => status === 'connecting' && Date.now() < expires;

  // The order decides: a key the app accepts wins over a waiting attempt, so signing in once more
  // still shows `connected`. With a refused key the app shows `connecting` while an attempt waits,
  // and `needs_attention` when none does.
  const record = async (app: App): Promise<AppRecord> => {
    const { id, name, description, logo = null } = app;
    const connection = (await stored.read())[id];
    const shown = { id, name, description, logo };
    if (connection && (await app.accepts(connection.key))) {
      const { account: accountLabel, since: connectedAt } = connection;
      return { ...shown, status: 'connected', accountLabel, connectedAt };
    }
    if ([...attempts.values()].some((attempt) => attempt.app === id && waits(attempt))) {
      return { ...shown, status: 'connecting' };
    }
    return { ...shown, status: connection ? 'needs_attention' : 'available' };
  };
  const catalog = async (): Promise<AppRecord[]> => {
    // Must run before `known` is mapped, as it may add apps to it.
    const others = await shownOnly();
    return [...(await Promise.all(known.map(record))), ...others];
  };
  const statusOf = (id: string) => {
    const attempt = attempts.get(id);
    if (!attempt) return 'expired';
    return attempt.status === 'connecting' && !waits(attempt) ? 'expired' : attempt.status;
  };

  return {
    catalog,
    async capabilities(id) {
      const app = appOf(id);
      const { examples } = app;
      const actions = await app.actions((await stored.read())[id]?.key);
      // What can't be known yet is told by the examples.
      const known = actions.length > 0 ? actions : examples;
      // With no actions known, Sentry's two examples give a count of 2, `canRead` true and
      // `canWrite` false. An action without `write` counts as reading.
      return {
        count: known.length,
        canRead: known.some(({ write }) => !write),
        canWrite: known.some(({ write }) => write),
        examples,
      };
    },
    async connect(id) {
      const app = appOf(id);
      // Ends earlier attempts for this app that still wait, so a result that reaches them later is
      // dropped.
      for (const earlier of attempts.values()) if (earlier.app === id && waits(earlier)) earlier.cancel();
      const attempt: Attempt = {
        id: randomUUID(),
        app: id,
        url: '',
        expires: Date.now() + ATTEMPT_MS,
        status: 'connecting',
        // Stands in until `signIn` has answered with the real one.
        cancel: () => {},
      };
      const { url, cancel } = await app.signIn((result) => {
        // A result that comes after the attempt was cancelled or ran out must not store a key.
        if (!waits(attempt)) return;
        if (!result) {
          attempt.status = 'cancelled';
          return;
        }
        // The status stays `connecting` until the key is stored, so whoever reads `connected` can
        // count on the connection being there.
        keep(app, result).then(
          () => {
            attempt.status = 'connected';
          },
          () => {
            attempt.status = 'cancelled';
          },
        );
      });
      attempt.url = url;
      // The status changes first: should the app report back while it cancels, `waits` is already
      // false and the report is ignored.
      attempt.cancel = () => {
        attempt.status = 'cancelled';
        cancel();
      };
      // Added only now, so a sign-in that fails to start leaves no attempt behind.
      attempts.set(attempt.id, attempt);
      return { id: attempt.id, url, expires: attempt.expires };
    },
    async open(url) {
      // The address comes from the caller, so it has to equal the page of a waiting attempt before
      // anything is opened.
      if (![...attempts.values()].some((attempt) => attempt.url === url && waits(attempt))) {
        throw new Error('This sign-in is over. Connect the app again.');
      }
      await openPage(host, url);
    },
    status: async (attempt) => statusOf(attempt),
    async cancel(id) {
      const attempt = attempts.get(id);
      // An attempt that is over stays as it is; the answer tells how it ended.
      if (attempt && waits(attempt)) attempt.cancel();
      return statusOf(id);
    },
    async disconnect(id) {
      const connection = (await stored.read())[id];
      if (!connection) return;
      // Signs out first: if that fails, the connection stays stored and the user can try again.
      await appOf(id).signOut(connection.key);
      await stored.change(({ [id]: _, ...others }) => others);
    },
    // Reports the first id that stands in the way, in the order given. A catalog that fails counts
    // as empty, so the first id is then called not available.
    async issue(ids) {
      const all = await catalog().catch(() => []);
      for (const id of ids) {
        const app = all.find((each) => each.id === id);
        if (app?.status === 'connected' || app?.noAuth) continue;
        const name = app?.name ?? 'This app';
        if (!app) return { app: id, message: `${name} is not available. Take it out of your message.` };
        if (app.status === 'needs_attention') return { app: id, message: `${name} needs you to sign in again.` };
        return { app: id, message: `${name} is not connected yet. Connect it, then send your message.` };
      }
      return undefined;
    },
    // Doesn't ask the services, so an app whose key was withdrawn is still in the list. Stored
    // connections whose app is not in `known` are left out.
    async connected() {
      const all = await stored.read();
      const found = known.map((app) => ({ app, connection: all[app.id] }));
      return found.flatMap(({ app, connection }) => (connection ? [{ app, ...connection }] : []));
    },
    async run({ app, key }, action, input) {
      // The action takes no key itself, and the user may have taken long to allow it, so the key
      // is checked right before the run.
      if (!(await app.accepts(key))) {
        throw new AppFailure(`${app.name} no longer lets Varnok in. The user has to reconnect it.`, 'expired');
      }
      return action.run(input);
    },
  };
});

const named = v.object({ ...folder.entries, id: v.string() });
const ofAttempt = v.object({ ...named.entries, attempt: v.string() });

/**
 * `issue`, `connected` and `run` have no method here; the app tools call them inside the host.
 */
export const appMethods = {
  'apps.catalog': method(folder, (_, host) => apps(host).catalog()),
  'apps.list': method(folder, async (_, host) =>
    (await apps(host).catalog()).filter(({ status }) => status === 'connected'),
  ),
  'apps.capabilities': method(named, ({ id }, host) => apps(host).capabilities(id)),
  'apps.connect': method(named, ({ id }, host) => apps(host).connect(id)),
  'apps.open': method(v.object({ ...folder.entries, url: v.string() }), ({ url }, host) => apps(host).open(url)),
  'apps.status': method(ofAttempt, ({ attempt }, host) => apps(host).status(attempt)),
  'apps.cancel': method(ofAttempt, ({ attempt }, host) => apps(host).cancel(attempt)),
  'apps.disconnect': method(named, ({ id }, host) => apps(host).disconnect(id)),
} satisfies MethodGroup;
