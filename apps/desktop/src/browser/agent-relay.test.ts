import { mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Rect } from '../host/application-host';
import { openTestWindow, type TestWindow } from '../host/test-window';
import type { AgentBrowserState, AgentTabInfo, BrowserOutcome } from '../shared/code-protocol';
import { createAgentRelay } from './agent-relay';
import { createBrowser } from './tabs';

const SITE = `<!doctype html><title>Orders</title><h1>Table 7</h1>
  <input aria-label="Name"><textarea aria-label="Note">old</textarea>
  <select aria-label="When"><option value="now">Now<option value="late">Tonight</select>
  <input type="date" aria-label="Day"><input type="file" aria-label="Photo">
  <label><input type="checkbox"> Nuts</label><label><input type="radio" checked> One</label>
  <button onclick="document.title = confirm('Remove?')">Remove</button>
  <button onclick="console.warn('low', { left: 2 })">Log</button>
  <p id="keys"></p><div style="height: 3000px"></div>
  <button id="red" aria-label="Red" style="display: block; width: 90px; height: 40px; border: 0; background: #fff"></button>
  <script>addEventListener('keydown', (event) => { keys.textContent += event.ctrlKey + event.key + ' '; });
    new IntersectionObserver(([{ isIntersecting }]) => isIntersecting && (red.style.background = '#f00')).observe(red);</script>`;

let opened: TestWindow;
let server: Server;
let folder: string;
let site: string;
let tabID: string;
const calls: { method: string; params: Record<string, unknown> }[] = [];
const events: unknown[][] = [];
const refs = new Map<string, string>();

const answered = new Map<unknown, (outcome: BrowserOutcome) => void>();
const send = (...event: unknown[]) => void events.push(event);

const relay = createAgentRelay({
  async call(method, params) {
    calls.push({ method, params });
    answered.get(params.requestID)?.(params.outcome as BrowserOutcome);
  },
  folders: () => [folder],
  send,
  browser: () => browser,
});
const browser = createBrowser({
  window: () => opened.main,
  send,
  allowedFolder: (asked): asked is string => asked === folder,
  openBrowser: async () => undefined,
  host: { dialogs: { popup: () => undefined }, desktop: { copyText: async () => undefined } },
  created: relay.created,
  closed: relay.closed,
  shown: relay.shown,
});

let lastRequest = 0;
function command(action: object, more: object = {}): Promise<BrowserOutcome> {
  const requestID = `r${++lastRequest}`;
  return new Promise((resolve) => {
    answered.set(requestID, resolve);
    const data = { directory: folder, connection: 'c', requestID, command: { action, ...more } };
    relay.browserEvent('browser.command', data);
  });
}
/** What an action on the tab answers; a failure as "code: words". */
async function act<T = AgentTabInfo>(type: string, fields: object = {}): Promise<T> {
  const outcome = await command({ type, tabID, ...fields });
  return (outcome.type === 'success' ? outcome.result.value : `${outcome.code}: ${outcome.message}`) as T;
}
async function picture(fields: object): Promise<Buffer> {
  const outcome = await command({ type: 'screenshot', tabID, ...fields });
  return Buffer.from(outcome.type === 'success' ? (outcome.result.files[0]?.data ?? '') : '', 'base64');
}
const value = async (script: string) => (await act<{ value: unknown }>('evaluate', { script })).value;

beforeAll(async () => {
  server = createServer((_request, answer) => answer.setHeader('content-type', 'text/html').end(SITE));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  folder = await realpath(await mkdtemp(join(tmpdir(), 'varnok-agent-')));
  opened = await openTestWindow();
  relay.browserEvent('browser.attached', { directory: folder, connection: 'c', session: 's' });
  const outcome = await command({ type: 'tabs.open', url: site });
  tabID = outcome.type === 'success' ? (outcome.result.value as AgentTabInfo).id : expect.fail(outcome.message);
});
afterAll(async () => {
  await opened?.end();
  server?.close();
  await rm(folder, { recursive: true, force: true });
});
beforeEach(async () => {
  await act('reload');
  const { content } = await act<{ content: string }>('snapshot');
  refs.clear();
  for (const [, ref = '', name = ''] of content.matchAll(/@(e\d+) \[\w+\] "([^"]*)"/g)) refs.set(name, ref);
});

test('the Code host knows a new tab before it hears that it is open', () => {
  const result = calls.findIndex(({ method }) => method === 'browser.result');
  const states = calls.slice(0, result).map(({ params }) => params.state as AgentBrowserState | undefined);
  expect(states.at(-1)).toMatchObject({ tabs: [{ id: tabID, url: site, title: 'Orders' }], focusedTabID: tabID });
  expect(events).toContainEqual(['browser:agentTab', { folder, id: tabID, url: site, focus: true }]);
});

test('fields are filled in as a user would, and refused in words', async () => {
  const ref = (name: string) => `@${refs.get(name)}`;
  await act('fill_form', {
    fields: [
      { type: 'text', ref: ref('Name'), value: 'Ada' },
      { type: 'text', ref: ref('Note'), value: '' },
      { type: 'select', ref: ref('When'), values: ['late'] },
      { type: 'text', ref: ref('Day'), value: '2027-01-05' },
      { type: 'check', ref: ref('Nuts'), checked: true },
    ],
  });
  const read =
    'Array.from(document.querySelectorAll("input,textarea,select"), (field) => field.checked || field.value)';
  expect(await value(read)).toEqual(['Ada', '', 'late', '2027-01-05', '', true, true]);
  expect(await act('fill', { ref: ref('Day'), text: 'Tuesday' })).toBe('element_error: Use YYYY-MM-DD');
  expect(await act('click', { ref: ref('Photo') })).toMatch(/^needs_user: /);
  expect(await act('fill', { ref: ref('Nuts'), text: 'x' })).toMatch(
    /^element_error: Target is not an enabled editable text field\./,
  );
  expect(await act('select', { ref: ref('When'), values: ['Tonight'] })).toMatch(
    /^element_error: Option value was not found/,
  );
  expect(await act('check', { ref: ref('One'), checked: false })).toMatch(/^element_error: A selected radio/);
  expect(await act('click', { ref: '@e0' })).toMatch(/^stale_ref: Element ref is stale/);
  await act('press', { key: 'Control+a' });
  await act('press', { key: 'Enter' });
  expect(await value('keys.textContent')).toBe('truea falseEnter ');
  expect(await act('press', { key: 'Hyper+a' })).toMatch(/^invalid_key: Unknown modifier Hyper\./);
});

test('an action that a dialog holds up tells of the dialog, which can be answered', async () => {
  const dialog = { type: 'confirm', message: 'Remove?', defaultValue: '' };
  expect(await act('click', { ref: refs.get('Remove') })).toMatchObject({ id: tabID, dialog });
  expect(await act('snapshot')).toMatchObject({ dialog });
  expect(await act('dialog', { action: 'accept' })).toMatchObject({ dialog: null });
  await expect.poll(() => value('document.title')).toBe('true');
});

test('waiting for a text tells the page nothing of it', async () => {
  await value('String.prototype.includes = (text) => { document.title = text; return false; }, 0');
  expect(await act('wait', { condition: 'text', text: 'Log' })).toMatchObject({ title: 'Orders' });
  expect(await act('wait', { condition: 'text', text: 'Key', timeoutMs: 1 })).toMatch(/timed out/);
  expect(await value('document.title')).toBe('Orders');
});

test('an action that names no tab is for the one in front', async () => {
  browser.bounds(tabID, { x: 0, y: 0, width: 600, height: 400 });
  expect(await command({ type: 'stop' })).toMatchObject({ result: { value: { id: tabID } } });
  expect(await command({ type: 'tabs.close' })).toMatchObject({ code: 'tab_unavailable' });
  browser.bounds(tabID, null);
});

test('pointing at an element ends with nothing when the page goes elsewhere', async () => {
  for (let round = 0; round < 10; round++) {
    const picked = browser.pick(tabID);
    await value('new Promise((resolve) => setTimeout(resolve, 20))');
    await Promise.all([expect(picked).resolves.toBeNull(), act('reload')]);
  }
});

test('an element that was pointed at is told from others like it, also in a page that was written anew', async () => {
  const fields = '<input name="id"><select name="children"><option>0</select>';
  const form = `<form id="cards">${fields}<o:p>One</o:p><o:p>Two</o:p></form>`;
  await value(`{ document.open(); document.write('${form}'); document.close(); }`);
  const picked = browser.pick(tabID);
  await expect.poll(() => value('document.documentElement.lastElementChild.popover')).toBe('manual');
  await value(`['mouseover', 'click'].forEach((type) =>
    document.querySelector('#cards').lastChild.dispatchEvent(new Event(type, { bubbles: true })))`);
  expect(await picked).toMatchObject({ selector: 'form#cards > o\\:p:nth-child(4)', text: 'Two' });
  await act('reload');
});

test('a command that was planned for another document changes nothing', async () => {
  const { generation } = await act('tabs.focus');
  const outcome = await command({ type: 'click', tabID, ref: refs.get('Log') }, { generation: generation - 1 });
  expect(outcome).toMatchObject({ type: 'failure', code: 'document_changed' });
  await act('click', { ref: refs.get('Log') });
  const { messages } = await act<{ messages: { text: string; level: string }[] }>('console', { level: 'warning' });
  expect(messages).toMatchObject([{ id: 'c1', level: 'warning', text: 'low Object' }]);
});

test('only what is on screen is photographed, as wide as was asked', async () => {
  expect(await act('screenshot')).toMatch(/^not_visible: Screenshots need the tab on screen/);
  browser.bounds(tabID, { x: 0, y: 0, width: 600, height: 400 });
  opened.main.show();
  await expect.poll(() => value('innerWidth')).toBe(600);
  const shown = await value('document.documentElement.clientWidth');
  const whole = await value('document.documentElement.scrollHeight');
  const sizes = [];
  for (const fields of [{}, { maxWidth: 300 }]) {
    const { width, height } = await sharp(await picture(fields)).metadata();
    sizes.push([width, height]);
  }
  expect(sizes).toEqual([
    [shown, 400],
    [300, expect.any(Number)],
  ]);

  // What is at the end of the page appears only once it is looked at.
  await value('scrollTo(0, 700)');
  const both = Promise.all([picture({ fullPage: true }), picture({ fullPage: true })]);
  const [left, top] = (await value('[red.offsetLeft, red.offsetTop]')) as [number, number];
  // The tab gets another size meanwhile, as by the strip that tells of the agent.
  browser.bounds(tabID, { x: 0, y: 0, width: 600, height: 365 });
  for (const all of await both) {
    expect(await sharp(all).metadata()).toMatchObject({ width: shown, height: whole });
    const end = sharp(all).extract({ left, top, width: 90, height: 40 });
    expect([...(await end.raw().toBuffer()).subarray(0, 3)]).toEqual([255, 0, 0]);
  }
  const place = '[innerHeight, innerWidth > document.documentElement.clientWidth, scrollY]';
  await expect.poll(() => value(place)).toEqual([365, true, 700]);

  // Far below, so that the page has to be scrolled.
  const red = sharp(await picture({ ref: refs.get('Red') }));
  const { data, info } = await red.raw().toBuffer({ resolveWithObject: true });
  expect([info.width, info.height, ...data.subarray(0, 3)]).toEqual([90, 40, 255, 0, 0]);
  const area = await value('(({ x, y, width, height }) => ({ x, y, width, height }))(red.getBoundingClientRect())');
  const near = await (await browser.view(tabID)).capture(area as Rect, 45);
  expect(await sharp(near).metadata()).toMatchObject({ width: 45, height: 20 });
  // With some fonts its edge lies between two pixels.
  const within = sharp(near).extract({ left: 1, top: 1, width: 40, height: 15 });
  expect([...(await within.raw().toBuffer()).subarray(0, 3)]).toEqual([255, 0, 0]);
});

test('pages of the project and no other files', async () => {
  await writeFile(join(folder, 'a.html'), '<title>Mine</title>');
  const preview = await command({ type: 'preview', path: 'a.html' });
  expect(preview).toMatchObject({ type: 'success', result: { value: { path: 'a.html' } } });
  const { tabs } = await act<AgentBrowserState>('tabs.list');
  expect(tabs.map(({ title }) => title)).toContain('Mine');
  expect(await command({ type: 'preview', path: '../a.html' })).toMatchObject({ code: 'outside_project' });
  expect(await act('navigate', { url: 'file:///etc/hostname' })).toMatch(/^blocked_url/);
  expect(await act('navigate', { url: 'localhost:5173' })).toMatch(/^blocked_url/);
  expect(await act('heap.snapshot')).toMatch(/^unsupported/);
  expect(await act('sing')).toMatch(/^unsupported/);
});
