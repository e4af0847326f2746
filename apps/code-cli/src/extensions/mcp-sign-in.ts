import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import { join } from 'node:path';
import { html } from '@varnok/common/markup';
import { createSerialQueue } from '@varnok/common/serial-queue';
import type { McpSignIn } from '@varnok/desktop/shared/code-records';
import { messageOf } from '@varnok/desktop/shared/values';
import * as v from 'valibot';
import { type CodeHost, perHost } from '../host/code-host';
import { sendPage } from './browser-page';
import type { RemoteServer } from './mcp-settings';
import {
  type Attempt,
  type Authority,
  askForTokens,
  beginAttempt,
  findAuthority,
  type OAuthClient,
  registerClient,
  type Tokens,
} from './oauth';
import { storedValue } from './stored-value';

/** A server of one folder; another address is another server, which is never shown the old one's tokens. */
export interface SignInTarget {
  /** The folder as the page knows it, and the text that stands for its list of servers. */
  directory: string;
  place: string;
  name: string;
  config: RemoteServer;
}

export interface SignIns {
  /** The token to send, renewed when it is about to end. */
  token(target: SignInTarget): Promise<string | undefined>;
  has(target: SignInTarget): Promise<boolean>;
  forget(target: SignInTarget): Promise<void>;
  /** What the user has to do when a server lets nobody in; undefined when it doesn't say where to sign in. */
  need(target: SignInTarget, challenge: string): Promise<'needs_auth' | 'needs_client_registration' | undefined>;
  /** Answers the page where the user signs in. `done` tells once whether they did. */
  begin(target: SignInTarget, done: (isSignedIn: boolean) => void): Promise<Omit<McpSignIn, 'directory' | 'name'>>;
  cancel(name: string): void;
  /** A code the user pasted; without one they gave up. */
  enterCode(name: string, code: string | undefined): Promise<void>;
}

const stored = v.record(
  v.string(),
  v.object({
    token: v.string(),
    client: v.object({ id: v.string(), secret: v.optional(v.string()) }),
    tokens: v.object({ access: v.string(), refresh: v.optional(v.string()), expires: v.optional(v.number()) }),
  }),
);

interface Pending {
  target: SignInTarget;
  authority: Authority;
  client: OAuthClient;
  attempt: Attempt;
  redirect: string;
  listener?: Server;
  timer: NodeJS.Timeout;
  done: (isSignedIn: boolean) => void;
}

const PENDING_MS = 10 * 60_000;
/** Renewed this long before its end, so that none ends on its way. */
const EARLY_MS = 60_000;

const keyOf = ({ place, name, config }: SignInTarget) => JSON.stringify([place, name, config.url]);

export const signIns = perHost((host: CodeHost): SignIns => {
  const known = storedValue(join(host.paths.config, 'mcp-sign-ins.json'), stored, {});
  const queue = createSerialQueue();
  const pending = new Map<string, Pending>();
  const challenges = new Map<string, string>();

  const forget = (target: SignInTarget) => known.change(({ [keyOf(target)]: _, ...others }) => others);
  const keep = (key: string, token: string, client: OAuthClient, tokens: Tokens) =>
    known.change((old) => ({ ...old, [key]: { token, client, tokens } }));

  const end = (name: string) => {
    const entry = pending.get(name);
    pending.delete(name);
    clearTimeout(entry?.timer);
    entry?.listener?.close();
    return entry;
  };
  host.atEnd(() => {
    for (const name of pending.keys()) end(name);
  });

  const finish = async (name: string, code: string) => {
    const entry = end(name);
    if (!entry) throw new Error('This sign-in is over. Start it again.');
    const { target, authority, client, attempt, redirect, done } = entry;
    let isSignedIn = false;
    try {
      const tokens = await askForTokens(authority.token, client, {
        grant_type: 'authorization_code',
        code,
        redirect_uri: redirect,
        code_verifier: attempt.verifier,
        resource: target.config.url,
      });
      if (!tokens) throw new Error(`“${name}” did not accept the code. Sign in again.`);
      await keep(keyOf(target), authority.token, client, tokens);
      isSignedIn = true;
    } finally {
      done(isSignedIn);
    }
  };

  /** The page that the browser comes back to. */
  const listen = async (name: string): Promise<{ listener: Server; redirect: string }> => {
    const listener = createServer((request, response) => {
      const url = new URL(request.url ?? '/', 'http://127.0.0.1');
      const entry = pending.get(name);
      const answer = (title: string, text: string) => sendPage(response, title, html`<p>${text}</p>`);
      if (url.pathname !== '/signed-in' || url.searchParams.get('state') !== entry?.attempt.state) {
        response.writeHead(404).end();
        return;
      }
      const code = url.searchParams.get('code');
      if (!code) {
        end(name)?.done(false);
        return answer('You are not signed in', 'The sign-in was cancelled. You can close this page.');
      }
      finish(name, code).then(
        () => answer('You are signed in', `Varnok can use “${name}” now. You can close this page.`),
        (error: unknown) => answer('You are not signed in', messageOf(error)),
      );
    }).listen(0, '127.0.0.1');
    await once(listener, 'listening');
    listener.unref();
    const address = listener.address();
    if (!address || typeof address === 'string') throw new Error('The sign-in can’t be started on this computer.');
    return { listener, redirect: `http://127.0.0.1:${address.port}/signed-in` };
  };

  return {
    forget,
    async has(target) {
      return Object.hasOwn(await known.read(), keyOf(target));
    },
    // One after another: a refresh token often counts only once.
    token: (target) =>
      queue.run(keyOf(target), async () => {
        const key = keyOf(target);
        const entry = (await known.read())[key];
        if (!entry) return undefined;
        const { token, client, tokens } = entry;
        if (tokens.expires === undefined || tokens.expires - EARLY_MS > Date.now()) return tokens.access;
        const { refresh } = tokens;
        const renewed =
          refresh &&
          (await askForTokens(token, client, {
            grant_type: 'refresh_token',
            refresh_token: refresh,
            resource: target.config.url,
          }));
        await known.change((old) => {
          // The user may have signed out meanwhile, or in anew.
          if (old[key] !== entry) return old;
          const { [key]: _, ...others } = old;
          return renewed ? { ...others, [key]: { token, client, tokens: { refresh, ...renewed } } } : others;
        });
        return (await known.read())[key]?.tokens.access;
      }),
    async need(target, challenge) {
      challenges.set(keyOf(target), challenge);
      const authority = await findAuthority(target.config.url, challenge);
      if (!authority) return undefined;
      // Whoever signs in once it can be reached again learns more.
      if (authority === 'unreached') return 'needs_auth';
      return authority.register || target.config.oauth ? 'needs_auth' : 'needs_client_registration';
    },
    async begin(target, done) {
      const { name, config } = target;
      const { oauth } = config;
      end(name);
      const authority = await findAuthority(config.url, challenges.get(keyOf(target)) ?? '');
      if (authority === 'unreached') throw new Error(`${name} can’t be reached. Check your connection and try again.`);
      if (!authority) throw new Error(`“${name}” doesn’t say where to sign in. Put its access key into its settings.`);
      if (!oauth && !authority.register) {
        throw new Error(
          `“${name}” knows only registered applications. Register one there and enter its ID under “Edit JSON”, ` +
            'as "oauth": {"clientId": "…"} in “config”.',
        );
      }
      const { listener, redirect } = oauth?.redirectUrl
        ? { listener: undefined, redirect: oauth.redirectUrl }
        : await listen(name);
      try {
        const client = oauth
          ? { id: oauth.clientId, secret: oauth.clientSecret }
          : await registerClient(authority.register ?? '', redirect);
        const scope = oauth?.scope ?? authority.scope;
        const attempt = beginAttempt({ ...authority, scope }, client, redirect, config.url);
        const timer = setTimeout(() => end(name)?.done(false), PENDING_MS).unref();
        pending.set(name, { target, authority, client, attempt, redirect, listener, timer, done });
        return {
          url: attempt.url,
          mode: listener ? 'browser' : 'code',
          ...(listener ? {} : { instructions: 'Copy the code that the page shows at the end, and paste it here.' }),
        };
      } catch (error) {
        listener?.close();
        throw error;
      }
    },
    cancel: (name) => void end(name),
    async enterCode(name, code) {
      if (!code) return void end(name);
      // Some copy the whole address instead.
      const given = URL.canParse(code) ? new URL(code).searchParams.get('code') : undefined;
      await finish(name, given ?? code.trim());
    },
  };
});
