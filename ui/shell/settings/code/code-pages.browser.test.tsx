/*
 * Tests the Code settings pages in a real browser against a stubbed desktop bridge. Each test puts
 * functions into answers by method name, shows a page, uses it as a user would and then looks at
 * the screen and at the recorded calls. Settings, calls and answers are made anew before each
 * test, while the bridge object and the dirty mock are shared by all. Where order matters, a test
 * holds promises open and settles them itself.
 */
import type { AlwaysAllowRule, CodeHostSettings, McpServerEntry } from '@varnok/desktop/shared/code-records';
import { defaultPreferences } from '@varnok/desktop/shared/preferences';
import { useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { MenuHost } from '../../menu/menu-host';
import { storedModelChoice, storeModelChoice } from '../../models/model-choice';
import { settled, show } from '../../testing/show';
import { bridge, raise } from '../../testing/stub-bridge';
import { CodeSettings } from './code-page';
import { InstructionsSettings } from './instructions';
import { McpSettings } from './mcp-page';
import { McpServers } from './mcp-servers';
import { SavedPermissions } from './saved-permissions';

type Params = Record<string, unknown> | undefined;
/**
 * Every call to the Code host in the order it was made, including those without an answer.
 */
let calls: [method: string, params: Params][];
let answers: Record<string, (params: Params) => unknown>;
let settings: CodeHostSettings;
// The base covers the cases the tests need: three different custom rules, one shell that is not
// acceptable and a shell that is not the default.
beforeEach(() => {
  calls = [];
  settings = {
    permissions: { mode: 'ask', custom: { edit: 'allow', shell: 'ask', external_directory: 'deny' } },
    shells: [
      { path: '/bin/zsh', name: 'zsh', acceptable: true },
      { path: '/bin/fish', name: 'fish', acceptable: false },
    ],
    shell: '/bin/zsh',
    instructions: 'Be brief.',
    compaction: true,
    snapshots: true,
  };
  answers = { 'settings.read': () => settings };
  // Looks the answer up at the time of the call, so a test can swap it halfway. A method without
  // one resolves to undefined, which serves for writes that just succeed.
  bridge.code.call = async (method, params) => {
    calls.push([method, params]);
    return answers[method]?.(params);
  };
});
afterEach(() => {
  // The model choice and the active folder are kept here and would otherwise reach the next test.
  localStorage.clear();
  vi.restoreAllMocks();
});

/** Told whether something typed would be lost. */
const dirty = vi.fn();
/**
 * The parameters of each call to one method, oldest first.
 */
const sent = (method: string) => calls.filter(([name]) => name === method).map(([, params]) => params);
const button = (name: string | RegExp) => page.getByRole('button', { name });
const select = (name: string) => page.getByRole('combobox', { name });
const alert = () => page.getByRole('alert');
/**
 * Gives an answer that fails. The promise is made only when called, so no rejection exists before
 * someone waits for it.
 */
const refuse = (text: string) => () => Promise.reject(new Error(text));

test('permissions are written whole; the shell may be the default one', async () => {
  await show(<CodeSettings />);
  await select('Permissions').selectOptions('custom');
  await page.getByRole('radiogroup', { name: 'Run commands' }).getByText('Deny').click();
  // The stub never changes settings, so the mode custom in the second write comes from what the
  // page kept after the first. The rules for edit and external_directory go along unchanged.
  expect(sent('settings.write')).toEqual([
    { permissions: { ...settings.permissions, mode: 'custom' } },
    { permissions: { mode: 'custom', custom: { ...settings.permissions.custom, shell: 'deny' } } },
  ]);
  const shells = [...document.querySelectorAll('[aria-label="Shell"] option')].map(({ textContent }) => textContent);
  // Fish is missing because the host marked it as not acceptable.
  expect(shells).toEqual(['Default', 'zsh']);
  await select('Shell').selectOptions('Default');
  expect(sent('settings.write').at(-1)).toEqual({ shell: null });
});

// Two writes are out at once. The first, for the shell, fails and must go back to zsh without
// touching the permission mode, whose write is still open.
test('a save that fails takes back nothing but itself', async () => {
  // Handles in order of the writes: index 0 is the shell, index 1 the permissions.
  const writes: { done: () => void; fail: () => void }[] = [];
  answers['settings.write'] = () =>
    new Promise<void>((resolve, reject) => writes.push({ done: resolve, fail: () => reject(new Error('Disk full')) }));
  await show(<CodeSettings />);
  await select('Shell').selectOptions('Default');
  await select('Permissions').selectOptions('yolo');
  await settled(() => writes[0]?.fail());
  await expect.element(alert()).toHaveTextContent('Disk full');
  await expect.element(select('Shell')).toHaveValue('/bin/zsh');
  await settled(() => writes[1]?.done());
  await expect.element(select('Permissions')).toHaveValue('yolo');
});

test('the model for new sessions is kept by the interface, also one that is gone', async () => {
  storeModelChoice({ kind: 'manual', id: 'old-model' });
  answers['models.catalog'] = () => [{ id: 'gpt-9', name: 'GPT 9' }];
  await show(<CodeSettings />);
  // The catalogue has only gpt-9, so this value can be selected only because the page adds an
  // option for the stored id.
  await expect.element(select('Model')).toHaveValue('old-model');
  await select('Model').selectOptions('GPT 9');
  expect(storedModelChoice()).toEqual({ kind: 'manual', id: 'gpt-9' });
  await select('Model').selectOptions('Auto');
  await page.getByRole('radio', { name: 'Power' }).click();
  // From a fixed model Auto begins at balanced; the click on Power then replaces just the
  // priority.
  expect(storedModelChoice()).toEqual({ kind: 'auto', profile: 'power' });
});

test('on Windows, applications that are used without asking can be taken back', async () => {
  // Both prefixes are seven characters long, so slice(7) leaves ledger and paint.
  const apps = ['window:ledger', 'launch:paint'].map((id) => ({ id, name: id.slice(7) }));
  // Answers as the desktop would after the removal, with paint as the only application left.
  const change = vi.fn(async () => ({ ...defaultPreferences(), computerApps: apps.slice(1) }));
  bridge.prefs.set = change;
  bridge.prefs.get = async () => ({
    preferences: { ...defaultPreferences(), computerApps: apps },
    openAtLogin: false,
    version: '1.4.0',
    update: null,
    updates: false,
    development: true,
    appshots: { state: 'off' },
  });
  Object.assign(bridge, { platform: 'win32' });
  await show(<CodeSettings />);
  // Changed back before the expectations, so that one that fails can't leave win32 to later tests.
  Object.assign(bridge, { platform: 'linux' });
  await expect.element(page.getByRole('switch', { name: 'Use Computer when needed' })).toBeChecked();
  await button('Remove ledger').click();
  expect(change).toHaveBeenCalledWith({ computerApps: apps.slice(1) });
  await expect.element(button('Remove ledger')).not.toBeInTheDocument();
  await expect.element(button('Remove paint')).toBeVisible();
});

// Goes through three saves: one refused, one that succeeds and one during which typing goes on.
test('instructions that can’t be saved stay in the field and count as unsaved', async () => {
  answers['settings.write'] = refuse('The file is read-only.');
  await show(<InstructionsSettings dirty={dirty} />);
  const field = page.getByRole('textbox', { name: 'Instructions for every session' });
  await expect.element(field).toHaveValue('Be brief.');
  await field.fill('Be kind.');
  // Polled, because dirty is told in an effect after the render. The mock is shared between tests,
  // so only its last call says something.
  await expect.poll(() => dirty).toHaveBeenLastCalledWith(true);
  await button('Save').click();
  await expect.element(alert()).toHaveTextContent('The file is read-only.');
  await expect.element(field).toHaveValue('Be kind.');
  await expect.poll(() => dirty).toHaveBeenLastCalledWith(true);

  answers['settings.write'] = () => null;
  await button('Save').click();
  await expect.element(page.getByText('Saved', { exact: true })).toBeVisible();
  await expect.poll(() => dirty).toHaveBeenLastCalledWith(false);
  // Saving with the button must lead the focus back to the field, so the user can type on.
  await expect.element(field).toHaveFocus();

  let done = () => {};
  // Hands out the resolver, so the save stays open until the test calls done.
  answers['settings.write'] = () => new Promise<void>((resolve) => (done = resolve));
  await field.fill('Be brave.');
  await button('Save').click();
  await field.fill('Be brave, and write tests.');
  await settled(() => done());
  await expect.element(button('Save')).toBeEnabled();
  // The save stored "Be brave." while the field already holds more, so Saved would be untrue for
  // what is on screen.
  await expect.element(page.getByText('Saved', { exact: true })).not.toBeInTheDocument();
});

test('what is always allowed stands under its project until it is taken back', async () => {
  const rule = (id: string, directory: string | null, resource: string): AlwaysAllowRule => {
    return { id, directory, action: 'shell', resource };
  };
  // One rule with a project and one without: the first goes under the last part of its path, site,
  // the second under Other projects.
  answers['permissions.saved'] = () => [rule('1', '/home/ines/site', 'npm test'), rule('2', null, 'ls')];
  await show(<SavedPermissions />);
  const titles = () =>
    page
      .getByRole('heading')
      .elements()
      .map(({ textContent }) => textContent);
  await expect.poll(titles).toEqual(['site', 'Other projects']);
  await button('Remove ls').click();
  // With its last rule the heading goes too.
  await expect.poll(titles).toEqual(['site']);
  expect(sent('permissions.forget')).toEqual([{ id: '2' }]);

  answers['permissions.forget'] = refuse('Try again.');
  await button('Remove npm test').click();
  await expect.element(alert()).toHaveTextContent('Try again.');
  // A refused removal keeps the rule on screen, since it still holds.
  expect(titles()).toEqual(['site']);
});

/**
 * A connected remote server; what is given in more replaces these defaults.
 */
const server = (name: string, more: Partial<McpServerEntry> = {}): McpServerEntry => ({
  name,
  config: { type: 'remote', url: `https://${name}.example/mcp` },
  policy: {},
  status: 'connected',
  ...more,
});

/**
 * Changes the folder of a mounted McpServers, as a page does when the user moves to another
 * project.
 */
function TwoFolders() {
  const [folder, go] = useState('/old');
  return (
    <>
      <button type="button" onClick={() => go('/new')}>
        Next folder
      </button>
      <McpServers folder={folder} dirty={dirty} />
    </>
  );
}

test('servers of a folder that was left don’t show in the next one', async () => {
  // Keeps the resolver of each request by folder, so the lists can be answered in any order.
  const lists = new Map<unknown, (servers: McpServerEntry[]) => void>();
  answers['mcp.list'] = (params) => new Promise((resolve) => lists.set(params?.directory, resolve));
  await show(<TwoFolders />);
  await button('Next folder').click();
  await settled(() => lists.get('/new')?.([server('harbour')]));
  // The old folder answers last, which is the case that would overwrite the new list if late
  // answers were taken.
  await settled(() => lists.get('/old')?.([server('tides')]));
  await expect.element(page.getByText('harbour', { exact: true })).toBeVisible();
  await expect.element(page.getByText('tides', { exact: true })).not.toBeInTheDocument();
});

test('a server is added by its fields or by JSON that can be read', async () => {
  answers['mcp.list'] = () => [];
  await show(<McpServers folder="/site" dirty={dirty} />);
  await button('Add server').click();
  // An open form with nothing typed is not yet something to lose.
  await expect.poll(() => dirty).toHaveBeenLastCalledWith(false);
  // Typed without a click, so this also needs the name field to have the focus when the form
  // opens.
  await userEvent.keyboard('GitHub');
  await expect.poll(() => dirty).toHaveBeenLastCalledWith(true);
  await page.getByRole('textbox', { name: 'URL' }).fill('https://a.example');
  await page.getByRole('radio', { name: 'Remote' }).click();
  await button('Edit JSON').click();
  const json = page.getByRole('textbox', { name: 'Connection and tool rules (JSON)' });
  // Changing to JSON carries the fields over: the URL is there, and it survived the click on
  // Remote. The name is not part of the JSON.
  await expect
    .element(json)
    .toHaveValue(JSON.stringify({ config: { type: 'remote', url: 'https://a.example' } }, null, 2));
  await json.fill('{"config": ');
  await button('Add server').click();
  await expect.element(alert()).toHaveTextContent(/JSON/);
  // JSON that can't be parsed is refused in the form and never reaches the host.
  expect(sent('mcp.save')).toEqual([]);

  await json.fill('{"config": {}}');
  await button('Add server').click();
  await expect.element(json).not.toBeInTheDocument();
  // The entry goes out as the text that was typed, not as an object, and the name GitHub in lower
  // case. An empty config passes, as the form only asks for readable JSON.
  expect(sent('mcp.save')).toEqual([{ directory: '/site', name: 'github', entry: '{"config": {}}', replacing: false }]);
  // The form with the focus is gone, so the focus must return to the button that opened it.
  await expect.element(button('Add server')).toHaveFocus();
  expect(dirty).toHaveBeenLastCalledWith(false);
});

test('a server offers what helps in its state', async () => {
  // One server lacks a variable; the other would need a sign-in but is switched off.
  answers['mcp.list'] = () => [
    server('issues', { status: 'failed', missingVariable: 'TOKEN' }),
    server('notes', { status: 'needs_auth', config: { type: 'local', command: ['npx', 'notes'], disabled: true } }),
  ];
  await show(
    <>
      <McpServers folder="/site" dirty={dirty} />
      <MenuHost />
    </>,
  );
  const issues = page.getByRole('switch', { name: 'Enable issues' });
  await expect.element(issues).not.toBeChecked();
  await expect.element(page.getByText('Set TOKEN to turn it on')).toBeVisible();
  await issues.click();
  // Switching on a server that failed tries it again rather than changing its entry.
  expect(sent('mcp.retry')).toEqual([{ directory: '/site', name: 'issues' }]);

  await expect.element(page.getByText('npx notes')).toBeVisible();
  // Being disabled counts before needs_auth: signing in is not offered, and the menu has Enable
  // instead.
  await expect.element(button('Sign in')).not.toBeInTheDocument();
  await button('notes options').click();
  const rows = page.getByRole('menuitem');
  expect(rows.elements().map(({ textContent }) => textContent)).toEqual(['Enable', 'Edit JSON', 'Remove']);
  await rows.getByText('Remove').click();
  // Removing asks first, with the focus on Keep, so a hasty Enter removes nothing.
  await expect.element(button('Keep')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(button('notes options')).toHaveFocus();
  expect(sent('mcp.remove')).toEqual([]);
});

test('whoever adds a server can look at others without losing what was typed', async () => {
  answers['mcp.list'] = () => [server('notes')];
  await show(
    <>
      <McpServers folder="/site" dirty={dirty} />
      <MenuHost />
    </>,
  );
  // Opens the menu and gives back its Edit JSON row, to be clicked or just looked at.
  const edit = async () => {
    await button('notes options').click();
    return page.getByRole('menuitem', { name: 'Edit JSON' });
  };
  await (await edit()).click();
  await button('Cancel').click();
  await button('Add server').click();
  await userEvent.keyboard('tides');
  // Opening the editor now would replace the form in which tides was typed. Before, without an
  // open form, the same row could be clicked.
  await expect.element(await edit()).toBeDisabled();
});

test('signing in goes on in the browser and may need a code', async () => {
  // Stands in for the browser window, so nothing opens and the calls can be checked.
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  answers['mcp.list'] = () => [server('tides', { status: 'needs_auth' })];
  await show(<McpServers folder="/site" dirty={dirty} />);
  // Raises the event the host sends for a sign-in; more comes last and can replace the url.
  const ask = (more: object) =>
    settled(() => raise(bridge.code.onEvent, 'mcp.signIn', { name: 'tides', url: 'https://a.example', ...more }));
  const panel = page.getByRole('dialog', { name: 'Sign in to tides' });
  // A sign-in for another folder belongs to another page and neither opens a window nor shows the
  // panel.
  await ask({ directory: '/elsewhere' });
  await expect.element(panel).not.toBeInTheDocument();
  expect(open).not.toHaveBeenCalled();

  await ask({ directory: '/site', mode: 'code', url: 'javascript:alert(1)' });
  await expect.element(panel).toBeVisible();
  // An address that is not a web address is not opened, yet the panel shows, so a code can still
  // be entered.
  expect(open).not.toHaveBeenCalled();
  await userEvent.keyboard(' 1234 {Enter}');
  // Without a directory the event counts for whatever folder is shown.
  await ask({ mode: 'code' });
  expect(open).toHaveBeenCalledWith('https://a.example', '_blank', 'noopener');
  await button('Cancel').click();
  // The first entry shows the spaces around the code removed. The second has no code, which is how
  // Cancel tells the host that none will come.
  expect(sent('mcp.signInCode')).toEqual([{ name: 'tides', code: '1234' }, { name: 'tides' }]);
});

test('the page shows the servers of the folder the user works in', async () => {
  bridge.code.projects = async () => ['/one'];
  bridge.code.knownProjects = async () => ['/two'];
  // Names the folder of the active session. It is only among the known projects, not the first
  // list, and must still win over /one.
  localStorage.setItem('varnok-code-active', JSON.stringify({ folder: '/two', session: 's' }));
  await show(<McpSettings dirty={dirty} showCode={() => {}} />);
  // Exactly one request, so the servers of /one are not asked for on the way.
  await expect.poll(() => sent('mcp.list')).toEqual([{ directory: '/two' }]);
  await expect.element(page.getByRole('heading', { name: 'two' })).toBeVisible();
});

test('without a folder the page leads to Code', async () => {
  bridge.code.projects = async () => [];
  // Even when the known projects can't be read, the page offers the way to Code instead of an
  // error alone.
  bridge.code.knownProjects = refuse('It does not start.');
  const showCode = vi.fn();
  await show(<McpSettings dirty={dirty} showCode={showCode} />);
  await button('Open Code').click();
  expect(showCode).toHaveBeenCalled();
});
