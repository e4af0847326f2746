import type { BrowserCommand } from '@varnok/desktop/shared/code-protocol';
import { expect, test } from 'vitest';
import type { CodeHost } from '../host/code-host';
import { browserMethods, browserProvider } from './browser-actions';
import type { ToolCall } from './tool';

test('actions without a tab are for the one that was opened before them, until another comes to the front', async () => {
  const used: string[] = [];
  const host = {
    work: { running: () => [] },
    rules: { list: () => [] },
    emit(event: string, { connection, requestID, command }: Record<string, unknown>) {
      if (event === 'browser.attached') {
        void browserMethods['browser.state'](host, { connection, state: { tabs: [], focusedTabID: null } }, event);
      }
      if (event !== 'browser.command') return;
      const { action, inspect } = command as BrowserCommand & { inspect?: true };
      const { type, tabID = 'front' } = action;
      if (!inspect) used.push(`${type} ${String(tabID)}`);
      const value = type === 'tabs.open' ? { id: 'new' } : { resources: ['about:blank'], key: `${String(tabID)}:1` };
      const outcome = { type: 'success', result: { value, files: [] } };
      void browserMethods['browser.result'](host, { requestID, outcome }, event);
    },
  } as unknown as CodeHost;
  const session = { id: 's', directory: '/project', records: { mode: 'build', permissions: { mode: 'ask' } } };
  const call = { host, session, signal: new AbortController().signal, allow: async () => {}, progress: () => {} };
  const [tool] = (await browserProvider.tools?.(call as unknown as ToolCall)) ?? [];
  const actions = ['tabs.open', 'snapshot', 'preview', 'snapshot'].map((name) => ({ tool: `browser.${name}` }));
  await tool?.run({ actions }, call as unknown as ToolCall);
  expect(used.filter((each) => each.startsWith('snapshot'))).toEqual(['snapshot new', 'snapshot front']);
});
