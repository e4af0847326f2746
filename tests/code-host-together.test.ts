import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ModelScript, ScriptedStep, ScriptedTurn } from '@varnok/code-cli/agent/scripted-model';
import { testFolder } from '@varnok/common/test-folder';
import type { ConversationEntry, RestoreDraft } from '@varnok/desktop/shared/code-records';
import { pictureFileLine } from '@varnok/desktop/shared/message-texts';
import type { Message, SessionView, SubagentSummary } from '@varnok/desktop/shared/session-records';
import { expect, test } from 'vitest';
import { AUTO, type CodeHostProcess, YOLO } from './support/code-host';
import { atOnce, folder, startHost } from './support/test-hosts';

let host: CodeHostProcess;
const fast = (turn: ScriptedTurn): ScriptedTurn => ({ ...turn, steps: atOnce(turn.steps) });
async function start(...turns: (ScriptedTurn | ScriptedStep[])[]): Promise<void> {
  const script: ModelScript = { turns: turns.map((turn) => fast(Array.isArray(turn) ? { steps: turn } : turn)) };
  host = await startHost({ script });
}
const listEvents = <T>(name: string) => host.events.flatMap(({ event, data }) => (event === name ? [data as T] : []));
const words = { images: [], files: [], skills: [] };

test('questions, a skipped one, and a connection the user declines', async () => {
  const fields = [
    {
      key: 'size',
      title: 'Which size?',
      type: 'choice',
      options: [{ label: 'Small' }, { label: 'Large' }],
      required: true,
    },
    {
      key: 'count',
      title: 'How many?',
      type: 'integer',
      minimum: 1,
      when: [{ key: 'size', value: 'Large', op: 'eq' }],
    },
  ];
  const proposal = {
    name: 'tracker',
    type: 'remote',
    target: 'https://tracker.example/mcp',
    variables: ['NOT_SET_HERE'],
  };
  await start([
    { calls: [{ tool: 'question', input: { title: 'Order', fields } }] },
    { calls: [{ tool: 'question', input: { fields: [...fields, { ...fields[0], title: 'And the other?' }] } }] },
    { calls: [{ tool: 'propose_connection', input: proposal }] },
    {},
  ]);
  const session = await host.send(folder, 'Order');
  const at = { directory: folder, session };
  const first = await host.until(session, ({ view }) => view.forms.length > 0);
  // A page that has been loaded anew learns who waits for it.
  host.events.length = 0;
  await host.call('conversations.views');
  const marks = { working: true, view: { session: { id: session }, forms: [{ title: 'Order' }] } };
  await expect.poll(() => listEvents('view.part').at(-1)).toMatchObject(marks);
  expect(first.view.forms[0]).toMatchObject({
    title: 'Order',
    fields: [{ options: [{ label: 'Small', value: 'Small' }, {}] }, { minimum: 1 }],
  });
  await host.call('session.replyForm', { ...at, id: first.view.forms[0]?.id, answer: { size: 'Large', count: 2 } });
  const second = await host.until(
    session,
    ({ view }) => view.forms.length > 0 && view.forms[0]?.id !== first.view.forms[0]?.id,
  );
  expect(second.view.forms[0]?.fields.map(({ key }) => key)).toEqual(['size', 'count', 'size 3']);
  await host.call('session.cancelForm', { ...at, id: second.view.forms[0]?.id });
  const third = await host.until(session, ({ view }) => view.forms[0]?.id.startsWith('varnok-connection:') === true);
  expect(third.view.forms[0]?.metadata).toMatchObject({
    kind: 'varnok-connection',
    connection: { name: 'tracker', variables: [{ name: 'NOT_SET_HERE', set: false }] },
  });
  await host.call('session.replyForm', { ...at, id: third.view.forms[0]?.id, answer: { decision: 'decline' } });
  const done = JSON.stringify((await host.rest(session)).view.messages);
  expect(done).toContain('\\"count\\": 2');
  expect(done).toContain('skipped');
  expect(done).toContain('declined');
});

test('subagents side by side: one asks for approval, one is stopped', async () => {
  const hand = (description: string) => ({
    tool: 'subagent',
    input: { description, prompt: `Look into ${description}` },
  });
  await start(
    [{ calls: [hand('files'), hand('waiting')] }, { text: 'Both are back.' }],
    {
      for: 'subagent',
      asked: 'files',
      steps: [
        ...['more.txt', 'sub.txt'].map((path) => ({ calls: [{ tool: 'write', input: { path, content: 's' } }] })),
        { text: 'Wrote it.' },
      ],
    },
    { for: 'subagent', asked: 'waiting', steps: [{ wait: 60_000 }] },
  );
  const session = await host.send(folder, 'Split it', { id: 'msg_parent' });
  const at = { directory: folder, session };
  const children = () => host.call<SubagentSummary[]>('session.children', at);
  await expect
    .poll(async () => (await children()).map(({ title, waiting }) => [title, waiting]))
    .toEqual([
      ['files', 'approval'],
      ['waiting', undefined],
    ]);
  const [files, waiting] = await children();
  expect(waiting?.time.busy).toBeGreaterThan(waiting?.time.idle ?? 0);
  await host.call('session.reply', { ...at, child: files?.id, id: files?.permissions?.[0]?.id, decision: 'once' });
  await expect.poll(async () => (await children())[0]?.permissions?.[0]?.resources).toEqual([join(folder, 'sub.txt')]);
  // What is allowed for the session is allowed for its subagents, also what one is just asking.
  await host.call('session.setPermissions', { ...at, profile: YOLO });
  await host.call('session.childStop', { ...at, child: waiting?.id });
  const done = await host.rest(session);
  const said = JSON.stringify(done.view.messages);
  expect(said).toContain('Wrote it.');
  expect(said).toContain('"status":"cancelled"');
  expect((await children()).map(({ outcome }) => outcome)).toEqual(['succeeded', 'interrupted']);
  const view = await host.call<SessionView>('session.childView', { ...at, child: files?.id });
  expect(view.messages.at(-1)).toMatchObject({
    text: 'You are a subagent spawned by another session.\nLook into files',
  });
  // A subagent's changes are the turn's.
  expect(await host.call('session.diff', { ...at, from: 'msg_parent' })).toMatchObject([
    { file: 'more.txt' },
    { file: 'sub.txt', status: 'added' },
  ]);
  expect((await host.call<ConversationEntry[]>('conversations.list')).map(({ id }) => id)).toEqual([session]);
});

test('a subagent that is stopped with its session can still be looked at', async () => {
  await start([{ calls: [{ tool: 'subagent', input: { description: 'Wait', prompt: 'Wait' } }] }], {
    for: 'subagent',
    steps: [{ wait: 60_000 }],
  });
  const session = await host.send(folder, 'Hand it on');
  const at = { directory: folder, session };
  const children = () => host.call<SubagentSummary[]>('session.children', at);
  await expect.poll(async () => (await children()).map(({ time }) => Boolean(time.busy))).toEqual([true]);
  await host.call('session.interrupt', at);
  const [child] = await children();
  const { view } = await host.rest(session);
  const metadata = { sessionID: child?.id, status: 'cancelled' };
  expect(view.messages.find(({ type }) => type === 'assistant')).toMatchObject({ content: [{ state: { metadata } }] });
});

test('subagents that change one file at the same moment keep each other’s changes', async () => {
  const list = join(folder, 'list.txt');
  const fruits = ['apple', 'pear', 'plum'];
  await writeFile(list, fruits.join('\n'));
  await start(
    [{ calls: fruits.map((fruit) => ({ tool: 'subagent', input: { description: fruit, prompt: fruit } })) }, {}],
    ...fruits.map((fruit): ScriptedTurn => {
      const input = { path: 'list.txt', old: fruit, new: `ripe ${fruit}` };
      return { for: 'subagent', asked: fruit, steps: [{ calls: [{ tool: 'edit', input }] }, {}] };
    }),
  );
  const session = await host.send(folder, 'Ripen');
  const at = { directory: folder, session };
  const waiting = async () => (await host.call<SubagentSummary[]>('session.children', at)).map((each) => each.waiting);
  await expect.poll(waiting).toEqual(fruits.map(() => 'approval'));
  // Answers all of them at once.
  await host.call('session.setPermissions', { ...at, profile: YOLO });
  await host.rest(session);
  expect(await readFile(list, 'utf8')).toBe('ripe apple\nripe pear\nripe plum');
});

test('a goal goes on by itself until it is met, and stops with the user', async () => {
  await start(
    [
      { text: 'A first step.' },
      { calls: [{ tool: 'goal', input: { status: 'complete', reason: 'It is.' } }] },
      { text: 'Met.' },
    ],
    { again: true, steps: [{ wait: 60_000 }] },
  );
  const command = { directory: folder, session: null, name: 'goal', choice: AUTO, ...words };
  const first = { ...command, id: 'msg_goal', args: 'Make <it> good' };
  const { session } = await host.call<{ session: string }>('session.command', first);
  // Sent again, because its answer was lost.
  expect(await host.call('session.command', first)).toEqual({ session });
  const done = await host.rest(session);
  const at = { directory: folder, session };
  expect(done.view.messages.at(-1)).toMatchObject({
    metadata: { source: 'goal' },
    text: expect.stringContaining('\n<untrusted_objective>\nMake &lt;it&gt; good\n</untrusted_objective>'),
  });
  expect(await host.call('session.goal', at)).toEqual({
    objective: 'Make <it> good',
    status: 'complete',
    reason: 'It is.',
  });
  expect(await host.call<RestoreDraft>('session.undo', at)).toMatchObject({ text: 'Make <it> good', goal: true });
  expect(await host.call('session.goal', at)).toBeNull();
  await host.call('session.redo', at);
  expect(await host.call('session.goal', at)).toMatchObject({ status: 'complete' });
  await host.call('session.undo', at);
  await host.call('session.command', { ...command, session, args: 'Again' });
  await host.until(session, ({ working }) => working);
  await host.call('session.interrupt', at);
  expect(await host.call('session.goal', at)).toMatchObject({ status: 'paused' });
  await host.call('session.goal', { ...at, action: 'clear' });
  expect(await host.call('session.goal', at)).toBeNull();
  // While a task runs, a goal waits like any message.
  await host.send(folder, 'Busy', { session });
  await host.call('session.command', { ...command, session, args: 'Later' });
  expect(await host.call('session.goal', at)).toBeNull();
  const waiting = await host.until(session, ({ view }) => view.inbox.length > 0);
  expect(waiting.view.inbox).toMatchObject([{ payload: { text: 'Later' } }]);
  await host.call('session.interrupt', at);
  const { view } = await host.until(session, ({ working }) => !working);
  expect(view.returned).toMatchObject([{ draft: { text: 'Later', goal: true } }]);
});

test('a goal that is paused begins nothing more, and what was said meanwhile comes before its next step', async () => {
  const work = { calls: [{ tool: 'shell', input: { command: 'sleep 2' } }] };
  await start([work, { text: 'Not yet.' }, {}], [{ text: 'Four decimals.' }], [work, { text: 'Too much.' }]);
  const command = { directory: folder, session: null, name: 'goal', choice: AUTO, ...words, args: 'Measure' };
  const { session } = await host.call<{ session: string }>('session.command', command);
  const at = { directory: folder, session };
  await host.call('session.setPermissions', { ...at, profile: YOLO });
  await host.send(folder, 'Take four decimals', { session });
  const answers = ({ view }: { view: { messages: Message[] } }) =>
    view.messages.flatMap((message) => (message.type === 'assistant' ? message.content : []));
  const isAtWork = (parts: ReturnType<typeof answers>) =>
    parts.filter((part) => part.type === 'tool').length === 2 && JSON.stringify(parts).includes('"running"');
  await host.until(session, (state) => isAtWork(answers(state)));
  await host.call('session.goal', { ...at, action: 'pause' });
  const said = JSON.stringify(answers(await host.rest(session)));
  expect(said).toContain('Four decimals.');
  expect(said).not.toContain('Too much.');
});

test('a goal is not given up for what was said before it', async () => {
  await start(
    [{ text: 'Yes.' }],
    [{ text: 'No.' }],
    [{ text: 'A first step.' }, { calls: [{ tool: 'goal', input: { status: 'complete' } }] }, {}],
  );
  const session = await host.send(folder, 'One?');
  const turns = (count: number) =>
    host.until(
      session,
      (state) => !state.working && state.view.messages.filter(({ type }) => type === 'idle').length === count,
    );
  await turns(1);
  await host.send(folder, 'Two?', { session });
  await turns(2);
  const at = { directory: folder, session };
  await host.call('session.command', { ...at, name: 'goal', choice: AUTO, ...words, args: 'Three' });
  await turns(3);
  expect(await host.call('session.goal', at)).toMatchObject({ status: 'complete' });
});

test.each(['while that is answered', 'afterwards'])(
  'a goal that is taken up again behind a question, %s, is undone by itself',
  async (when) => {
    const work = (path: string, status: string): ScriptedStep[] => [
      { calls: [{ tool: 'write', input: { path, content: '' } }] },
      { calls: [{ tool: 'goal', input: { status, reason: '' } }] },
      {},
    ];
    const isBusy = when !== 'afterwards';
    await start(work('a.txt', 'paused'), [{ wait: isBusy ? 500 : 0, text: 'Tea.' }], work('b.txt', 'complete'));
    const command = { directory: folder, session: null, name: 'goal', choice: AUTO, ...words, args: 'Make tea' };
    const { session } = await host.call<{ session: string }>('session.command', command);
    const at = { directory: folder, session };
    await host.call('session.setPermissions', { ...at, profile: YOLO });
    await host.rest(session);
    await host.send(folder, 'What is in the cup?', { session });
    if (!isBusy) await host.rest(session);
    await host.call('session.goal', { ...at, action: 'resume' });
    await expect.poll(() => host.call('session.goal', at)).toMatchObject({ status: 'complete' });
    await host.rest(session);
    expect(await host.call('session.undo', at)).toMatchObject({ text: 'Make tea', goal: true });
    expect((await readdir(folder)).filter((name) => name.endsWith('.txt'))).toEqual(['a.txt']);
    expect(await host.call('session.goal', at)).toMatchObject({ status: 'paused' });
    expect(await host.call('session.undo', at)).toMatchObject({ text: 'What is in the cup?' });
  },
);

test('what is written while a task runs follows it, in plan mode without the means to change anything', async () => {
  const change = { calls: [{ tool: 'write', input: { path: 'x.txt', content: 'x' } }] };
  const ask = { calls: [{ tool: 'question', input: { fields: [{ key: 'a', title: 'Which?', type: 'string' }] } }] };
  await start([ask, { text: 'One.' }], [change, { text: 'Two.' }]);
  await host.call('session.setMode', { directory: folder, session: null, mode: 'plan' });
  await host.until(null, ({ mode }) => mode === 'plan');
  const session = await host.send(folder, 'First');
  await host.call('session.queue', { directory: folder, session, text: 'Next', ...words });
  const asked = await host.until(
    session,
    ({ view }) => view.inbox[0]?.payload.text === 'Next' && view.forms.length > 0,
  );
  await host.call('session.cancelForm', { directory: folder, session, id: asked.view.forms[0]?.id });
  const done = await host.until(session, ({ view, working }) => !working && view.inbox.length === 0);
  expect(done.mode).toBe('plan');
  expect(JSON.stringify(done.view.messages)).toContain('The user wants a plan, and there is no tool “write”.');
});

test('plan mode, chosen while a task works, counts from its next call on', async () => {
  const calls = [
    { tool: 'question', input: { fields: [{ title: 'Which?', type: 'text' }] } },
    { tool: 'write', input: { path: 'x.txt', content: 'x' } },
  ];
  await start([{ calls }, {}]);
  await host.call('session.setPermissions', { directory: folder, profile: YOLO });
  const session = await host.send(folder, 'Write');
  const at = { directory: folder, session };
  const { view } = await host.until(session, (now) => now.view.forms.length > 0);
  await host.call('session.setMode', { ...at, mode: 'plan' });
  await host.call('session.cancelForm', { ...at, id: view.forms[0]?.id });
  await host.rest(session);
  expect(await readdir(folder)).toEqual([]);
});

test('a message sent twice runs once, and pictures with marks come back as they were', async () => {
  const picture = join(await testFolder(), 'a "b".png');
  await writeFile(picture, 'x');
  // Outside the project, but the user gave it.
  await start([{ calls: [{ tool: 'read', input: { path: picture } }] }, { text: 'Seen.' }]);
  const attached = `- ${join(folder, 'a b.txt')} (1.5 KB)`;
  await writeFile(join(folder, 'a b.txt'), 'x');
  const textFile = (name: string, text: string) => ({
    uri: `data:text/plain;base64,${Buffer.from(text).toString('base64')}`,
    name,
  });
  const more = {
    id: 'msg_same',
    images: [
      { mime: 'image/png', data: 'AAAA', name: 'a.png', marks: { id: 1 } },
      { mime: 'image/png', data: 'AAAA', name: 'varnok-visual-v1:reference' },
    ],
    files: [
      textFile('Varnok attached files.txt', attached),
      textFile('Varnok image marks.txt', pictureFileLine(1, picture)),
    ],
  };
  const session = await host.send(folder, 'Look', more);
  await host.send(folder, 'Look', { ...more, session });
  // The answer got lost, so the page doesn't know of a session.
  expect(await host.send(folder, 'Look', more)).toBe(session);
  const done = await host.rest(session);
  expect(done.view.messages.filter(({ type }) => type === 'user')).toHaveLength(1);
  expect(done.view.messages.at(-1)).toMatchObject({
    files: [{ name: 'varnok-marks-v2:["a.png",{"id":1}]' }, {}, {}, {}],
  });
  expect(await host.call('session.undo', { directory: folder, session })).toEqual({
    text: 'Look',
    offset: 0,
    skills: [],
    files: [],
    images: [{ mime: 'image/png', data: 'AAAA', name: 'a.png', marks: { id: 1 }, path: picture }],
    attached: [{ path: join(folder, 'a b.txt'), name: 'a b.txt', size: 1536 }],
    restored: 0,
  });
});
