import type { ConversationEntry } from '@varnok/desktop/shared/code-records';
import type { Message } from '@varnok/desktop/shared/session-records';
import { persistent } from '@varnok/shell/lib/storage';
import { bridge, raise } from '@varnok/shell/testing/stub-bridge';
import { expect, test } from 'vitest';
import { draftOf } from '../drafts/drafts';
import { readDraftImages, writeDraftImages } from '../drafts/image-drafts';
import { endVisit, startWorkspace } from '../testing/start-workspace';
import { heldAnswer, stubHost, userMessage } from '../testing/stub-host';
import { conversationKey, currentPlace, NEW_CONVERSATION } from './current-session';
import { migrateFolderDrafts } from './draft-migration';
import { newTabId } from './panel-tabs';

const rows: ConversationEntry[] = [
  { id: 'a', directory: '/shop' },
  { id: 'b', directory: '/shop' },
];

test('it opens where it was left, and again when the host has ended', async () => {
  const host = stubHost({ rows });
  host.answers['project.open'] = { models: [], mode: 'build', current: 'a' };
  const { store, views } = await startWorkspace({ folder: '/shop', session: 'a' });
  expect(host.asked('project.open')).toEqual([{ directory: '/shop', session: 'a' }]);
  // Opening the folder has shown the session already.
  expect(host.asked('session.open')).toEqual([]);
  const seen = { directory: '/shop', session: 'a' };
  expect(host.asked('conversations.visible')).toEqual([seen]);

  host.show('a', '/shop', {}, { working: true });
  await expect.poll(() => store.getState().marks.get('a')?.working).toBe(true);
  host.event('stopped');
  await expect.poll(() => host.asked('project.open').length).toBe(2);
  expect([views.newest('a'), store.getState().marks.get('a')?.working]).toEqual([undefined, false]);
  expect(host.asked('conversations.visible')).toEqual([seen, seen]);
  expect(store.getState().active).toEqual({ folder: '/shop', session: 'a' });
});

test('what one opens on coming back stays in front, and news from meanwhile is there', async () => {
  const host = stubHost({ rows });
  const { store, conversations, start } = await startWorkspace({ folder: '/shop', session: 'a' });
  endVisit();
  host.show('a', '/shop', { messages: [userMessage('msg_1', 'Hello')] }, { working: true });
  store.notify('The disk is full.');
  const slow = heldAnswer();
  host.answers['conversations.list'] = slow.answer;
  const end = start();
  expect(store.getState()).toMatchObject({ starting: false, notice: 'The disk is full.' });
  expect(store.getState().marks.get('a')?.working).toBe(true);
  const opened = host.asked('project.open').length;
  await conversations.open('/shop', 'b');
  slow.give(rows);
  // The settings may have changed what the folder offers.
  await expect.poll(() => host.asked('project.open').length).toBe(opened + 1);
  expect(store.getState().active.session).toBe('b');
  end();
});

test('what an agent opens while another product is shown stands in the panel', async () => {
  stubHost({ rows });
  const { store } = await startWorkspace({ folder: '/shop', session: 'a' });
  endVisit();
  raise(bridge.browser.onAgentTab, { folder: '/shop', id: 'tab_1', url: 'http://localhost/', focus: true });
  const open = () =>
    store
      .getState()
      .panels.get('/shop')
      ?.tabs.map(({ id }) => id);
  expect(open()).toEqual(['tab_1']);
  raise(bridge.browser.onClosed, { id: 'tab_1' });
  expect(open()).toEqual([]);
});

test('the keyboard goes to a page that the user brought up, unless they write elsewhere by then', async () => {
  stubHost({ rows });
  const { store, panels } = await startWorkspace({ folder: '/shop', session: 'a' });
  const place = document.body.appendChild(document.createElement('div'));
  place.innerHTML =
    '<textarea></textarea><input><div class="side-panel"><div class="side-panel-page"><input></div></div>';
  const [message, search, inPage] = place.querySelectorAll<HTMLElement>('textarea, input');
  const front = () => store.getState().panels.get('/shop')?.active ?? '';
  const taken = (from: HTMLElement | undefined, bringUp: () => void, then = from) => {
    from?.focus();
    bringUp();
    then?.focus();
    return panels.takesKeyboard(front());
  };
  const terminal = () => panels.openTab({ kind: 'terminal' });
  expect(taken(message, terminal)).toBe(true);
  // Only once: then it is there, and comes back with the window.
  expect(taken(message, () => {})).toBe(false);
  expect(taken(message, terminal, search)).toBe(false);
  const byAgent = { folder: '/shop', id: newTabId(), url: 'http://localhost/', focus: true };
  expect(taken(message, () => raise(bridge.browser.onAgentTab, byAgent))).toBe(false);
  expect(taken(message, () => raise(bridge.browser.onClosed, { id: byAgent.id }))).toBe(false);
  expect(taken(inPage, panels.closeActiveTab, message)).toBe(false);

  place.remove();
});

test.each(['keydown', 'host:typed'])('the page that somebody writes in stays in front, told by %s', async (told) => {
  stubHost({ rows });
  const { store, panels } = await startWorkspace({ folder: '/shop', session: 'a' });
  const front = () => store.getState().panels.get('/shop')?.active;
  panels.openTab({ kind: 'terminal' });
  const written = front();
  const page = document.body.appendChild(document.createElement('div'));
  page.className = 'side-panel-page';
  const field = page.appendChild(document.createElement('input'));
  field.focus();
  field.dispatchEvent(new Event(told, { bubbles: true }));
  raise(bridge.browser.onAgentTab, { folder: '/shop', id: newTabId(), url: 'http://localhost/', focus: true });
  expect(front()).toBe(written);
  page.remove();
});

test('a side question that failed is asked again in its place, and all of them go with their tab', async () => {
  const host = stubHost({ rows });
  const { store, panels, history } = await startWorkspace({ folder: '/shop', session: 'a' });
  const asked = () =>
    store
      .getState()
      .panels.get('/shop')
      ?.tabs.flatMap((tab) => (tab.kind === 'side' && tab.asked) || []);
  panels.openTab({ kind: 'side' });
  host.answers['session.aside'] = new Error('Too busy.');
  await history.ask('Is it tested?');
  host.answers['session.aside'] = 'Yes.';
  await history.ask('Is it fast?');
  const [failed] = asked() ?? [];
  expect(failed).toMatchObject({ answer: 'Too busy.', failed: true });
  await history.ask('Is it tested?', failed);
  expect(asked()?.map(({ question, answer }) => [question, answer])).toEqual([
    ['Is it tested?', 'Yes.'],
    ['Is it fast?', 'Yes.'],
  ]);
  panels.closeActiveTab();
  panels.openTab({ kind: 'side' });
  expect(asked()).toEqual([]);
});

test('what comes after a conversation that goes may do what the host says, not what the one before began with', async () => {
  const host = stubHost({ rows });
  const tellDraft = (mode: 'plan' | 'build') => host.show('', '/shop', { session: null }, { mode });
  const { store, views, conversations } = await startWorkspace(NEW_CONVERSATION);
  await conversations.create('/shop');
  tellDraft('plan');
  await conversations.open('/shop', 'a');
  host.answers['session.new'] = () => tellDraft('build');
  await conversations.archive('/shop', 'a');
  const { key } = currentPlace(store.getState());
  expect([key, views.newest(key)?.mode]).toEqual(['draft:/shop', 'build']);
});

test('six sessions at rest are kept beside the open one, and all that work', async () => {
  const host = stubHost({ rows });
  const { views } = await startWorkspace({ folder: '/shop', session: 'a' });
  host.show('work', '/shop', {}, { working: true });
  for (let at = 0; at < 8; at += 1) host.show(`s${at}`);
  views.show();
  expect([...views.store.getState().keys()]).toEqual(['a', 'work', 's2', 's3', 's4', 's5', 's6', 's7']);
  host.show('work');
  views.show();
  expect([...views.store.getState().keys()]).toEqual(['a', 's3', 's4', 's5', 's6', 's7', 'work']);
});

test('a start that fails leaves a workspace to go on with', async () => {
  const host = stubHost();
  bridge.code.projects = async () => {
    throw new Error('The settings are locked.');
  };
  const { store, conversations } = await startWorkspace();
  expect(store.getState()).toMatchObject({ folders: [], notice: 'The settings are locked.', draftFolder: '/draft' });
  await conversations.create(undefined);
  expect(host.asked('session.new')).toEqual([{ directory: '/draft' }]);
});

test('a conversation that cannot be opened says so and can be tried again', async () => {
  const host = stubHost({ rows });
  const opened = host.answers['project.open'];
  host.answers['project.open'] = new Error('The folder /shop no longer exists. Choose another one.');
  const { store, projects } = await startWorkspace({ folder: '/shop', session: 'a' });
  await expect.poll(() => store.getState().unreachable).toBe('a');
  expect(store.getState().notice).toContain('no longer exists');
  host.answers['project.open'] = opened;
  projects.tryAgain();
  await expect.poll(() => host.asked('session.open').length).toBe(1);
  expect(store.getState()).toMatchObject({ unreachable: undefined, notice: undefined });
});

test('a new conversation in a folder that is gone begins without one, so that another can be chosen', async () => {
  const host = stubHost({ rows });
  const { store, conversations } = await startWorkspace({ folder: '/shop', session: 'a' });
  const gone = new Error('The folder /shop no longer exists. Choose another one.');
  host.answers['session.new'] = ({ directory }: { directory: string }) => (directory === '/shop' ? gone : undefined);
  await conversations.createAnywhere();
  expect(store.getState()).toMatchObject({ active: { folder: null, session: null }, notice: gone.message });
});

test('late answers never undo a newer choice', async () => {
  const host = stubHost({ rows });
  const { store, conversations } = await startWorkspace();
  const slow = heldAnswer();
  const show = host.answers['session.open'];
  host.answers['session.open'] = slow.answer;
  const first = conversations.open('/shop', 'a');
  await expect.poll(() => host.asked('session.open').length).toBe(1);
  host.answers['session.open'] = show;
  await conversations.open('/shop', 'b');
  slow.give();
  await first;
  expect(store.getState().active.session).toBe('b');

  const old = heldAnswer();
  host.answers['conversations.list'] = old.answer;
  const listing = conversations.refresh();
  host.answers['conversations.list'] = [{ id: 'new', directory: '/shop' }];
  await conversations.refresh();
  old.give(rows);
  expect((await listing).length).toBe(2);
  expect(store.getState().conversations.map(({ id }) => id)).toEqual(['new']);
});

test('opening a folder keeps the projects that only the host knows', async () => {
  stubHost({ rows });
  bridge.code.knownProjects = async () => ['/bakery'];
  const { store, conversations } = await startWorkspace();
  await expect.poll(() => store.getState().folders).toEqual(['/shop', '/bakery']);
  bridge.code.pickFolder = async () => '/garden';
  bridge.code.projects = async () => ['/garden', '/shop'];
  await conversations.addFolder();
  expect(store.getState().folders).toEqual(['/garden', '/shop', '/bakery']);
});

test('the end of work refreshes the list once; two quick presses make one conversation', async () => {
  const host = stubHost({ rows });
  const { conversations } = await startWorkspace();
  const listings = host.asked('conversations.list').length;
  host.show('b', '/shop', {}, { working: true });
  host.show('b');
  host.show('b');
  expect(host.asked('conversations.list').length).toBe(listings + 1);
  await Promise.all([conversations.create('/shop'), conversations.create('/shop')]);
  expect(host.asked('session.new')).toEqual([{ directory: '/shop' }]);
});

test('a session keeps the model it is marked with while only words arrive', async () => {
  const host = stubHost({ rows });
  const { store } = await startWorkspace();
  const answer: Message = {
    type: 'assistant',
    id: 'msg_2',
    model: { providerID: 'varnok', id: 'large' },
    content: [],
    time: {},
  };
  host.show('b', '/shop', { messages: [answer] }, { working: true });
  const words = { status: 'ready', session: { id: 'b', title: 'Cart' }, liveText: { 'msg_2:1': 'Done' } };
  host.event('view.part', { directory: '/shop', view: words, working: true });
  expect(store.getState().marks.get('b')).toEqual({ title: 'Cart', working: true, waits: false, model: 'large' });
});

test('a message that comes again for one of its calls keeps the others as they were', async () => {
  const host = stubHost({ rows });
  const { views } = await startWorkspace();
  const calls = (...statuses: string[]): Message[] => {
    const content = statuses.map((status, at) => ({ type: 'tool', id: `${at}`, name: 'bash', state: { status } }));
    return [{ type: 'assistant', id: 'msg_2', content, time: {} } as Message];
  };
  const contentOf = () => {
    const message = views.newest(conversationKey('/shop', 'b'))?.view.messages[0];
    return message?.type === 'assistant' ? message.content : [];
  };
  host.show('b', '/shop', { messages: calls('completed', 'running') });
  const [done, running] = contentOf();
  const view = { status: 'ready', session: { id: 'b' }, messages: calls('completed', 'completed', 'streaming') };
  host.event('view.part', { directory: '/shop', view, working: true });
  expect(contentOf()).toHaveLength(3);
  expect(contentOf()[0]).toBe(done);
  expect(contentOf()[1]).not.toBe(running);
});

test('what goes away while it is open leaves the user in its project', async () => {
  const worktree = { id: 'w', directory: '/worktrees/run-1', project: '/shop' };
  const host = stubHost({ rows: [worktree] });
  const { store, conversations } = await startWorkspace();
  await conversations.open(worktree.directory, 'w');
  expect(store.getState().active).toMatchObject({ folder: worktree.directory, project: '/shop' });
  host.answers['conversations.list'] = [];
  await conversations.remove(worktree.directory, 'w');
  expect(store.getState().active).toEqual({ folder: '/shop', session: null });
  bridge.code.removeProject = async () => undefined;
  store.setState({ page: 'skills' });
  await conversations.removeFolder('/shop');
  expect(store.getState()).toMatchObject({ active: { folder: null, session: null }, page: undefined, folders: [] });
});

test('undo asks for an empty draft and gives the words back; redo takes them away again', async () => {
  const host = stubHost({ rows });
  const { store, history } = await startWorkspace({ folder: '/shop', session: 'a' });
  draftOf('a').set({ text: 'And', blocks: [] });
  await history.undo();
  expect([store.getState().notice, host.asked('session.undo')]).toEqual(['Send or clear your draft first.', []]);
  // Words on their way may come back.
  draftOf('a').send();
  await history.undo();
  expect([store.getState().notice, host.asked('session.undo')]).toEqual(['Your message is still being sent.', []]);
  draftOf('a').arrived();
  host.answers['session.undo'] = { text: 'Fix the cart', keptIn: { folder: '/undone/shop', files: 'a.txt' } };
  await history.undo();
  expect(store.getState().restores.get('a')).toMatchObject({ text: 'Fix the cart' });
  host.answers['session.redo'] = new Error('Take that change back, then try again.');
  await history.redo();
  expect(store.getState().keptIn.get('a')?.folder).toBe('/undone/shop');
  host.answers['session.redo'] = undefined;
  await history.redo();
  expect(store.getState().keptIn.size).toBe(0);
  // The composer takes it only while it still holds what was restored.
  expect(store.getState().restores.get('a')).toMatchObject({ text: '', instead: { text: 'Fix the cart' } });

  const attached = [{ path: '/shop/prices.pdf', name: 'prices.pdf', size: 1 }];
  host.answers['session.undo'] = { text: '', attached };
  await history.undo();
  expect(store.getState().restores.get('a')).toMatchObject({ attached });
});

test('a message that waits for a rewind moves with its fork, and the user stays where they went', async () => {
  const host = stubHost({ rows });
  const { store, history, conversations } = await startWorkspace({ folder: '/shop', session: 'a' });
  host.show('a', '/shop', { messages: [userMessage('msg_1', 'Fix')] });
  const slow = heldAnswer();
  host.answers['session.fork'] = slow.answer;
  const forking = history.fork('msg_1');
  await conversations.open('/shop', 'b');
  slow.give({ session: 'forked', text: 'Fix' });
  await forking;
  expect(store.getState().active.session).toBe('b');
  expect(store.getState().restores.get('forked')).toMatchObject({ text: 'Fix' });
});

test('a rewind concerns the session it was asked for, and no words written meanwhile', async () => {
  const host = stubHost({ rows });
  const { store, history, conversations } = await startWorkspace({ folder: '/shop', session: 'a' });
  const [first, second] = [heldAnswer(), heldAnswer()];
  host.answers['session.prepareRevert'] = first.answer;
  host.answers['session.revert'] = { text: 'Fix', restored: 1 };
  const rewinding = history.rewind('msg_1');
  await conversations.open('/shop', 'b');
  first.give({ id: 'msg_1', files: ['done.txt', 'left.txt'] });
  await rewinding;
  expect(store.getState().rewound?.files).toBe(1);
  // Whatever begins there, be it a command: nothing leads back any more.
  host.show('a', '/shop', {}, { working: true });
  expect(store.getState().rewound).toBeUndefined();
  // A fork has messages of the same ids.
  expect(host.asked('session.revert')).toEqual([{ directory: '/shop', session: 'a', id: 'msg_1' }]);
  expect([...store.getState().restores.keys()]).toEqual(['a']);

  host.answers['session.prepareRevert'] = second.answer;
  const another = history.rewind('msg_1');
  draftOf('b').set({ text: 'And', blocks: [] });
  second.give({ id: 'msg_1', files: [] });
  await another;
  expect(host.asked('session.revert')).toHaveLength(1);
  expect(store.getState().notice).toBe('Send or clear your draft first.');
});

test('one task after another is undone and redone, until the user writes or attaches something', async () => {
  const host = stubHost({ rows: [{ id: 'steps', directory: '/shop' }] });
  const { store, history } = await startWorkspace({ folder: '/shop', session: 'steps' });
  const draft = draftOf('steps');
  const picture = { mime: 'image/png', data: 'AA==', name: 'a.png' };
  /** Like the composer, which takes what waits for it. */
  const shownAfter = async (step: () => Promise<unknown>) => {
    await step();
    const waiting = store.getState().restores.get('steps');
    if (waiting && (!waiting.instead || draft.holds(waiting.instead))) draft.restore(waiting);
    waiting?.onRestore();
    return draft.read().text;
  };
  const undo = (text: string) => {
    host.answers['session.undo'] = { text, images: text === 'Third' ? [picture] : [] };
    return shownAfter(history.undo);
  };
  expect([await undo('Third'), await undo('Second'), await undo('First')]).toEqual(['Third', 'Second', 'First']);
  expect([await shownAfter(history.redo), await shownAfter(history.redo)]).toEqual(['Second', 'Third']);
  const [{ id } = { id: '' }] = draft.outline.getState().images;
  draft.mark(id, { id, width: 1, height: 1, items: [{ kind: 'box', points: [] }] });
  expect([await undo('Second'), store.getState().notice]).toEqual(['Third', 'Send or clear your draft first.']);
  draft.mark(id, undefined);
  const again = await undo('Second');
  draft.send();
  draft.arrived();
  draft.set({ text: again, blocks: [] });
  expect([again, await undo('First')]).toEqual(['Second', 'Second']);
});

test('the draft of the open folder moves to its session once, without taking another one’s place', async () => {
  const image = { id: 'i', mime: 'image/png' as const, data: 'AA==', name: 'a.png', inline: false, url: '' };
  const draft = (key: string) => persistent.read(`varnok-code-draft:${key}`);
  persistent.write('varnok-code-draft:/shop', '"Words"');
  await writeDraftImages('/shop', [image]);
  await migrateFolderDrafts({ folder: '/shop', session: 'moved' });
  expect([draft('/shop'), draft('moved')]).toEqual([null, '"Words"']);
  expect([(await readDraftImages('/shop')).length, (await readDraftImages('moved')).length]).toEqual([0, 1]);

  persistent.write('varnok-code-draft:/shop', '"Later"');
  await migrateFolderDrafts({ folder: '/shop', session: 'other' });
  expect(draft('other')).toBeNull();
  localStorage.removeItem('varnok-code-thread-drafts');
  await migrateFolderDrafts({ folder: '/shop', session: 'moved' });
  expect([draft('/shop'), draft('moved')]).toEqual(['"Later"', '"Words"']);
});
