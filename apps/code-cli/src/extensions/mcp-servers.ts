import { setTimeout as wait } from 'node:timers/promises';
import { createSerialQueue } from '@varnok/common/serial-queue';
import type { McpServerEntry, McpSignIn } from '@varnok/desktop/shared/code-records';
import { messageOf } from '@varnok/desktop/shared/values';
import * as v from 'valibot';
import { type CodeHost, perHost } from '../host/code-host';
import { mustBeFolder } from '../host/folders';
import { folder, type MethodGroup, method, optional } from '../host/method';
import { openPage } from '../host/open-page';
import { type CallOptions, connectMcp, type McpClient, McpError, type McpTool } from './mcp-client';
import { openServerAddress } from './mcp-http';
import { DOWNLOAD_MS, startServerProgram } from './mcp-process';
import {
  fillIn,
  fillInAll,
  missingVariable,
  openServerSettings,
  parseEntry,
  programWords,
  type StoredServer,
} from './mcp-settings';
import { type SignInTarget, signIns as signInsOf } from './mcp-sign-in';

/** An agent waits this long for servers that are still connecting. */
const WAIT_MS = 5000;
/** Others wait so long. A program may be downloaded for minutes; a server at an address has failed before. */
const PATIENCE_MS = 40_000;
/** A server that failed is tried again when it is needed after this time. */
const RETRY_MS = 30_000;
/** A program that nobody used for so long is ended; the next use starts it again. */
const IDLE_MS = 15 * 60_000;

interface Connection {
  directory: string;
  name: string;
  client?: McpClient;
  status: 'pending' | 'connected' | 'failed' | 'needs_auth' | 'needs_client_registration';
  /** Why it failed, for the user. */
  failure?: string;
  ready: Promise<void>;
  /** Ends an attempt to connect. */
  closing: AbortController;
  since: number;
  used: number;
}

/** A connected server as an agent uses it. */
export interface UsableServer {
  name: string;
  /** What the user allows by now. */
  policy: () => Promise<StoredServer['policy']>;
  /** What the server says about its tools. */
  instructions: string | undefined;
  tools: readonly McpTool[];
  call: (tool: string, args: object, options: CallOptions) => ReturnType<McpClient['call']>;
}

export interface McpServers {
  list(directory: string): Promise<McpServerEntry[]>;
  /** Servers for a session in the folder; those that don't answer in time come later. */
  usable(directory: string): Promise<UsableServer[]>;
  save(directory: string, name: string, entry: unknown, replacing: boolean): Promise<void>;
  toggle(directory: string, name: string): Promise<void>;
  /** Connects anew; fails with the reason when that doesn't work. */
  retry(directory: string, name: string): Promise<void>;
  remove(directory: string, name: string): Promise<void>;
  signIn(directory: string, name: string): Promise<void>;
  signOut(directory: string, name: string): Promise<void>;
  enterCode(name: string, code: string | undefined): Promise<void>;
}

export const mcpServers = perHost((host: CodeHost): McpServers => {
  const settings = openServerSettings(host);
  const signIns = signInsOf(host);
  const connections = new Map<string, Connection>();
  const starts = createSerialQueue();
  const keyOf = (directory: string, name: string) => `${directory}\n${name}`;

  const signInTarget = (directory: string, name: string, { config }: StoredServer): SignInTarget | undefined =>
    config.type === 'remote' ? { directory, place: settings.place(directory), name, config } : undefined;

  const open = async (
    directory: string,
    name: string,
    server: StoredServer,
    options: { ended: () => void; signal: AbortSignal },
  ): Promise<McpClient> => {
    const { config } = server;
    const missing = missingVariable(config);
    if (missing) throw new McpError(`The environment variable ${missing} is not set. Set it and restart Varnok.`);
    if (config.type === 'local') {
      await mustBeFolder(directory);
      const command = (await programWords(config.command, directory)).map(fillIn);
      const program = { command, cwd: directory, env: fillInAll(config.env) };
      return connectMcp((listener) => startServerProgram(program, listener), { ...options, limitMs: DOWNLOAD_MS });
    }
    const target = signInTarget(directory, name, server);
    const headers = async () => {
      const token = target && (await signIns.token(target));
      return { ...fillInAll(config.headers), ...(token ? { authorization: `Bearer ${token}` } : {}) };
    };
    return connectMcp((listener) => openServerAddress({ url: fillIn(config.url), headers }, listener), options);
  };

  const signInNeeded = async (target: SignInTarget, challenge: string) => {
    // What was accepted once no longer is.
    if (await signIns.has(target)) await signIns.forget(target);
    return signIns.need(target, challenge);
  };

  const connect = (directory: string, name: string, server: StoredServer): Connection => {
    const now = Date.now();
    const connection: Connection = {
      directory,
      name,
      status: 'pending',
      ready: Promise.resolve(),
      closing: new AbortController(),
      since: now,
      used: now,
    };
    const ended = () => {
      if (connection.status !== 'connected') return;
      // One that keeps ending is a failure, not something to start over and over.
      connection.status = 'failed';
      connection.failure = 'The server has ended.';
      if (Date.now() - connection.since > RETRY_MS) connection.since = 0;
    };
    const fail = async (error: unknown) => {
      const challenge = error instanceof McpError ? error.about.challenge : undefined;
      const target = signInTarget(directory, name, server);
      const refused = challenge !== undefined && target !== undefined;
      const needed = refused ? await signInNeeded(target, challenge).catch(() => undefined) : undefined;
      // Not before all is known: nobody asks again about a server that has failed.
      connection.failure = refused ? 'It refuses the access key in its settings.' : messageOf(error);
      connection.status = needed ?? 'failed';
    };
    const { signal } = connection.closing;
    const key = keyOf(directory, name);
    // A program that was told to end while it unpacked itself puts its files in order first.
    connection.ready = starts
      .run(key, () => open(directory, name, server, { ended, signal }))
      .then((client) => {
        connection.client = client;
        connection.status = 'connected';
        if (connections.get(key) !== connection) void client.close();
      }, fail);
    connections.set(key, connection);
    return connection;
  };

  const close = async (connection: Connection) => {
    const key = keyOf(connection.directory, connection.name);
    if (connections.get(key) === connection) connections.delete(key);
    connection.closing.abort(new McpError('The connection was closed.'));
    await connection.client?.close();
  };
  /** Closes a server's connections in the project and all its worktrees. */
  const closeAll = async (directory: string, name: string) => {
    const place = settings.place(directory);
    const same = [...connections.values()].filter(
      (each) => each.name === name && settings.place(each.directory) === place,
    );
    await Promise.all(same.map(close));
  };

  /** The connection to use now, a new one when there is none worth keeping. */
  const connectionTo = (directory: string, name: string, server: StoredServer): Connection => {
    const known = connections.get(keyOf(directory, name));
    const old = known?.status === 'failed' && Date.now() - known.since > RETRY_MS;
    if (known && !old) return Object.assign(known, { used: Date.now() });
    if (known) void close(known);
    return connect(directory, name, server);
  };
  const enabled = async (directory: string) => {
    const servers = (await settings.list(directory)).filter(([, { config }]) => !config.disabled);
    return servers.map(([name, server]) => ({ name, server, at: connectionTo(directory, name, server) }));
  };
  const within = async (limitMs: number, task: Promise<void>) => {
    const stop = new AbortController();
    await Promise.race([task, wait(limitMs, undefined, { signal: stop.signal }).catch(() => {})]);
    stop.abort();
  };
  const waitFor = (found: Awaited<ReturnType<typeof enabled>>) =>
    Promise.all(
      found.map(async ({ at }) => {
        // Each is waited for once, not again with every step of an agent.
        if (at.status === 'pending') await within(at.since + WAIT_MS - Date.now(), at.ready);
        // The last call may have added some.
        if (at.client?.reading) await within(WAIT_MS, at.client.reading);
      }),
    );

  const sweep = setInterval(() => {
    for (const each of connections.values()) if (Date.now() - each.used > IDLE_MS) void close(each);
  }, IDLE_MS / 5).unref();
  host.atEnd(async () => {
    clearInterval(sweep);
    await Promise.all([...connections.values()].map(close));
  });

  const reconnect = async (directory: string, name: string): Promise<Connection> => {
    await closeAll(directory, name);
    const connection = connect(directory, name, await settings.get(directory, name));
    await within(PATIENCE_MS, connection.ready);
    return connection;
  };
  const target = async (directory: string, name: string): Promise<SignInTarget> => {
    const found = signInTarget(directory, name, await settings.get(directory, name));
    if (!found) throw new Error(`“${name}” runs on this computer and has no sign-in.`);
    return found;
  };

  return {
    async list(directory) {
      const connected = new Map((await enabled(directory)).map(({ name, at }) => [name, at]));
      const servers = await settings.list(directory);
      return Promise.all(
        servers.map(async ([name, server]): Promise<McpServerEntry> => {
          const { config, policy } = server;
          const signIn = signInTarget(directory, name, server);
          const missing = missingVariable(config);
          const at = connected.get(name);
          return {
            name,
            config,
            policy,
            status: config.disabled ? 'disabled' : (at?.status ?? 'pending'),
            ...(at?.status === 'failed' && at.failure ? { failure: at.failure } : {}),
            ...(missing ? { missingVariable: missing } : {}),
            ...(signIn && (await signIns.has(signIn)) ? { oauth: true } : {}),
          };
        }),
      );
    },
    async usable(directory) {
      const found = await enabled(directory);
      await waitFor(found);
      return found.flatMap(({ name, at }) => {
        if (at.status !== 'connected' || !at.client) return [];
        const call: UsableServer['call'] = async (tool, args, options) => {
          // The user may have changed it while they were asked, and then it starts anew.
          const current = await settings.get(directory, name);
          if (current.config.disabled) throw new McpError('The user turned this server off.');
          const now = connectionTo(directory, name, current);
          await within(PATIENCE_MS, now.ready);
          if (!now.client) throw new McpError('The server is not connected.');
          try {
            return await now.client.call(tool, args, options);
          } catch (error) {
            if (!(error instanceof McpError)) throw error;
            // The next use finds out what the user has to do.
            if (error.about.challenge !== undefined) await close(now);
            if (!error.about.forgotten) throw error;
            // Of several calls the first to fail connects anew for all. The old connection ends with its last call.
            const newest = connections.get(keyOf(directory, name));
            const again = newest && newest !== now ? newest : connect(directory, name, current);
            await within(PATIENCE_MS, again.ready);
            if (!again.client) throw error;
            return again.client.call(tool, args, options);
          }
        };
        const { tools, instructions } = at.client;
        const policy = async () => (await settings.get(directory, name)).policy;
        return [{ name, policy, instructions, tools, call }];
      });
    },
    async save(directory, name, entry, replacing) {
      await settings.save(directory, name, entry, replacing);
      await closeAll(directory, name);
    },
    async toggle(directory, name) {
      await settings.change(directory, name, ({ config, policy }) => ({
        config: { ...config, disabled: !config.disabled },
        policy,
      }));
      await closeAll(directory, name);
    },
    async retry(directory, name) {
      const { status, failure } = await reconnect(directory, name);
      if (status === 'failed') throw new Error(`“${name}” can’t be connected. ${failure}`);
    },
    async remove(directory, name) {
      const signIn = signInTarget(directory, name, await settings.get(directory, name));
      await settings.change(directory, name, () => undefined);
      if (signIn) await signIns.forget(signIn);
      await closeAll(directory, name);
    },
    async signIn(directory, name) {
      const page = await signIns.begin(await target(directory, name), (isSignedIn) => {
        if (isSignedIn) reconnect(directory, name).catch(() => {});
      });
      host.emit('mcp.signIn', { directory, name, ...page } satisfies McpSignIn);
      // The desktop opens encrypted addresses only; this one stays on the computer.
      if (page.url.startsWith('http:')) await openPage(host, page.url);
    },
    async signOut(directory, name) {
      await signIns.forget(await target(directory, name));
      await closeAll(directory, name);
    },
    enterCode: (name, code) => signIns.enterCode(name, code),
  };
});

const named = v.object({ ...folder.entries, name: v.string() });

export const mcpMethods = {
  'mcp.list': method(folder, ({ directory }, host) => mcpServers(host).list(directory)),
  'mcp.save': method(
    // Whoever edits a server says so with any value that isn't empty.
    v.object({ ...named.entries, entry: v.string(), replacing: v.optional(v.unknown()) }),
    ({ directory, name, entry, replacing }, host) =>
      mcpServers(host).save(directory, name, parseEntry(entry), Boolean(replacing)),
  ),
  'mcp.toggle': method(named, ({ directory, name }, host) => mcpServers(host).toggle(directory, name)),
  'mcp.retry': method(named, ({ directory, name }, host) => mcpServers(host).retry(directory, name)),
  'mcp.remove': method(named, ({ directory, name }, host) => mcpServers(host).remove(directory, name)),
  'mcp.signIn': method(named, ({ directory, name }, host) => mcpServers(host).signIn(directory, name)),
  'mcp.logout': method(named, ({ directory, name }, host) => mcpServers(host).signOut(directory, name)),
  'mcp.signInCode': method(v.object({ name: v.string(), code: optional(v.string()) }), ({ name, code }, host) =>
    mcpServers(host).enterCode(name, code),
  ),
} satisfies MethodGroup;
