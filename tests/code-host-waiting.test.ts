import { mkdir, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { ScriptedStep } from '@varnok/code-cli/agent/scripted-model';
import type { ConversationEntry, QueuedSend } from '@varnok/desktop/shared/code-records';
import type { CodeViewEvent } from '@varnok/desktop/shared/session-records';
import { expect, test } from 'vitest';
import { AUTO, messageId } from './support/code-host';
import { atOnce, folder, startHost } from './support/test-hosts';

/* Messages that wait: for a folder, for the end of a task, or for the user's word after it failed. */

const words = { images: [], files: [], skills: [] };

test('a busy folder: messages wait, survive a restart, and go out one after the other', async () => {
  let host = await startHost({ script: { turns: [{ steps: [{ wait: 60_000 }] }] } });
  const session = await host.send(folder, 'First');
  expect(await host.call('project.execution', { directory: folder, session })).toEqual({
    blocked: false,
    worktree: false,
  });
  expect(await host.call('project.execution', { directory: folder })).toEqual({ blocked: true, worktree: false });
  const enqueue = (text: string, more = {}) =>
    host.call<{ session: string }>('conversations.enqueue', {
      directory: folder,
      session: null,
      id: messageId(),
      choice: AUTO,
      text,
      ...words,
      ...more,
    });
  // What couldn't be kept doesn't wait, and what is sent again after a lost answer waits once.
  const file = join(host.home, 'data/waiting-sends.json');
  await mkdir(file);
  await expect(enqueue('Lost', { session })).rejects.toThrow();
  await rmdir(file);
  const again = { id: messageId() };
  const { session: second } = await enqueue('Second', again);
  expect(await enqueue('Second', again)).toEqual({ session: second });
  const { session: third } = await enqueue('Third');
  // Nobody would see a task in an archived session.
  const { session: archived } = await enqueue('Archived');
  await host.call('session.archive', { directory: folder, id: archived });
  expect((await host.call<{ queued: QueuedSend[] }>('conversations.views')).queued).toMatchObject([
    { session: second, text: 'Second', state: 'waiting' },
    { session: third, state: 'waiting' },
  ]);
  host.process.kill('SIGKILL');

  const answers = [{ wait: 1500, text: 'Second.' }, { text: 'Third.' }];
  const script = { turns: answers.map((answer) => ({ steps: atOnce([answer]) })) };
  host = await startHost({ home: host.home, script });
  const told = (name: string) => host.events.findLast(({ event }) => event === name)?.data;
  await host.until(second, ({ working }) => working);
  const resumed = host.call('session.retry', { directory: folder, session });
  await expect(resumed).rejects.toThrow('Another task is using the folder.');
  await host.rest(third);
  expect(JSON.stringify(host.view(second))).toContain('Second.');
  await expect.poll(() => told('conversationQueue')).toEqual([]);
  const listed = async (isArchived: boolean) =>
    (await host.call<ConversationEntry[]>('conversations.list'))
      .filter((row) => (row.archived ?? false) === isArchived)
      .map(({ id }) => id);
  expect(await listed(false)).toEqual([third, second, session]);
  expect(await listed(true)).toEqual([archived]);
  await host.call('session.open', { directory: folder, id: archived });
  expect(await listed(true)).toEqual([]);
  const { view } = await host.until(archived, () => true);
  expect(view.returned?.map(({ draft }) => draft.text)).toEqual(['Archived']);
  // The first one, too: nobody has seen that it was cut off.
  expect((await host.call<{ unread: string[] }>('conversations.views')).unread.toSorted()).toEqual(
    [session, second, third].toSorted(),
  );
  await host.call('conversations.visible', { directory: folder, session });
  await host.call('conversations.visible', { directory: folder, session: third });
  expect(told('conversationUnread')).toEqual([second]);
});

test('a message that is cancelled while it waits comes back to the user, once', async () => {
  const host = await startHost({ script: { turns: [{ steps: [{ wait: 60_000 }] }] } });
  const session = await host.send(folder, 'First');
  const at = { directory: folder, session };
  await host.call('session.queue', { ...at, id: 'msg_second', text: 'Second', ...words });
  // For when another task has left the folder.
  await host.call('conversations.enqueue', { ...at, id: 'msg_third', text: 'Third', choice: AUTO, ...words });
  // A button may be pressed twice.
  for (const _ of [1, 2]) {
    await host.call('session.cancelQueued', { ...at, id: 'msg_second' });
    await host.call('conversations.cancel', { ...at, id: 'msg_third' });
  }
  const { view } = await host.until(session, (now) => now.view.returned?.length === 2);
  expect(view.returned?.map(({ draft }) => draft.text)).toEqual(['Second', 'Third']);
  expect(view.inbox).toEqual([]);
  expect(await host.call('conversations.views')).toMatchObject({ queued: [] });
});

test('what waits when a task fails follows it once it is resumed, or follows a newer message', async () => {
  const failure = { type: 'provider.quota', message: 'No more today.' };
  const turns = [
    { asked: 'First', steps: [{ pace: 0, wait: 2000, text: 'Half', failure }, ...atOnce([{ text: 'One.' }])] },
    ...['Second', 'Third'].map((asked) => ({ asked, steps: atOnce([{ text: `${asked} done.` }]) })),
  ];
  const asked = ({ view }: { view: { messages: { type: string; text?: string }[] } }) =>
    view.messages.flatMap(({ type, text }) => (type === 'user' ? [text] : []));
  for (const resumes of [true, false]) {
    const host = await startHost({ script: { turns } });
    const session = await host.send(folder, 'First');
    const at = { directory: folder, session, ...words };
    const second = { ...at, text: 'Second', id: 'msg_second' };
    // Sent twice, as after a lost answer.
    await Promise.all([host.call('session.queue', second), host.call('session.queue', second)]);
    const { view } = await host.rest(session);
    expect(view.inbox.map(({ id }) => id)).toEqual(['msg_second']);
    if (resumes) await host.call('session.retry', at);
    else await host.send(folder, 'Third', { session });
    const wanted = resumes ? ['Second', 'First'] : ['Second', 'Third', 'First'];
    await host.until(session, (state) => !state.working && asked(state).join() === wanted.join());
    await host.end();
  }
});

test('when the user stops the agent nothing else begins, and what waited comes back to them, also after a kill', async () => {
  const waiting = { steps: [{ wait: 60_000 }] };
  const compaction = { ...waiting, for: 'compaction' as const };
  const host = await startHost({ script: { turns: [waiting, compaction] } });
  const goal = { directory: folder, session: null, name: 'goal', args: 'All is well', choice: AUTO };
  const { session } = await host.call<{ session: string }>('session.command', goal);
  const at = { directory: folder, session };
  const returned = ({ view }: CodeViewEvent) => view.returned?.map(({ draft }) => draft.text);
  await host.call('session.queue', { ...at, ...words, text: 'Commit it' });
  // Like one that was sent while another task used the folder.
  await host.call('conversations.enqueue', { ...at, ...words, text: 'Push it', choice: AUTO });
  await host.call('session.interrupt', at);
  // It was on its way when the user stopped.
  await host.call('session.queue', { ...at, ...words, text: 'Release it' });
  const stopped = await host.until(session, (now) => returned(now)?.length === 3);
  expect([stopped.working, stopped.view.inbox]).toEqual([false, []]);
  expect(returned(stopped)).toEqual(['Commit it', 'Push it', 'Release it']);
  expect(await host.call('session.goal', at)).toMatchObject({ status: 'paused' });

  const compacted = host.call('session.compact', at);
  await host.until(session, ({ view }) => view.compacting);
  await host.call('session.queue', { ...at, ...words, text: 'Tell Ada' });
  await host.call('session.interrupt', at);
  await compacted;
  host.process.kill('SIGKILL');
  const next = await startHost({ home: host.home });
  await next.call('project.open', at);
  const found = await next.until(session, () => true);
  expect([found.working, returned(found)]).toEqual([false, ['Commit it', 'Push it', 'Release it', 'Tell Ada']]);
  expect(found.view.messages.filter(({ type }) => type === 'user')).toHaveLength(1);
  for (const { id } of found.view.returned ?? []) await next.call('session.forgetReturned', { ...at, id });
  await next.until(session, (now) => returned(now)?.length === 0);
});

test('what waits while a conversation is compacted still waits after quitting', async () => {
  const compaction = { for: 'compaction' as const, steps: [{ wait: 60_000 }] };
  const first = await startHost({ script: { turns: [{ steps: atOnce([{ text: 'Hello.' }]) }, compaction] } });
  const session = await first.send(folder, 'Hi');
  await first.rest(session);
  const at = { directory: folder, session };
  const compacted = first.call('session.compact', at).catch(() => {});
  await first.until(session, ({ view }) => view.compacting);
  await first.call('session.queue', { ...at, text: 'Next', ...words });
  expect(await first.end()).toBe(0);
  await compacted;

  const host = await startHost({ home: first.home });
  await host.call('project.open', at);
  const { view } = await host.until(session, () => true);
  expect(view.inbox.map(({ payload }) => payload.text)).toEqual(['Next']);
  expect(view.messages.map(({ type }) => type)).toEqual(['idle', 'assistant', 'user']);
});

test('what waits while a conversation is compacted follows the messages that count, not those taken back', async () => {
  const turn = (text: string) => ({ steps: atOnce([{ text }]) });
  const compaction = { for: 'compaction' as const, steps: [{ wait: 2000, text: 'Notes.' }] };
  const host = await startHost({ script: { turns: [turn('One.'), turn('Two.'), compaction, turn('Three.')] } });
  const session = await host.send(folder, 'First');
  await host.rest(session);
  await host.send(folder, 'Second', { session });
  /** Its answer is the last one, and the turn has ended. */
  const answered = (text: string) =>
    host.until(session, ({ view, working }) => !working && JSON.stringify(view.messages[1]).includes(text));
  await answered('Two.');

  const at = { directory: folder, session };
  await host.call('session.undo', at);
  const compacted = host.call('session.compact', at);
  await host.until(session, ({ view }) => view.compacting);
  await host.call('session.queue', { ...at, text: 'Third', ...words });
  await compacted;
  const { view } = await answered('Three.');
  expect(view.messages.flatMap((each) => (each.type === 'user' ? [each.text] : []))).toEqual(['Third', 'First']);
  expect(view.session?.revert).toBeUndefined();
});

test('a compaction begins nothing that waits since a task failed, but a goal that is taken up again meanwhile', async () => {
  const goal = (status: string): ScriptedStep => ({ calls: [{ tool: 'goal', input: { status, reason: '' } }] });
  const failure = { type: 'provider.quota', message: 'No more today.' };
  const steps = [goal('paused'), { wait: 500, failure }, goal('complete'), {}];
  const compaction = { for: 'compaction' as const, again: true, steps: [{ wait: 500, text: 'Notes.' }] };
  const host = await startHost({ script: { turns: [{ steps: atOnce(steps) }, compaction] } });
  const command = { directory: folder, session: null, name: 'goal', args: 'All is well', choice: AUTO };
  const { session } = await host.call<{ session: string }>('session.command', command);
  const at = { directory: folder, session };
  await host.call('session.queue', { ...at, ...words, text: 'Commit it' });
  await host.rest(session);
  await host.call('session.compact', at);
  const { working, view } = await host.until(session, (now) => !now.view.compacting);
  expect([working, view.inbox.length]).toEqual([false, 1]);

  const compacted = host.call('session.compact', at);
  await host.until(session, (now) => now.view.compacting);
  await host.call('session.goal', { ...at, action: 'resume' });
  await compacted;
  await expect.poll(() => host.call('session.goal', at)).toMatchObject({ status: 'complete' });
});
