import { expect, test } from 'vitest';
import type { Tool, ToolProvider, ToolScope } from '../tools/tool';
import { toolsFor } from './offered-tools';

const list = (count: number, name: string, more: Partial<Tool> = {}): ToolProvider => ({
  tools: () =>
    Array.from({ length: count }, (_, at) => ({
      name: `${name}_${at}`,
      description: '',
      parameters: {},
      run: async () => ({ content: '' }),
      ...more,
    })),
});

test('the model hears of tools that find no room in its request; what the request doesn’t hold takes none', async () => {
  const offer = (mode: 'build' | 'plan', ...providers: ToolProvider[]) =>
    toolsFor({ host: { providers }, session: { records: { mode } } } as unknown as ToolScope);
  const [own, hidden] = [list(20, 'own'), list(9, 'hidden', { untold: true })];
  const [files, mail] = [list(100, 'files', { server: 'files', changes: true }), list(20, 'mail', { server: 'mail' })];
  const all = await offer('build', own, hidden, files, mail);
  expect([all.tools.size, all.note]).toEqual([
    137,
    "12 tools of “mail” don't fit. The user can turn off servers in Settings.",
  ]);
  expect((await offer('plan', own, hidden, files, mail)).note).toBe('');
});
