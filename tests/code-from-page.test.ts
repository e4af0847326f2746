import { execFileSync } from 'node:child_process';
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AppSignInLink, McpServerEntry, SkillRecord } from '@varnok/desktop/shared/code-records';
import type { PageMethod } from '@varnok/desktop/shared/code-requests';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Application, startApplication } from './support/application';

let folder: string;
let application: Application;
beforeEach(async () => {
  folder = await realpath(await mkdtemp(join(tmpdir(), 'varnok-project-')));
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b', ...args], { cwd: folder });
  git('init', '-q', '-b', 'trunk');
  git('commit', '-q', '--allow-empty', '-m', 'first');
  application = await startApplication();
});
afterEach(async () => {
  await application.close();
  await rm(folder, { recursive: true, force: true });
});

test('the page uses terminals, branches, worktrees, skills, servers and apps of a folder', async () => {
  const { page } = application;
  await page.evaluate((path) => window.varnokDesktop.code.addFolder(path), folder);
  const call = <T>(method: PageMethod, params: object = {}, directory = folder): Promise<T> =>
    page.evaluate(([name, given]) => window.varnokDesktop.code.call(name, given) as Promise<T>, [
      method,
      { directory, ...params },
    ] as const);
  expect(await call('vcs.branch')).toBe('trunk');
  await expect(call('vcs.branch', {}, '/')).rejects.toThrow('Open this folder in Varnok Code first');

  const screen = await page.evaluate(async (directory) => {
    const { code } = window.varnokDesktop;
    const { id } = (await code.call('terminal.open', { directory, cols: 80, rows: 20 })) as { id: string };
    let text = '';
    const seen = new Promise<string>((resolve) => {
      code.onEvent((event, data) => {
        if (event === 'terminal.data') text += atob((data as { data: string }).data);
        if (event === 'terminal.exit') resolve(text);
      });
    });
    await code.call('terminal.resize', { id, cols: 91, rows: 20 });
    await code.call('terminal.write', { id, data: 'stty size; exit\r' });
    return seen;
  }, folder);
  expect(screen).toContain('20 91');

  const moved = await call<{ directory: string }>('project.worktree', { session: null, files: [], skills: [] });
  expect(await call('project.open', { session: null }, moved.directory)).toMatchObject({ current: null });

  expect((await call<SkillRecord[]>('skills.list')).map(({ id }) => id)).toContain('skill-creator');
  const entry = JSON.stringify({ config: { type: 'local', command: ['no-such-program'] } });
  await call('mcp.save', { name: 'tides', entry, replacing: false });
  await expect.poll(() => call<McpServerEntry[]>('mcp.list')).toMatchObject([{ name: 'tides', status: 'failed' }]);
  await expect(call('mcp.retry', { name: 'tides' })).rejects.toThrow('The program “no-such-program” was not found.');
  const link = await call<AppSignInLink>('apps.connect', { id: 'taskboard', reconnect: false });
  await call('apps.open', { url: link.url });
  expect(await application.openedAddresses()).toEqual([link.url]);
});
