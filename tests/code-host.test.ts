import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { chmod, mkdir, mkdtemp, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { ScriptedStep } from '@varnok/code-cli/agent/scripted-model';
import type { DiffFile, ProjectState } from '@varnok/desktop/shared/code-records';
import type { CodeViewEvent } from '@varnok/desktop/shared/session-records';
import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { type CodeHostProcess, type HostOptions, YOLO } from './support/code-host';
import { running } from './support/running-programs';
import { atOnce, folder, startHost, tools } from './support/test-hosts';

const start = (steps: ScriptedStep[], options: HostOptions = {}): Promise<CodeHostProcess> =>
  startHost({ script: { turns: [{ steps: atOnce(steps) }] }, ...options });

const file = (name: string) => join(folder, name);
const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8' });

test('a turn: the plan, a permission, an edit, a command, and the changes of it all', async () => {
  await writeFile(file('notes.txt'), 'one\ntwo\n');
  const host = await start([
    { text: 'I’ll change it.', calls: [{ tool: 'read', input: { path: 'notes.txt' } }] },
    { calls: [{ tool: 'edit', input: { path: 'notes.txt', old: 'two', new: 'zwei' } }] },
    { calls: [{ tool: 'shell', input: { command: 'cat notes.txt; echo three >> made.txt; exit 3' } }] },
    { text: 'Done.', usage: { input: 900, output: 30 } },
  ]);
  const project = await host.call<ProjectState>('project.open', { directory: folder, session: null });
  expect(project).toMatchObject({ mode: 'build', permissions: { mode: 'ask' }, goal: true, current: null });
  const session = await host.send(folder, 'Translate my notes\nplease', { id: 'msg_abc' });

  const asked = await host.until(session, ({ view }) => view.permissions.length > 0);
  const [edit] = asked.view.permissions;
  expect(edit).toMatchObject({ action: 'edit', resources: [file('notes.txt')], source: { type: 'tool' } });
  expect(await readFile(file('notes.txt'), 'utf8')).toBe('one\ntwo\n');
  await host.call('session.reply', { directory: folder, session, id: edit?.id, decision: 'once' });
  const shell = await host.until(session, ({ view }) => view.permissions[0]?.action === 'shell');
  await host.call('session.reply', { directory: folder, session, id: shell.view.permissions[0]?.id, decision: 'once' });

  const done = await host.rest(session);
  expect(done.view.session).toMatchObject({ id: session, title: 'Translate my notes' });
  expect(done.view.messages.at(-1)).toMatchObject({ type: 'user', id: 'msg_abc' });
  expect(done.view.messages[0]).toMatchObject({ type: 'idle', outcome: 'succeeded' });
  const [read, edited, ran] = tools(done);
  expect(read?.state.content).toContain('1  one');
  expect(edited?.state).toMatchObject({
    status: 'completed',
    metadata: { files: [{ file: 'notes.txt', additions: 1, deletions: 1 }] },
  });
  expect(ran?.state).toMatchObject({ status: 'completed', metadata: { exit: 3 }, content: 'one\nzwei\n(Exit code 3)' });

  const changes = await host.call<DiffFile[]>('session.diff', { directory: folder, session, from: 'msg_abc' });
  expect(changes.map(({ file: name, status }) => [name, status])).toEqual([
    ['made.txt', 'added'],
    ['notes.txt', undefined],
  ]);
  expect(changes[1]?.patch).toBe('@@ -1,2 +1,2 @@\n one\n-two\n+zwei\n');
});

test('a command counts as begun only once it may run and all before it are done', async () => {
  const calls = ['sleep 60', 'touch late.txt'].map((command) => ({ tool: 'shell', input: { command } }));
  const host = await start([{ calls }]);
  const session = await host.send(folder, 'Go');
  const states = (now: CodeViewEvent) => tools(now).map(({ state }) => state.status);
  const asked = await host.until(session, ({ view }) => view.permissions.length > 0);
  expect(states(asked)).toEqual(['queued', 'queued']);
  const [permission] = asked.view.permissions;
  await host.call('session.reply', { directory: folder, session, id: permission?.id, decision: 'once' });
  await host.until(session, (now) => states(now).join() === 'running,queued');
  await host.call('session.interrupt', { directory: folder, session });
  expect(states(await host.rest(session))).toEqual(['error', 'queued']);
});

test('a command that took too long tells when it was stopped, and what it had written', async () => {
  const input = { command: 'echo begun; sleep 60', seconds: 3 };
  const host = await start([{ calls: [{ tool: 'shell', input }] }, { text: 'Too slow.' }]);
  await host.call('session.setPermissions', { directory: folder, profile: YOLO });
  const [ran] = tools(await host.rest(await host.send(folder, 'Wait for it')));
  const content = expect.stringMatching(/^begun\n\(Stopped after 3 seconds/);
  expect(ran?.state).toMatchObject({ status: 'completed', metadata: { stoppedAfter: 3 }, content });
});

test('what the user refuses does not happen, and the agent goes on', async () => {
  await writeFile(file('kept.txt'), 'kept');
  const host = await start([
    { calls: [{ tool: 'write', input: { path: 'new.txt', content: 'x' } }] },
    {
      calls: [
        { tool: 'read', input: { path: 'kept.txt' } },
        { tool: 'write', input: { path: 'kept.txt', content: 'x' } },
      ],
    },
    { text: 'Then not.' },
  ]);
  const session = await host.send(folder, 'Write');
  // The user is told whether a file is there already.
  for (const action of ['write', 'edit']) {
    const asked = await host.until(session, ({ view }) => view.permissions[0]?.action === action);
    const id = asked.view.permissions[0]?.id;
    await host.call('session.reply', { directory: folder, session, id, decision: 'reject' });
  }
  const done = await host.rest(session);
  expect(tools(done)[0]?.state).toMatchObject({
    status: 'error',
    error: { message: expect.stringContaining('did not allow') },
  });
  await expect(readFile(file('new.txt'))).rejects.toThrow('ENOENT');
  expect(await readFile(file('kept.txt'), 'utf8')).toBe('kept');
});

test('file tools stay inside the folder, whatever links and paths say', async () => {
  const secret = await mkdtemp(join(tmpdir(), 'varnok-outside-'));
  await writeFile(join(secret, 'secret.txt'), 'hidden');
  await symlink(secret, file('link'));
  await symlink(join(secret, 'secret.txt'), file('AGENTS.md'));
  const deny = { mode: 'custom', custom: { edit: 'allow', shell: 'deny', external_directory: 'deny' } };
  const paths = ['link/secret.txt', join(secret, 'secret.txt'), `x/../../${secret.split('/').at(-1)}/secret.txt`];
  const host = await start([
    {
      calls: [
        ...paths.map((path) => ({ tool: 'read', input: { path } })),
        { tool: 'write', input: { path: 'link/new.txt', content: 'x' } },
        { tool: 'write', input: { path: '.git/hooks/pre-commit', content: 'x' } },
        { tool: 'shell', input: { command: 'echo' } },
        { tool: 'write', input: { path: 'allowed.txt', content: `${'a'.repeat(40)}b` } },
        // A search that would never end must not stop everything else.
        { tool: 'grep', input: { pattern: '^(a+)+$' } },
        { tool: 'grep', input: { pattern: 'hidden' } },
      ],
    },
    {},
  ]);
  await host.call('session.setPermissions', { directory: folder, profile: deny });
  const session = await host.send(folder, 'Look elsewhere');
  const states = tools(await host.rest(session)).map(({ state }) => state.status);
  expect(states).toEqual([...Array.from({ length: 6 }, () => 'error'), 'completed', 'error', 'completed']);
  expect(tools(await host.rest(session)).at(-1)?.state.content).toBe('No line matches.');
  await rm(secret, { recursive: true });
});

test.each(['a repository', 'a plain folder'])('undo, redo, rewind and fork in %s', async (kind) => {
  await writeFile(file('kept.txt'), 'kept\r\n');
  await writeFile(file('edited.txt'), 'a\nb\nc\nd\ne\nf\n');
  let untouched = '';
  if (kind === 'a repository') {
    git('init', '-q');
    git('config', 'core.autocrlf', 'true');
    git('add', 'kept.txt');
    git('-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-q', '-m', 'first');
    await writeFile(file('staged.txt'), 'staged');
    git('add', 'staged.txt');
    await writeFile(file('staged.txt'), 'staged, then changed');
  }
  const state = () =>
    kind === 'a repository'
      ? `${git('status', '--porcelain')}${git('diff', '--cached')}${git('stash', 'list')}${git('branch', '-a')}`
      : '';
  untouched = state();
  const steps: ScriptedStep[] = [
    { calls: [{ tool: 'edit', input: { path: 'edited.txt', old: 'b', new: 'B' } }] },
    { calls: [{ tool: 'shell', input: { command: 'rm kept.txt; mkdir -p sub; echo new > sub/new.txt' } }] },
    { text: 'One.' },
  ];
  const second: ScriptedStep[] = [
    { calls: [{ tool: 'edit', input: { path: 'edited.txt', old: 'B', new: 'BB' } }] },
    { text: 'Two.' },
  ];
  const host = await start([], { script: { turns: [{ steps }, { steps: second }, { steps: [] }] } });
  await host.call('session.setPermissions', { directory: folder, profile: YOLO });
  const session = await host.send(folder, 'First', { id: 'msg_first' });
  await host.rest(session);
  await host.send(folder, 'Second', { id: 'msg_second', session });
  await host.until(session, ({ view, working }) => !working && view.messages.length > 8);
  // Someone else goes on writing in the same file.
  await writeFile(file('edited.txt'), `${await readFile(file('edited.txt'), 'utf8')}mine\n`);

  const at = { directory: folder, session };
  expect(await host.call('session.undo', at)).toMatchObject({ text: 'Second' });
  expect(await readFile(file('edited.txt'), 'utf8')).toBe('a\nB\nc\nd\ne\nf\nmine\n');
  await host.until(session, ({ view }) => view.session?.revert?.messageID === 'msg_second');
  await host.call('session.redo', at);
  expect(await readFile(file('edited.txt'), 'utf8')).toBe('a\nBB\nc\nd\ne\nf\nmine\n');

  const prepared = await host.call<{ files: string[] }>('session.prepareRevert', { ...at, id: 'msg_first' });
  expect(prepared.files).toHaveLength(3);
  expect(await host.call('session.revert', { ...at, id: 'msg_first' })).toMatchObject({ text: 'First' });
  expect(await readFile(file('kept.txt'), 'utf8')).toBe('kept\r\n');
  expect(await readFile(file('edited.txt'), 'utf8')).toBe('a\nb\nc\nd\ne\nf\nmine\n');
  await expect(readFile(file('sub/new.txt'))).rejects.toThrow('ENOENT');
  if (kind === 'a repository') expect(state().replace(' M edited.txt\n', '')).toBe(untouched);
  await host.call('session.redo', at);
  await expect(readFile(file('kept.txt'))).rejects.toThrow('ENOENT');

  const forked = await host.call<{ session: string; text: string }>('session.fork', { ...at, id: 'msg_second' });
  expect(forked.text).toBe('Second');
  const copy = await host.until(forked.session, () => true);
  expect(copy.view.messages.at(-1)).toMatchObject({ id: 'msg_first' });
  expect(copy.view.messages.some(({ id }) => id === 'msg_second')).toBe(false);
  expect(copy.view.session?.title).toBe('Second');
  await host.send(folder, 'Another way', { session: forked.session });
  expect((await host.rest(forked.session)).view.session?.title).toBe('Another way');
  // The next message drops what is hidden.
  await host.call('session.undo', at);
  await host.send(folder, 'Third', { session });
  const after = await host.until(
    session,
    ({ view, working }) => !working && view.messages.some((each) => each.type === 'user' && each.text === 'Third'),
  );
  expect(after.view.session?.revert).toBeUndefined();
  expect(after.view.messages.some(({ id }) => id === 'msg_second')).toBe(false);
});

test('the words of a document are read like a text; one that holds none says why', async () => {
  const body = `<w:document xmlns:w="w"><w:p><w:r><w:t>${'Long words. '.repeat(2000)}The end</w:t></w:r></w:p></w:document>`;
  await writeFile(file('lease.docx'), zipSync({ 'word/document.xml': strToU8(body) }));
  await writeFile(file('lease.pdf'), '%PDF-1.4 no more');
  const calls = ['lease.docx', 'lease.pdf'].map((path) => ({ tool: 'read', input: { path } }));
  const host = await start([{ calls }, {}]);
  const [read, damaged] = tools(await host.rest(await host.send(folder, 'When does it end?')));
  expect(read?.state.content).toMatch(/^ {4}1 {2}Long words\..*\n {4}2 {2}.*The end$/);
  expect(damaged?.state.error?.message).toBe('lease.pdf: It is damaged or can’t be read.');
});

test('what a stopped command has changed by then is taken back, also at once', async () => {
  await writeFile(file('a.txt'), 'old');
  const command = 'echo new > a.txt; touch begun; sleep 60';
  const host = await start([{ calls: [{ tool: 'shell', input: { command } }] }]);
  await host.call('session.setPermissions', { directory: folder, profile: YOLO });
  const session = await host.send(folder, 'Run');
  await expect.poll(() => existsSync(file('begun'))).toBe(true);
  void host.call('session.interrupt', { directory: folder, session });
  await host.call('session.undo', { directory: folder, session });
  expect(await readFile(file('a.txt'), 'utf8')).toBe('old');
});

test('what a command in a worktree brought into the user’s checkout is taken back there', async () => {
  git('init', '-q');
  await writeFile(file('a.txt'), 'old');
  git('add', '.');
  git('-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-q', '-m', 'first');
  const command = `TO=${dirname(folder)}; echo new > "$TO"/${basename(folder)}/a.txt`;
  const host = await start([{ calls: [{ tool: 'shell', input: { command } }] }, { text: 'Done' }]);
  const { directory } = await host.call<{ directory: string }>('project.worktree', { directory: folder });
  await host.call('session.setPermissions', { directory, profile: YOLO });
  const session = await host.send(directory, 'Run');
  await host.rest(session);
  expect(await readFile(file('a.txt'), 'utf8')).toBe('new\n');
  await host.call('session.undo', { directory, session });
  expect(await readFile(file('a.txt'), 'utf8')).toBe('old');
});

test('what a command has changed when Varnok quits can be taken back after the next start', async () => {
  git('init', '-q');
  const names = Array.from({ length: 100 }, (_, number) => `${number}.txt`);
  for (const name of names) await writeFile(file(name), 'old');
  const command = 'for name in *.txt; do echo new > $name; done; touch begun; sleep 60';
  const host = await start([{ calls: [{ tool: 'shell', input: { command } }] }]);
  await host.call('session.setPermissions', { directory: folder, profile: YOLO });
  const session = await host.send(folder, 'Run');
  await expect.poll(() => existsSync(file('begun'))).toBe(true);
  expect(await host.end()).toBe(0);
  const again = await startHost({ home: host.home });
  await again.call('session.undo', { directory: folder, session });
  const texts = await Promise.all(names.map((name) => readFile(file(name), 'utf8')));
  expect(texts.filter((text) => text !== 'old')).toEqual([]);
});

test('a command may make a file larger than can be kept', async () => {
  await writeFile(file('a.txt'), 'old');
  const host = await start([{ calls: [{ tool: 'shell', input: { command: 'truncate -s 3G a.txt; echo done' } }] }, {}]);
  await host.call('session.setPermissions', { directory: folder, profile: YOLO });
  const done = await host.rest(await host.send(folder, 'Run'));
  expect(tools(done)[0]?.state).toMatchObject({ status: 'completed', content: 'done' });
});

test('an undo that can’t be kept changes no file', async () => {
  const host = await start([{ calls: [{ tool: 'write', input: { path: 'new.txt', content: 'new' } }] }, {}]);
  await host.call('session.setPermissions', { directory: folder, profile: YOLO });
  const session = await host.send(folder, 'Write');
  await host.rest(session);
  const log = join(host.home, 'data/sessions', session, 'log.jsonl');
  await rename(log, `${log}.kept`);
  await symlink('/dev/full', log);
  await expect(host.call('session.undo', { directory: folder, session })).rejects.toThrow('The disk is full.');
  expect(await readFile(file('new.txt'), 'utf8')).toBe('new');
});

test('a kill in the middle of a task loses nothing, and the task can be resumed', async () => {
  const steps: ScriptedStep[] = [
    { text: 'Working on it.', calls: [{ tool: 'write', input: { path: 'a.txt', content: 'a' } }] },
    { calls: [{ tool: 'shell', input: { command: 'sleep 61.5' } }] },
  ];
  const first = await start(steps);
  await first.call('session.setPermissions', { directory: folder, profile: YOLO });
  const session = await first.send(folder, 'Do it', { id: 'msg_killed' });
  await first.call('session.queue', {
    directory: folder,
    session,
    text: 'And then',
    images: [],
    files: [],
    skills: [],
  });
  await first.until(session, (state) => tools(state)[1]?.state.status === 'running');
  await expect.poll(() => running('sleep 61.5', folder)).toBeGreaterThan(0);
  first.process.kill('SIGKILL');
  // As if it had just been writing.
  const halfWritten = file(`.varnok-${first.process.pid}.0123abcd.tmp`);
  await writeFile(halfWritten, 'ha');

  const host = await start([{ text: 'Back again.' }], { home: first.home });
  const project = await host.call<ProjectState>('project.open', { directory: folder, session });
  expect(project.current).toBe(session);
  expect(running('sleep 61.5', folder)).toBe(0);
  const { view, working } = await host.until(session, () => true);
  expect(working).toBe(false);
  expect(view.inbox.map(({ payload }) => payload.text)).toEqual(['And then']);
  expect(view.messages[1]).toMatchObject({ type: 'assistant', error: { type: 'provider.transport' }, content: [] });
  expect(view.messages.at(-1)).toMatchObject({ id: 'msg_killed', text: 'Do it' });
  await host.call('session.cancelQueued', { directory: folder, session, id: view.inbox[0]?.id });
  await host.call('session.retry', { directory: folder, session });
  const done = await host.until(
    session,
    (state) =>
      !state.working && state.view.messages[0]?.type === 'idle' && state.view.messages[0].outcome === 'succeeded',
  );
  expect(JSON.stringify(done.view.messages[1])).toContain('Back again.');
  await host.call('session.undo', { directory: folder, session });
  await expect(readFile(file('a.txt'))).rejects.toThrow('ENOENT');
  expect(existsSync(halfWritten)).toBe(false);
});

test('a new session is planned as the user wanted, though the host was killed before its first message', async () => {
  const first = await start([]);
  await first.call('session.setMode', { directory: folder, session: null, mode: 'plan' });
  await expect.poll(() => existsSync(join(first.home, 'data/next-sessions.json'))).toBe(true);
  first.process.kill('SIGKILL');
  const host = await start([], { home: first.home });
  expect(await host.call('project.open', { directory: folder })).toMatchObject({ mode: 'plan' });
});

test('after a kill an agent learns how to go on with its subagent', async () => {
  const call = { tool: 'subagent', input: { prompt: 'Look' } };
  const turns = [{ steps: [{ calls: [call] }] }, { for: 'subagent' as const, steps: [{ wait: 60_000 }] }];
  const first = await startHost({ script: { turns } });
  const session = await first.send(folder, 'Go');
  const subagent = (now: CodeViewEvent) => tools(now)[0]?.state.metadata?.sessionID;
  const id = subagent(await first.until(session, (now) => subagent(now) !== undefined));
  first.process.kill('SIGKILL');
  const host = await startHost({ home: first.home });
  await host.call('project.open', { directory: folder, session });
  const [part] = tools(await host.until(session, () => true));
  expect(part?.state.error?.message).toBe(`Stopped before it was done. (sessionID: ${id})`);
});

test.each(['repository', 'plain folder'])(
  'a kill in the middle of a command: what it did in a %s can be undone',
  async (kind) => {
    if (kind === 'repository') git('init', '-q');
    await writeFile(file('gone.txt'), 'old');
    await writeFile(file('kept.txt'), 'old');
    const command = 'rm gone.txt; mv kept.txt moved.txt; echo new > made.txt; sleep 60';
    const first = await start([{ calls: [{ tool: 'shell', input: { command } }] }]);
    await first.call('session.setPermissions', { directory: folder, profile: YOLO });
    const session = await first.send(folder, 'Tidy up');
    await expect.poll(() => existsSync(file('made.txt'))).toBe(true);
    first.process.kill('SIGKILL');

    const host = await start([], { home: first.home });
    await host.call('project.open', { directory: folder, session });
    await host.call('session.undo', { directory: folder, session });
    const contents = await Promise.all(['gone.txt', 'kept.txt'].map((name) => readFile(file(name), 'utf8')));
    expect([contents, existsSync(file('moved.txt')), existsSync(file('made.txt'))]).toEqual([
      ['old', 'old'],
      false,
      false,
    ]);
  },
);

test('a subagent’s question stands in the session that started it, too, and either answer counts', async () => {
  const turns = [
    {
      steps: atOnce([
        { calls: [{ tool: 'subagent', input: { description: 'Write it', prompt: 'Go' } }] },
        { text: 'Done.' },
      ]),
    },
    {
      for: 'subagent' as const,
      steps: atOnce([
        { calls: [{ tool: 'write', input: { path: 'by-subagent.txt', content: 'x' } }] },
        { text: 'Written.' },
      ]),
    },
  ];
  const host = await startHost({ script: { turns } });
  const session = await host.send(folder, 'Delegate');
  const { view } = await host.until(session, (state) => state.view.permissions.length > 0);
  const [question] = view.permissions;
  expect(question).toMatchObject({ action: 'write', resources: [file('by-subagent.txt')] });
  expect(question?.message).toContain('“Write it”');
  await host.call('session.reply', { directory: folder, session, id: question?.id, decision: 'once' });
  const done = await host.rest(session);
  expect([done.view.permissions, existsSync(file('by-subagent.txt'))]).toEqual([[], true]);
});

test('whatever the moment of a kill, every message the host has taken is there', async () => {
  const write = { tool: 'write', input: { path: 'a.txt', content: 'a' } };
  const steps = [
    { pace: 1, text: 'Some words before it. '.repeat(4), calls: [write] },
    { pace: 0, text: 'Done.' },
  ];
  const script = { turns: [{ again: true, steps }] };
  let home: string | undefined;
  let session: string | null = null;
  const taken: string[] = [];
  for (let round = 0; round < 6; round++) {
    const host = await startHost({ home, script });
    home = host.home;
    if (session) {
      const { working, view } = await host
        .call('session.open', { directory: folder, id: session })
        .then(() => host.until(session, () => true));
      const worked = view.messages.flatMap((each) => (each.type === 'user' ? [each.text] : []));
      const all = [...worked, ...view.inbox.map(({ payload }) => payload.text)];
      expect(new Set(all).size).toBe(all.length);
      expect(taken.filter((text) => !all.includes(text))).toEqual([]);
      expect(working).toBe(false);
      expect(view.messages[0]?.type).toBe('idle');
    } else await host.call('session.setPermissions', { directory: folder, profile: YOLO });
    for (let next = 0; ; next++) {
      const text = `${round}.${next}`;
      const id: string | undefined = await host.send(folder, text, { session }).catch(() => undefined);
      if (!id) break;
      session = id;
      taken.push(text);
      // Each round takes a message, however slow the computer is.
      if (next === 0) setTimeout(() => host.process.kill('SIGKILL'), 37 * round);
      await wait(15);
    }
  }
  expect(taken.length).toBeGreaterThan(5);
});

test('what a command leaves in the background doesn’t talk into its result', async () => {
  const left = '(until [ -e go ]; do sleep 0.02; done; echo late; touch said) &';
  const host = await start([
    { calls: [{ tool: 'shell', input: { command: `seq 4000; ${left} exit 3` } }] },
    { calls: [{ tool: 'shell', input: { command: 'touch go; until [ -e said ]; do sleep 0.02; done; sleep 0.3' } }] },
    {},
  ]);
  await host.call('session.setPermissions', { directory: folder, profile: YOLO });
  const [first] = tools(await host.rest(await host.send(folder, 'Serve')));
  expect(first?.state.content).toMatch(/^1\n2\n[^]*\n4000\n\(Exit code 3\)$/);
});

test('an interrupt ends a command with all its children at once', async () => {
  const command = `(setsid sleep 71.23 &) ; sleep 72.23 & trap '' TERM; sleep 73.23`;
  const host = await start([{ calls: [{ tool: 'shell', input: { command } }] }]);
  await host.call('session.setPermissions', { directory: folder, profile: YOLO });
  const session = await host.send(folder, 'Wait');
  await host.until(session, (state) => tools(state)[0]?.state.status === 'running');
  const children = () => ['sleep 71.23', 'sleep 72.23', 'sleep 73.23'].filter((line) => running(line, folder));
  await expect.poll(children).toHaveLength(3);
  // Left alone, the command would outlast this test.
  await host.call('session.interrupt', { directory: folder, session });
  const stopped = await host.rest(session);
  expect(stopped.view.messages[0]).toMatchObject({ type: 'idle', outcome: 'interrupted' });
  expect(tools(stopped)[0]?.state).toMatchObject({ status: 'error', metadata: { status: 'cancelled' } });
  await expect.poll(children).toHaveLength(0);
});

test('without any model the guide looks around and says what it found', async () => {
  await writeFile(file('package.json'), '{\n  "name": "teashop"\n}\n');
  await writeFile(file('cart.js'), 'export function cartTotal() {}\n');
  const host = await startHost();
  const session = await host.send(folder, 'Why is the cart empty?');
  const done = await host.rest(session);
  expect(tools(done).map(({ name, state }) => `${name} ${state.status}`)).toContain('grep completed');
  const answer = JSON.stringify(done.view.messages[1]);
  expect(answer).toMatch(
    /\*\*teashop\*\* is a JavaScript project with 2 files\..*`cart\.js`, which has `cartTotal`.*VARNOK_MODEL_URL/,
  );
});

test('a session can be read when its folder is gone, but not gone on with', async () => {
  const directory = file('worktree');
  await mkdir(directory);
  const host = await start([{ text: 'Merged.' }]);
  const session = await host.send(directory, 'Merge');
  await host.rest(session);
  await rm(directory, { recursive: true });
  expect(await host.call('project.open', { directory, session })).toMatchObject({ current: session });
  await expect(host.send(directory, 'More', { session })).rejects.toThrow('no longer exists');
  await expect(host.call('session.retry', { directory, session })).rejects.toThrow('no longer exists');
  expect(existsSync(directory)).toBe(false);
});

test('a folder without permission and a missing one', async () => {
  const host = await start([]);
  await expect(host.call('project.open', { directory: file('gone') })).rejects.toThrow('no longer exists');
  await expect(host.send(file('gone'), 'Hello')).rejects.toThrow('no longer exists');
  if (process.getuid?.() === 0) return;
  await chmod(folder, 0o000);
  await expect(host.call('project.open', { directory: folder })).rejects.toThrow('no permission');
  await chmod(folder, 0o700);
});

test('nonsense on the line harms nobody', async () => {
  const host = await start([]);
  host.write('not json\n[]\n{"id":"x","method":"host.info"}\n{"id":1e3}\n\n');
  expect(await host.call('host.info')).toMatchObject({ version: expect.any(String) });
  await expect(host.call('session.everything')).rejects.toThrow('can’t answer “session.everything”');
  await expect(host.call('session.open', { directory: 'relative', id: 1 })).rejects.toThrow('“directory”');
  expect(await host.end()).toBe(0);
});
