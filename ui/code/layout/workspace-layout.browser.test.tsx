import type { ConversationEntry } from '@varnok/desktop/shared/code-records';
import { persistent } from '@varnok/shell/lib/storage';
import { MenuHost } from '@varnok/shell/menu/menu-host';
import { show } from '@varnok/shell/testing/show';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import CodeApp, { WorkspaceScreen } from '../code-app';
import { createWorkspace } from '../create-workspace';
import { createDraft } from '../drafts/draft';
import { draftOf } from '../drafts/drafts';
import { readDraftImages } from '../drafts/image-drafts';
import { heldAnswer, stubHost, userMessage } from '../testing/stub-host';

const rows: ConversationEntry[] = [
  { id: 'a', directory: '/work/shop', title: 'Keep orders', activityAt: Date.now() - 3 * 3_600_000 },
  { id: 'b', directory: '/work/menu', title: 'Allergen icons' },
  ...Array.from({ length: 5 }, (_, at) => ({ id: `c${at}`, directory: '/work/menu', title: `Older ${at}` })),
  { id: 'd', directory: '/work/menu', title: 'Old icons', archived: true },
];
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const composer = page.getByRole('textbox', { name: 'Message Varnok Code' });
const projects = page.getByRole('navigation', { name: 'Projects' });
const history = page.getByRole('navigation', { name: 'Conversations' });

beforeEach(async () => {
  localStorage.clear();
  sessionStorage.clear();
  await page.viewport(1200, 800);
});

afterEach(() => void vi.useRealTimers());

async function open(active: object = { folder: '/work/shop', session: 'a' }, folders = ['/work/shop', '/work/menu']) {
  const host = stubHost({ folders, rows });
  persistent.writeJson('varnok-code-active', active);
  const place = await show(
    <>
      <WorkspaceScreen workspace={createWorkspace()} user={{ name: 'Ines Falk', image: null }} />
      <MenuHost />
    </>,
  );
  place.style.height = '100vh';
  await expect.element(composer).toBeVisible();
  return host;
}

test('the sidebar shows what works, waits or is new, and finds sessions', async () => {
  const host = await open();
  const first = projects.getByRole('button', { name: /^Keep orders/ }).first();
  await expect.element(first).toHaveAttribute('aria-current', 'page');
  await expect.element(first).toHaveTextContent('Keep orders3h');
  host.show('b', '/work/menu', {}, { working: true });
  const icons = projects.getByRole('button', { name: /^Allergen icons/ }).first();
  await expect.element(icons.getByRole('img', { name: 'Working' })).toBeVisible();
  host.event('conversationUnread', ['b']);
  host.show('b', '/work/menu');
  await expect.element(icons.getByRole('img', { name: 'Unread' })).toBeVisible();

  await expect.element(history.getByRole('button', { name: /^Older 4/ })).not.toBeInTheDocument();
  await button('Show more').click();
  await expect.element(button(/^Old icons/)).not.toBeInTheDocument();
  await expect.element(history.getByRole('button', { name: 'Older 4', exact: true })).toBeVisible();
  await userEvent.fill(page.getByRole('searchbox', { name: 'Search sessions' }), 'icons');
  await expect.element(projects).not.toBeInTheDocument();
  await expect.element(history).toHaveTextContent('Old iconsArchived');
  await history
    .getByRole('button', { name: /^Allergen icons/ })
    .first()
    .click();
  await expect.poll(() => host.asked('session.open').at(-1)).toEqual({ directory: '/work/menu', id: 'b' });
  await expect.element(page.getByRole('heading', { name: 'Allergen icons' })).toBeVisible();
});

test('who comes back from another product finds at once what was there', async () => {
  await page.viewport(1400, 800);
  const host = stubHost({ folders: ['/work/shop', '/work/menu'], rows });
  persistent.writeJson('varnok-code-active', { folder: '/work/shop', session: 'a' });
  const visit = () => {
    const root = createRoot(place);
    flushSync(() => root.render(<CodeApp user={{ name: 'Ines Falk', image: null }} />));
    return root;
  };
  const tabs = [{ id: 'tab_1', kind: 'canvas', canvasId: 'cnv_1', name: 'Orders' }];
  persistent.writeJson('varnok-code-panels-v1', { '/work/shop': { open: true, tabs, active: 'tab_1' } });
  const place = document.body.appendChild(document.createElement('div'));
  const panelWidth = () => place.querySelector<HTMLElement>('.side-panel')?.style.cssText;
  const first = visit();
  const usualWidth = panelWidth();
  await expect.element(composer).toBeVisible();
  await button('Plugins').click();
  await button('Back').click();
  await expect.element(page.getByRole('heading', { name: 'Keep orders' })).toBeVisible();
  await expect.element(composer).toHaveFocus();
  // A canvas gets more room.
  await expect.poll(panelWidth).not.toBe(usualWidth);
  const canvasWidth = panelWidth();
  await button('Hide sidebar').click();
  await expect.poll(panelWidth).not.toBe(canvasWidth);
  await button('Show sidebar').click();
  await expect.poll(panelWidth).toBe(canvasWidth);
  host.show('a', '/work/shop', { messages: [userMessage('msg_1', 'Keep them through a restart')] });
  await expect.element(page.getByText('Keep them through a restart')).toBeVisible();
  first.unmount();

  for (const method of ['conversations.list', 'project.open']) host.answers[method] = new Promise(() => {});
  const second = visit();
  for (const text of ['Keep them through a restart', 'Allergen icons', 'menu']) {
    expect(place.textContent).toContain(text);
  }
  await expect.element(button('Forward')).toBeEnabled();
  expect(panelWidth()).toBe(canvasWidth);
  second.unmount();
  place.remove();
});

test('a title that is too long keeps its first words, also in a script that reads from the right', async () => {
  const host = await open();
  const title = `מיון ${'תמונות מהחופשה האחרונה '.repeat(6)}`;
  host.show('a', '/work/shop', { session: { id: 'a', title } });
  for (const name of [projects.getByText(title.trim()), page.getByRole('heading', { name: title.trim() })]) {
    await expect.element(name).toBeVisible();
    const box = name.element();
    const word = document.createRange();
    word.setStart(box.firstChild ?? box, 0);
    word.setEnd(box.firstChild ?? box, 4);
    expect(word.getBoundingClientRect().right).toBeLessThanOrEqual(box.getBoundingClientRect().right + 1);
    expect(word.getBoundingClientRect().left).toBeGreaterThanOrEqual(box.getBoundingClientRect().left);
  }
});

test('a project without sessions says so, and folds like any other', async () => {
  await open({ folder: '/work/shop', session: null }, ['/work/shop', '/work/till']);
  const hint = projects.getByText('No sessions yet.');
  await expect.element(hint).toBeVisible();
  await projects.getByRole('button', { name: 'till', exact: true }).click();
  await expect.poll(() => hint.element().closest('.code-side-fold')?.clientHeight).toBe(0);
});

test('a new request in the open session asks for the list again, showing an old one does not', async () => {
  // Nor does the list come again by itself, however long this takes.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const host = await open();
  await expect.element(projects.getByRole('button', { name: /^Keep orders/ }).first()).toBeVisible();
  // The window has the focus from here on.
  await composer.click();
  const before = host.asked('conversations.list').length;
  const text = 'Keep orders through a restart';
  const first = userMessage('msg_1', text);
  host.show('a', '/work/shop', { messages: [first] });
  await expect.element(page.getByText(text)).toBeVisible();
  expect(host.asked('conversations.list')).toHaveLength(before);
  host.show('a', '/work/shop', { messages: [userMessage('msg_2', 'And offline?'), first] });
  await expect.poll(() => host.asked('conversations.list')).toHaveLength(before + 1);
});

test('a session is renamed in place and deleted after a question', async () => {
  const host = await open();
  const options = projects.getByRole('button', { name: 'Keep orders options' });
  await options.click();
  await page.getByRole('menuitem', { name: 'Rename' }).click();
  await userEvent.keyboard(' {Enter}');
  expect(host.asked('session.rename')).toEqual([]);
  await expect.element(projects.getByRole('button', { name: /^Keep orders/ }).first()).toHaveFocus();
  await options.click();
  await page.getByRole('menuitem', { name: 'Rename' }).click();
  await userEvent.keyboard('Never lose orders{Enter}');
  await expect.poll(() => host.asked('session.rename')).toMatchObject([{ id: 'a', title: 'Never lose orders' }]);

  await options.click();
  await page.getByRole('menuitem', { name: 'Delete' }).click();
  expect(host.asked('session.delete')).toEqual([]);
  await button('Delete').click();
  await expect.poll(() => host.asked('session.delete')).toEqual([{ directory: '/work/shop', id: 'a' }]);
  await expect.element(page.getByRole('heading', { name: /^What do you want to build in/ })).toBeVisible();
});

test('whoever deletes a session learns what goes with it, and what stays', async () => {
  const host = await open();
  const directory = '/data/worktrees/run-1';
  host.answers['conversations.list'] = [
    { id: 's', directory: '/data/talks/1', standalone: true, title: 'Just a talk' },
    { id: 'w', directory, project: '/work/shop', title: 'Try it' },
    ...rows,
  ];
  window.dispatchEvent(new Event('focus'));
  const questions = [
    [history, 'Just a talk', 'Delete this session?It cannot be undone.Cancel'],
    [history, 'Keep orders', 'Delete this session?It goes from both lists and cannot be undone.Cancel'],
    [projects, 'Try it', `from both lists and cannot be undone. Files that it changed stay in ${directory}.`],
  ] as const;
  for (const [list, title, question] of questions) {
    await list.getByRole('button', { name: `${title} options` }).click();
    await page.getByRole('menuitem', { name: 'Delete' }).click();
    await expect.element(page.getByRole('alertdialog')).toHaveTextContent(question);
    await button('Cancel').click();
    await userEvent.keyboard('{Escape}');
  }
});

test('the keyboard goes on where the user does', async () => {
  const host = await open({ folder: '/work/shop', session: null });
  const row = (name: RegExp) => history.getByRole('button', { name }).first();
  const press = async (name: RegExp, keys: string) => {
    // Only a key makes the focus one of the keyboard.
    await userEvent.keyboard('{Shift}');
    (row(name).element() as HTMLElement).focus();
    await userEvent.keyboard(keys);
  };
  await press(/^Allergen icons/, '{Enter}');
  await expect.element(page.getByRole('heading', { name: 'Allergen icons' })).toBeVisible();
  await expect.element(composer).toHaveFocus();
  await press(/^Allergen icons/, '{Enter}');
  await expect.element(composer).toHaveFocus();

  // The next row takes the place of one that is archived.
  await press(/^Older 0/, '{Tab}{Enter}');
  host.answers['conversations.list'] = rows.filter(({ id }) => id !== 'c0');
  await page.getByRole('menuitem', { name: 'Archive' }).click();
  await expect.element(row(/^Older 1/)).toHaveFocus();

  await button('Side panel').click();
  const panel = page.getByRole('complementary', { name: 'Side panel' });
  await panel.getByRole('button', { name: /^Changes/ }).click();
  await expect.element(panel.getByRole('tab', { name: /^Changes/ })).toHaveFocus();
  await panel.getByRole('button', { name: 'New tab' }).click();
  (panel.getByRole('tab', { name: /^New tab/ }).element() as HTMLElement).focus();
  // However long the key is held, one tab goes.
  await userEvent.keyboard('{Delete>3/}');
  await expect.element(panel.getByRole('tab', { name: /^Changes/ })).toHaveFocus();
  await userEvent.keyboard('{Delete}');
  await expect.element(composer).toHaveFocus();
});

test('a new conversation changes its project and keeps what is being written', async () => {
  const host = await open({ folder: '/work/shop', session: null });
  await userEvent.click(composer);
  await userEvent.keyboard('Draw icons');
  await button('shop').nth(1).click();
  await userEvent.keyboard('MEN{ArrowDown}{Enter}');
  await expect.poll(() => host.asked('session.new').at(-1)).toEqual({ directory: '/work/menu', from: '/work/shop' });
  await expect.element(page.getByRole('heading', { name: /^What do you want to build in menu/ })).toBeVisible();
  await expect.element(composer).toHaveTextContent('Draw icons');
  await button('Remove project from draft').click();
  await expect.element(page.getByRole('heading', { name: 'What do you want to build?' })).toBeVisible();
  await expect.element(composer).toHaveTextContent('Draw icons');
  await button('No project').click();
  await userEvent.keyboard('sho{Enter}');
  await expect.element(page.getByRole('heading', { name: /^What do you want to build in shop/ })).toBeVisible();
});

test('what the user has to know stands above the composer', async () => {
  const host = await open();
  const long = 'Then the tests '.repeat(20);
  host.event('conversationQueue', [
    { id: 'q1', session: 'a', text: long, state: 'failed', error: `The folder ${long} is gone.` },
    { id: 'q2', session: 'a', text: '', state: 'sending' },
    { id: 'q3', session: 'b', text: 'Elsewhere', state: 'waiting' },
    { id: 'q4', session: 'a', text: long, state: 'waiting' },
  ]);
  await expect.element(page.getByText('Message with attachments')).toBeVisible();
  await expect.element(page.getByText('Elsewhere')).not.toBeInTheDocument();
  const notices = page.getByText('Waiting for this folder').element().closest('.dock-notices');
  expect(notices?.scrollWidth).toBe(notices?.clientWidth);
  host.answers['conversations.retry'] = new Error('Stop the task first.');
  await button('Retry').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Stop the task first.');
  await button('Dismiss').click();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  await expect.element(page.getByRole('textbox', { name: 'Message Varnok Code' })).toHaveFocus();
  await button('Summary').click();
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Summary')).toHaveFocus();
});

test('files that an agent links to open beside the conversation', async () => {
  const host = await open();
  const info = {
    path: '/work/shop/src/cart.ts',
    name: 'cart.ts',
    size: 9,
    modified: 1,
    kind: 'text',
    head: [],
  } as const;
  bridge.files.info = async () => ({ ...info, head: [] });
  const lines = Array.from({ length: 2000 }, (_, at) => `let cart${at + 1};`);
  bridge.files.readText = async () => ({ text: lines.join('\n'), modified: 1 });
  const text = 'See [the cart](src/cart.ts), [the total](src/cart.ts:1047) and [the tax](src/cart.ts#L212-L220)';
  host.show('a', '/work/shop', {
    messages: [
      { type: 'assistant', id: 'x', content: [{ type: 'text', id: 't', text }], time: { completed: 2 } },
      userMessage('msg_1', 'Where?'),
    ],
  });
  await page.getByRole('link', { name: 'the cart' }).click();
  await expect.element(page.getByRole('tab', { name: 'cart.ts' })).toBeVisible();
  const editor = page.getByRole('textbox', { name: 'cart.ts' });
  await expect.element(editor).toHaveTextContent('let cart1;');
  // Each in the middle, also where the file is open.
  for (const [link, line] of [
    ['the total', 'let cart1047;'],
    ['the tax', 'let cart212;'],
    ['the total', 'let cart1047;'],
  ] as const) {
    await page.getByRole('link', { name: link }).click();
    const place = editor.getByText(line, { exact: true });
    await expect.element(place).toBeVisible();
    await expect.poll(() => Math.abs(place.element().getBoundingClientRect().top - 420)).toBeLessThan(100);
    await expect.element(editor).toHaveFocus();
  }
});

test('nobody writes behind a side panel that covers the conversation', async () => {
  await page.viewport(720, 520);
  const panel = page.getByRole('complementary', { name: 'Side panel' });
  const tabs = [{ id: 'tab_1', kind: 'changes' }];
  persistent.writeJson('varnok-code-panels-v1', { '/work/shop': { open: true, tabs, active: 'tab_1' } });
  await open({ folder: '/work/shop', session: null });
  // It was there before the page was loaded anew, and stays.
  await expect.element(panel).toBeVisible();
  await expect.element(composer).not.toHaveFocus();
  await button('New session in shop').click();
  await expect.element(panel).not.toBeVisible();
  await expect.element(composer).toHaveFocus();

  await button('Side panel').click();
  await expect.element(panel).toBeVisible();
  await expect.element(panel.getByRole('tab')).toHaveFocus();
  // Its beginning still looks out.
  await composer.click({ position: { x: 4, y: 4 } });
  await expect.element(panel).not.toBeVisible();

  await page.viewport(1200, 800);
  await button('Side panel').click();
  await expect.element(panel).toBeVisible();
  await composer.click();
  await page.viewport(720, 520);
  await expect.element(panel).toBeVisible();
  await userEvent.keyboard('a');
  await expect.element(panel).not.toBeVisible();
  await expect.element(composer).toHaveTextContent('a');
});

test('a question that waits comes forward by F6 from wherever the user is, and by a click on what is seen of it', async () => {
  await page.viewport(960, 640);
  const host = await open();
  const permissions = [{ id: 'p', action: 'shell', resources: ['ls'] }] as never;
  host.show('a', '/work/shop', { permissions }, { working: true });
  const allow = button('Allow once 1');
  const panel = page.getByRole('complementary', { name: 'Side panel' });
  for (const place of ['Side panel', 'Plugins']) {
    await button(place).click();
    await expect.poll(() => document.activeElement?.closest('.card-ask')).toBeNull();
    await userEvent.keyboard('{F6}');
    await expect.element(allow).toHaveFocus();
    await expect.element(panel).not.toBeVisible();
  }
  await button('Side panel').click();
  await expect.element(panel).toBeVisible();
  await page.getByRole('heading', { name: 'Run this command?' }).click({ position: { x: 4, y: 4 } });
  await expect.element(panel).not.toBeVisible();
});

test('keys close tabs and put panel and sidebar away, but leave text fields alone', async () => {
  const host = await open();
  await button('Side panel').click();
  const panel = page.getByRole('complementary', { name: 'Side panel' });
  await panel.getByRole('button', { name: /^Changes/ }).click();
  await panel.getByRole('button', { name: 'New tab' }).click();
  await panel.getByRole('button', { name: /^Side question/ }).click();
  await expect.element(panel.getByRole('tab', { name: /^Side question/ })).toHaveAttribute('aria-selected', 'true');
  await userEvent.keyboard('{Control>}b{/Control}');
  await expect.element(button('Hide sidebar')).toBeVisible();
  await userEvent.keyboard('{Control>}w{/Control}');
  await expect.element(panel.getByRole('tab', { name: /^Changes/ })).toHaveAttribute('aria-selected', 'true');
  await panel.getByRole('tab', { name: /^Changes/ }).click();
  await userEvent.keyboard('{Control>}b{/Control}');
  await expect.element(button('Show sidebar')).toBeVisible();
  await userEvent.keyboard('{Control>}w{/Control}');
  await expect.element(panel).not.toBeInTheDocument();
  expect(host.asked('session.diff').length).toBe(0);
});

/** As by Tab: a press would close what is open. */
const goTo = (place: { element: () => Element }) => (place.element() as HTMLElement).focus();
const album = {
  id: 'form_1',
  title: 'The album',
  fields: ['Name', 'Place', 'Year'].map((title) => ({ key: title, type: 'string', title })),
};

test('Escape closes what is open before it stops the work, and leaves the keyboard to the message', async () => {
  const host = await open();
  const queued = { type: 'user', id: 'q1', payload: { text: 'Then the tests' } };
  host.show('a', '/work/shop', { inbox: [queued] as never }, { working: true });
  await button('Summary').click();
  goTo(button('Queued messages, 1'));
  await userEvent.keyboard('{Enter}');
  const shown = [page.getByRole('heading', { name: 'Queued' }), page.getByRole('dialog', { name: 'Summary' })];
  for (const each of shown) await expect.element(each).toBeVisible();
  goTo(composer);
  for (const each of shown) {
    await userEvent.keyboard('{Escape}');
    await expect.element(each).not.toBeInTheDocument();
    await expect.element(composer).toHaveFocus();
  }
  expect(host.asked('session.interrupt')).toEqual([]);
  await userEvent.keyboard('{Escape}');
  expect(host.asked('session.interrupt')).toHaveLength(1);
});

test('an Escape meant for a list that has just gone by itself stops nothing', async () => {
  const host = await open();
  const queued = { type: 'user', id: 'q1', payload: { text: 'Then the tests' } };
  host.show('a', '/work/shop', { inbox: [queued] as never }, { working: true });
  await button('Queued messages, 1').click();
  await button('Remove queued message').click();
  expect(host.asked('session.cancelQueued')).toHaveLength(1);
  host.show('a', '/work/shop', {}, { working: true });
  await expect.element(page.getByRole('heading', { name: 'Queued' })).not.toBeInTheDocument();
  await expect.element(composer).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  expect(host.asked('session.interrupt')).toEqual([]);
  await userEvent.keyboard('{Escape}');
  expect(host.asked('session.interrupt')).toHaveLength(1);
});

test('what waited when the agent was stopped stands before what is being written, once, with its pictures', async () => {
  const host = await open();
  await composer.fill(' tell Ada');
  await userEvent.keyboard('{Home}An');
  const mention = { start: 4, end: 9, text: 'a.png' };
  const picture = { mime: 'image/png', data: 'AA==', name: 'a.png' };
  const returned = ['Use a.png', 'See a.png'].map((text, at) => ({
    id: `msg_${at}`,
    draft: { text, images: [{ ...picture, mention }, picture] },
  }));
  host.show('a', '/work/shop', { returned });
  await expect.element(composer).toHaveTextContent('Use a.pngSee a.pngAn tell Ada');
  await userEvent.keyboard('d');
  await expect.element(composer).toHaveTextContent('Use a.pngSee a.pngAnd tell Ada');
  expect(draftOf('a').outline.getState().images).toHaveLength(4);
  host.show('a', '/work/shop', { returned, retrying: true });
  // The host keeps them until they are stored here.
  expect(host.asked('session.forgetReturned')).toEqual([]);
  await expect.poll(() => host.asked('session.forgetReturned').map(({ id }) => id)).toEqual(['msg_0', 'msg_1']);
  expect(await readDraftImages('a')).toHaveLength(4);
  // One that was on its way when the agent was stopped comes later, and still behind them.
  host.show('a', '/work/shop', { returned: [{ id: 'msg_2', draft: { text: 'Ship it' } }] });
  await expect.element(composer).toHaveTextContent('Use a.pngSee a.pngShip itAnd tell Ada');
  await userEvent.keyboard('!');
  await expect.element(composer).toHaveTextContent('Use a.pngSee a.pngShip itAnd! tell Ada');

  // Killed before the host heard of it.
  const draft = createDraft('a');
  draft.begin();
  await draft.loaded();
  draft.takeBack(returned);
  expect([draft.read().text, draft.outline.getState().images.length]).toEqual([
    'Use a.png\nSee a.png\nShip it\nAnd! tell Ada',
    4,
  ]);
});

test('a message that is cancelled comes back under the keyboard, also where a question has the composer’s place', async () => {
  const host = await open();
  // Until nobody seems to be writing a message.
  await new Promise((resolve) => setTimeout(resolve, 2100));
  const permissions = [{ id: 'p', action: 'shell', resources: ['ls'] }] as never;
  const inbox = [{ type: 'user', id: 'q1', payload: { text: 'Then the tests' } }] as never;
  host.show('a', '/work/shop', { permissions, inbox }, { working: true });
  await expect.element(composer).not.toBeInTheDocument();
  await button('Queued messages, 1').click();
  await button('Remove queued message').click();
  const returned = [{ id: 'q1', draft: { text: 'Then the tests' } }];
  host.show('a', '/work/shop', { permissions, returned }, { working: true });
  await expect.element(composer).toHaveTextContent('Then the tests');
  await expect.element(composer).toHaveFocus();
});

test('in a low window the message that is being written stays in sight when the agent asks', async () => {
  await page.viewport(512, 350);
  const host = await open();
  await composer.click();
  await userEvent.keyboard('Half a');
  host.show('a', '/work/shop', { forms: [album] as never }, { working: true });
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toBeVisible();
  await expect.element(composer).toHaveFocus();
  expect(button('Stop').element().getBoundingClientRect().bottom).toBeLessThan(350);
  host.show('a', '/work/shop', { permissions: [{ id: 'p', action: 'shell', resources: ['ls'] }] as never });
  const card = page.getByRole('alertdialog');
  const left = (element: Element) => element.getBoundingClientRect().left;
  await expect.element(card).toBeVisible();
  expect(left(button(/^Deny/).element())).toBeGreaterThan(left(card.element()));
});

test('who comes back from another product goes on in the field where they were', async () => {
  const host = stubHost({ folders: ['/work/shop'], rows });
  persistent.writeJson('varnok-code-active', { folder: '/work/shop', session: 'a' });
  const workspace = createWorkspace();
  const place = document.body.appendChild(document.createElement('div'));
  const visit = () => {
    const root = createRoot(place);
    flushSync(() => root.render(<WorkspaceScreen workspace={workspace} user={{ name: 'Ines Falk', image: null }} />));
    return root;
  };
  const first = visit();
  await composer.click();
  await userEvent.keyboard('Half a message');
  const ask = () => host.show('a', '/work/shop', { forms: [album] as never }, { working: true });
  host.answers['session.open'] = ask;
  ask();
  const answer = page.getByRole('textbox', { name: 'Place' });
  await answer.click();
  await userEvent.keyboard('Rme{ArrowLeft}{ArrowLeft}');
  await button('Code').click();
  first.unmount();
  const second = visit();
  await userEvent.keyboard('o');
  await expect.element(answer).toHaveValue('Rome');

  // Where Tab only passed they were not.
  await composer.click();
  await userEvent.keyboard('{End},{Tab}');
  await expect.element(composer).not.toHaveFocus();
  await button('Code').click();
  second.unmount();
  const third = visit();
  await expect.element(composer).toHaveFocus();
  third.unmount();
  place.remove();
});

test('around the side panel the keyboard goes to the question that waits, and to a new tab that is there', async () => {
  const host = await open();
  // Until nobody seems to be writing a message.
  await new Promise((resolve) => setTimeout(resolve, 2100));
  host.show('a', '/work/shop', { forms: [album] as never }, { working: true });
  await button('Side panel').click();
  const search = page.getByRole('searchbox', { name: 'Search files or enter a URL' });
  await expect.element(search).toHaveFocus();
  await button('New tab').click();
  await expect.element(search).toHaveFocus();
  await page.getByRole('button', { name: /^Changes/ }).click();
  await button('New tab').click();
  await page.getByRole('tab', { name: /^Changes/ }).click();
  await button('New tab').click();
  await expect.element(search).toHaveFocus();
  await button('Close side panel').click();
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toHaveFocus();
});

test('words typed behind a command follow it into its new conversation', async () => {
  const host = await open({ folder: '/work/shop', session: null });
  const command = heldAnswer();
  host.answers['session.command'] = command.answer;
  await userEvent.click(composer);
  await userEvent.keyboard('/init{Enter}then te');
  await expect.poll(() => host.asked('session.command').length).toBe(1);
  host.show('new', '/work/shop', { messages: [userMessage('msg_1', 'Set up')] });
  command.give({ session: 'new' });
  await expect.element(page.getByText('Set up')).toBeVisible();
  await userEvent.keyboard('st');
  await expect.element(composer).toHaveTextContent('then test');
});

test('whoever begins another conversation during a command stays there', async () => {
  const host = await open({ folder: '/work/shop', session: null });
  const command = heldAnswer();
  host.answers['session.command'] = command.answer;
  await userEvent.click(composer);
  await userEvent.keyboard('/init{Enter}');
  await expect.poll(() => host.asked('session.command').length).toBe(1);
  await button('New session').click();
  await expect.poll(() => host.asked('session.new').length).toBe(1);
  await userEvent.click(composer);
  await userEvent.keyboard('Another');
  const listed = host.asked('conversations.list').length;
  command.give({ session: 'new' });
  await expect.poll(() => host.asked('conversations.list').length).toBeGreaterThan(listed);
  expect(draftOf('/work/shop').read().text).toBe('Another');
});
