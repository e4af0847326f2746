import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { ConversationEntry, ProjectState } from '@varnok/desktop/shared/code-records';
import type { CodeViewEvent } from '@varnok/desktop/shared/session-records';
import { expect, test } from 'vitest';
import type { CodeHostProcess } from './support/code-host';
import { running } from './support/running-programs';
import { folder, startHost } from './support/test-hosts';

const file = (...names: string[]) => join(folder, ...names);
const git = (...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b', ...args], { cwd: folder, encoding: 'utf8' });

async function openTerminal(host: CodeHostProcess, directory = folder) {
  const { id } = await host.call<{ id: string }>('terminal.open', { directory, cols: 80, rows: 20 });
  const events = (name: string) => host.events.filter(({ event, data }) => event === name && isOf(data, id));
  return {
    id,
    type: (data: string) => host.call('terminal.write', { id, data }),
    screen: () =>
      Buffer.concat(events('terminal.data').map(({ data }) => Buffer.from((data as { data: string }).data, 'base64'))),
    ended: () => events('terminal.exit').length > 0,
  };
}
const isOf = (data: unknown, id: string) => typeof data === 'object' && data !== null && 'id' in data && data.id === id;

test('a terminal is a real one: size, colours, bytes, interrupts, floods and its end', async () => {
  const host = await startHost({ env: { PS1: 'ready> ', VARNOK_MODEL_KEY: 'sk-secret', HOME: folder } });
  const terminal = await openTerminal(host);
  // Nobody listens yet, so the prompt waits.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(terminal.screen()).toHaveLength(0);
  await host.call('terminal.resize', { id: terminal.id, cols: 132, rows: 40 });
  await expect.poll(() => terminal.screen().toString()).toMatch(/[>$#] $/);

  await terminal.type('stty size; pwd; echo "$TERM ${VARNOK_MODEL_KEY-none}"; printf "Größe 🙂\\n"\r');
  await expect
    .poll(() => terminal.screen().toString())
    .toMatch(new RegExp(`40 132\\r\\n${folder}\\r\\nxterm-256color none\\r\\nGröße 🙂`));

  // Text that nobody reads, broken characters and impossible sizes harm nobody.
  await terminal.type('sleep 30\r');
  await terminal.type('\0\ud800\x1b[200~'.repeat(50_000));
  await expect(host.call('terminal.resize', { id: terminal.id, cols: 0, rows: 40 })).rejects.toThrow('“cols”');
  await expect(host.call('terminal.write', { id: terminal.id, data: 7 })).rejects.toThrow('“data”');
  await terminal.type('\x03');
  await terminal.type('\x03\x15');
  await terminal.type('echo back; yes\r');
  await expect.poll(() => terminal.screen().toString()).toContain('y\r\ny\r\n');
  // The flood leaves room for other requests.
  await host.call('host.info');
  await terminal.type('\x03');
  await terminal.type('exit\r');
  await expect.poll(terminal.ended).toBe(true);
  await terminal.type('nobody is there');
});

test('what was started in a terminal ends with it, and with the host', async () => {
  const host = await startHost();
  const [first, second] = [await openTerminal(host), await openTerminal(host)];
  const command = (seconds: number) =>
    `nohup sleep ${seconds} >/dev/null & setsid sleep ${seconds} & sleep ${seconds}\r`;
  await first.type(command(81.25));
  await second.type(command(82.25));
  await expect.poll(() => [running('sleep 81.25', folder), running('sleep 82.25', folder)]).toEqual([3, 3]);
  await host.call('terminal.close', { id: first.id });
  await expect.poll(() => running('sleep 81.25', folder)).toBe(0);
  expect(running('sleep 82.25', folder)).toBe(3);
  expect(await host.end()).toBe(0);
  expect(running('sleep 82.25', folder)).toBe(0);
});

test('a busy folder, and a worktree for the task; the repository stays as it was', async () => {
  git('init', '-q', '-b', 'trunk');
  await mkdir(file('app/.agents/skills/house-style'), { recursive: true });
  await writeFile(file('app/main.txt'), 'committed');
  await writeFile(file('app/.agents/skills/house-style/SKILL.md'), 'Write short sentences.');
  await writeFile(file('.gitattributes'), '* filter=own');
  git('add', '.');
  git('commit', '-q', '-m', 'first');
  // Settings that hold in worktrees only.
  await writeFile(file('.git/more'), `[filter "own"]\n\tsmudge = "touch '${file('hook-ran')}'; cat"\n`);
  git('config', 'includeIf.gitdir:**/worktrees/**.path', 'more');
  await writeFile(file('.git/hooks/post-checkout'), `#!/bin/sh\ntouch '${file('hook-ran')}'\n`);
  await chmod(file('.git/hooks/post-checkout'), 0o755);
  await writeFile(file('app/main.txt'), 'staged');
  git('add', '.');
  await writeFile(file('app/main.txt'), 'staged, then changed');
  await writeFile(file('app/new name.txt'), 'untracked');
  const state = async () => [
    git('status', '--porcelain'),
    git('for-each-ref'),
    git('stash', 'list'),
    (await readFile(file('.git/index'))).toString('base64'),
    await readFile(file('.git/HEAD'), 'utf8'),
  ];
  const before = await state();

  const turn = {
    steps: [{ pace: 0, calls: [{ tool: 'read', input: { path: file('app/new name.txt') } }] }, { pace: 0 }],
  };
  const host = await startHost({
    script: {
      turns: [
        { asked: 'Long', steps: [{ wait: 60_000 }] },
        { ...turn, again: true },
      ],
    },
  });
  const directory = file('app');
  expect(await host.call('vcs.branch', { directory })).toBe('trunk');
  const busy = await host.send(directory, 'Long task');
  await host.until(busy, ({ working }) => working);
  const other = await host.call<string>('session.duplicate', { directory, id: busy });
  expect(await host.call('project.execution', { directory, session: other })).toEqual({
    blocked: true,
    worktree: true,
  });
  await expect(host.call('project.worktree', { directory, session: busy })).rejects.toThrow('Stop the task first');

  const uri = (path: string) => pathToFileURL(path).href;
  const skill = { id: 'house-style', path: file('app/.agents/skills/house-style') };
  const moved = await host.call<{ directory: string; project: string; files: { uri: string }[]; skills: object[] }>(
    'project.worktree',
    {
      directory,
      session: other,
      files: [
        { uri: uri(file('app/main.txt')), name: 'main.txt' },
        { uri: uri(file('app/new name.txt')), name: 'new name.txt' },
        { uri: 'data:text/plain;base64,eA==', name: 'Browser comment 1.txt' },
      ],
      skills: [skill],
    },
  );
  expect(moved.directory).toMatch(new RegExp(`^${host.home}/data/worktrees/run-[0-9a-f-]{36}/app$`));
  expect(moved.project).toBe(directory);
  expect(moved.files.map((each) => each.uri)).toEqual([
    uri(join(moved.directory, 'main.txt')),
    uri(file('app/new name.txt')),
    'data:text/plain;base64,eA==',
  ]);
  expect(moved.skills).toEqual([{ ...skill, path: join(moved.directory, '.agents/skills/house-style') }]);
  expect(await readFile(join(moved.directory, 'main.txt'), 'utf8')).toBe('committed');
  expect(await state()).toEqual(before);
  await expect(readFile(file('hook-ran'))).rejects.toThrow('ENOENT');

  const opened = await host.call<ProjectState>('project.open', { directory: moved.directory, session: other });
  expect(opened.current).toBe(other);
  const rows = await host.call<ConversationEntry[]>('conversations.list');
  expect(rows.find(({ id }) => id === other)).toMatchObject({ directory: moved.directory, project: directory });
  // The project itself is back at what else is there.
  expect((await host.call<ProjectState>('project.open', { directory })).current).not.toBe(other);
  // The file that was named stays readable, though it isn't in the worktree.
  await host.send(moved.directory, 'Go', { session: other, files: moved.files });
  const { view } = await host.until(
    other,
    (now) => !now.working && now.view.messages[0]?.type === 'idle' && now.view.messages.length > 3,
  );
  expect(JSON.stringify(view.messages)).toContain('1  untracked');
});

test('what a new conversation may do holds for that one, wherever it gets its folder, and the next starts afresh', async () => {
  git('init', '-q');
  git('commit', '-q', '--allow-empty', '-m', 'first');
  const host = await startHost();
  const plans = async (directory: string) => (await host.call<ProjectState>('project.open', { directory })).mode;
  const loose = await host.call<string>('conversations.draft');
  await host.call('session.setMode', { directory: loose, mode: 'plan' });
  // The user chooses a project for it.
  await host.call('session.new', { directory: folder, from: loose });
  expect([await plans(folder), await plans(loose)]).toEqual(['plan', 'build']);

  const worktree = await host.call<{ directory: string }>('project.worktree', { directory: folder });
  expect([await plans(worktree.directory), await plans(folder)]).toEqual(['plan', 'build']);

  await host.call('session.setMode', { directory: loose, mode: 'plan' });
  const own = await host.call<string>('conversations.create');
  await host.call('session.setMode', { directory: own, mode: 'plan' });
  await host.send(own, 'Hi');
  expect([await plans(own), await plans(loose)]).toEqual(['plan', 'build']);

  // Who was quicker with the next one than the message with its session has seen the old choice there.
  await host.call('session.setMode', { directory: folder, mode: 'plan' });
  await host.call('session.new', { directory: folder });
  await host.send(folder, 'Hi');
  const views = host.events.flatMap(({ event, data }) => (event === 'view' ? [data as CodeViewEvent] : []));
  expect(views.findLast(({ directory, view }) => directory === folder && !view.session)?.mode).toBe('build');
});

test('a session that begins to work during a long checkout stays where it is', async () => {
  git('init', '-q');
  await writeFile(file('large.txt'), 'large');
  await writeFile(file('.gitattributes'), 'large.txt filter=slow');
  git('add', '.');
  git('commit', '-q', '-m', 'first');
  // As large files are fetched: by a program in the user's own settings.
  const home = file('home');
  await mkdir(home);
  const fetching = `touch ${file('begun')}; until [ -e ${file('fetched')} ]; do sleep 0.05; done; cat`;
  git('config', '--file', join(home, '.gitconfig'), 'filter.slow.smudge', fetching);

  const turns = [{ steps: [{ pace: 0, text: 'Hello.' }] }, { steps: [{ wait: 60_000 }] }];
  const host = await startHost({ env: { HOME: home }, script: { turns } });
  const session = await host.send(folder, 'Hi');
  await host.rest(session);
  const moved = host.call('project.worktree', { directory: folder, session }).catch(String);
  await expect.poll(() => existsSync(file('begun'))).toBe(true);
  await host.send(folder, 'Work here', { session });
  await writeFile(file('fetched'), '');
  expect(await moved).toContain('Stop the task first');
  expect(await host.call('conversations.list')).toMatchObject([{ id: session, directory: folder }]);
});

test('worktrees of deleted sessions go, unless work would be lost with them', async () => {
  git('init', '-q');
  await writeFile(file('a.txt'), 'a');
  git('add', '.');
  git('commit', '-q', '-m', 'first');
  const first = await startHost();
  const worktree = async (host: CodeHostProcess) =>
    (await host.call<{ directory: string }>('project.worktree', { directory: folder })).directory;
  const [idle, changed, committed, inUse] = [
    await worktree(first),
    await worktree(first),
    await worktree(first),
    await worktree(first),
  ];
  await writeFile(join(changed, 'new.txt'), 'not saved anywhere else');
  git('config', 'status.showUntrackedFiles', 'no');
  execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-q', '--allow-empty', '-m', 'x'], {
    cwd: committed,
  });
  await first.rest(await first.send(inUse, 'Hello'));
  await first.end();

  const host = await startHost({ home: first.home });
  const latest = await worktree(host);
  const listed = () => git('worktree', 'list', '--porcelain').match(/(?<=^worktree ).*/gm);
  await expect.poll(listed).toHaveLength(5);
  expect(listed()?.sort()).toEqual([folder, changed, committed, inUse, latest].sort());
  await expect(readFile(join(idle, 'a.txt'))).rejects.toThrow('ENOENT');
});

test('what runs in the terminals of a worktree ends when its last session is deleted', async () => {
  git('init', '-q');
  git('commit', '-q', '--allow-empty', '-m', 'first');
  const host = await startHost();
  const { directory } = await host.call<{ directory: string }>('project.worktree', { directory: folder });
  const session = await host.send(directory, 'Hello');
  await host.rest(session);
  const copy = await host.call('session.duplicate', { directory, id: session });
  const terminal = await openTerminal(host, directory);
  await terminal.type('sleep 83.25 &\r');
  await expect.poll(() => running('sleep 83.25', directory)).toBe(1);
  await host.call('session.delete', { directory, id: session });
  // The copy still leads to it.
  await terminal.type('echo $((40 + 2))\r');
  await expect.poll(() => terminal.screen().toString()).toContain('42\r\n');
  await host.call('session.delete', { directory, id: copy });
  await expect.poll(() => running('sleep 83.25', directory)).toBe(0);
});

test('folders that can have no worktree say why', async () => {
  const host = await startHost();
  await expect(host.call('vcs.branch', { directory: folder })).rejects.toThrow('belongs to no Git repository');
  await expect(host.call('project.worktree', { directory: folder })).rejects.toThrow('needs a Git repository');
  git('init', '-q');
  await expect(host.call('project.worktree', { directory: folder })).rejects.toThrow('Commit it first');
});
