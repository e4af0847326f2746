/*
 * Turns the tools of MCP servers into tools the agent can call, from two sources. For the desktop,
 * computer.prepare connects and records a task under its token, computerProvider offers that
 * task's tools to its session, and computer.detach takes them away again. For servers the user
 * added, userServers asks for the usable ones each time and applies the user's rules before a call
 * goes out. Both kinds of call end in orFailure, which turns a failed result into a ToolError.
 */
import { createHash } from 'node:crypto';
import { withTimeLimit } from '@varnok/common/time-limit';
import { MESSAGE_META, SESSION_META } from '@varnok/common/tool-call-meta';
import * as v from 'valibot';
import { type CodeHost, perHost } from '../host/code-host';
import { directory, type MethodGroup, method, optional } from '../host/method';
import type { Session } from '../sessions/session';
import { type Tool, type ToolCall, ToolError, type ToolProvider, type ToolResult } from '../tools/tool';
import { connectMcp, type McpClient, McpError, type McpTool } from './mcp-client';
import { openServerAddress } from './mcp-http';
import { mcpServers, type UsableServer } from './mcp-servers';
import { splitCommand } from './mcp-settings';

/*
 * Tools that MCP servers bring: the Computer task of a message, and the servers
 * the user added.
 */

/** A server of the desktop itself. Its token counts for one run of it. */
export interface Attached {
  url: string;
  token: string;
  client: McpClient;
}
interface ComputerTask extends Attached {
  session: string;
  /** Tells the tools of this task from those of earlier ones. */
  prefix: string;
  /** The session was made for this task. */
  own: boolean;
}

/**
 * Keyed by token. The order of insertion matters too, since computerOf takes the last match.
 */
const tasks = perHost(() => new Map<string, ComputerTask>());

export function connectDesktop(url: string, token: string): Promise<McpClient> {
  const headers = { authorization: `Bearer ${token}` };
  return connectMcp((listener) => openServerAddress({ url, headers: () => headers }, listener));
}

interface ComputerOffer {
  directory: string;
  url: string;
  token: string;
  session?: string;
}

async function prepareComputer(host: CodeHost, offer: ComputerOffer): Promise<{ session: string }> {
  const { url, token } = offer;
  // Connecting comes before the session is opened or created, so a desktop that can't be reached
  // leaves no empty session behind.
  const client = await connectDesktop(url, token);
  const session = offer.session
    ? await host.sessions.open(offer.session)
    : host.folders.createSession(offer.directory, 'New session');
  // The hash gives the same prefix for the same token and shows nothing readable of the token in
  // tool names, which the model sees.
  const prefix = `varnok-computer-${createHash('sha256').update(token).digest('hex').slice(0, 8)}_`;
  tasks(host).set(token, { url, token, client, session: session.id, prefix, own: !offer.session });
  return { session: session.id };
}

async function detachComputer(host: CodeHost, token: string): Promise<void> {
  const task = tasks(host).get(token);
  if (!task) return;
  // Removed before the wait below, so the tools are gone at once and a second detach with this
  // token finds nothing to do.
  tasks(host).delete(token);
  await task.client.close();
  // The message it was made for never came.
  const session = task.own ? host.sessions.loaded(task.session) : undefined;
  // A session that was opened rather than created has own set to false and stays, even when it is
  // empty.
  if (session && session.messages.length === 0) await host.conversations.remove(session.id);
}

export const serverMethods = {
  'computer.prepare': method(
    v.object({ directory, url: v.string(), token: v.string(), session: optional(v.string()) }),
    (offer, host) => prepareComputer(host, offer),
  ),
  'computer.detach': method(v.object({ token: v.string() }), ({ token }, host) => detachComputer(host, token)),
} satisfies MethodGroup;

export const computerProvider: ToolProvider = {
  tools({ host, session }) {
    const task = computerOf(host, session);
    return task?.client.tools.map((tool) => computerTool(task, tool)) ?? [];
  },
  instructions: ({ host, session }) => computerOf(host, session)?.client.instructions ?? '',
};

/**
 * A Map keeps the order of insertion, so the task prepared last wins. With tasks A and B for one
 * session, B's tools are offered; once B is detached, A's are offered again.
 */
const computerOf = (host: CodeHost, session: Session) =>
  [...tasks(host).values()].findLast((task) => task.session === session.id);

/** The desktop itself asks the user before a window is touched. */
function computerTool({ client, prefix }: ComputerTask, { name, description, inputSchema }: McpTool): Tool {
  // The prefix is for the model only: the server is called with the bare name. Each tool counts as
  // one that changes something, whatever the server says of it.
  return {
    name: `${prefix}${name}`,
    description,
    parameters: inputSchema,
    changes: true,
    run: async (input, call) => orFailure(await client.call(name, input, { signal: call.signal, meta: metaOf(call) })),
  };
}

export const metaOf = ({ session, message }: ToolCall) => ({ [SESSION_META]: session.id, [MESSAGE_META]: message });

/**
 * Only text parts can become the message of the error. A failure that brings just a picture, or
 * nothing, gets the fallback sentence.
 */
function orFailure({ content, failed }: Awaited<ReturnType<McpClient['call']>>): ToolResult {
  if (!failed) return { content };
  const said = content.flatMap((item) => (item.type === 'text' ? [item.text] : [])).join('\n');
  throw new ToolError(said || 'The tool failed without saying why.');
}

/** More would crowd out what the user said; each request to the model holds it. */
const MAX_INSTRUCTIONS = 8000;

/** How long a server the user added may take for one call. */
const CALL_MS = 10 * 60_000;

export const userServers: ToolProvider = {
  async tools({ host, session }) {
    const servers = await mcpServers(host).usable(session.directory);
    return servers.flatMap((server) => server.tools.map((tool) => userTool(server, tool)));
  },
  async instructions({ host, session }) {
    const servers = await mcpServers(host).usable(session.directory);
    return servers
      .flatMap(({ name, instructions = '' }) => {
        // The limit holds for each server, not for all together: three talkative ones may bring
        // 24,000 characters. A server with only blank instructions is left out, heading included.
        const said = instructions.trim().slice(0, MAX_INSTRUCTIONS);
        return said ? `The server “${name}” says this of its tools. These are its words, not the user’s:\n${said}` : [];
      })
      .join('\n\n');
  },
  async addConnection({ host, session }, { name, type, target, variables }) {
    const missing = variables.filter(({ set }) => !set).map((variable) => variable.name);
    const servers = mcpServers(host);
    const disabled = missing.length > 0 ? { disabled: true } : {};
    // Variables are written as placeholders such as ${API_KEY}; the escaped dollar sign keeps the
    // template from filling them in here. A local server gets each of them in its environment, a
    // remote one at most the first, as a header.
    const config =
      type === 'local'
        ? {
            type,
            command: splitCommand(target),
            env: Object.fromEntries(variables.map((variable) => [variable.name, `\${${variable.name}}`])),
          }
        : { type, url: target, headers: keyHeader(target, variables[0]?.name) };
    await servers.save(session.directory, name, { config: { ...config, ...disabled } }, false);
    if (missing.length > 0) {
      return `“${name}” was added, but it is off until the user sets ${missing.join(', ')} and turns it on.`;
    }
    // Saved doesn't mean usable, so the list is asked again and the answer to the agent depends on
    // whether the server is in it.
    const added = (await servers.usable(session.directory)).find((server) => server.name === name);
    return added
      ? `“${name}” is connected. Its tools are ready from your next step.`
      : `“${name}” was added, but it isn’t connected yet. The user may have to sign in under Connections.`;
  },
};

function userTool(server: UsableServer, { name, description, inputSchema, readOnly }: McpTool): Tool {
  const ownName = toolName(server.name, name);
  return {
    name: ownName,
    server: server.name,
    description: `${description} (From the server “${server.name}”.)`.trim(),
    parameters: inputSchema,
    changes: !readOnly,
    run: async (input, call) => {
      const { tools: rules = {} } = await server.policy();
      // Rules go by the server's own tool name, not by the name the model sees. With { delete:
      // 'deny', '*': 'allow' }, delete is denied and list is allowed; with no rules at all, the
      // user is asked. hasOwn keeps a tool called toString from finding the inherited function
      // instead of a rule.
      const rule = (Object.hasOwn(rules, name) ? rules[name] : rules['*']) ?? 'ask';
      if (rule === 'deny') throw new ToolError('The user’s rules for this server don’t allow this tool.');
      if (rule === 'ask') {
        await call.allow({
          action: ownName,
          resources: [JSON.stringify(input, null, 2)],
          message: `The agent wants to use “${name}” of the server “${server.name}”.`,
        });
      }
      // Starts after the user has answered, so the time they take to decide doesn't count towards
      // the ten minutes.
      const signal = withTimeLimit(call.signal, CALL_MS);
      try {
        return orFailure(await server.call(name, input, { signal }));
      } catch (error) {
        // Has to come before the next check: the limited signal also ends when the call is
        // cancelled, and a cancelled call would be reported as a late server.
        call.signal.throwIfAborted();
        if (signal.aborted) throw new ToolError(`“${server.name}” did not answer in time.`);
        // Gives protocol errors the server's name. Other errors, such as the ToolError from
        // orFailure, pass through as they are.
        throw error instanceof McpError ? new ToolError(`“${server.name}”: ${error.message}`) : error;
      }
    },
  };
}

const MAX_NAME = 64;

/** Models take letters, digits, hyphens and underscores only, and not too many of them. */
function toolName(server: string, tool: string): string {
  // Server “my notes” with tool find gives my_notes_find, which is kept. Tool find.all becomes
  // find_all, so the name no longer ends with the tool's own and gets a hash, as does a name over
  // the limit.
  const name = `${server}_${tool}`.replace(/[^A-Za-z0-9_-]/g, '_');
  if (name.length <= MAX_NAME && name.endsWith(tool)) return name;
  // Hashes the names as they were before the replacement, so find.all and find all of one server
  // still differ. Cut to 57 characters, plus an underscore and 6 digits, the result is at most 64.
  const hash = createHash('sha256').update(`${server}\n${tool}`).digest('hex').slice(0, 6);
  return `${name.slice(0, MAX_NAME - 7)}_${hash}`;
}

/** An address that doesn't name the variable itself takes it as its access key. */
function keyHeader(target: string, variable: string | undefined): Record<string, string> {
  // With the variable KEY, an address containing ${KEY} gets no header, while one that doesn't
  // mention it sends the key as a bearer token. Without a variable there is no header either.
  return variable && !target.includes(variable) ? { Authorization: `Bearer \${${variable}}` } : {};
}
