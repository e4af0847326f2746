import '@varnok/shell/testing/set-up';
import type { ModelChoice } from '@varnok/desktop/shared/code-records';
import type { CodeViewEvent, SessionView } from '@varnok/desktop/shared/session-records';
import { sendWindowEvent } from '@varnok/shell/lib/window-events';
import { settled } from '@varnok/shell/testing/show';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { draftOf } from '../drafts/drafts';
import { valueToPayload } from '../message/payload';
import { readSessionView } from '../records/session-view';
import { heldAnswer } from '../testing/stub-host';
import type { Turn } from '../turns/turn';
import { ComposerDock, type ComposerDockProps } from './composer-dock';
import type { SendMessage } from './submit';

const microphone = vi.hoisted(() => ({ isThere: false }));
vi.mock('@varnok/shell/dictation/check-available', () => ({
  checkDictationAvailable: async () => microphone.isThere,
}));

const field = page.getByRole('textbox', { name: 'Message Varnok Code' });
const permissions = { mode: 'ask', custom: { edit: 'ask', shell: 'ask', external_directory: 'deny' } } as const;
const auto: ModelChoice = { kind: 'auto', profile: 'balanced' };

let root: Root;
let calls: [method: string, params?: Record<string, unknown>][];
let answers: Record<string, unknown>;
let props: ComposerDockProps;
const notify = vi.fn();
const send = vi.fn<SendMessage>();
/** What a message says, by its place among those that were sent. */
const sent = (at: number) => {
  const value = send.mock.calls[at]?.[0].value;
  return value && valueToPayload(value);
};

beforeEach(() => {
  vi.spyOn(performance, 'now').mockImplementation(() => now);
  vi.spyOn(Event.prototype, 'timeStamp', 'get').mockImplementation(() => now);
  localStorage.clear();
  calls = [];
  answers = { 'session.goal': null };
  bridge.code.call = async (method, params) => {
    calls.push([method, params]);
    return answers[method];
  };
  bridge.files.pathOf = async () => '';
  microphone.isThere = false;
  notify.mockReset();
  send.mockReset();
  send.mockResolvedValue(true);
  props = {
    folder: '/work/shop',
    session: 'ses_1',
    // Pictures of a draft outlive a test, so each test has its own.
    draftDirectory: crypto.randomUUID(),
    canvasFolder: '/shop',
    standaloneDraft: false,
    opening: false,
    project: { models: [], mode: 'build', permissions, goal: false, current: null },
    live: undefined,
    working: false,
    lastTurn: undefined,
    rewinding: undefined,
    choice: auto,
    setChoice: vi.fn(),
    activeCanvas: undefined,
    canvasAtSend: undefined,
    openFiles: ['/work/shop/src/cart.ts'],
    restore: undefined,
    busyFolder: undefined,
    setBusyFolder: (busyFolder) => render({ busyFolder }),
    taskSlot: undefined,
    send,
    run: async (action) => action().catch((error: unknown) => notify(String(error))),
    notify,
    openProject: async () => {},
    onSubmittedCommand: vi.fn(),
    ask: vi.fn(),
    review: vi.fn(),
    undo: vi.fn(),
    redo: vi.fn(),
    onCanvasRefs: vi.fn(),
    onOpenCanvas: undefined,
  };
  const place = document.createElement('div');
  place.style.cssText = 'position: fixed; inset: 60% 20px 0';
  document.body.append(place);
  root = createRoot(place);
});
afterEach(() => {
  vi.restoreAllMocks();
  root.unmount();
  document.body.replaceChildren();
});

function render(change: Partial<ComposerDockProps>) {
  props = { ...props, ...change };
  root.render(<ComposerDock key={props.draftDirectory} {...props} />);
}

async function show(change: Partial<ComposerDockProps> = {}) {
  // Drawn when this returns, from when on a card counts as shown.
  flushSync(() => render(change));
  const { permissions: asked = [], forms = [] } = props.live?.view ?? {};
  if (asked.length + forms.length === 0) await expect.element(field).toBeVisible();
}

async function write(keys: string) {
  await userEvent.click(field);
  await userEvent.keyboard(keys);
}

function live(view: Partial<SessionView>): CodeViewEvent {
  return {
    directory: props.folder,
    working: false,
    busy: false,
    mode: 'build',
    permissions,
    view: { ...readSessionView({ status: 'ready', session: { id: 'ses_1', title: '' } }), ...view } as SessionView,
  };
}

/** Keys and cards go by a clock that stands still while a busy machine types. */
let now = 1000;
const pause = async (milliseconds: number) => {
  // A card counts from the moment in which it is drawn.
  await new Promise(requestAnimationFrame);
  now += milliseconds;
};

/** Answers when the test says so. */
function heldSend() {
  let settle: (accepted: boolean) => void = () => {};
  send.mockImplementationOnce(() => new Promise((resolve) => (settle = resolve)));
  return (accepted: boolean) => settle(accepted);
}

const openPicture = page.getByRole('button', { name: /^Open Image/ });

function picture(name: string): File {
  return new File([Uint8Array.from([137, 80, 78, 71])], `${name}.png`, { type: 'image/png' });
}

function paste(files: readonly File[], texts: Readonly<Record<string, string>> = {}) {
  const clipboardData = new DataTransfer();
  for (const [type, text] of Object.entries(texts)) clipboardData.setData(type, text);
  for (const file of files) clipboardData.items.add(file);
  field.element().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
}

test('a file is a few keys away and goes out as a mention', async () => {
  answers['files.find'] = [{ path: 'src/order.ts', uri: 'file:///work/shop/src/order.ts' }];
  await show();
  await write('Fix @ord');
  await expect.element(page.getByRole('option', { name: 'order.ts' })).toBeVisible();
  await userEvent.keyboard('{Enter}please{Enter}');
  await expect.poll(() => send.mock.calls.length).toBe(1);
  expect(sent(0)).toMatchObject({
    text: 'Fix @src/order.ts please',
    files: [{ name: 'src/order.ts', mention: { start: 4, end: 17, text: '@src/order.ts' } }],
  });
  expect(send.mock.calls[0]?.[0]).toMatchObject({ choice: auto, id: expect.stringMatching(/^msg_[\da-f]{32}$/) });
  await expect.element(field).toHaveTextContent('');
});

test('a key that is held chooses a mention or closes their list, and neither sends nor stops', async () => {
  answers['files.find'] = [{ path: 'src/order.ts', uri: 'file:///work/shop/src/order.ts' }];
  const file = page.getByRole('option', { name: 'order.ts' });
  await show({ working: true });
  await write('Fix @ord');
  await expect.element(file).toBeVisible();
  await userEvent.keyboard('{Enter>3/}');
  await expect.element(file).not.toBeInTheDocument();
  await userEvent.keyboard('and @ord');
  await expect.element(file).toBeVisible();
  await userEvent.keyboard('{Escape>3/}');
  await expect.element(file).not.toBeInTheDocument();
  expect(send).not.toHaveBeenCalled();
  expect(calls.map(([method]) => method)).not.toContain('session.interrupt');
});

test('Enter right after a mention waits for the files that fit it', async () => {
  bridge.code.call = async (method, params) => {
    if (method !== 'files.find') return answers[method];
    const names = ['cart.ts', 'cart-model.ts'].filter((name) => name.includes(String(params?.query)));
    return names.map((path) => ({ path, uri: `file:///work/shop/${path}` }));
  };
  await show();
  await write('Fix @cart');
  await expect.element(page.getByRole('option', { name: 'cart.ts' })).toBeVisible();
  await userEvent.keyboard('-m{Enter}');
  await expect.element(page.getByRole('option')).not.toBeInTheDocument();
  await userEvent.keyboard('for @nobody{Enter}');
  await expect.poll(() => sent(0)?.text).toBe('Fix @cart-model.ts for @nobody');
});

test.each([
  ['words stand behind it', 'Fix @cart{Enter}and more', ['cart.ts'], 'Fix @cart.ts and more!', undefined],
  ['words stay as they are when there is none', 'Fix @cart{Enter}and more', [], 'Fix @cartand more!', undefined],
  ['Enter sends words with it', 'Fix @cart{Enter}soon{Enter}', ['cart.ts'], '!', 'Fix @cart.ts soon'],
  ['words behind that Enter are not sent', '@cart{Enter}a{Enter}b', ['cart.ts'], '@cart.ts ab!', undefined],
  ['what was changed stays', 'Fix @cart{Enter}{Backspace}d', ['cart.ts'], 'Fix @card!', undefined],
  ['Enter on the next mention sends nothing', '@cart{Enter} @or{Enter}', ['cart.ts'], '@cart.ts @or!', undefined],
  ['Tab and Enter send it', '@cart{Tab}{Enter}', ['cart.ts'], '!', '@cart.ts'],
])('a file chosen before it is found: %s', async (_, keys, found, draft, message) => {
  let release: ((files: unknown) => void) | undefined;
  bridge.code.call = async (method, params) =>
    params?.query === 'cart' ? new Promise((resolve) => (release = resolve)) : answers[method];
  await show();
  await write(keys);
  await expect.poll(() => release).toBeDefined();
  expect(send).not.toHaveBeenCalled();
  await settled(() => release?.(found.map((path) => ({ path, uri: `file:///work/shop/${path}` }))));
  await userEvent.keyboard('!');
  expect(draftOf(props.draftDirectory).read().text).toBe(draft);
  expect(sent(0)?.text).toBe(message);
});

test('commands run instead of being sent, chosen or typed', async () => {
  await show();
  await write('/com{Enter}');
  await write('/REVIEW the tests{Enter}');
  await write('/nothing{Enter}');
  await expect.poll(() => send.mock.calls.length).toBe(1);
  expect(sent(0)?.text).toBe('/nothing');
  expect(calls).toContainEqual(['session.compact', { directory: '/work/shop', session: 'ses_1' }]);
  expect(calls).toContainEqual([
    'session.command',
    { directory: '/work/shop', session: 'ses_1', name: 'review', choice: auto, args: 'the tests' },
  ]);

  bridge.code.call = async () => Promise.reject(new Error('The disk is full.'));
  await write('/review the cart{Enter}');
  await expect.poll(() => notify.mock.calls.length).toBe(1);
  await expect.element(field).toHaveTextContent('/review the cart');
});

test('a goal can be typed with its objective wherever there are any, also for when the agent has ended', async () => {
  const project = { models: [], mode: 'build', permissions, goal: true, current: null } as const;
  await show();
  await write('/goal ship it{Enter}');
  render({ project: { ...project, models: [] } });
  await write('/Goal ship it{Enter}');
  render({ working: true });
  await write('/goal tell Ada{Enter}');
  await expect
    .poll(() => [0, 1, 2].map((at) => [sent(at)?.kind, sent(at)?.text]))
    .toEqual([
      ['message', '/goal ship it'],
      ['goal', 'ship it'],
      ['goal', 'tell Ada'],
    ]);
});

test('a chosen undo finds the draft as the user wrote it, without the command', async () => {
  const found: string[] = [];
  await show({ undo: () => found.push(draftOf(props.draftDirectory).read().text) });
  await write('/und{Enter}');
  await write('my words{Home}/und{Enter}');
  await expect.poll(() => found).toEqual(['', 'my words']);
});

test('a new conversation without a project tells when it has commands, and takes a path as words', async () => {
  await show({ standaloneDraft: true });
  await write('/');
  const commands = page.getByRole('listbox', { name: 'Commands' });
  await expect.element(commands).toHaveTextContent('Available in a project or after the first message');
  await userEvent.keyboard('etc{Enter}');
  await expect.poll(() => sent(0)?.text).toBe('/etc');
  await expect.element(commands).not.toBeInTheDocument();
});

test('a refused message comes back in front of what was typed since, with its tokens', async () => {
  answers['skills.list'] = [{ id: 't', name: 'testing', path: '/t', available: true, disabled: false }];
  const settle = heldSend();
  await show();
  await write('Run $test');
  await expect.element(page.getByRole('option')).toBeVisible();
  await userEvent.keyboard('{Tab}now{Enter}');
  await expect.poll(() => send.mock.calls.length).toBe(1);
  await userEvent.keyboard('and then');
  settle(false);
  await expect.poll(() => field.element().textContent).toBe('Run testing nowand then');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => send.mock.calls.length).toBe(2);
  expect(sent(1)).toMatchObject({ text: 'Run $testing now\nand then', skills: [{ id: 't' }] });
});

test('only an unchanged message is sent again under its id', async () => {
  send.mockResolvedValue(false);
  await show();
  await write('go{Enter}');
  await expect.poll(() => send.mock.calls.length).toBe(1);
  await expect.element(field).toHaveTextContent('go');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => send.mock.calls.length).toBe(2);
  await expect.element(field).toHaveTextContent('go');
  await userEvent.keyboard('!{Backspace}{Enter}');
  await expect.poll(() => send.mock.calls.length).toBe(3);
  const [first, second, third] = send.mock.calls.map(([{ id }]) => id);
  expect(second).toBe(first);
  expect(third).not.toBe(first);
});

test('a draft outlives its dock, also in the middle of a send', async () => {
  const settle = heldSend();
  await show();
  await write('first{Enter}');
  await expect.poll(() => send.mock.calls.length).toBe(1);
  await userEvent.keyboard('second');
  const key = props.draftDirectory;
  await show({ draftDirectory: 'another' });
  await expect.element(field).toHaveTextContent('');
  await show({ draftDirectory: key });
  await expect.poll(() => field.element().textContent).toBe('firstsecond');
  await write('{Control>}{End}{/Control} third');
  settle(true);
  await expect.element(field).toHaveTextContent(/^second third$/);
});

test('a picture attached during a send stays in the draft, wherever the user goes', async () => {
  const settle = heldSend();
  await show();
  await write('first{Enter}');
  await expect.poll(() => send.mock.calls.length).toBe(1);
  paste([picture('next')]);
  await expect.element(openPicture).toBeVisible();
  const key = props.draftDirectory;
  await show({ draftDirectory: 'another' });
  await expect.element(openPicture).not.toBeInTheDocument();
  settle(true);
  await expect.poll(() => localStorage.getItem(`varnok-code-draft:${key}`)).not.toContain('first');
  await show({ draftDirectory: key });
  await expect.element(openPicture).toBeVisible();
});

test('copied cells are pasted as text, not as the picture that comes with them', async () => {
  await show();
  await userEvent.click(field);
  paste([picture('image')], { 'text/plain': 'a\tb', 'text/html': '<table><tr><td>a<td>b</table>' });
  await expect.poll(() => field.element().textContent).toBe('a\tb');
});

test('what is typed during the first message follows the new conversation', async () => {
  const settle = heldSend();
  await show({ session: undefined });
  await write('first{Enter}');
  await expect.poll(() => send.mock.calls.length).toBe(1);
  await userEvent.keyboard('sec');
  const old = props.draftDirectory;
  const session = crypto.randomUUID();
  draftOf(old).moveTo(draftOf(session));
  await show({ session, draftDirectory: session });
  await userEvent.keyboard('ond');
  settle(true);
  await expect.element(field).toHaveTextContent(/^second$/);
  await expect.poll(() => localStorage.getItem(`varnok-code-draft:${old}`)).toBe('{"text":"","blocks":[]}');
});

test('a busy folder asks how the message shall run', async () => {
  send.mockResolvedValueOnce({ worktree: true }).mockResolvedValueOnce({ worktree: true });
  await show();
  await write('go{Enter}');
  // A look at another product
  root.render(null);
  await show();
  await userEvent.click(page.getByRole('button', { name: 'Cancel' }));
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await userEvent.click(page.getByRole('button', { name: 'Run in a worktree' }));
  await expect.poll(() => sent(2)?.text).toBe('go');
  expect(send.mock.calls.map(([{ mode }]) => mode)).toEqual([undefined, undefined, 'worktree']);
});

test('pictures stay with their tokens, eight at the most, also after a reload', async () => {
  await show();
  await userEvent.click(field);
  paste(Array.from({ length: 10 }, (_, at) => picture(String(at))));
  await expect.poll(() => openPicture.elements().length).toBe(8);
  expect(notify).toHaveBeenCalledWith('Attach up to 8 images per message. 2 images were left out.');

  await userEvent.keyboard('{Backspace}{Backspace}');
  await expect.poll(() => openPicture.elements().length).toBe(7);
  await userEvent.keyboard('{Control>}z{/Control}');
  await expect.poll(() => openPicture.elements().length).toBe(8);

  await userEvent.click(openPicture.nth(1));
  await expect.element(page.getByRole('dialog', { name: '1.png' })).toBeVisible();
  await userEvent.keyboard('{Escape}');

  root.render(null);
  await show();
  await expect.poll(() => openPicture.elements().length).toBe(8);
  await userEvent.click(page.getByRole('button', { name: 'Send' }));
  await expect.element(field).toHaveFocus();
  await expect.poll(() => send.mock.calls[0]?.[0].images.length).toBe(8);
});

test('pictures stand where they were pasted, in that order, however long each takes', async () => {
  const ready = new Map<string, (path: string) => void>();
  bridge.files.pathOf = ({ name }) => new Promise((resolve) => ready.set(name, resolve));
  await show();
  await write('See ');
  paste([picture('1')]);
  paste([picture('2')]);
  await userEvent.keyboard('and ');
  paste([picture('3')]);
  await userEvent.keyboard('now');
  for (const name of ['2.png', '1.png', '3.png']) {
    await expect.poll(() => ready.has(name)).toBe(true);
    ready.get(name)?.('');
  }
  await expect.poll(() => openPicture.elements().length).toBe(3);
  expect(draftOf(props.draftDirectory).read().text).toBe('See 1.png 2.png and 3.png now');
});

test.each<[string, () => unknown, () => unknown]>([
  ['a picture', () => paste([picture('1')]), () => expect.element(openPicture).toBeVisible()],
  [
    'other permissions',
    async () => {
      await userEvent.click(page.getByRole('button', { name: 'Ask', exact: true }));
      await userEvent.keyboard('{Enter}');
    },
    () => expect.element(page.getByRole('dialog', { name: 'Permissions' })).not.toBeInTheDocument(),
  ],
  [
    'an undo',
    () => render({ rewinding: 'Undoing last task' }),
    async () => {
      render({ rewinding: undefined, restore: { n: 1, onRestore: vi.fn(), text: 'old' } });
      await expect.element(field).toHaveTextContent('old');
    },
  ],
])('%s: what takes a while leaves the keyboard to whoever writes elsewhere by then', async (_, begin, end) => {
  const answer = heldAnswer();
  bridge.files.pathOf = async () => String(await answer.answer());
  answers['session.setPermissions'] = answer.answer();
  const elsewhere = document.body.appendChild(document.createElement('input'));
  await show();
  await userEvent.click(field);
  await begin();
  await userEvent.click(elsewhere);
  await userEvent.keyboard('half ');
  answer.give('');
  await end();
  await userEvent.keyboard('a word');
  expect(elsewhere.value).toBe('half a word');
});

test('whoever comes back during an undo writes only once its message is there', async () => {
  await show({ rewinding: 'Undoing last task' });
  await write('lost');
  await settled(() => render({ rewinding: undefined }));
  await userEvent.keyboard('kept');
  expect(field.element().textContent).toBe('kept');
});

test('a new canvas is named where it was asked for, however fast one writes on', async () => {
  const answer = heldAnswer();
  await show({ onOpenCanvas: async () => (await answer.answer()) as { canvasId: string; canvasName: string } });
  await write('Draw on @canvas{Enter}a lo');
  answer.give({ canvasId: 'cvs_1', canvasName: 'Untitled' });
  await expect.poll(() => draftOf(props.draftDirectory).read().blocks).toHaveLength(1);
  await userEvent.keyboard('gin');
  expect(field.element().textContent).toBe('Draw on Untitled a login');
});

test('a message that is taken back comes with all it carried', async () => {
  const onRestore = vi.fn();
  await show();
  await write('old words');
  await show({
    restore: {
      n: 1,
      onRestore,
      text: 'See a.png and b.pdf with $testing',
      goal: true,
      skills: [{ id: 't', name: 'testing', mention: { start: 25, end: 33, text: '$testing' } }],
      images: [
        { mime: 'image/png', data: 'iVBORw==', name: 'a.png', mention: { start: 4, end: 9, text: 'a.png' } },
        { mime: 'image/png', data: 'iVBORw==', name: 'c.png' },
      ],
      attached: [{ path: '/b.pdf', name: 'b.pdf', size: 3, mention: { start: 14, end: 19, text: 'b.pdf' } }],
    },
  });
  await expect.poll(() => onRestore.mock.calls.length).toBe(1);
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => send.mock.calls.length).toBe(1);
  expect(sent(0)).toMatchObject({
    kind: 'goal',
    text: 'See a.png and b.pdf with $testing',
    skills: [{ id: 't' }],
    imageMentions: { 'image-at-4': { start: 4 } },
    documents: [{ path: '/b.pdf', mention: { start: 14 } }],
  });
  expect(send.mock.calls[0]?.[0].images.map(({ name }) => name)).toEqual(['a.png', 'c.png']);
});

test('words of ours come in front of what is being written, once', async () => {
  await show();
  await write('fix it ');
  paste([picture('mine')]);
  await expect.element(openPicture).toBeVisible();
  for (const n of [1, 2]) {
    const onRestore = vi.fn();
    await show({ restore: { n, onRestore, text: '[@Linear](varnok://app/linear) ', isAdded: true } });
    await expect.poll(() => onRestore.mock.calls.length).toBe(1);
  }
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => sent(0)?.text).toBe('[@Linear](varnok://app/linear) fix it mine.png');
  expect(send.mock.calls[0]?.[0].images).toHaveLength(1);
});

test('an undo gives back the draft that a rewind replaced, with its picture', async () => {
  await show();
  await write('mine ');
  paste([picture('mine')]);
  await expect.element(openPicture).toBeVisible();
  const onRestore = vi.fn();
  await show({ restore: { n: 1, onRestore, text: 'old' } });
  await expect.poll(() => onRestore.mock.calls.length).toBe(1);
  await expect.element(openPicture).not.toBeInTheDocument();
  await userEvent.keyboard('{Control>}z{/Control}{Enter}');
  await expect.poll(() => send.mock.calls[0]?.[0].images.map(({ name }) => name)).toEqual(['mine.png']);
});

test('a press between the text and the buttons goes on with the text', async () => {
  await show();
  await write('word '.repeat(60));
  field.element().blur();
  const line = field.element().closest('.composer-line') as HTMLElement;
  await userEvent.click(line, { position: { x: line.clientWidth / 2, y: line.clientHeight - 20 } });
  await userEvent.keyboard('end{Enter}');
  await expect.poll(() => sent(0)).toMatchObject({ text: `${'word '.repeat(60)}end` });
});

test('a text that wraps gets a row of its own for as long as it is there', async () => {
  await show();
  const line = field.element().closest<HTMLElement>('.composer-line');
  await write('word '.repeat(60));
  await expect.poll(() => line?.dataset.multiline).toBe('true');
  await userEvent.keyboard('{Control>}a{/Control}{Backspace}');
  await expect.poll(() => line?.dataset.multiline).toBe('false');
});

test('a paste too long to edit becomes a file', async () => {
  bridge.files.save = async (name) => `/attachments/${name}`;
  await show();
  await userEvent.click(field);
  paste([], { 'text/plain': 'a line of a log\n'.repeat(320_000) });
  await expect.element(page.getByRole('button', { name: 'Open Pasted text.txt' })).toBeVisible();
  await userEvent.keyboard('why?{Enter}');
  await expect
    .poll(() => sent(0))
    .toMatchObject({
      text: 'Pasted text.txt why?',
      documents: [{ path: '/attachments/Pasted text.txt', size: 5_120_000 }],
    });
});

test('several places of a file go along, and each is removed by itself', async () => {
  await show();
  for (const name of ['line 1 of a.log', 'line 2 of a.log', 'line 3 of a.log', 'line 1 of a.log']) {
    sendWindowEvent('varnok:attach-file', { path: '/shop/a.log', name, size: 9 });
  }
  await userEvent.click(page.getByRole('button', { name: 'Remove line 2 of a.log' }).first());
  await userEvent.click(page.getByRole('button', { name: 'Send' }));
  await expect.poll(() => sent(0)?.text).toBe('line 1 of a.log line 3 of a.log');
});

/** A command that waits for the user. */
const asks = (id: string) => live({ permissions: [{ id, action: 'shell', resources: ['rm -r build'] }] });
const replies = () => calls.filter(([method]) => method === 'session.reply').map(([, params]) => params?.decision);
const allow = page.getByRole('button', { name: 'Allow once' });
/** Until a card that is there counts as read. */
const read = () => pause(450);

test('a question leaves the keyboard to the message that is being written, until it is asked for', async () => {
  await show();
  await write('one');
  await show({ live: asks('p1') });
  await expect.element(allow).toBeVisible();
  await pause(500);
  await userEvent.keyboard(' 1 more');
  await expect.element(field).toHaveTextContent('one 1 more');
  const room = () => allow.element().parentElement?.offsetWidth;
  const before = room();
  await userEvent.keyboard('{Tab}');
  await expect.element(allow).toHaveFocus();
  // Else a click on a button could miss it, as the press moves the focus.
  expect(room()).toBe(before);
  // Past the message it doesn't come back.
  await userEvent.keyboard('{Tab}{Tab}');
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard('{Tab}');
  await expect.element(page.getByRole('button', { name: 'Send' })).toHaveFocus();
  // Typing that goes on over the Tab.
  await userEvent.click(field);
  await userEvent.keyboard('!{Tab} 1{Enter}');
  expect(replies()).toEqual([]);
  await pause(450);
  await userEvent.keyboard('2');
  await expect.poll(replies).toEqual(['reject']);
  await show({ live: asks('p1b') });
  await expect.element(field).toHaveFocus();
  await read();
  // Tab itself writes nothing.
  await userEvent.keyboard('{Tab}1');
  await expect.poll(replies).toEqual(['reject', 'once']);
  await show({ live: live({}) });
  await expect.element(field).toHaveFocus();

  // Whoever has just sent a message may go on with the next one.
  await userEvent.keyboard('{Control>}a{/Control}{Backspace}');
  await show({ live: asks('p2') });
  await expect.element(allow).toBeVisible();
  await expect.element(field).toHaveFocus();
  await show({ live: live({}) });
  await pause(2100);
  await show({ live: asks('p3') });
  await expect.element(allow).toHaveFocus();
  await expect.element(field).not.toBeInTheDocument();
});

test.each(['please do not run this', '3 tests fail', '/btw why', '@'])(
  'words typed on a question in the composer’s place are a message: %s',
  async (words) => {
    await show();
    await pause(2100);
    await show({ live: asks('p1') });
    await expect.element(allow).toHaveFocus();
    await userEvent.keyboard(words);
    await expect.element(field).toHaveTextContent(words);
    await expect.element(field).toHaveFocus();
    expect(replies()).toEqual([]);
  },
);

test('who chooses something at the composer goes on choosing when a question comes', async () => {
  await show();
  await userEvent.click(page.getByRole('button', { name: 'Ask', exact: true }));
  await pause(2100);
  await show({ live: asks('p1') });
  await read();
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => calls.map(([method]) => method)).toContain('session.setPermissions');
  expect(replies()).toEqual([]);
});

test('who speaks a message goes on when a question comes, and sends it by Enter', async () => {
  microphone.isThere = true;
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ state: 'completed', text: 'Not yet' }));
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async () => {
    const output = new AudioContext().createMediaStreamDestination();
    const tone = new OscillatorNode(output.context);
    tone.connect(output);
    tone.start();
    return output.stream;
  });
  await show();
  await userEvent.click(page.getByRole('button', { name: 'Dictate message' }));
  const stop = page.getByRole('button', { name: 'Stop recording' });
  await expect.element(stop).toBeVisible();
  await pause(2100);
  await show({ live: asks('p1') });
  await read();
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => sent(0)?.text).toBe('Not yet');
  expect(replies()).toEqual([]);
});

test('a form keeps the letters of its fields, and no others', async () => {
  const options = ['Yes', 'No'].map((label) => ({ label, value: label }));
  const form = (field: object) =>
    live({ forms: [{ id: crypto.randomUUID(), title: 'Sure?', fields: [field] }] as never });
  await show();
  await pause(2100);
  await show({ live: form({ key: 'why', type: 'string', title: 'Why' }) });
  const why = page.getByRole('textbox', { name: 'Why' });
  await expect.element(why).toHaveFocus();
  await userEvent.keyboard('no need');
  await expect.element(why).toHaveValue('no need');
  await show({ live: form({ key: 'sure', type: 'string', options }) });
  await expect.element(page.getByRole('radio', { name: 'Yes' })).toHaveFocus();
  await userEvent.keyboard('not yet');
  await expect.element(field).toHaveTextContent('not yet');
});

test('a click allows one command, not also the next one', async () => {
  await show();
  await pause(2100);
  /** In the moment in which the card comes. */
  const answerAtOnce = (id: string) => {
    flushSync(() => render({ live: asks(id) }));
    const button = allow.element();
    button.dispatchEvent(new KeyboardEvent('keydown', { key: '1', bubbles: true }));
    button.dispatchEvent(new MouseEvent('click', { bubbles: true }));
    button.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  };
  answerAtOnce('p1');
  await read();
  // Of a slow press the beginning counts.
  allow.element().dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true }));
  expect(replies()).toEqual([]);
  await userEvent.click(allow);
  expect(replies()).toEqual(['once']);
  answerAtOnce('p2');
  await read();
  expect(replies()).toEqual(['once']);
  await userEvent.click(page.getByRole('button', { name: 'Always allow' }));
  expect(replies()).toEqual(['once', 'always']);
  // What is typed before the answer has arrived isn't lost.
  await userEvent.keyboard('next');
  await expect.element(field).toHaveTextContent('next');
});

test('a press beside attachments, a goal or the buttons below is meant for the text', async () => {
  answers['session.goal'] = { objective: 'Ship it', status: 'paused' };
  const project = { ...props.project, goal: true } as ComposerDockProps['project'];
  const taskSlot = document.body.appendChild(document.createElement('div'));
  await show({ project, taskSlot, live: live({}) });
  await expect.element(page.getByRole('group', { name: 'Goal' })).toBeVisible();
  paste([picture('cart')]);
  await expect.element(openPicture).toBeVisible();
  for (const [place, word] of Object.entries({
    '.attachments': 'one',
    '.goal-pill': 'two',
    '.composer-bar': 'three',
  })) {
    (document.activeElement as HTMLElement).blur();
    const element = document.querySelector(place) ?? document.body;
    await userEvent.click(element, { position: { x: element.clientWidth / 2, y: 15 } });
    await userEvent.keyboard(word);
  }
  await expect.element(field).toHaveTextContent('onetwothree');
});

test('an undone goal goes away', async () => {
  answers['session.goal'] = { objective: 'Ship it', status: 'paused' };
  const project = { ...props.project, goal: true } as ComposerDockProps['project'];
  const taskSlot = document.body.appendChild(document.createElement('div'));
  await show({ project, taskSlot, live: live({}), lastTurn: { id: 'msg_goal' } as Turn });
  const goal = page.getByRole('group', { name: 'Goal' });
  await expect.element(goal).toHaveTextContent('Ship it');
  answers['session.goal'] = null;
  await show({ lastTurn: undefined });
  await expect.element(goal).not.toBeInTheDocument();
});

test('Escape on a question stops the work', async () => {
  await show();
  await pause(2100);
  await show({ working: true, live: asks('p1') });
  await expect.element(allow).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  expect(calls).toContainEqual(['session.interrupt', { directory: '/work/shop', session: 'ses_1' }]);
});

test('an open menu goes away before Escape stops the work', async () => {
  await show({ working: true });
  await userEvent.click(page.getByRole('button', { name: 'Ask', exact: true }));
  const menu = page.getByRole('dialog', { name: 'Permissions' });
  await expect.element(menu).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(menu).not.toBeInTheDocument();
  await userEvent.click(page.getByRole('button', { name: 'Ask', exact: true }));
  await userEvent.click(field);
  await expect.element(menu).not.toBeInTheDocument();
  expect(calls.map(([method]) => method)).not.toContain('session.interrupt');
});

test('Shift+Tab changes the mode, Escape stops the work', async () => {
  await show({ working: true });
  await write('{Shift>}{Tab}{/Shift}');
  // This one only drops what an input method composes.
  const dropped = new KeyboardEvent('keydown', { key: 'Escape', isComposing: true, bubbles: true, cancelable: true });
  field.element().dispatchEvent(dropped);
  expect(dropped.defaultPrevented).toBe(false);
  await userEvent.keyboard('{Escape}');
  expect(calls.slice(-2)).toEqual([
    ['session.setMode', { directory: '/work/shop', session: 'ses_1', mode: 'plan' }],
    ['session.interrupt', { directory: '/work/shop', session: 'ses_1' }],
  ]);
});

test('while the agent works, the mouse queues what is written, or stops the work', async () => {
  const stop = page.getByRole('button', { name: 'Stop' });
  await show({ working: true });
  await write('next');
  // The second click finds Stop there.
  await userEvent.dblClick(page.getByRole('button', { name: 'Send' }));
  await expect.element(field).toHaveTextContent('');
  expect(sent(0)?.text).toBe('next');
  await userEvent.keyboard('half a word');
  await expect.element(field).toHaveTextContent('half a word');
  expect(calls.map(([method]) => method)).not.toContain('session.interrupt');
  await stop.click();
  expect(calls.at(-1)?.[0]).toBe('session.interrupt');
  expect(send).toHaveBeenCalledOnce();
});

test('the second click on Stop does not send what stands there', async () => {
  await show({ working: true });
  // The agent rests before the second click, and what waited is back: another button stands there.
  const restore = { n: 1, onRestore: vi.fn(), text: 'half' };
  props.run = async () => flushSync(() => render({ working: false, restore }));
  render({});
  await userEvent.dblClick(page.getByRole('button', { name: 'Stop' }));
  await expect.element(page.getByRole('button', { name: 'Send' })).toBeEnabled();
  expect(send).not.toHaveBeenCalled();
});
