import { access } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { McpServerConfig } from '@varnok/desktop/shared/code-records';
import { permissionRules } from '@varnok/desktop/shared/session-records';
import * as v from 'valibot';
import type { CodeHost } from '../host/code-host';
import { folderKey } from '../host/folders';
import { programEnvironment } from '../tools/started-programs';
import { storedValue } from './stored-value';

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

/** Ends what is said of settings that were copied from elsewhere, where they have another form. */
const EXAMPLE = 'Use this form: {"config": {"type": "local", "command": ["npx", "-y", "…"]}}';

const localServer = v.looseObject({
  type: v.literal('local'),
  command: v.pipe(
    v.array(v.string(), `Enter the command as a list of texts. ${EXAMPLE}`),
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
  tools: v.optional(v.record(v.string(), v.picklist(permissionRules))),
});
const entry = v.object({
  config: v.variant('type', [localServer, remoteServer], `The “type” of a server is “local” or “remote”. ${EXAMPLE}`),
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

const storedServers = v.record(v.string(), v.record(v.string(), v.unknown()));

export function openServerSettings(host: CodeHost): ServerSettings {
  const stored = storedValue(join(host.paths.config, 'mcp-servers.json'), storedServers, {});
  const place = (directory: string) =>
    folderKey(host.workspaces.isInternal(directory) ? host.workspaces.draft : host.folders.projectOf(directory));
  const serversOf = async (directory: string) => (await stored.read())[place(directory)] ?? {};
  const write = (directory: string, make: (old: Record<string, unknown>) => Record<string, unknown>) =>
    stored.change((all) => ({ ...all, [place(directory)]: make(all[place(directory)] ?? {}) }));
  const get = async (directory: string, wanted: string) => {
    const servers = await serversOf(directory);
    const server = Object.hasOwn(servers, wanted) ? readServer(servers[wanted]) : undefined;
    if (!server) throw new Error(`There is no server “${wanted}” any more.`);
    return server;
  };
  return {
    place,
    get,
    async list(directory) {
      // One damaged server doesn't cost the others.
      return Object.entries(await serversOf(directory)).flatMap(([key, value]): [string, StoredServer][] => {
        const server = readServer(value);
        return server ? [[key, server]] : [];
      });
    },
    async save(directory, given, value, replacing) {
      const key = read(name, given);
      const { config, policy: rules } = read(entry, value);
      await write(directory, (servers) => {
        const old = Object.hasOwn(servers, key) ? readServer(servers[key]) : undefined;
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
  const own = /[.}]$/.test(issue.message);
  throw new Error(
    own ? issue.message : `The setting “${path ?? 'config'}” is missing or has the wrong form. ${EXAMPLE}`,
  );
}

/** An entry as its user wrote it. */
export function parseEntry(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error(`The settings are no valid JSON. ${EXAMPLE}`);
  }
}

function readServer(value: unknown): StoredServer | undefined {
  const { success, output } = v.safeParse(entry, value);
  return success ? { config: output.config, policy: output.policy ?? {} } : undefined;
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

/** The words of a command as a shell would see them, without anything else a shell does. */
export function splitCommand(command: string): string[] {
  const words = command.match(/(?:[^\s"']+|"[^"]*"|'[^']*')+/g) ?? [];
  return words.map((word) => word.replace(/"([^"]*)"|'([^']*)'/g, '$1$2'));
}

/** Program and arguments. Many write all of it in one line, which is no program then, unless its name has blanks. */
export async function programWords(command: readonly string[], directory: string): Promise<readonly string[]> {
  const [line = '', ...others] = command;
  if (others.length > 0 || !/\s/.test(line.trim())) return command;
  const isProgram = await access(resolve(directory, fillIn(line))).then(
    () => true,
    () => false,
  );
  return isProgram ? command : splitCommand(line);
}
