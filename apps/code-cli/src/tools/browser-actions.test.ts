import type { BrowserCommand } from '@varnok/desktop/shared/code-protocol';
import { expect, test } from 'vitest';
import type { CodeHost } from '../host/code-host';
import { browserMethods, browserProvider } from './browser-actions';
import type { ToolCall } from './tool';

/** A browser whose tabs show one address, and all that an agent does in it and asks for. */
function openBrowser({ address = 'about:blank', permissions = { mode: 'ask' }, rules = [] as object[] } = {}) {
  const used: string[] = [];
  const asked: string[] = [];
  const host = {
    work: { running: () => [] },
    rules: { list: () => rules, forConversation: new Map() },
    emit(event: string, { connection, requestID, command }: Record<string, unknown>) {
      if (event === 'browser.attached') {
        void browserMethods['browser.state'](host, { connection, state: { tabs: [], focusedTabID: null } }, event);
      }
      if (event !== 'browser.command') return;
      const { action, inspect } = command as BrowserCommand & { inspect?: true };
      const { type, tabID = 'front' } = action;
      if (!inspect) used.push(`${type} ${String(tabID)}`);
      const value = type === 'tabs.open' ? { id: 'new' } : { resources: [address], key: `${String(tabID)}:1` };
      const outcome = { type: 'success', result: { value, files: [] } };
      void browserMethods['browser.result'](host, { requestID, outcome }, event);
    },
  } as unknown as CodeHost;
  const session = { id: 's', directory: '/project', records: { mode: 'build', directory: '/project', permissions } };
  const allow = async ({ action }: { action: string }) => void asked.push(action);
  const call = {
    host,
    session,
    signal: new AbortController().signal,
    allow,
    progress: () => {},
  } as unknown as ToolCall;
  const run = async (...actions: { type: string; [name: string]: unknown }[]) => {
    const [tool] = (await browserProvider.tools?.(call)) ?? [];
    await tool?.run({ actions: actions.map(({ type, ...input }) => ({ tool: `browser.${type}`, input })) }, call);
  };
  return { run, used, asked };
}

test('actions without a tab are for the one that was opened before them, until another comes to the front', async () => {
  const { run, used } = openBrowser();
  await run({ type: 'tabs.open' }, { type: 'snapshot' }, { type: 'preview' }, { type: 'snapshot' });
  expect(used.filter((each) => each.startsWith('snapshot'))).toEqual(['snapshot new', 'snapshot front']);
});

test('each script is asked about, each site once', async () => {
  const { run, asked } = openBrowser({ address: 'https://shop.test/' });
  const script = { type: 'evaluate', script: 'document.title' };
  await run(script, script, { type: 'snapshot' });
  expect(asked).toEqual(['the browser on shop.test', ...Array(2).fill('this script in the browser')]);
});

const edits = (directory: string | null) => [{ id: 'r', action: 'edit', directory, resource: '/project/a.html' }];
test.each([
  ['are asked for', {}, 0],
  ['are allowed', { permissions: { mode: 'custom', custom: { edit: 'allow' } } }, 1],
  ['are allowed for good', { rules: edits('/project') }, 1],
  ['are allowed in another project', { rules: edits('/other') }, 0],
])('where edits %s, opening a page of the project asks so often', async (_, options, times) => {
  const page = 'file:///project/a.html';
  const ways = [
    { type: 'preview', path: 'a.html' },
    { type: 'tabs.open', url: page },
    { type: 'navigate', url: page },
    { type: 'reload' },
    { type: 'back' },
  ];
  for (const way of ways) {
    const { run, asked } = openBrowser({ address: page, ...options });
    await run(way, way);
    expect(asked).toEqual(Array(times).fill('the pages of this project'));
  }
});
