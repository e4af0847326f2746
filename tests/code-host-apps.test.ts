import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ScriptedStep } from '@varnok/code-cli/agent/scripted-model';
import type { BrowserCommand, BrowserOutcome } from '@varnok/desktop/shared/code-protocol';
import type { AppCapabilities, AppRecord, AppSignInLink, SendReply } from '@varnok/desktop/shared/code-records';
import { expect, test } from 'vitest';
import { AUTO, type CodeHostProcess, type HostOptions, messageId } from './support/code-host';
import { startMcpServer } from './support/mcp-server';
import { atOnce, folder, startHost, tools } from './support/test-hosts';

function start(steps: ScriptedStep[], options: HostOptions = {}): Promise<CodeHostProcess> {
  const script = { turns: [{ steps: atOnce(steps) }] };
  const env = { VARNOK_CODE_RELEASE: folder, VARNOK_DESKTOP_BROWSER_LOG: join(folder, 'browser.log'), ...options.env };
  return startHost({ script, ...options, env });
}
const allow = async (host: CodeHostProcess, session: string, action: string) => {
  const { view } = await host.until(session, (now) => now.view.permissions[0]?.action === action);
  const [permission] = view.permissions;
  await host.call('session.reply', { directory: folder, session, id: permission?.id, decision: 'once' });
  return permission;
};

test('an app from sign-in to its end: refused, allowed, used by the agent, taken away, disconnected', async () => {
  const [read, write] = ['varnok-apps_read_action', 'varnok-apps_w-run_action'];
  const create = { app: 'taskboard', action: 'TASKBOARD_CREATE_TASK', arguments: { title: '<b>Mend the mast</b>' } };
  const list = { app: 'taskboard', action: 'TASKBOARD_LIST_TASKS' };
  const host = await start([
    {
      calls: [
        { tool: 'varnok-apps_find_actions' },
        { tool: read, input: create },
        { tool: write, input: create },
        { tool: read, input: list },
        { tool: read, input: { ...list, action: 'TASKBOARD_SING' } },
      ],
    },
    // Its question holds the agent until the access is taken away.
    { calls: [{ tool: 'shell', input: { command: 'true' } }] },
    { calls: [{ tool: read, input: list }] },
    {},
  ]);
  const at = { directory: folder, id: 'taskboard' };
  const app = async () => (await host.call<AppRecord[]>('apps.catalog', at)).find(({ id }) => id === 'taskboard');
  const connect = async (answer: string) => {
    const link = await host.call<AppSignInLink>('apps.connect', { ...at, reconnect: false });
    await host.call('apps.open', { directory: folder, url: link.url });
    expect(await readFile(join(folder, 'browser.log'), 'utf8')).toContain(link.url);
    expect(await (await fetch(link.url)).text()).toContain('Let Varnok Code use your task board?');
    const attempt = { ...at, attempt: link.id };
    expect(await host.call('apps.status', attempt)).toBe('connecting');
    const page = answer && (await fetch(link.url, { method: 'POST', body: new URLSearchParams({ answer }) }));
    return { attempt, board: page ? page.url : '' };
  };
  expect(await app()).toMatchObject({ status: 'available' });
  expect(await host.call('apps.capabilities', at)).toMatchObject({
    count: 4,
    canRead: true,
    canWrite: true,
  } satisfies Partial<AppCapabilities>);
  const refused = await connect('refuse');
  expect(await host.call('apps.status', refused.attempt)).toBe('cancelled');
  const left = await connect('');
  expect(await app()).toMatchObject({ status: 'connecting' });
  expect(await host.call('apps.cancel', left.attempt)).toBe('cancelled');
  await expect(host.call('apps.open', { directory: folder, url: 'https://example.com/' })).rejects.toThrow('over');

  const message = {
    directory: folder,
    session: null,
    id: messageId(),
    choice: AUTO,
    text: '[@Task board](varnok://app/taskboard)',
    apps: ['taskboard'],
  };
  expect(await host.call<SendReply>('session.send', message)).toEqual({
    appIssue: { app: 'taskboard', message: 'Task board is not connected yet. Connect it, then send your message.' },
  });
  const { attempt, board } = await connect('allow');
  await expect.poll(() => host.call('apps.status', attempt)).toBe('connected');
  expect(await host.call<AppRecord[]>('apps.list', at)).toMatchObject([{ accountLabel: 'On this computer' }]);

  const { session = '' } = await host.call<SendReply>('session.send', message);
  expect(await allow(host, session, write)).toMatchObject({
    varnokApp: { id: 'taskboard', name: 'Task board', accountLabel: 'On this computer' },
  });
  await host.until(session, (now) => tools(now)[4]?.state.status === 'error');
  expect(await (await fetch(board)).text()).toContain('&lt;b&gt;Mend the mast&lt;/b&gt;');
  // Another name for this computer would let foreign pages in.
  expect((await fetch(board.replace('127.0.0.1', 'localhost'))).status).toBe(404);
  await fetch(board, { method: 'POST', body: new URLSearchParams({ revoke: 'all' }) });
  await allow(host, session, 'shell');
  const [found, wrong, created, listed, unknown, , expired] = tools(await host.rest(session));
  expect(found?.state.content).toContain('TASKBOARD_DELETE_TASK');
  expect(wrong?.state.error?.message).toContain('changes something');
  expect(created?.state).toMatchObject({ status: 'completed', content: expect.stringContaining('Mend the mast') });
  expect(listed?.state.content).toContain('Mend the mast');
  expect(unknown?.state.error?.message).toContain('{"varnokAppFailure":"action_unavailable"}');
  expect(expired?.state.error?.message).toContain('{"varnokAppFailure":"expired"}');
  expect(await app()).toMatchObject({ status: 'needs_attention' });
  await host.call('apps.disconnect', at);
  expect(await app()).toMatchObject({ status: 'available' });
});

test('apps in every state, and a catalog that can’t be reached', async () => {
  const catalog = join(folder, 'apps.json');
  const states = ['available', 'connecting', 'connected', 'needs_attention'];
  await writeFile(catalog, JSON.stringify({ apps: states.map((status) => ({ id: status, name: status, status })) }));
  const host = await start([], { env: { VARNOK_APP_CATALOG: catalog } });
  const all = await host.call<AppRecord[]>('apps.catalog', { directory: folder });
  expect(all.slice(-4).map(({ status }) => status)).toEqual(states);
  const issue = (apps: string[]) => host.call('conversations.checkDraftApp', { text: '', apps, app: apps[0] });
  expect(await issue(['connected'])).toBeNull();
  expect(await issue(['connected', 'needs_attention'])).toMatchObject({ appIssue: { app: 'needs_attention' } });
  await writeFile(catalog, '{"unavailable": true}');
  await expect(host.call('apps.catalog', { directory: folder })).rejects.toThrow(
    /^Apps aren’t available right now. Try again later.$/,
  );
});

test('a service with an MCP server is an app: signed in to once, used, asked before it changes something', async () => {
  const server = await startMcpServer({ signIn: 'open' });
  const catalog = join(folder, 'apps.json');
  const tides = { id: 'tides', name: 'Tides', description: 'High and low water', address: server.url };
  await writeFile(catalog, JSON.stringify({ apps: [tides] }));
  const [read, write] = ['varnok-apps_read_action', 'varnok-apps_w-run_action'];
  const run = (tool: string, action: string, input: object) => ({
    tool,
    input: { app: 'tides', action, arguments: input },
  });
  const host = await start(
    [
      {
        calls: [
          { tool: 'varnok-apps_find_actions' },
          run(read, 'TIDES_ECHO', { height: 2 }),
          run(read, 'TIDES_FAIL', {}),
          run(write, 'TIDES_FAIL', {}),
        ],
      },
      { calls: [run(write, 'TIDES_SLOW', {})] },
      {},
    ],
    { env: { VARNOK_APP_CATALOG: catalog } },
  );
  const at = { directory: folder, id: 'tides' };
  const app = async () => (await host.call<AppRecord[]>('apps.catalog', at)).find(({ id }) => id === 'tides');
  expect(await app()).toMatchObject({ status: 'available' });
  const link = await host.call<AppSignInLink>('apps.connect', { ...at, reconnect: false });
  // The service sends the browser back to the host.
  expect(await (await fetch(link.url)).text()).toContain('You are signed in');
  await expect.poll(() => host.call('apps.status', { ...at, attempt: link.id })).toBe('connected');
  expect(await host.call<AppCapabilities>('apps.capabilities', at)).toMatchObject({ canWrite: true });

  const session = await host.send(folder, 'How high is the tide?');
  const first = await allow(host, session, write);
  // The next question may come at once.
  await host.until(session, ({ view }) => view.permissions[0]?.id !== first?.id);
  await allow(host, session, write);
  // It breaks off in the middle of something.
  await expect.poll(() => server.working()).toBe(1);
  await server.close();
  const [found, echoed, refused, failed, lost] = tools(await host.rest(session));
  expect(lost?.state.error?.message).toMatch(/^\{"varnokAppFailure":"uncertain"\} .*look before you try again/);
  expect(found?.state.content).toContain('TIDES_ECHO');
  expect(echoed?.state.content).toContain('"height":2');
  expect(refused?.state.error?.message).toContain('changes something');
  expect(failed?.state.error?.message).toBe('The tide is too high.');

  // It stays connected while the service is away.
  expect(await app()).toMatchObject({ status: 'connected' });
});

/** Answers commands as the desktop does; the tab is on the given page. */
function playDesktop(host: CodeHostProcess, answer: (command: BrowserCommand) => BrowserOutcome | undefined) {
  const commands: BrowserCommand[] = [];
  let read = 0;
  const timer = setInterval(() => {
    for (const { event, data } of host.events.slice(read)) {
      const { connection, requestID, command } = (data ?? {}) as {
        connection: string;
        requestID: string;
        command: BrowserCommand;
      };
      const to = { directory: folder, connection };
      if (event === 'browser.attached')
        void host.call('browser.state', { ...to, state: { tabs: [], focusedTabID: null } });
      if (event !== 'browser.command') continue;
      commands.push(command);
      const outcome = answer(command);
      if (outcome) void host.call('browser.result', { ...to, requestID, outcome });
    }
    read = host.events.length;
  }, 5);
  return { commands, stop: () => clearInterval(timer) };
}

test('the agent uses the browser tabs, asked once for each site and about each script', async () => {
  const action = (tool: string, input: object) => ({ tool: `browser.${tool}`, input: { tabID: 't1', ...input } });
  const execute = (...actions: object[]) => ({ tool: 'execute', input: { description: 'Try the page', actions } });
  const host = await start([
    {
      calls: [
        execute(
          action('navigate', { url: 'http://localhost:5173/' }),
          action('snapshot', {}),
          action('screenshot', {}),
        ),
        execute(
          action('evaluate', { tabID: 'empty', script: 'fetch("//a.test")' }),
          action('evaluate', { script: '1' }),
        ),
        execute(action('click', { ref: '@e1' }), action('console', {})),
        execute(action('sing', {})),
      ],
    },
    {},
  ]);
  const success = (value: unknown, files: object[] = []) =>
    ({ type: 'success', result: { value, files } }) as BrowserOutcome;
  const desktop = playDesktop(host, ({ action: { type, tabID }, inspect }) => {
    if (inspect && tabID === 'empty') return success({ resources: ['about:blank'], key: 'empty:1' });
    if (inspect) return success({ resources: ['http://localhost:5173/app'], key: 't1:4' });
    if (type === 'snapshot') return success({ tab: { id: 't1' }, content: '@e1 [button] "Go"', truncated: false });
    if (type === 'screenshot')
      return success({}, [{ id: 'f', name: 'screenshot.png', mime: 'image/png', data: 'AAAA' }]);
    if (type === 'click') return { type: 'failure', code: 'stale_ref', message: 'Element ref is stale.' };
    return success(null);
  });
  const session = await host.send(folder, 'Does it work?');
  expect(await allow(host, session, 'the browser on localhost:5173')).toMatchObject({
    message:
      'In this conversation the agent can then read pages of localhost:5173, and click and type there, until you change its permissions or quit Varnok.',
  });
  const script = 'this script in the browser';
  const first = await allow(host, session, script);
  expect(first).toMatchObject({ resources: ['fetch("//a.test")'] });
  await host.until(session, ({ view }) => view.permissions[0]?.id !== first?.id);
  expect(await allow(host, session, script)).toMatchObject({ resources: ['1'] });
  const [seen, ran, clicked, sung] = tools(await host.rest(session));
  desktop.stop();
  expect(ran?.state.status).toBe('completed');
  expect(seen?.state).toMatchObject({
    status: 'completed',
    metadata: { toolCalls: [{ tool: 'browser.navigate', status: 'completed' }, {}, {}] },
  });
  expect(JSON.stringify(seen?.state.content)).toContain('data:image/png;base64,AAAA');
  expect(clicked?.state).toMatchObject({ status: 'error', error: { message: 'browser.click: Element ref is stale.' } });
  expect(sung?.state.error?.message).toContain('no browser action “browser.sing”');
  expect(desktop.commands.at(-1)).toMatchObject({ action: { type: 'click', tabID: 't1', ref: '@e1' }, generation: 4 });
});

test.each([
  // Browsers leave out line breaks in an address.
  ['navigate', { url: 'fi\nle:///project/page.html#s3cret' }, 'fi\nle:///project/page.html#s3cret'],
  // A page whose script has put another in its place.
  ['fill', { ref: '@e1', text: 's3cret' }, 'blob:null/1'],
])('secrets that a page of the project could pass on are asked about once (%s)', async (tool, input, asked) => {
  const step = (tool: string, input: object) => ({
    calls: [{ tool: 'execute', input: { description: 'Fill in', actions: [{ tool: `browser.${tool}`, input }] } }],
  });
  const host = await start([
    step('preview', { path: 'page.html' }),
    step('navigate', { tabID: 't1', url: 'file:///project/page.html' }),
    step(tool, { tabID: 't1', ...input }),
    step('fill', { tabID: 't1', ref: '@e1', text: 's3cret' }),
    {},
  ]);
  const desktop = playDesktop(host, ({ inspect }) => ({
    type: 'success',
    result: { value: inspect ? { resources: ['blob:null/1'], key: 't1:1' } : null, files: [] },
  }));
  const session = await host.send(folder, 'Fill it in');
  expect(await allow(host, session, 'the pages of this project')).toMatchObject({
    resources: [asked],
    message:
      'In this conversation the agent can then open this project’s pages and type into them, until you change its permissions or quit Varnok. They can send data to any site.',
  });
  expect(tools(await host.rest(session)).map(({ state }) => state.status)).toEqual(Array(4).fill('completed'));
  desktop.stop();
});

test('without a desktop that listens, the browser says so, and a stop ends the waiting', async () => {
  const host = await start([{ calls: [{ tool: 'execute', input: { actions: [{ tool: 'browser.tabs.list' }] } }] }, {}]);
  const session = await host.send(folder, 'Look');
  await host.until(session, (now) => tools(now)[0]?.state.status === 'running');
  await host.call('session.interrupt', { directory: folder, session });
  expect((await host.rest(session)).view.messages[0]).toMatchObject({ outcome: 'interrupted' });
});

test('the updater learns whether tasks run, and nobody else does', async () => {
  const host = await start([{ wait: 60_000 }]);
  const file = join(host.home, 'state/service.json');
  const { control, password } = JSON.parse(await readFile(file, 'utf8'));
  const ask = (path: string, method = 'GET', key = password) =>
    fetch(control + path, { method, headers: { authorization: `Bearer ${key}` } });
  expect((await ask('/v1/info', 'GET', 'guess')).status).toBe(401);
  expect(await (await ask('/v1/info')).json()).toEqual({ running: 0, clients: 1 });
  await host.send(folder, 'Long');
  expect(await (await ask('/v1/info')).json()).toEqual({ running: 1, clients: 1 });
  expect((await ask('/v1/stop', 'POST')).ok).toBe(true);
  await expect.poll(() => host.process.exitCode).toBe(0);
  await expect(readFile(file)).rejects.toThrow('ENOENT');
});
