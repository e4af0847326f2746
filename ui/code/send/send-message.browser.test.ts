import type { ModelChoice } from '@varnok/desktop/shared/code-records';
import { expect, test } from 'vitest';
import type { SendPayload } from '../composer/value/payload';
import { startWorkspace } from '../testing/start-workspace';
import { heldAnswer, stubHost, userMessage } from '../testing/stub-host';

const auto: ModelChoice = { kind: 'auto', profile: 'balanced' };
const nothing = { images: [], documents: [], shots: [], comments: [] };
const payload = (text: string, more: Partial<SendPayload> = {}): SendPayload => ({
  kind: 'message',
  text,
  skills: [],
  files: [],
  imageMentions: {},
  documents: [],
  computer: false,
  ...more,
});
const shot = (id: string, app: string) => ({
  id,
  app,
  title: '',
  image: 'AA==',
  text: 'Words in the window',
  icon: null,
  complete: true,
  sound: false,
  destination: 'current' as const,
});

test('a first message shows at once and becomes the first turn of its session', async () => {
  const host = stubHost();
  const { store, sending } = await startWorkspace({ folder: '/shop', session: null });
  const slow = heldAnswer();
  host.answers['session.send'] = slow.answer;
  const sent = sending.send(payload('Fix it'), auto, nothing, 'normal', 'msg_1');
  await expect.poll(() => store.getState().pending.get('draft:/shop')).toEqual({ id: 'msg_1', text: 'Fix it' });
  slow.give({ session: 'new' });
  expect(await sent).toBe(true);
  const state = store.getState();
  expect([state.active, [...state.pending.keys()], state.lastProject]).toEqual([
    { folder: '/shop', session: 'new' },
    ['new'],
    '/shop',
  ]);
  host.show('new', '/shop', { messages: [userMessage('msg_1', 'Fix it')] });
  await expect.poll(() => store.getState().pending.size).toBe(0);
});

test('a message that fails leaves the thread and says why', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  const { store, sending } = await startWorkspace({ folder: '/shop', session: 'a' });
  const slow = heldAnswer();
  host.answers['session.send'] = slow.answer;
  const sent = sending.send(payload(''), auto, { ...nothing, shots: [shot('1', 'Mail')] }, 'normal', 'msg_1');
  await expect.poll(() => store.getState().pending.get('a')?.text).toBe('Mail');
  slow.give(new Error('The worker has left.'));
  expect(await sent).toBe(false);
  const { pending, notice } = store.getState();
  expect([pending.size, notice]).toEqual([0, 'The worker has left.']);

  // Failures of a known kind read like everywhere else.
  host.answers['session.send'] = new Error('fetch failed');
  await sending.send(payload('Again'), auto, nothing, 'normal', 'msg_1');
  expect(store.getState().notice).toBe('Couldn’t connect to Varnok. Try again shortly.');
});

test('whoever has left the conversation hears that the message did not go', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  const { store, sending, conversations } = await startWorkspace({ folder: '/shop', session: 'a' });
  const slow = heldAnswer();
  host.answers['session.send'] = slow.answer;
  const sent = sending.send(payload('Fix it'), auto, nothing, 'normal', 'msg_1');
  await conversations.create('/shop');
  slow.give(new Error('The disk is full.'));
  expect(await sent).toBe(false);
  expect(store.getState().notice).toBe('The disk is full.');
});

test('a message goes although its conversation is left while its pictures are made ready', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  host.answers['session.send'] = { session: 'a' };
  const { store, sending, conversations } = await startWorkspace({ folder: '/shop', session: 'a' });
  const sent = sending.send(payload('Fix it'), auto, nothing, 'normal', 'msg_1');
  conversations.setActive({ folder: '/shop', session: 'b' });
  expect(await sent).toBe(true);
  expect(host.asked('session.send')).toMatchObject([{ session: 'a', text: 'Fix it' }]);
  expect(store.getState().active.session).toBe('b');
});

test('appshots go as pictures and texts, and too many files are refused before anything is sent', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  const { store, sending } = await startWorkspace({ folder: '/shop', session: 'a' });
  host.answers['session.send'] = { session: 'a' };
  const files = (count: number) => Array.from({ length: count }, (_, at) => ({ uri: `file:///${at}`, name: `${at}` }));
  const taken = { ...nothing, shots: [shot('1', 'Mail'), shot('2', 'Notes')] };
  expect(await sending.send(payload('See', { files: files(49) }), auto, taken, 'normal', 'msg_1')).toBe(false);
  expect([store.getState().notice, host.asked('session.send')]).toEqual([
    'Too many attachments. Remove a file or split the message.',
    [],
  ]);
  expect(await sending.send(payload('See', { files: files(48) }), auto, taken, 'normal', 'msg_1')).toBe(true);
  const [{ images, files: sentFiles } = {}] = host.asked('session.send');
  expect(images).toMatchObject([{ name: 'Mail.png' }, { name: 'Notes.png' }]);
  expect((sentFiles as { name: string }[]).slice(-2).map(({ name }) => name)).toEqual([
    'Appshot 1 · Mail.txt',
    'Appshot 2 · Notes.txt',
  ]);
});

test('a message without a project gets a folder of its own, with the rights its draft had', async () => {
  const host = stubHost();
  const yolo = { mode: 'yolo', custom: { edit: 'ask', shell: 'ask', external_directory: 'ask' } };
  host.answers['project.open'] = { models: [], mode: 'plan', permissions: yolo, current: null };
  host.answers['session.send'] = new Error('No');
  const { store, sending } = await startWorkspace({ folder: null, session: null });
  const send = () => sending.send(payload('Sort my photos'), auto, nothing, 'normal', 'msg_1');
  expect(await send()).toBe(false);
  host.answers['session.send'] = { session: 'loose' };
  expect(await send()).toBe(true);
  // The second try uses the folder of the first.
  expect(host.asked('conversations.create').length).toBe(1);
  expect(host.asked('conversations.checkDraftApp').length).toBe(1);
  const directory = '/conversations/session-1';
  expect(host.asked('session.setMode')).toContainEqual({ directory, mode: 'plan' });
  expect(host.asked('session.setPermissions')).toContainEqual({ directory, profile: yolo });
  expect(store.getState().active).toEqual({ folder: directory, session: 'loose', standalone: true });
});

test('no two conversations without a project share a folder, also when the first was left while it was sent', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/conversations/a', standalone: true }] });
  const { sending, conversations } = await startWorkspace({ folder: null, session: null });
  const slow = heldAnswer();
  host.answers['session.send'] = slow.answer;
  const sent = sending.send(payload('Sort my photos'), auto, nothing, 'normal', 'msg_1');
  await expect.poll(() => host.asked('session.send').length).toBe(1);
  await conversations.open('/conversations/a', 'a');
  slow.give({ session: 'loose' });
  expect(await sent).toBe(true);

  await conversations.archive('/conversations/a', 'a');
  host.answers['session.send'] = { session: 'other' };
  await sending.send(payload('Plan my trip'), auto, nothing, 'normal', 'msg_2');
  expect(host.asked('conversations.create')).toHaveLength(2);
});

test('a worktree takes the conversation along, and what fails there is told', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  const { store, sending } = await startWorkspace({ folder: '/shop', session: null });
  const moved = [{ uri: 'file:///worktrees/run-1/cart.ts', name: 'cart.ts' }];
  host.answers['project.worktree'] = { directory: '/worktrees/run-1', project: '/shop', files: moved };
  host.answers['session.send'] = new Error('The disk is full.');
  const send = () => sending.send(payload('Fix'), auto, nothing, 'worktree', 'msg_1');
  expect(await send()).toBe(false);
  expect(store.getState()).toMatchObject({
    notice: 'The disk is full.',
    active: { folder: '/worktrees/run-1', project: '/shop', draftFrom: '/shop' },
  });
  expect(host.asked('session.send')).toMatchObject([{ directory: '/worktrees/run-1', files: moved, skills: [] }]);
});

test('while the agent works a message joins the queue, and an app can stop one', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  const { store, sending } = await startWorkspace({ folder: '/shop', session: 'a' });
  host.show('a', '/shop', {}, { working: true });
  expect(await sending.send(payload('Then this'), auto, nothing, 'normal', 'msg_1')).toBe(true);
  expect([host.asked('session.queue').length, store.getState().pending.size]).toEqual([1, 0]);
  const computer = payload('Click there', { computer: true });
  expect(await sending.send(computer, auto, nothing, 'normal', 'msg_2')).toBe(false);
  expect(store.getState().notice).toBe('Wait for the current response before using Computer.');

  host.show('a');
  host.answers['session.send'] = { appIssue: { message: 'Linear wants you to sign in.', app: 'linear' } };
  expect(await sending.send(payload('Ask', { apps: ['linear'] }), auto, nothing, 'normal', 'msg_3')).toBe(false);
  expect(host.asked('session.send').at(-1)).toMatchObject({ apps: ['linear'], app: 'linear' });
  expect(store.getState()).toMatchObject({ notice: undefined, appIssue: { app: 'linear', conversation: 'a' } });
});
