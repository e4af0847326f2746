import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { SESSION_META } from '@varnok/common/tool-call-meta';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  CASHBOOK,
  type Desktop,
  installHelper,
  installSystem,
  OWN_PROCESS,
  type TestDesktop,
  testDesktop,
} from '../../../../tests/support/windows-desktop';
import { testWindows } from '../../../../tests/support/windows-only';
import type { CodeEventName } from '../shared/code-protocol';
import type { ComputerState } from '../shared/desktop-records';
import type { CodeViewEvent } from '../shared/session-records';
import { windowsHelper } from '../windows-helper';
import type { Permission, PermissionRequest } from './permission';
import { type Computer, type ComputerTask, createComputer } from './task';

const SESSION = 'ses_1';
const MESSAGE = 'msg_1';

let folder: string;
let desktop: TestDesktop;
let computer: Computer;
let windows: ReturnType<typeof testWindows>;
/** Where the Code host would reach the task. */
let offered: { url: string; token: string };
let states: (ComputerState | null)[];
let shown: string[];
let questions: PermissionRequest[];
let remembered: Map<string, string>;
let answer: (request: PermissionRequest, signal: AbortSignal) => Promise<Permission>;
const detached = vi.fn();

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'varnok-computer-'));
  await installHelper(folder);
  desktop = await testDesktop(folder);
  vi.stubEnv('HELPER_DESKTOP', desktop.file);
  windows = testWindows(OWN_PROCESS);
  [states, shown, questions, remembered] = [[], [], [], new Map()];
  answer = async () => 'task';
  detached.mockClear();
  computer = createComputer({
    system: {
      windows,
      helper: windowsHelper({ packaged: false, folder, resources: folder }, windows),
      indicator: {
        show: async (_area, text, _paused, point) => void shown.push(point ? `${text} @${point.x},${point.y}` : text),
        clear: () => undefined,
      },
    },
    publish: (state) => states.push(state),
    key: (path) => path.toLowerCase(),
    approve: (request, signal) => {
      questions.push(request);
      return answer(request, signal);
    },
    remembered: { has: (id) => remembered.has(id), add: (id, name) => void remembered.set(id, name) },
  });
});
afterEach(async () => {
  computer.stop();
  await computer.settled();
  vi.useRealTimers();
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true });
});

const start = (more: Partial<ComputerTask> = {}) =>
  computer.start({
    directory: '/work',
    message: MESSAGE,
    automatic: false,
    call: async (method, ...[params]) => {
      if (method !== 'computer.prepare') return detached(method, params);
      offered = params as typeof offered;
      return { session: SESSION };
    },
    ...more,
  });

const post = (body: unknown, headers: Record<string, string> = {}) =>
  fetch(offered.url, {
    method: 'POST',
    headers: { authorization: `Bearer ${offered.token}`, ...headers },
    body: typeof body === 'string' ? body : JSON.stringify(body),
  });
interface Answer {
  content: { type: string; text: string }[];
  isError: boolean;
}
async function ask(name: string, args: unknown = {}, session = SESSION): Promise<Answer> {
  const params = { name, arguments: args, _meta: { [SESSION_META]: session } };
  const response = await post({ jsonrpc: '2.0', id: 1, method: 'tools/call', params });
  return (await response.json()).result;
}
const said = async (name: string, args?: unknown, session?: string) =>
  (await ask(name, args, session)).content[0]?.text ?? '';
async function listed(app: string): Promise<string> {
  const { apps } = JSON.parse(await said('list_apps', { query: app })) as { apps: { id: string }[] };
  return apps[0]?.id ?? expect.fail(`${app} is not there`);
}
const choose = async (app: string) => await said('switch_app', { window: await listed(app) });
const last = () => states.at(-1);
const bring = (app: string) =>
  desktop.change(({ windows: open }) => {
    open.unshift(
      ...open.splice(
        open.findIndex((window) => window.app === app),
        1,
      ),
    );
  });

test('strangers and broken requests get no word', async () => {
  await start();
  const request = { jsonrpc: '2.0', id: 1, method: 'ping' };
  const statuses = await Promise.all([
    post(request, { origin: 'https://example.com' }),
    post(request, { authorization: 'Bearer guess' }),
    fetch(offered.url, { headers: { authorization: `Bearer ${offered.token}` } }),
    post('x'.repeat(32_769)),
    post('{'),
    post({ ...request, id: undefined }),
    post(request),
  ]);
  expect(statuses.map(({ status }) => status)).toEqual([403, 403, 405, 413, 400, 202, 200]);
  const { token } = offered;
  computer.stop();
  await computer.settled();
  await expect(post(request)).rejects.toThrow();
  expect(detached).toHaveBeenCalledWith('computer.detach', { directory: '/work', token });
});

test('calls that make no sense are refused in words, before anything is started', async () => {
  await start({ automatic: true });
  const control = 'Choose a visible control or coordinates from the latest observation.';
  const calls: [string, unknown, string][] = [
    ['dance', {}, 'Invalid Computer action.'],
    ['observe', [], 'Invalid Computer action.'],
    ['click', { element: 0 }, control],
    ['click', { x: 10 }, control],
    ['type', { element: 1, text: 'x'.repeat(4001) }, control],
    ['scroll', { x: 1, y: 1, steps: 7 }, 'Choose window coordinates and between one and six scroll steps.'],
    ['press', { key: 'Escape' }, 'Choose a supported navigation key.'],
  ];
  for (const [name, args, sentence] of calls) expect(await said(name, args)).toBe(sentence);
  const stranger = await ask('list_apps', {}, 'ses_2');
  expect(stranger).toMatchObject({ isError: true, content: [{ text: /does not have permission/ }] });
  expect([states, computer.status()]).toEqual([[], null]);
  expect(await start({ automatic: true })).toBeNull();
  await expect(start()).rejects.toThrow('Stop the current Computer task before starting another.');
});

test('an agent works in a window while the user sees it, and waits when another is in front', async () => {
  await start();
  expect(await choose('Cashbook')).toBe('Selected Cashbook. Observe the window before acting.');
  expect(questions).toEqual([{ app: 'Cashbook', title: CASHBOOK.title, launch: false, remember: true }]);
  const { content } = await ask('observe', { screenshot: true });
  expect(JSON.parse(content[0]?.text ?? '')).toMatchObject({ window: 'Cashbook', width: 800, controls: { length: 3 } });
  expect(content[1]).toMatchObject({ type: 'image', mimeType: 'image/png' });

  await bring('Notes');
  const typing = said('type', { element: 2, text: '12.50' });
  await expect.poll(last).toMatchObject({ phase: 'paused', action: 'Bring this app to the foreground' });
  expect(windows.press('Escape')).toBe(false);
  await bring('Cashbook');
  expect(await typing).toBe('Action completed. Observe the window to verify the result.');
  expect(shown.at(-1)).toBe('Varnok · Cashbook · Entering text · Esc to stop @200,210');
  expect((await desktop.read()).windows[0]?.fields[1]?.value).toBe('12.50');
  expect(await said('type', { element: 3, text: '0' })).toBe('Password fields are unavailable.');

  expect(windows.press('Escape')).toBe(true);
  expect(last()).toBeNull();
  await computer.settled();
  expect(await start()).toBe(SESSION);
});

test('the user is asked once, and for good only about applications that can be told again', async () => {
  await start();
  answer = async () => 'deny';
  const declined = 'The user declined access to this app. Do not ask again during this task.';
  expect([await choose('Notes'), await choose('Notes')]).toEqual([declined, declined]);
  expect(questions).toMatchObject([{ app: 'Notes', remember: false }]);
  answer = async () => 'always';
  await choose('Cashbook');
  expect([...remembered]).toEqual([['window:c:\\apps\\cashbook.exe', 'Cashbook']]);
  computer.stop();
  await start();
  expect(await choose('Cashbook')).toMatch(/^Selected/);
  expect(questions).toHaveLength(2);
  const old = await listed('Notes');
  await listed('Notes');
  expect(await said('switch_app', { window: old })).toBe('List open apps before selecting one.');
  // Stopping closes the question.
  answer = (_request, signal) => new Promise((resolve) => signal.addEventListener('abort', () => resolve('deny')));
  const waiting = choose('Notes');
  await expect.poll(last).toMatchObject({ phase: 'paused', action: 'Waiting for permission' });
  computer.stopSession('/WORK', SESSION);
  expect(await waiting).toBe('Computer was stopped.');
});

test('installed applications are found and opened, but none that leads to all the rest', async () => {
  const opened = await installSystem(folder, [
    { Name: 'Cashbook', AppID: 'Cashbook.App!1' },
    { Name: 'Cash Terminal', AppID: 'Terminal' },
    { Name: 'Cash', AppID: 'a b' },
    { Name: 7 },
  ]);
  vi.stubEnv('SystemRoot', folder);
  await start();
  const { apps } = JSON.parse(await said('find_installed_apps', { query: 'CASH' }));
  expect(apps).toEqual([{ id: expect.any(String), app: 'Cashbook' }]);
  expect(await said('open_app', { app: apps[0].id })).toMatch(/^Windows was asked/);
  await expect.poll(opened).toEqual(['shell:AppsFolder\\Cashbook.App!1']);
  expect(questions).toEqual([{ app: 'Cashbook', launch: true, remember: true }]);
  await installSystem(folder, { Name: 'Only', AppID: 'Only' });
  expect(JSON.parse(await said('find_installed_apps', { query: 'only' })).apps).toHaveLength(1);
});

test('answers that make no sense fail the action, silence and broken lines the task', async () => {
  const fault = (next: Desktop['fault']) => desktop.change((open) => void (open.fault = next));
  await start();
  await choose('Cashbook');
  await fault({ action: 'observe', kind: 'answer', result: [] });
  expect(await said('observe')).toMatch(/^The answer about this window could not be read/);
  const area = CASHBOOK.area;
  await fault({ action: 'observe', kind: 'answer', result: { area, controls: [], image: 'R0lGOD' } });
  expect(await said('observe', { screenshot: true })).toContain('did not provide a screenshot');
  await fault({ action: 'observe', kind: 'nonsense' });
  expect(await said('observe')).toBe('Computer returned an invalid response.');
  expect(last()).toBeNull();

  await start();
  await fault({ action: 'windows', kind: 'die' });
  expect(await said('list_apps')).toBe('Computer was stopped.');
  await start();
  await fault({ action: 'windows', kind: 'silence' });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const silent = said('list_apps');
  await expect.poll(last).toMatchObject({ action: 'Finding apps' });
  await vi.advanceTimersByTimeAsync(6000);
  expect(await silent).toBe('The selected app did not respond in time.');
  expect(last()).toBeNull();
});

test('a window that closes is told, and another can be chosen', async () => {
  await start();
  await choose('Cashbook');
  await desktop.change((open) => void (open.windows = open.windows.filter(({ app }) => app !== 'Cashbook')));
  await expect.poll(last).toMatchObject({ action: 'The previous window closed or was minimized' });
  expect(await said('observe')).toBe('List the open apps and select a window with switch_app first.');
  expect(await choose('Notes')).toMatch(/^Selected Notes/);
});

test('a task ends with its turn, of which the agent’s host tells only what has changed', async () => {
  const view = (name: CodeEventName, id: string, type: string, session = SESSION) =>
    computer.event(name, {
      directory: '/work',
      permissions: { mode: 'default' },
      view: { status: 'ready', session: { id: session }, messages: [{ id, type }] },
    } as unknown as CodeViewEvent);
  await start();
  view('view', 'msg_0', 'idle');
  view('view.part', MESSAGE, 'user');
  view('view.part', 'msg_2', 'assistant');
  view('view.part', 'msg_3', 'idle', 'ses_2');
  expect(last()).toMatchObject({ phase: 'active' });
  view('view.part', 'msg_4', 'idle');
  expect(last()).toBeNull();
});

test('without the helper the agent hears so, and the task ends', async () => {
  await rm(join(folder, 'native'), { recursive: true });
  await start();
  expect(await said('list_apps')).toBe('The appshot helper is missing from this installation.');
  expect(last()).toBeNull();
});
