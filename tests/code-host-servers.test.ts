import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { ScriptedStep } from '@varnok/code-cli/agent/scripted-model';
import type { CanvasToolDelta } from '@varnok/desktop/shared/code-protocol';
import type { McpServerEntry, McpSignIn } from '@varnok/desktop/shared/code-records';
import type { CodeViewEvent, ToolPart } from '@varnok/desktop/shared/session-records';
import { afterEach, expect, test } from 'vitest';
import type { CodeHostProcess, HostOptions } from './support/code-host';
import { startMcpServer, type TestMcpServer } from './support/mcp-server';
import { running } from './support/running-programs';
import { atOnce, folder, startHost, tools } from './support/test-hosts';

const servers: TestMcpServer[] = [];
afterEach(async () => {
  for (const server of servers.splice(0)) await server.close();
});

const start = (turns: ScriptedStep[][], options: HostOptions = {}): Promise<CodeHostProcess> =>
  startHost({ script: { turns: turns.map((steps) => ({ steps: atOnce(steps) })) }, ...options });
async function startServer(options?: Parameters<typeof startMcpServer>[0]): Promise<TestMcpServer> {
  const server = await startMcpServer(options);
  servers.push(server);
  return server;
}

const program = fileURLToPath(new URL('./support/mcp-program.js', import.meta.url));
const said = ({ state }: ToolPart) => JSON.stringify(state.content ?? state.error);

const save = (host: CodeHostProcess, name: string, config: object, more: object = {}) =>
  host.call('mcp.save', { directory: folder, name, entry: JSON.stringify({ config, ...more }), replacing: false });
const list = (host: CodeHostProcess) => host.call<McpServerEntry[]>('mcp.list', { directory: folder });
/** The list once all have settled but the one that never answers. */
const settled = async (host: CodeHostProcess) => {
  await expect
    .poll(async () => (await list(host)).filter(({ name, status }) => status === 'pending' && name !== 'silent'))
    .toEqual([]);
  return list(host);
};
/** Answers the next question; one that was answered may still be in the latest view. */
const answered = new Set<string>();
const allow = async (host: CodeHostProcess, session: string) => {
  const open = (now: CodeViewEvent) => now.view.permissions.find(({ id }) => !answered.has(id));
  const permission = open(await host.until(session, (now) => open(now) !== undefined));
  answered.add(permission?.id ?? '');
  await host.call('session.reply', { directory: folder, session, id: permission?.id, decision: 'once' });
  return permission;
};

test('a server that runs as a program: its tools, the question before each use, its end', async () => {
  const steps: ScriptedStep[] = [
    { calls: [{ tool: 'tides_echo', input: { place: 'Emden' } }] },
    { calls: [{ tool: 'tides_fail' }, { tool: 'tides_picture' }] },
    { calls: [{ tool: 'tides_slow' }] },
  ];
  const host = await start([steps], { env: { TIDE_SECRET: 's3cret', VARNOK_MODEL_KEY: 'sk-model' } });
  // The key's value stays in the environment; the settings only name it.
  const config = { type: 'local', command: [process.execPath, program], env: { TIDE_KEY: 'key-${TIDE_SECRET}' } };
  await save(host, 'tides', config, { policy: { tools: { fail: 'allow', '*': 'ask' } } });
  // It is there from the first moment, and nobody waits for it.
  expect(await list(host)).toMatchObject([{ name: 'tides', status: 'pending' }]);
  expect(await settled(host)).toMatchObject([
    { name: 'tides', status: 'connected', config, policy: { tools: { fail: 'allow' } } },
  ]);

  const session = await host.send(folder, 'When is high tide?');
  const permission = await allow(host, session);
  expect(permission).toMatchObject({
    action: 'tides_echo',
    resources: ['{\n  "place": "Emden"\n}'],
    message: 'The agent wants to use “echo” of the server “tides”.',
  });
  // Allowed by the server's rules, so the next question is about the picture.
  expect(await allow(host, session)).toMatchObject({ action: 'tides_picture' });
  await allow(host, session);
  const working = await host.until(session, (now) => tools(now).length === 4 && now.view.permissions.length === 0);
  const [echo, fail, picture] = tools(working);
  expect(echo && JSON.parse((echo.state.content as { text: string }[])[0]?.text ?? '')).toEqual({
    place: 'Emden',
    folder,
    key: 'key-s3cret',
  });
  expect(fail?.state).toMatchObject({ status: 'error', error: { message: 'The tide is too high.' } });
  expect(picture?.state.content).toMatchObject([
    { type: 'file', uri: expect.stringMatching(/^data:image\/png;base64,iVB/) },
  ]);
  await host.call('session.interrupt', { directory: folder, session });
  await host.rest(session);
  expect(await readFile(join(host.home, 'config/mcp-servers.json'), 'utf8')).not.toContain('s3cret');
  expect(running('sleep 91.75', folder)).toBe(1);
  await host.end();
  expect(running('sleep 91.75', folder)).toBe(0);
});

test('a server that is changed while the user is asked is called as it is now', async () => {
  const host = await start([[{ calls: [{ tool: 'tides_echo' }] }, {}]]);
  const config = { type: 'local', command: [process.execPath, program] };
  await save(host, 'tides', config);
  const session = await host.send(folder, 'When is high tide?');
  await host.until(session, ({ view }) => view.permissions.length > 0);
  const entry = JSON.stringify({ config: { ...config, env: { TIDE_KEY: 'new' } } });
  await host.call('mcp.save', { directory: folder, name: 'tides', entry, replacing: true });
  await allow(host, session);
  expect(said(tools(await host.rest(session))[0] as ToolPart)).toContain('new');
});

test('servers in every state, and what the user does about each', async () => {
  const open = await startServer({ json: true });
  const host = await start([]);
  await save(host, 'open', { type: 'remote', url: open.url });
  await save(host, 'gone', { type: 'remote', url: 'http://127.0.0.1:9/mcp' });
  // In one line, as people write it.
  await save(host, 'broken', { type: 'local', command: [`"${process.execPath}" "${program}" --fail`] });
  await save(host, 'unset', { type: 'remote', url: open.url, headers: { 'x-key': '${TIDE_UNSET}' } });
  await save(host, 'silent', { type: 'local', command: ['sleep', '60'] });
  await save(host, 'off', { type: 'remote', url: open.url, disabled: true });
  await save(host, 'members', { type: 'remote', url: (await startServer({ signIn: 'open' })).url });
  await save(host, 'strict', { type: 'remote', url: (await startServer({ signIn: 'registered' })).url });
  expect((await settled(host)).map(({ name, status, missingVariable }) => [name, status, missingVariable])).toEqual([
    ['open', 'connected', undefined],
    ['gone', 'failed', undefined],
    ['broken', 'failed', undefined],
    ['unset', 'failed', 'TIDE_UNSET'],
    ['silent', 'pending', undefined],
    ['off', 'disabled', undefined],
    ['members', 'needs_auth', undefined],
    ['strict', 'needs_client_registration', undefined],
  ]);
  expect((await list(host)).find(({ name }) => name === 'broken')?.failure).toContain('No such account: 7');
  const on = (name: string) => ({ directory: folder, name });
  await expect(host.call('mcp.retry', on('gone'))).rejects.toThrow(
    '“gone” can’t be connected. 127.0.0.1:9 can’t be reached.',
  );
  await expect(host.call('mcp.retry', on('broken'))).rejects.toThrow('No such account: 7');
  await expect(host.call('mcp.retry', on('unset'))).rejects.toThrow('TIDE_UNSET is not set');
  await expect(host.call('mcp.signIn', on('strict'))).rejects.toThrow('only registered applications');
  await host.call('mcp.toggle', on('off'));
  await host.call('mcp.toggle', on('open'));
  await host.call('mcp.remove', on('gone'));
  const after = new Map((await settled(host)).map(({ name, status }) => [name, status]));
  expect([after.get('off'), after.get('open'), after.has('gone')]).toEqual(['connected', 'disabled', false]);

  // What can't be saved says why.
  const refused: [string, object, string][] = [
    ['open', { type: 'remote', url: open.url }, 'already'],
    ['7up', { type: 'remote', url: open.url }, 'lower-case'],
    ['varnok-apps', { type: 'remote', url: open.url }, 'taken'],
    ['new', { type: 'remote', url: 'file:///etc/passwd' }, 'https://'],
    ['new', { type: 'local', command: [] }, 'Enter the command'],
    ['new', { type: 'local', command: 'npx', args: ['-y', 'tides'] }, '"command": ["npx", "-y", "…"]'],
    ['new', { type: 'other' }, '“local” or “remote”'],
    // As it stands in many a server's own description.
    ['new', { command: 'npx', args: ['-y', 'tides'] }, '{"config": {"type": "local", "command": ["npx", "-y", "…"]}}'],
  ];
  for (const [name, config, reason] of refused) await expect(save(host, name, config)).rejects.toThrow(reason);
});

test('signing in with the browser, by a pasted code, and out again', async () => {
  const server = await startServer({ signIn: 'open' });
  const browser = { VARNOK_CODE_RELEASE: folder, VARNOK_DESKTOP_BROWSER_LOG: join(folder, 'browser.log') };
  const host = await start([[{ calls: [{ tool: 'members_echo' }] }, {}]], { env: browser });
  await save(host, 'members', { type: 'remote', url: server.url });
  const members = { directory: folder, name: 'members' };
  const signIns = () => host.events.flatMap(({ event, data }) => (event === 'mcp.signIn' ? [data as McpSignIn] : []));
  const entry = async () => (await settled(host))[0];
  expect(await entry()).toMatchObject({ status: 'needs_auth' });

  await host.call('mcp.signIn', members);
  expect(signIns()[0]).toMatchObject({ ...members, mode: 'browser' });
  const page = await fetch(signIns()[0]?.url ?? '');
  expect(await page.text()).toContain('Varnok can use “members” now.');
  await expect.poll(entry).toMatchObject({ status: 'connected', oauth: true });

  // A token that ends soon is renewed on the way, and a server that forgot us is asked anew.
  server.forget();
  const session = await host.send(folder, 'Say it');
  await allow(host, session);
  expect(said(tools(await host.rest(session))[0] as ToolPart)).toContain('folder');

  await host.call('mcp.logout', members);
  expect(await entry()).not.toHaveProperty('oauth');
  const oauth = { clientId: 'registered-by-hand', redirectUrl: 'https://example.com/code' };
  await host.call('mcp.save', {
    ...members,
    replacing: true,
    entry: JSON.stringify({ config: { type: 'remote', url: server.url, oauth } }),
  });
  await host.call('mcp.signIn', members);
  const byCode = signIns()[1];
  expect(byCode).toMatchObject({ mode: 'code', instructions: expect.stringContaining('paste') });
  const shown = await fetch(byCode?.url ?? '', { redirect: 'manual' });
  await host.call('mcp.signInCode', { name: 'members', code: shown.headers.get('location') });
  await expect.poll(entry).toMatchObject({ status: 'connected', oauth: true });
  // A closed panel ends an attempt; its code counts no more.
  await host.call('mcp.signIn', members);
  await host.call('mcp.signInCode', { name: 'members' });
  await expect(host.call('mcp.signInCode', { name: 'members', code: 'x' })).rejects.toThrow('Start it again');
});

test('conversations that call at once all reach a server that has forgotten us', async () => {
  const server = await startServer();
  const turns: ScriptedStep[][] = Array.from({ length: 3 }, () => [{ calls: [{ tool: 'tides_echo' }] }, {}]);
  const host = await start(turns);
  await save(host, 'tides', { type: 'remote', url: server.url }, { policy: { tools: { '*': 'allow' } } });
  await settled(host);
  server.forget();
  const sessions = await Promise.all(turns.map(() => host.send(folder, 'When is high tide?')));
  const views = await Promise.all(sessions.map((session) => host.rest(session)));
  expect(views.flatMap(tools).map(({ state }) => state.status)).toEqual(Array(3).fill('completed'));
});

test('a rule for a server’s tool counts as it is when the tool is called', async () => {
  const server = await startServer();
  const ask = { tool: 'question', input: { fields: [{ title: 'Which?', type: 'text' }] } };
  const host = await start([[{ calls: [ask, { tool: 'tides_echo' }] }, {}]]);
  const config = { type: 'remote', url: server.url };
  await save(host, 'tides', config, { policy: { tools: { '*': 'allow' } } });
  await settled(host);
  const session = await host.send(folder, 'When is high tide?');
  const { view } = await host.until(session, (now) => now.view.forms.length > 0);
  const entry = JSON.stringify({ config, policy: { tools: { '*': 'deny' } } });
  await host.call('mcp.save', { directory: folder, name: 'tides', entry, replacing: true });
  await host.call('session.cancelForm', { directory: folder, session, id: view.forms[0]?.id });
  expect(tools(await host.rest(session))[1]?.state.error?.message).toContain('rules for this server');
});

test('the desktop’s own servers: the canvas of a folder and a Computer task', async () => {
  const server = await startServer({ json: true });
  const sections = { sections: ['<h1>Tides</h1>'.repeat(100)] };
  const drawing = [{ tool: 'echo' }, { tool: 'canvas_write_sections', input: sections }];
  const host = await start([[{ pace: 60, calls: drawing }, {}], [{}]]);
  await host.call('canvas.attach', { directory: folder, url: server.url, token: 't0ken' });
  await expect(
    host.call('canvas.attach', { directory: folder, url: 'http://127.0.0.1:9/mcp', token: 'x' }),
  ).rejects.toThrow();
  const session = await host.send(folder, 'Draw');
  // Canvases can be undone, so nobody is asked.
  expect(said(tools(await host.rest(session))[0] as ToolPart)).toContain('folder');
  expect(server.headers()).toMatchObject({ authorization: 'Bearer t0ken' });
  // The page draws along with what the model writes.
  const deltas = host.events.flatMap(({ event, data }) =>
    event === 'canvas.tool.delta' ? [data as CanvasToolDelta] : [],
  );
  expect(JSON.parse(deltas.map(({ delta }) => delta).join(''))).toEqual(sections);
  expect([...new Set(deltas.map(({ phase }) => phase))]).toEqual(['streaming', 'ended', 'settled']);
  expect(server.headers()).not.toHaveProperty('origin');
  const undone = await host.call('session.undo', { directory: folder, session });
  expect(undone).toMatchObject({ notice: expect.stringContaining('Canvases stay') });

  const offer = { directory: folder, url: server.url, token: 'c0mputer', automatic: false };
  const task = await host.call<{ session: string }>('computer.prepare', offer);
  expect(await host.send(folder, 'Open the calculator', { computerSession: task.session })).toBe(task.session);
  expect((await host.rest(task.session)).view.session?.title).toBe('Open the calculator');
  await host.call('computer.detach', { directory: folder, token: 'c0mputer' });
  // A task whose message never comes leaves no session behind.
  const unused = await host.call<{ session: string }>('computer.prepare', { ...offer, token: 'again' });
  await host.call('computer.detach', { directory: folder, token: 'again' });
  const rows = await host.call<{ id: string }[]>('conversations.list');
  expect(rows.map(({ id }) => id)).not.toContain(unused.session);
});

test('a connection the agent proposes and the user adds', async () => {
  const proposal = {
    name: 'tides',
    type: 'local',
    target: `"${process.execPath}" "${program}"`,
    reason: 'It knows the tides.',
  };
  const missing = { name: 'stars', type: 'remote', target: 'https://example.com/mcp', variables: ['STAR_KEY'] };
  const host = await start([
    [
      { calls: [{ tool: 'propose_connection', input: proposal }] },
      { calls: [{ tool: 'propose_connection', input: missing }] },
      {},
    ],
  ]);
  const session = await host.send(folder, 'Connect');
  for (const name of ['tides', 'stars']) {
    const { view } = await host.until(session, (now) => JSON.stringify(now.view.forms).includes(`"name":"${name}"`));
    await host.call('session.replyForm', {
      directory: folder,
      session,
      id: view.forms[0]?.id,
      answer: { decision: 'add' },
    });
  }
  const [first, second] = tools(await host.rest(session));
  expect(first?.state.content).toContain('“tides” is connected');
  expect(second?.state.content).toContain('off until the user sets STAR_KEY');
  expect(await settled(host)).toMatchObject([
    { name: 'tides', status: 'connected' },
    { name: 'stars', config: { disabled: true, headers: { Authorization: 'Bearer ${STAR_KEY}' } } },
  ]);
});
