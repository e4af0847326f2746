/*
 * Checks the small readers that turn session data into labels and facts: permission questions,
 * plan, context use, status line, resumable failures, durations and shortened texts. Most cases
 * stand in tables, with the input beside the expected result. Helpers build the least data that a
 * function needs, so a row shows just the fields it is about.
 */
import type { SessionView } from '@varnok/desktop/shared/session-records';
import { expect, it } from 'vitest';
import type { ToolStep } from '../steps/tool-step';
import { permissionPrompt } from './permission-prompt';
import { contextUsage, planFromTodos } from './plan-and-context';
import { canResumeFailure } from './resumable-failure';
import { statusLine } from './status-line';
import { clipText, plainWords, splitZoneReferences, workDuration } from './turn-texts';

/**
 * Supplies the lists that statusLine reads without a check, such as permissions.length. Fields in
 * more replace these defaults, and the cast lets a case leave out the rest of a session.
 */
const view = (more: object) => {
  const empty = { messages: [], permissions: [], forms: [], liveText: {}, liveReasoning: {} };
  return { ...empty, ...more } as unknown as SessionView;
};
/**
 * The ids a1 and t1 must agree with those in asking, since the question finds the input of its
 * tool call through them.
 */
const asks = { id: 'p1', source: { type: 'tool', messageID: 'a1', id: 't1' } };
const asking = (input: object) => [
  { type: 'assistant', id: 'a1', content: [{ type: 'tool', id: 't1', state: { input } }] },
];

it.each([
  [{ ...asks, action: 'bash' }, { command: 'make\u0007 all' }, 'Run this command?', 'make␇ all'],
  [
    { ...asks, action: 'shell', resources: ['echo ok \u001b[; . ./x\nrm \u202eslo'] },
    { command: 'echo ok' },
    'Run this command?',
    'echo ok ␛[; . ./x\nrm ‹U+202E›slo',
  ],
  [
    { ...asks, action: 'edit', resources: ['/shop/src/a.ts', '/etc/a\nb'] },
    { command: 'notes.txt', path: 'link' },
    'Edit this file?',
    'src/a.ts\n/etc/a␊b',
  ],
  [{ ...asks, action: 'delete', resources: ['/shop/a', '/shop/b'] }, {}, 'Delete these files?', 'a\nb'],
  [{ ...asks, action: 'shell', resources: ['/shop/run.sh'] }, {}, 'Run this command?', '/shop/run.sh'],
  [{ ...asks, action: 'deploy', resources: ['a', 'b', 3] }, {}, 'Allow deploy?', 'a\nb'],
  [
    { ...asks, action: 'varnok-apps_w-run_action', varnokApp: { id: 'linear', name: 'Linear' } },
    { action: 'LINEAR_CREATE_ISSUE' },
    'Create issue in Linear?',
    '{\n  "action": "LINEAR_CREATE_ISSUE"\n}',
  ],
  [{ id: 4, action: 'bash' }, {}, undefined, undefined],
])('asks about %j', (permission, input, title, detail) => {
  // The folder is taken off paths in questions about files, so /shop/src/a.ts reads src/a.ts; the
  // shell command /shop/run.sh keeps it.
  const prompt = permissionPrompt(view({ permissions: [permission], messages: asking(input) }), '/shop');
  expect([prompt?.title, prompt?.detail]).toEqual([title, detail]);
});

// The wording follows the action and the number of paths. Deleting has no lasting form, hence
// undefined.
it.each([
  ['patch', ['/shop/a'], 'All edits to this file'],
  ['patch', ['/shop/a', '/shop/b'], 'All edits to these files'],
  ['external_directory', ['/data'], 'This path and all below it'],
  ['shell', ['make\nmake install'], 'Exactly this'],
  ['delete', ['/shop/a'], undefined],
])('says what is allowed for good by a question about %s %j', (action, resources, lasting) => {
  expect(permissionPrompt(view({ permissions: [{ ...asks, action, resources }] }))?.lasting).toBe(lasting);
});

it('takes the newest finished plan, and only one made after a given message', () => {
  // The entry with the number 5 as content must be dropped, and the one without a status must come
  // out as pending.
  const todo = (content: string, status = 'completed') => ({
    type: 'tool',
    name: 'todowrite',
    state: { status, input: { todos: [{ content }, { content: 5 }] } },
  });
  // Messages run from new to old, but parts within one from old to new. "arriving" is therefore
  // the newest list, yet it is unfinished, so "new" wins.
  const messages = [
    { type: 'assistant', content: [todo('new'), todo('arriving', 'streaming')] },
    { type: 'user', id: 'm' },
    { type: 'assistant', content: [todo('old')] },
  ];
  expect(planFromTodos(view({ messages }))).toEqual([{ content: 'new', status: 'pending' }]);
  // Without the first message, "m" is the newest and ends the search before "old" is reached.
  expect(planFromTodos(view({ messages: messages.slice(1) }), 'm')).toEqual([]);
});

it('measures the context by the newest message of the agent', () => {
  // There is no cache here, so its shares count as 0: 1500 + 500 = 2000, which is 1 percent of
  // 200,000.
  const tokens = { input: 1500, output: 500, reasoning: 0 };
  const model = { providerID: 'varnok', id: 'qwen3' };
  const models = [{ id: 'qwen3', name: 'Qwen3', context: 200_000 }];
  const usage = (more: object) =>
    contextUsage(view({ messages: [{ type: 'assistant', model, tokens: more }] }), models);
  expect(usage(tokens)).toEqual({ tokens: 2000, limit: 200_000, percent: 1 });
  // One negative count spoils the whole measurement instead of being taken as 0, and a sum of 0
  // counts as no measurement.
  expect(usage({ ...tokens, output: -1 })).toBeUndefined();
  expect(usage({ input: 0, output: 0, reasoning: 0 })).toBeUndefined();
});

/**
 * The subject is longer than the 200 characters that the status line allows, so the plain case
 * shows the cut.
 */
const step = (more: Partial<ToolStep>) =>
  ({ verb: 'Running', subject: 'x'.repeat(300), tool: 'bash', ...more }) as ToolStep;

// The first rows fix the precedence: a lost connection goes before an approval, and an approval
// before a form. The step rows show that a shell shape leaves out the subject. Reasoning made of
// blanks does not count as thinking.
it.each([
  [{ status: 'connecting', permissions: [{}] }, undefined, 'Reconnecting…'],
  [{ permissions: [{}], forms: [{}] }, undefined, 'Waiting for approval…'],
  [{ retrying: true }, undefined, 'Retrying the model step…'],
  [{}, step({ child: 's2', subject: '' }), 'Waiting for subagent…'],
  [{}, step({ streaming: true }), 'Writing command…'],
  [{}, step({ shape: 'shell' }), 'Running…'],
  [{}, step({}), `Running ${'x'.repeat(200)}…`],
  [{ liveText: { t: 'Hel' } }, undefined, 'Writing a response…'],
  [{ liveReasoning: { r: ' hm' } }, undefined, 'Thinking…'],
  [{ liveReasoning: { r: ' ' } }, undefined, 'Working…'],
])('says of %j: %s', (state, running, text) => {
  // The same text block goes into each row, but it matters only where liveText has an entry for
  // its id.
  expect(statusLine(view(state), running, { kind: 'text', id: 't', text: 'Hel' })).toBe(text);
});

/**
 * The failed idle message comes first, as the newest, so canResumeFailure must look past it to
 * find the error.
 */
const failed = (error: object, content: unknown[] = []) => [
  { type: 'idle', outcome: 'failed' },
  { type: 'assistant', id: 'a', error, content },
];
const body = (code: string) => JSON.stringify({ error: { code } });

// The weekly limit has a resumable type but a kind that does not pass. The busy model has its
// status as text on purpose. The overlong body exceeds 65,536 characters, so its code goes unread
// and no other ground is left.
it.each([
  ['a time-out', failed({ type: 'provider.timeout', code: 'varnok_timeout' }), 'a'],
  ['an unfinished tool', failed({ type: 'provider.timeout', code: 'varnok_timeout' }, [{ type: 'tool' }]), undefined],
  ['a weekly limit', failed({ type: 'provider.timeout', code: 'varnok_quota' }), undefined],
  ['a busy model', failed({ code: 'varnok_busy', status: '429', response: { body: body('varnok_model_busy') } }), 'a'],
  [
    'a body too long to read',
    failed({ code: 'varnok_busy', status: 429, response: { body: body('x'.repeat(70_000)) } }),
    undefined,
  ],
  ['a refused key', failed({ type: 'provider.invalid-request', status: 401, response: { status: 401 } }), 'a'],
  ['a full disk', failed({ code: 'varnok_unknown', message: 'The disk is full.' }), 'a'],
  ['a full conversation', failed({ type: 'provider.context-overflow', status: 400 }), undefined],
  ['a later message', [{ type: 'user' }, ...failed({ type: 'provider.timeout', code: 'varnok_timeout' })], undefined],
])('offers to go on after %s: %s', (_, messages, id) => {
  expect(canResumeFailure(messages)).toBe(id);
});

// Starts are 1 because 0 counts as no start. 65,000 ms give 65 seconds, thus 1m 5s; 2400 ms round
// to 2s; 399 ms round to 0s, which is left out.
it.each([
  [1, 65_001, '1m 5s'],
  [1, 2401, '2s'],
  [undefined, 5, undefined],
  [9, 5, undefined],
  [1, 400, undefined],
])('writes the time from %s to %s as %s', (start, end, text) => {
  expect(workDuration(start, end)).toBe(text);
});

it('shortens an answer to its words', () => {
  // The last fence is never closed, so everything after it must go, "cut" included. The underscore
  // in a_b.ts has to survive.
  const text = '# Done\n\nIn `a_b.ts`, see [the **form**](x.ts):\n\n```ts\nawait x;\n```\n\n- one\n\n```\ncut';
  expect(clipText(plainWords(text), 260)).toBe('Done In a_b.ts, see the form: one');
  expect(clipText('Keep them all', 9)).toBe('Keep them…');
  // The emoji takes two UTF-16 units and the limit of 6 falls between them; no half of it may
  // remain.
  expect(clipText('Done 🎉 at last', 6)).toBe('Done…');
});

it('finds the zones of pictures that a text names', () => {
  // Zones count from 0, so zone 1 is B. Zone A is not marked in this picture, and its mention must
  // stay plain text although the picture exists.
  const marks = { id: '', width: 1, height: 1, items: [{ kind: 'rectangle' as const, zone: 1, points: [] }] };
  const picture = { mime: 'image/png', data: '', number: 2, marks };
  const segments = splitZoneReferences('Move zone b in image 2 to Zone A in Image 2.', [picture]);
  expect(segments).toEqual([
    { text: 'Move ' },
    { text: 'zone b in image 2', reference: { number: 2, zone: 1 } },
    { text: ' to Zone A in Image 2.' },
  ]);
});
