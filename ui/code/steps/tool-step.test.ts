/*
 * Checks how one recorded tool call becomes a step in plain words, and how several steps become
 * one sentence. Small builders make the state of a call, `step` runs it through `toolPartToStep`
 * with a default context, and tables hold the expected results. The later cases hand such steps on
 * to `summarizeStepGroup`, so they depend on both stages. The first table tests
 * `readLikeCommandPath` by itself.
 */
import { expect, it } from 'vitest';
import type { PartState } from '../records/messages';
import { readLikeCommandPath } from './read-command';
import { summarizeStepGroup } from './step-summary';
import { type StepContext, toolPartToStep } from './tool-step';

/**
 * Makes a new `names` map for each step, so what one canvas call teaches can't leak into another
 * case. `more` is spread last and can replace the folder.
 */
const context = (more: Partial<StepContext> = {}): StepContext => ({ folder: '/work/app', names: new Map(), ...more });
/**
 * Leaving out `state` builds a part without one, which must read as a call that is still running.
 */
const step = (name: string | undefined, state?: PartState, more?: Partial<StepContext>) =>
  toolPartToStep({ type: 'tool', name, state }, 'm:1', context(more));
/**
 * Without further arguments the call has ended well with no output and no metadata, so a row names
 * only what it is about.
 */
const done = (input: object, content: unknown = '', metadata: object = {}): PartState => ({
  status: 'completed',
  input,
  content,
  metadata,
});

/**
 * The patch is empty and both counts are zero, so two such records differ only in file name and
 * status.
 */
const changed = (file: string, status?: string) => ({ file, patch: '', additions: 0, deletions: 0, status });

/**
 * There is no metadata here, so the error counts as a failure and its message is kept.
 */
const refused = (input: object): PartState => ({ status: 'error', input, error: { message: 'Not allowed.' } });

/**
 * Has the same `error` status as `refused`; only `cancelled` in the metadata makes it a stopped
 * call instead of a failed one.
 */
const stopped = (input: object): PartState => ({
  status: 'error',
  input,
  metadata: { status: 'cancelled' },
  error: { message: 'Stopped before it was done.' },
});

// `undefined` means that the command isn't taken as a look at one file: two files, a pipe, or
// `sed` without `-n`. A semicolon inside quotes belongs to the file name and doesn't split the
// command.
it.each([
  ['cat "my notes.txt"', 'my notes.txt'],
  ["sed -n '5,20p' a.ts", 'a.ts'],
  ["sed '5,20p' a.ts", undefined],
  ['Get-Content -TotalCount 20 a.txt', 'a.txt'],
  ['tail -n 50 server.log', 'server.log'],
  ['cat a b', undefined],
  ['cat a | head', undefined],
  ["cat 'a;b'", 'a;b'],
  ['rm a', undefined],
])('finds what %s shows: %s', (command, path) => {
  expect(readLikeCommandPath(command)).toBe(path);
});

// `cat a` with exit 0 turns into a read of `a`, while exit 1 keeps the shell shape and reports
// `exit 1`. A relative folder goes before the path, so `docs` and `a` give `docs/a`, but
// `/etc/hosts` stays as it is. The names `constructor` and `toString` exist on every plain object,
// so these rows break if the verbs are ever looked up in one.
it.each([
  ['read', undefined, { verb: 'Reading', running: true, failed: false }],
  [
    'read',
    done({ path: '/work/app/src/a.ts' }),
    { verb: 'Read', shape: 'read', path: 'src/a.ts', subject: 'src/a.ts' },
  ],
  ['read', done({ path: '/work/app/src' }, 'Read directory src'), { shape: 'list' }],
  [
    'bash',
    done({ command: 'npm test' }, '\u001b[32mok\u001b[0m\n'),
    { shape: 'shell', command: 'npm test', output: 'ok' },
  ],
  ['bash', done({ command: 'cat a' }, 'text', { exit: 0 }), { shape: 'read', path: 'a', command: 'cat a' }],
  ['bash', done({ command: 'cat a' }, 'text', { exit: 1 }), { shape: 'shell', command: 'cat a', failure: 'exit 1' }],
  ['shell', done({ command: 'rm -rf *', folder: '/work/app/build' }), { shape: 'shell', path: 'build' }],
  ['shell', done({ command: 'rm -rf *', folder: '/' }), { path: '/' }],
  ['shell', done({ command: 'rm -rf *', folder: '/work/app' }), { path: undefined }],
  ['shell', done({ command: 'rm -rf *', folder: './' }), { path: undefined }],
  ['shell', done({ command: 'cat a', folder: 'docs' }), { shape: 'read', path: 'docs/a' }],
  ['shell', done({ command: 'cat /etc/hosts', folder: 'docs' }), { shape: 'read', path: '/etc/hosts' }],
  ['bash', done({ command: 'make' }, '', { exit: 1, stoppedAfter: 120 }), { failure: 'stopped after 120 s' }],
  [
    'grep',
    { status: 'failed', input: { pattern: 'x' }, error: { message: 'No\u0007 luck' } },
    {
      verb: 'Could not search',
      failed: true,
      detail: 'No luck',
    },
  ],
  ['constructor', done({}), { verb: 'constructor', tool: 'constructor' }],
  [undefined, undefined, { verb: 'Tool', tool: '' }],
  ['toString', { status: 'error' }, { verb: 'toString failed' }],
  ['toString', stopped({}), { verb: 'toString', failed: false, stopped: true, detail: '' }],
  ['varnok-computer-0a1b2c3d_click', done({}), { verb: 'Clicked', tool: 'computer' }],
  [
    'subagent',
    done({ description: 'Look around' }, '', { sessionID: 's2', status: 'cancelled' }),
    {
      child: 's2',
      childOutcome: 'Stopped',
      subject: 'Look around',
    },
  ],
  [
    'write',
    done({ path: 'a.txt', content: 'one\ntwo\n' }, 'Created file a.txt'),
    {
      edits: [{ path: 'a.txt', additions: 2, deletions: 0, patch: '+one\n+two', created: true }],
    },
  ],
  [
    'write',
    done({ path: 'a.txt', content: '' }, 'Wrote'),
    {
      edits: [{ path: 'a.txt', additions: 0, deletions: 0, patch: '', created: false }],
    },
  ],
  ['canvas_list', done({}, ' {"error": "gone"}'), { verb: 'Could not list canvases', failed: true }],
] as const)('tells what %s %j does', (name, state, expected) => {
  // Members that a row doesn't name are not compared, so a new member of the step leaves these
  // rows valid.
  expect(step(name, state)).toMatchObject(expected);
});

// The same progress is given twice: it replaces the verb while the call runs and must be ignored
// once the call has completed.
it('lays progress over a running call', () => {
  const progress = { toolCalls: [{ tool: 'browser.click', status: 'running' }] };
  expect(step('execute', { status: 'running' }, { progress }).verb).toBe('Clicking in browser');
  expect(step('execute', { status: 'completed' }, { progress }).verb).toBe('Ran code');
});

// Folder and path differ in letter case, and the folder ends in a backslash, yet the path still
// becomes relative. The subject keeps the backslash of the file record while `path` has a forward
// slash. The second record lacks its patch and counts and is dropped; if it counted, the subject
// would read `2 files`.
it('takes changed files from the metadata and reads their paths from the folder', () => {
  const files = [{ file: 'SRC\\a.ts', patch: '+a', additions: 1, deletions: 0, status: 'added' }, { file: 'b' }];
  expect(
    step('edit', done({ path: 'C:\\Work\\App\\SRC\\a.ts' }, '', { files }), { folder: 'c:\\work\\app\\' }),
  ).toMatchObject({
    subject: 'SRC\\a.ts',
    path: 'SRC/a.ts',
    edits: [{ path: 'SRC\\a.ts', additions: 1, created: true }],
  });
});

// `aaa` is dropped because its length isn't a multiple of four, while `aaaa` passes.
it('shows the beginning of a long output and drops broken pictures', () => {
  const png = (data: string) => ({ type: 'file', uri: `data:image/png;base64,${data}` });
  const content = [png('aaa'), png('aaaa'), { type: 'text', text: `\u001b[1m${'x'.repeat(50_000)}` }];
  const result = step('canvas_references', done({}, content));
  // Exactly 12,000 letters remain, which shows that the terminal code is removed before the text
  // is cut and takes none of the room.
  expect(result.detail).toBe('x'.repeat(12_000));
  expect(result.images).toEqual([{ mime: 'image/png', data: 'aaaa', name: undefined }]);
});

// The failure code sits as JSON inside a longer message, and the app comes from the beginning of
// the action name. The subject stays empty because the verb already tells the whole action.
it('finds the reason of a failed app call', () => {
  const state = { status: 'error', error: { message: 'x {"varnokAppFailure":"expired"}' } };
  expect(step('varnok-apps_w-run_action', { ...state, input: { action: 'linear_create_issue' } })).toMatchObject({
    app: 'linear',
    appName: 'Linear',
    appError: 'expired',
    subject: '',
    verb: 'Could not create issue in Linear',
  });
});

// Reading `a` twice counts as one file. A failed call is left out when one of the same kind
// succeeded, as with the two pages or the two canvas calls, but a successful search doesn't hide a
// failed read. Unknown tools are not added up, so two of them give `1 other step` twice.
it.each([
  [
    [
      ['read', done({ path: 'a' })],
      ['read', done({ path: 'a' })],
      ['grep', done({ pattern: 'x' })],
    ],
    'Explored 1 file, 1 search',
  ],
  [[['grep', { status: 'running', input: { pattern: 'x' } }]], 'Searching'],
  [
    [
      ['read', done({ path: 'a' })],
      ['bash', done({ command: 'ls' })],
      ['bash', done({ command: 'make' })],
    ],
    'Explored 1 file, ran 2 commands',
  ],
  [
    [
      ['one', done({})],
      ['two', done({})],
    ],
    '1 other step, 1 other step',
  ],
  [
    [
      ['webfetch', refused({ url: 'https://a.test' })],
      ['execute', refused({})],
      ['read', refused({ path: '/etc/hosts' })],
      ['grep', done({ pattern: 'x' })],
    ],
    'Could not read 1 page, could not run code, could not read 1 file, searched',
  ],
  [
    [
      ['webfetch', refused({ url: 'https://a.test' })],
      ['webfetch', done({ url: 'https://b.test' })],
    ],
    'Read 1 page',
  ],
  [[['patch', done({}, '', { files: [changed('a'), changed('b', 'deleted')] })]], 'Edited 1 file, deleted 1 file'],
  [
    [
      ['canvas_create_frame', { status: 'error' }],
      ['canvas_context', done({}, '{}')],
    ],
    'Inspected canvas',
  ],
  [
    [
      ['edit', stopped({ path: 'a' })],
      ['bash', stopped({ command: 'make' })],
      ['canvas_create_frame', stopped({})],
    ],
    'Stopped editing 1 file, stopped 1 command, stopped updating canvas',
  ],
] as [[string, PartState][], string][])('sums up %j', (steps, sentence) => {
  expect(summarizeStepGroup(steps.map(([name, state]) => step(name, state)))).toBe(sentence);
});

it('sums up what has begun apart from what waits for the user', () => {
  // `waits` has an effect only on a running call, so the state must be `running`. The waiting
  // command then isn't counted among those that ran.
  const waiting = step('bash', { status: 'running', input: { command: 'make' } }, { waits: true });
  expect(summarizeStepGroup([step('bash', done({ command: 'ls' })), waiting])).toBe(
    'Ran 1 command, waiting for approval',
  );
});
