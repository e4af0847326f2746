import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { McpServerConfig } from '@varnok/desktop/shared/code-records';
import * as v from 'valibot';
import type { CodeHost } from '../host/code-host';
import { folderKey } from '../host/projects';
import { saveJson } from '../shared/atomic-file';
import { createSerialQueue } from '../shared/serial-queue';
import { programEnvironment } from '../tools/started-programs';

/*
 * The servers a user added, for each project folder. Settings may name
 * environment variables as ${NAME}, so that no secret has to stand in them.
 */

const texts = v.record(v.string(), v.string());
const webAddress = v.pipe(
  v.string(),
  v.check((url) => /^https?:\/\//i.test(url), 'The address of a server begins with https:// or http://.'),
);
const name = v.pipe(
  v.string(),
  v.regex(/^[a-z][a-z0-9-]{0,47}$/, 'A server’s name has lower-case letters, digits and hyphens.'),
  // Their tools have words and rights of their own.
  v.check((text) => !/^(varnok|canvas)/.test(text), 'Names that begin with “varnok” or “canvas” are taken.'),
);

const localServer = v.looseObject({
  type: v.literal('local'),
  command: v.pipe(
    v.array(v.string(), 'Enter the command as a list of texts.'),
    v.check(([program]) => Boolean(program?.trim()), 'Enter the command that starts the server.'),
  ),
  /** Further variables of the program. */
  env: v.optional(texts),
  disabled: v.optional(v.boolean()),
});
const remoteServer = v.looseObject({
  type: v.literal('remote'),
  url: webAddress,
  headers: v.optional(texts),
  /** For servers where applications have to be registered by hand. */
  oauth: v.optional(
    v.object({
      clientId: v.string(),
      clientSecret: v.optional(v.string()),
      scope: v.optional(v.string()),
      /** A page of the service that shows the user a code to paste. */
      redirectUrl: v.optional(webAddress),
    }),
  ),
  disabled: v.optional(v.boolean()),
});
const policy = v.looseObject({
  /** What calls of a tool need, by its name; "*" stands for all others. Without a rule the user is asked. */
  tools: v.optional(v.record(v.string(), v.picklist(['ask', 'allow', 'deny']))),
});
const entry = v.object({
  config: v.variant('type', [localServer, remoteServer], 'The “type” of a server is “local” or “remote”.'),
  policy: v.optional(policy),
});

export type RemoteServer = v.InferOutput<typeof remoteServer>;
export interface StoredServer {
  config: v.InferOutput<typeof localServer> | RemoteServer;
  policy: v.InferOutput<typeof policy>;
}

export interface ServerSettings {
  /** One text for all folders that share a list: a project and its worktrees, and all conversations without one. */
  place(directory: string): string;
  list(directory: string): Promise<[name: string, server: StoredServer][]>;
  /** The server, or a sentence that it is gone. */
  get(directory: string, name: string): Promise<StoredServer>;
  save(directory: string, name: string, entry: unknown, replacing: boolean): Promise<void>;
  /** Undefined removes the server. */
  change(directory: string, name: string, make: (old: StoredServer) => StoredServer | undefined): Promise<void>;
}

type Stored = Record<string, Record<string, StoredServer>>;

export function openServerSettings(host: CodeHost): ServerSettings {
  const file = join(host.paths.config, 'mcp-servers.json');
  const writes = createSerialQueue();
  let loaded: Promise<Stored> | undefined;
  const load = () => {
    loaded ??= readStored(file);
    return loaded;
  };
  const place = (directory: string) =>
    folderKey(host.workspaces.isInternal(directory) ? host.workspaces.draft : host.folders.projectOf(directory));
  const serversOf = async (directory: string) => (await load())[place(directory)] ?? {};
  const write = (directory: string, make: (old: Record<string, StoredServer>) => Record<string, StoredServer>) =>
    writes.run(file, async () => {
      const all = await load();
      const next = { ...all, [place(directory)]: make(all[place(directory)] ?? {}) };
      await saveJson(file, next);
      loaded = Promise.resolve(next);
    });
  const get = async (directory: string, wanted: string) => {
    const servers = await serversOf(directory);
    const server = Object.hasOwn(servers, wanted) ? servers[wanted] : undefined;
    if (!server) throw new Error(`There is no server “${wanted}” any more.`);
    return server;
  };
  return {
    place,
    get,
    list: async (directory) => Object.entries(await serversOf(directory)),
    async save(directory, given, value, replacing) {
      const key = read(name, given);
      const { config, policy: rules } = read(entry, value);
      await write(directory, (servers) => {
        const old = Object.hasOwn(servers, key) ? servers[key] : undefined;
        if (old && !replacing) throw new Error(`There is a server “${key}” already. Choose another name.`);
        return { ...servers, [key]: { config, policy: rules ?? old?.policy ?? {} } };
      });
    },
    async change(directory, wanted, make) {
      const next = make(await get(directory, wanted));
      await write(directory, ({ [wanted]: _, ...others }) => (next ? { ...others, [wanted]: next } : others));
    },
  };
}

function read<Entry extends v.GenericSchema>(schema: Entry, value: unknown): v.InferOutput<Entry> {
  const { success, output, issues } = v.safeParse(schema, value);
  if (success) return output;
  const [issue] = issues;
  const path = v.getDotPath(issue);
  const own = issue.message.endsWith('.');
  throw new Error(own ? issue.message : `The setting “${path ?? 'config'}” is missing or has the wrong form.`);
}

/** One damaged server doesn't cost the others. */
async function readStored(file: string): Promise<Stored> {
  const stored = v.safeParse(
    v.record(v.string(), v.record(v.string(), v.unknown())),
    await readFile(file, 'utf8')
      .then(JSON.parse)
      .catch(() => ({})),
  );
  if (!stored.success) return {};
  return Object.fromEntries(
    Object.entries(stored.output).map(([folder, servers]) => [
      folder,
      Object.fromEntries(
        Object.entries(servers).flatMap(([key, value]) => {
          const found = v.safeParse(entry, value);
          return found.success ? [[key, { config: found.output.config, policy: found.output.policy ?? {} }]] : [];
        }),
      ),
    ]),
  );
}

const VARIABLE = /\$\{([A-Za-z_][A-Za-z0-9_]*)\}/g;

/** The first environment variable that the settings name and nobody has set. */
export function missingVariable(config: McpServerConfig): string | undefined {
  const env = programEnvironment('');
  return [...JSON.stringify(config).matchAll(VARIABLE)].map(([, found = '']) => found).find((found) => !env[found]);
}

export function fillIn(text: string): string {
  const env = programEnvironment('');
  return text.replace(VARIABLE, (whole, found: string) => env[found] ?? whole);
}

export const fillInAll = (values: Readonly<Record<string, string>> = {}): Record<string, string> =>
  Object.fromEntries(Object.entries(values).map(([key, value]) => [key, fillIn(value)]));
