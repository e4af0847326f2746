import { readPictureFiles } from '@varnok/desktop/shared/message-texts';
import { persistent } from '@varnok/shell/lib/storage';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { expect, test } from 'vitest';
import type { Outgoing } from '../composer/submit';
import { createDraft } from '../drafts/draft';
import { draftOf } from '../drafts/drafts';
import { readDraftImages, writeDraftImages } from '../drafts/image-drafts';
import { segmentsToValue, type TokenBlock } from '../message/composer-value';
import { decodeInlineTextFile } from '../records/text-attachments';
import { endVisit, startWorkspace } from '../testing/start-workspace';
import { heldAnswer, stubHost, userMessage } from '../testing/stub-host';

const message = (text: string, more: Partial<Outgoing> = {}): Outgoing => ({
  id: 'msg_1',
  value: { text, blocks: [] },
  images: [],
  documents: [],
  shots: [],
  comments: [],
  choice: { kind: 'auto', profile: 'balanced' },
  ...more,
});
/** The text behind its tokens. */
const withTokens = (text: string, ...blocks: TokenBlock[]) =>
  segmentsToValue([...blocks.map((block) => ({ kind: 'block' as const, block })), { kind: 'text', text: ` ${text}` }]);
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
  const sent = sending.send(message('Fix it'));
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

/** Its page was killed during a first message, after which somebody had begun the next one. */
function killedDraft(folder: string) {
  const draft = createDraft(folder);
  draft.begin();
  draft.set({ text: 'Fix it', blocks: [] });
  const { id } = draft.send();
  draft.set({ text: 'and te', blocks: [] });
  return { id: 'begun', directory: folder, lastMessage: id };
}

test('a page that was killed during a first message comes back to its conversation, with what was written since', async () => {
  const folder = `/${crypto.randomUUID()}`;
  const row = killedDraft(folder);
  const host = stubHost({ folders: [folder] });
  const { store } = await startWorkspace({ folder, session: null });
  expect(draftOf(folder).begin().text).toBe('Fix it\nand te');
  host.answers['conversations.list'] = [row];
  host.show('begun', folder, { messages: [userMessage(row.lastMessage, 'Fix it')] });
  await expect.poll(() => store.getState().active).toEqual({ folder, session: 'begun' });
  expect([draftOf(folder).read().text, draftOf('begun').read().text]).toEqual(['', 'and te']);
});

test('whoever asks for a new conversation later gets one', async () => {
  const folder = `/${crypto.randomUUID()}`;
  // Else the draft would count as one from before drafts belonged to conversations.
  persistent.write('varnok-code-thread-drafts', 'true');
  stubHost({ folders: [folder], rows: [killedDraft(folder), { id: 'a', directory: folder }] });
  const { store, conversations, sending } = await startWorkspace({ folder, session: 'a' });
  await conversations.create(folder);
  draftOf(folder).begin();
  sending.settle();
  expect(draftOf(folder).read().text).toBe('and te');
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(store.getState().active).toEqual({ folder, session: null });
});

test('where the files lie that an undo took away is told until the next message of that conversation', async () => {
  stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  const { store, sending } = await startWorkspace({ folder: '/shop', session: 'a' });
  const kept = { folder: '/undone/shop', files: 'a.txt' };
  store.setState({ keptIn: new Map(['a', 'b'].map((key) => [key, kept])) });
  await sending.send(message('Go on'));
  expect([...store.getState().keptIn.keys()]).toEqual(['b']);
});

test('a message that fails leaves the thread and says why', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  const { store, sending } = await startWorkspace({ folder: '/shop', session: 'a' });
  const slow = heldAnswer();
  host.answers['session.send'] = slow.answer;
  const rewound = { key: 'a', files: 1 };
  store.setState({ rewound });
  const sent = sending.send(message('', { shots: [shot('1', 'Mail')] }));
  await expect.poll(() => store.getState().pending.get('a')?.text).toBe('Mail');
  slow.give(new Error('The worker has left.'));
  expect(await sent).toBe(false);
  const { pending, notice } = store.getState();
  expect([pending.size, notice]).toEqual([0, 'The worker has left.']);
  // It can still be undone.
  expect(store.getState().rewound).toEqual(rewound);

  // Failures of a known kind read like everywhere else.
  host.answers['session.send'] = new Error('fetch failed');
  await sending.send(message('Again'));
  expect(store.getState().notice).toBe('Couldn’t connect to Varnok. Try again shortly.');
});

test('a message goes to the conversation it was written in, however soon that is left', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  const { store, sending, conversations } = await startWorkspace({ folder: '/shop', session: 'a' });
  const check = heldAnswer();
  host.answers['project.execution'] = check.answer;
  host.answers['session.send'] = { session: 'a' };
  const sent = sending.send(message('Fix it'));
  expect(store.getState().pending.get('a')).toEqual({ id: 'msg_1', text: 'Fix it' });
  conversations.setActive({ folder: '/shop', session: 'b' });
  check.give({ blocked: false });
  expect(await sent).toBe(true);
  expect(host.asked('session.send')).toMatchObject([{ session: 'a', text: 'Fix it' }]);
  expect(store.getState().active.session).toBe('b');
});

test('beside another task a message shows once its folder is found free', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  const { store, sending } = await startWorkspace({ folder: '/shop', session: null });
  host.show('a', '/shop', {}, { working: true });
  const check = heldAnswer();
  const slow = heldAnswer();
  Object.assign(host.answers, { 'project.execution': check.answer, 'session.send': slow.answer });
  const sent = sending.send(message('Fix it'));
  expect(store.getState().pending.size).toBe(0);
  check.give({ blocked: false });
  await expect.poll(() => store.getState().pending.get('draft:/shop')?.text).toBe('Fix it');
  slow.give({ session: 'b' });
  expect(await sent).toBe(true);
});

test('"this" is what was selected on the canvas beside the conversation when the message was sent', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  const { store, sending } = await startWorkspace({ folder: '/shop', session: 'a' });
  const tab = { id: 'tab_1', kind: 'canvas', canvasId: 'cnv_1', name: 'Orders' } as const;
  store.setState({ panels: new Map([['/shop', { open: true, tabs: [tab], active: 'tab_1' }]]) });
  let selected = 'lyr_1';
  bridge.canvas.captureReference = async (_, canvasId) => ({
    canvasId,
    layerIds: [selected],
    pageId: 'p',
    sentRevision: 7,
  });
  host.answers['project.execution'] = () => {
    selected = 'lyr_2';
    return { blocked: true };
  };
  host.answers['conversations.enqueue'] = { session: 'a' };
  await sending.send(message('Delete this'));
  await sending.send(message('Delete this', { mode: 'wait' }));
  const text = 'Delete this [@Canvas](varnok://canvas/cnv_1/lyr_1?page_id=p&sent_revision=7)';
  expect(host.asked('conversations.enqueue')).toMatchObject([{ text }]);
});

test('whoever has left the conversation hears that the message did not go', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  const { store, sending, conversations } = await startWorkspace({ folder: '/shop', session: 'a' });
  const elsewhere = () => conversations.create('/shop');
  const leave = async (method: string, answer: unknown, go: () => unknown = elsewhere) => {
    conversations.setActive({ folder: '/shop', session: 'a' });
    const slow = heldAnswer();
    host.answers[method] = slow.answer;
    const sent = sending.send(message('Fix it'));
    await expect.poll(() => host.asked(method).length).toBeGreaterThan(0);
    await go();
    slow.give(answer);
    const outcome = await sent;
    host.answers['project.execution'] = { blocked: false };
    return [outcome, store.getState().notice, store.getState().pending.size];
  };
  expect(await leave('project.execution', { blocked: true, worktree: true })).toEqual([
    { worktree: true },
    'Another task is using the folder. Your last message is back in its draft.',
    0,
  ]);
  expect(await leave('session.send', { appIssue: { message: 'Linear wants you to sign in.' } })).toEqual([
    false,
    'Linear wants you to sign in. Your last message is back in its draft.',
    0,
  ]);
  expect(await leave('session.send', new Error('The disk is full.'))).toEqual([
    false,
    'The disk is full. Your last message is back in its draft.',
    0,
  ]);
  // In another product, too: it is there on coming back.
  const [, notice] = await leave('project.execution', { blocked: true }, endVisit);
  expect(notice).toContain('Your last message is back in its draft.');
});

test('appshots go as pictures and texts, and too many files are refused before anything is sent', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  const { store, sending } = await startWorkspace({ folder: '/shop', session: 'a' });
  host.answers['session.send'] = { session: 'a' };
  const see = (count: number) => {
    const files = Array.from({ length: count }, (_, at) => ({ uri: `file:///${at}`, name: `${at}` }));
    const value = withTokens('See', ...files.map((file) => ({ kind: 'file' as const, file })));
    return message('', { value, shots: [shot('1', 'Mail'), shot('2', 'Notes')] });
  };
  expect(await sending.send(see(49))).toBe(false);
  expect([store.getState().notice, host.asked('session.send')]).toEqual([
    'Too many attachments. Remove a file or split the message.',
    [],
  ]);
  expect(await sending.send(see(48))).toBe(true);
  const [{ images, files: sentFiles } = {}] = host.asked('session.send');
  expect(images).toMatchObject([{ name: 'Mail.png' }, { name: 'Notes.png' }]);
  expect((sentFiles as { name: string }[]).slice(-2).map(({ name }) => name)).toEqual([
    'Appshot 1 · Mail.txt',
    'Appshot 2 · Notes.txt',
  ]);
});

test('an agent learns where a picture lies, also a pasted one and one of a draft that was opened again', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  host.answers['session.send'] = { session: 'a' };
  bridge.files.save = async (name) => `/kept/${name}`;
  bridge.files.info = async (path) => {
    if (path.includes('moved')) throw new Error('Not there');
    return { path, name: '', modified: 0, size: 0, kind: 'binary', head: [] };
  };
  const { sending } = await startWorkspace({ folder: '/shop', session: 'a' });
  const picture = (id: string) => ({ id, mime: 'image/png' as const, data: 'AA==', name: id, inline: true, url: '' });
  await writeDraftImages('a', [
    { ...picture('chosen.png'), path: '/photos/chosen.png' },
    picture('pasted.png'),
    { ...picture('moved.png'), path: '/photos/moved.png' },
  ]);
  const images = await readDraftImages('a');
  const tokens = images.map(({ id, name }) => ({ kind: 'attachment-image' as const, id, name }));
  expect(await sending.send(message('', { value: withTokens('Use them', ...tokens), images }))).toBe(true);
  const [{ files } = {}] = host.asked('session.send');
  const index = decodeInlineTextFile((files as unknown[])[0])?.text ?? '';
  expect([...readPictureFiles(index)]).toEqual([
    [1, '/photos/chosen.png'],
    [2, '/kept/pasted.png'],
    [3, '/kept/moved.png'],
  ]);
});

test('a message without a project gets a folder of its own, with the rights its draft had', async () => {
  const host = stubHost();
  const yolo = { mode: 'yolo', custom: { edit: 'ask', shell: 'ask', external_directory: 'ask' } };
  host.answers['project.open'] = { models: [], mode: 'plan', permissions: yolo, current: null };
  host.answers['session.send'] = new Error('No');
  const { store, sending } = await startWorkspace({ folder: null, session: null });
  const send = () => sending.send(message('Sort my photos'));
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
  const sent = sending.send(message('Sort my photos'));
  await expect.poll(() => host.asked('session.send').length).toBe(1);
  await conversations.open('/conversations/a', 'a');
  slow.give({ session: 'loose' });
  expect(await sent).toBe(true);

  await conversations.archive('/conversations/a', 'a');
  host.answers['session.send'] = { session: 'other' };
  await sending.send(message('Plan my trip', { id: 'msg_2' }));
  expect(host.asked('conversations.create')).toHaveLength(2);
});

test('a worktree takes the conversation along, and what fails there is told', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  const { store, sending } = await startWorkspace({ folder: '/shop', session: null });
  const moved = [{ uri: 'file:///worktrees/run-1/cart.ts', name: 'cart.ts' }];
  host.answers['project.worktree'] = () => {
    // Making it takes seconds in a large project, and the message stands there already.
    expect(store.getState().pending.get('draft:/shop')?.text).toBe('Fix');
    return { directory: '/worktrees/run-1', project: '/shop', files: moved };
  };
  host.answers['session.send'] = new Error('The disk is full.');
  const send = () => sending.send(message('Fix', { mode: 'worktree' }));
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
  const sent = sending.send(message('Then this'));
  // Stopped before the message was ready, the agent must not begin with it.
  host.show('a', '/shop');
  expect(await sent).toBe(true);
  host.show('a', '/shop', {}, { working: true });
  expect([host.asked('session.queue').length, store.getState().pending.size]).toEqual([1, 0]);
  const computer = message('', { value: withTokens('Click there', { kind: 'computer' }) });
  expect(await sending.send(computer)).toBe(false);
  expect(store.getState().notice).toBe('Wait for the current response before using Computer.');

  host.show('a');
  host.answers['session.send'] = { appIssue: { message: 'Linear wants you to sign in.', app: 'linear' } };
  const linear = { kind: 'app' as const, app: { id: 'linear', name: 'Linear' } };
  expect(await sending.send(message('', { value: withTokens('Ask', linear) }))).toBe(false);
  expect(host.asked('session.send').at(-1)).toMatchObject({ apps: ['linear'], app: 'linear' });
  expect(store.getState()).toMatchObject({ notice: undefined, appIssue: { app: 'linear', conversation: 'a' } });
});
