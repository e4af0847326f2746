import { randomUUID } from 'node:crypto';
import { withTimeLimit } from '@varnok/common/time-limit';
import type { AgentBrowserState, BrowserCommand, BrowserOutcome } from '@varnok/desktop/shared/code-protocol';
import type { ToolContent } from '@varnok/desktop/shared/session-records';
import { isRecord, messageOf } from '@varnok/desktop/shared/values';
import * as v from 'valibot';
import { type CodeHost, perHost } from '../host/code-host';
import { directory, folderSession, type MethodGroup, method } from '../host/method';
import { type Tool, type ToolCall, ToolError, type ToolProvider, type ToolResult } from './tool';

/*
 * The browser tabs beside the conversation. The desktop runs them; commands and
 * their outcomes pass as an event and a request. A connection stands for one
 * session and is made at its first use, or when the page shows the session.
 */

interface Connection {
  id: string;
  directory: string;
  session: string;
  /** What the desktop last told of the folder's tabs; its first word shows that it listens. */
  state?: AgentBrowserState;
  heard: (() => void)[];
}

const LISTEN_MS = 5000;
const ANSWER_MS = 45_000;

const connections = perHost(() => ({
  bySession: new Map<string, Connection>(),
  waiting: new Map<string, (outcome: BrowserOutcome) => void>(),
}));

function attach(host: CodeHost, folder: string, session: string): Connection {
  const { bySession } = connections(host);
  const known = bySession.get(session);
  if (known && known.directory !== folder) detach(host, session);
  // The desktop tells every connection of a folder about each change of its tabs.
  const working = new Set(host.work.running().map(({ id }) => id));
  for (const other of bySession.values()) {
    const rests = other.session !== session && !working.has(other.session);
    if (rests && other.directory === folder) detach(host, other.session);
  }
  const connection =
    known?.directory === folder ? known : { id: `browser_${randomUUID()}`, directory: folder, session, heard: [] };
  bySession.set(session, connection);
  host.emit('browser.attached', { directory: folder, connection: connection.id, session });
  return connection;
}

function detach(host: CodeHost, session: string): void {
  const { bySession } = connections(host);
  const known = bySession.get(session);
  bySession.delete(session);
  if (known) host.emit('browser.detached', { directory: known.directory, connection: known.id });
}

const outcome = v.variant('type', [
  v.object({
    type: v.literal('success'),
    result: v.object({
      value: v.unknown(),
      files: v.array(v.object({ id: v.string(), name: v.string(), mime: v.string(), data: v.string() })),
    }),
  }),
  v.object({ type: v.literal('failure'), code: v.string(), message: v.string() }),
]);
const tab = v.object({
  id: v.string(),
  url: v.string(),
  title: v.string(),
  loading: v.boolean(),
  loadError: v.optional(v.string()),
  canGoBack: v.boolean(),
  canGoForward: v.boolean(),
  generation: v.number(),
});
const state = v.object({ tabs: v.array(tab), focusedTabID: v.nullable(v.string()) });

export const browserMethods = {
  'browser.attach': method(folderSession, (params, host) => void attach(host, params.directory, params.session)),
  'browser.detach': method(v.object({ directory, session: v.optional(v.string(), '') }), (params, host) =>
    detach(host, params.session),
  ),
  'browser.state': method(v.object({ connection: v.string(), state }), (params, host) => {
    const found = [...connections(host).bySession.values()].find(({ id }) => id === params.connection);
    if (!found) return;
    found.state = params.state;
    for (const tell of found.heard.splice(0)) tell();
  }),
  'browser.result': method(v.object({ requestID: v.string(), outcome }), (params, host) =>
    connections(host).waiting.get(params.requestID)?.(params.outcome),
  ),
} satisfies MethodGroup;

/** The session's connection, once the desktop listens to it. */
async function connected({ host, session, signal }: ToolCall): Promise<Connection> {
  // Tabs show who uses them and let the user stop it; a subagent works for its parent.
  const id = session.records.parent ?? session.id;
  const known = connections(host).bySession.get(id);
  const connection = known?.directory === session.directory ? known : attach(host, session.directory, id);
  if (!connection.state) {
    await waitFor<void>(LISTEN_MS, signal, (resolve) => void connection.heard.push(resolve)).catch((error: unknown) => {
      signal.throwIfAborted();
      throw new ToolError('The built-in browser is not available here.', { cause: error });
    });
  }
  return connection;
}

function waitFor<T>(limit: number, signal: AbortSignal, begin: (resolve: (value: T) => void) => void): Promise<T> {
  return new Promise((resolve, reject) => {
    signal.throwIfAborted();
    const both = withTimeLimit(signal, limit);
    both.addEventListener('abort', () => reject(both.reason), { once: true });
    begin(resolve);
  });
}

async function command(call: ToolCall, connection: Connection, sent: BrowserCommand) {
  const { host, signal } = call;
  const { waiting } = connections(host);
  const requestID = randomUUID();
  const { timeoutMs } = sent.action;
  const limit = ANSWER_MS + (typeof timeoutMs === 'number' ? timeoutMs : 0);
  try {
    const answer = await waitFor<BrowserOutcome>(limit, signal, (resolve) => {
      waiting.set(requestID, resolve);
      const { id, directory: folder } = connection;
      host.emit('browser.command', { directory: folder, connection: id, requestID, command: sent });
    });
    if (answer.type === 'failure') throw new ToolError(answer.message);
    return answer.result;
  } catch (error) {
    signal.throwIfAborted();
    throw error instanceof ToolError ? error : new ToolError('The browser did not answer in time.');
  } finally {
    waiting.delete(requestID);
  }
}

/** What the agent can do, and what to give for it. Those of `LOOKING` change nothing on a page. */
const LOOKING: Record<string, string> = {
  'tabs.list': '{}: all tabs with their tabID',
  'tabs.open': '{url, focus?}: the url with http:// or https://, such as http://localhost:5173',
  'tabs.focus': '{tabID}',
  'tabs.close': '{tabID}',
  preview: '{path}: a file of the project as a page',
  navigate: '{tabID, url}: with http:// or https:// too',
  back: '{tabID}',
  forward: '{tabID}',
  reload: '{tabID}',
  stop: '{tabID}',
  frames: '{tabID}',
  snapshot: '{tabID, depth?, ref?}: the page as an outline, with a ref like @e12 for each control',
  find: '{tabID, text}: only the lines of a new outline that hold the text; refs of earlier outlines end',
  wait: '{tabID, condition: "load" | "text" | "gone", text?, timeoutMs?}',
  screenshot: '{tabID, ref?, fullPage?, format?, maxWidth?}: needs the tab on screen',
  console: '{tabID, level?, limit?}',
};
const ACTING: Record<string, string> = {
  click: '{tabID, ref, button?, count?, modifiers?}',
  hover: '{tabID, ref}',
  fill: '{tabID, ref, text}',
  fill_form: '{tabID, fields: [{type: "text" | "select" | "check", ref, value?, values?, checked?}]}',
  select: '{tabID, ref, values}: values of options, not their labels',
  check: '{tabID, ref, checked}',
  press: '{tabID, key}: such as Enter or Control+a',
  scroll: '{tabID, deltaX?, deltaY?}',
  evaluate: '{tabID, script, ref?}: an expression, or with a ref a function whose `this` is the element',
  dialog:
    '{tabID, action: "get" | "accept" | "dismiss", promptText?}: an open dialog holds the page up, and answers of other actions tell of it',
};

const PREFIX = 'browser.';

function browserTool(actions: Record<string, string>): Tool {
  const names = Object.keys(actions).map((name) => PREFIX + name);
  return {
    name: 'execute',
    description:
      'Use the browser tabs the user sees beside this conversation: open pages, read them, try out what you built. ' +
      'Actions run in order and stop at the first that fails. Take a snapshot before you use refs, and again after ' +
      `the page has changed. Actions and their input:\n${Object.entries(actions)
        .map(([name, input]) => `${PREFIX}${name} ${input}`)
        .join('\n')}`,
    parameters: {
      type: 'object',
      required: ['description', 'actions'],
      properties: {
        description: { type: 'string', description: 'What this is for, in a few words for the user' },
        actions: {
          type: 'array',
          minItems: 1,
          items: {
            type: 'object',
            required: ['tool'],
            properties: { tool: { type: 'string', enum: names }, input: { type: 'object' } },
          },
        },
      },
    },
    run: ({ actions: given }, call) => runActions(given, names, call),
  };
}

/** After these, somebody who names no tab means another one than before. */
const OTHER_IN_FRONT = new Set(['preview', 'tabs.focus', 'tabs.close']);

async function runActions(given: unknown, names: readonly string[], call: ToolCall): Promise<ToolResult> {
  const steps = (Array.isArray(given) ? given : []).map((step: unknown) => {
    const { tool, input } = isRecord(step) ? step : {};
    const name = names.find((each) => each === tool);
    if (!name) throw new ToolError(`There is no browser action “${String(tool)}”. Use one of: ${names.join(', ')}.`);
    return { name, action: { ...(isRecord(input) ? input : {}), type: name.slice(PREFIX.length) } };
  });
  if (steps.length === 0) throw new ToolError('Give at least one action.');
  const connection = await connected(call);
  const content: ToolContent[] = [];
  const toolCalls: { tool: string; status: string }[] = [];
  /** Tab of the actions that name none: the one that this call has opened, else the one in front. */
  let tabID: string | undefined;
  for (const { name, action } of steps) {
    const shown = { tool: name, status: 'running' };
    toolCalls.push(shown);
    call.progress({ metadata: { toolCalls: structuredClone(toolCalls) } });
    try {
      const { value, files } = await runAction(call, connection, tabID === undefined ? action : { tabID, ...action });
      if (action.type === 'tabs.open' && isRecord(value) && typeof value.id === 'string') tabID = value.id;
      else if (OTHER_IN_FRONT.has(action.type)) tabID = undefined;
      shown.status = 'completed';
      content.push({ type: 'text', text: `${name}: ${describe(value)}` });
      for (const file of files)
        content.push({ type: 'file', uri: `data:${file.mime};base64,${file.data}`, name: file.name });
    } catch (error) {
      call.signal.throwIfAborted();
      const before = content.flatMap((item) => (item.type === 'text' ? [item.text] : []));
      throw new ToolError([...before, `${name}: ${messageOf(error)}`].join('\n\n'));
    }
  }
  return { content, metadata: { toolCalls } };
}

/** Outlines are text already; everything else is told as it came. */
function describe(value: unknown): string {
  if (!isRecord(value) || typeof value.content !== 'string') return JSON.stringify(value);
  const { content, truncated, ...rest } = value;
  return `${JSON.stringify(rest)}\n${content}${truncated === true ? '\n(The page goes on.)' : ''}`;
}

/** Needs nobody's leave: it neither reads nor touches what a page shows. */
const FREE = new Set(['tabs.list', 'tabs.focus', 'tabs.close', 'stop']);

/** What was written since into a page of the project is opened by these. */
const LOADING = new Set(['reload', 'back', 'forward']);

async function runAction(call: ToolCall, connection: Connection, action: BrowserCommand['action']) {
  const { type, url } = action;
  if (FREE.has(type)) return command(call, connection, { action });
  if (type === 'preview') {
    if (writesUnasked(call)) await allowPages(call, connection, String(action.path));
    return command(call, connection, { action });
  }
  if (type === 'tabs.open' || type === 'navigate') {
    if (typeof url === 'string') {
      await allowSite(call, connection, url);
      if (isProjectPage(url) && (tellsPage(url) || writesUnasked(call))) await allowPages(call, connection, url);
    }
    return command(call, connection, { action });
  }
  // Where the tab is now, and which document that was, so that nothing else is read or touched.
  const { value } = await command(call, connection, { action, inspect: true });
  const { resources, key } = isRecord(value) ? value : {};
  const [address] = Array.isArray(resources) ? resources : [];
  if (typeof address === 'string') await allowSite(call, connection, address);
  if (type === 'evaluate') await allowScript(call, action.script);
  else if (typeof address === 'string' && isProjectPage(address)) {
    if (type in ACTING || (LOADING.has(type) && writesUnasked(call))) await allowPages(call, connection, address);
  }
  if (typeof key !== 'string') return command(call, connection, { action });
  const end = key.lastIndexOf(':');
  const generation = Number(key.slice(end + 1));
  const pinned = { ...action, tabID: key.slice(0, end) };
  return command(call, connection, { action: pinned, ...(Number.isInteger(generation) ? { generation } : {}) });
}

/** Asks once for each site; the user may be signed in there. */
async function allowSite(call: ToolCall, connection: Connection, address: string): Promise<void> {
  // Also of a page that a script of the site has made, whose address begins with "blob:".
  const origin = URL.canParse(address) ? new URL(address).origin : '';
  // Empty tabs, and files of the project.
  if (!/^https?:/.test(origin)) return;
  const { host: site } = new URL(origin);
  await allowInConversation(call, connection, origin, {
    action: `the browser on ${site}`,
    resources: [address],
    message: `In this conversation the agent can then read pages of ${site}, and click and type there, ${UNTIL}.`,
  });
}

/** Whether nobody sees what the agent writes into a page before it is opened, and sends what stands there. */
function writesUnasked({ host, session }: ToolCall): boolean {
  const { permissions, project, directory: own } = session.records;
  if (permissions.mode === 'custom' && permissions.custom.edit === 'allow') return true;
  const home = project ?? own;
  return host.rules.list().some((rule) => rule.action === 'edit' && (rule.directory ?? home) === home);
}

/** A file, or what its script has put in its place. */
const isProjectPage = (address: string) =>
  URL.canParse(address) && new URL(address).origin === 'null' && new URL(address).protocol !== 'about:';

/** Whether the address gives a page something to read: its scripts see all that follows the path. */
function tellsPage(address: string): boolean {
  const { search, hash } = new URL(address);
  return search !== '' || hash !== '';
}

/** Asks for each script: it reaches every site, also from an empty tab, for which nobody is asked. */
function allowScript(call: ToolCall, script: unknown): Promise<void> {
  const message = 'A script can read the page in this tab, and send data to any site.';
  return call.allow({ action: 'this script in the browser', resources: [String(script)], message }, true);
}

/** A project may come from anywhere, and its pages send what they are told to any site. */
function allowPages(call: ToolCall, connection: Connection, address: string): Promise<void> {
  return allowInConversation(call, connection, 'pages', {
    action: 'the pages of this project',
    resources: [address],
    message:
      `In this conversation the agent can then open this project’s pages and type into them, ${UNTIL}. ` +
      'They can send data to any site.',
  });
}

/** So long the conversation keeps what was allowed. */
const UNTIL = 'until you change its permissions or quit Varnok';

async function allowInConversation(
  call: ToolCall,
  { session }: Connection,
  key: string,
  request: Parameters<ToolCall['allow']>[0],
): Promise<void> {
  const { forConversation } = call.host.rules;
  if (forConversation.get(session)?.has(key)) return;
  // Other actions of the call may be done.
  await call.allow(request, true);
  forConversation.set(session, new Set(forConversation.get(session)).add(key));
}

const forWork = browserTool({ ...LOOKING, ...ACTING });
const forPlans = browserTool(LOOKING);

export const browserProvider: ToolProvider = {
  tools: ({ session }) => [session.records.mode === 'plan' ? forPlans : forWork],
};
