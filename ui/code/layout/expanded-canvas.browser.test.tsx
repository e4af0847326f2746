import { canvasBridge } from '@varnok/canvas/testing/canvas-bridge';
import type { CanvasDocument } from '@varnok/canvas-core/interface';
import type { ConversationEntry } from '@varnok/desktop/shared/code-records';
import type { Message } from '@varnok/desktop/shared/session-records';
import { focusedElement } from '@varnok/shell/lib/is-focus-free';
import { persistent } from '@varnok/shell/lib/storage';
import { show } from '@varnok/shell/testing/show';
import { bridge, raise } from '@varnok/shell/testing/stub-bridge';
import { beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { WorkspaceScreen } from '../code-app';
import { createWorkspace } from '../create-workspace';
import { stubHost, userMessage } from '../testing/stub-host';

const rows: ConversationEntry[] = [
  { id: 'a', directory: '/projects/shop', title: 'Design the order screens' },
  { id: 'b', directory: '/trees/shop-2', project: '/projects/shop', title: 'Try it in green' },
];
const DOC = {
  id: 'cvs_1',
  name: 'Orders',
  revision: 1,
  tokens: { colors: {}, fonts: {}, spacing: {}, radii: {}, shadows: {} },
  pages: [
    {
      id: 'page_1',
      name: 'Page 1',
      frames: [
        {
          id: 'frm_1',
          name: 'Order form',
          x: 0,
          y: 0,
          width: 300,
          height: 400,
          background: '#ffffff',
          children: [
            {
              id: 'lyr_total',
              name: 'Total',
              kind: 'text',
              tag: 'p',
              content: 'Total',
              style: { width: '200px', height: '40px', radius: '8px' },
            },
          ],
        },
      ],
    },
  ],
} as unknown as CanvasDocument;

const composer = page.getByRole('textbox', { name: 'Message Varnok Code' });
const button = (name: string) => page.getByRole('button', { name, exact: true });
const workspace = () => document.querySelector<HTMLElement>('.code')?.dataset ?? {};
const pane = () => document.querySelector<HTMLElement>('.pane') as HTMLElement;
const thread = () => pane().querySelector<HTMLElement>(':scope > .thread') as HTMLElement;
const hasChat = () => workspace().canvasChatOpen !== undefined;

beforeEach(async () => {
  localStorage.clear();
  sessionStorage.clear();
  await page.viewport(1280, 800);
});

async function open(active: object, canvas = true) {
  const host = stubHost({ folders: ['/projects/shop'], rows });
  const shell = canvasBridge(DOC);
  const { folder } = active as { folder: string };
  const tab = { id: 'tab_1', kind: 'canvas', canvasId: 'cvs_1', name: 'Orders' };
  if (canvas) persistent.writeJson('varnok-code-panels-v1', { [folder]: { open: true, tabs: [tab], active: 'tab_1' } });
  persistent.writeJson('varnok-code-active', active);
  const place = await show(<WorkspaceScreen workspace={createWorkspace()} user={{ name: 'Ines Falk', image: null }} />);
  place.style.height = '100vh';
  await expect.element(composer).toBeVisible();
  if (canvas) await expect.poll(() => document.querySelector('.cv-frame-wrap')).not.toBeNull();
  return { host, shell };
}

const messages: Message[] = Array.from({ length: 30 }, (_, at) =>
  userMessage(`msg_${30 - at}`, `Request ${30 - at}. ${'More words. '.repeat(60)}`),
);

test('the conversation comes over an expanded canvas when it is needed, and stands where it was afterwards', async () => {
  const { host } = await open({ folder: '/projects/shop', session: 'a' });
  host.show('a', '/projects/shop', { messages });
  await expect.element(page.getByText('Request 30.')).toBeVisible();
  await userEvent.click(thread());
  thread().scrollTop -= 900;
  await expect.element(button('Jump to latest')).toBeVisible();
  const read = () => {
    const { left, top, width } = thread().getBoundingClientRect();
    const turn = document.elementFromPoint(left + width / 2, top + 60)?.closest('.turn');
    return [turn?.id, Math.round((turn?.getBoundingClientRect().top ?? 0) - top)];
  };
  const before = read();

  await userEvent.keyboard('{Control>}{Shift>}f{/Shift}{/Control}');
  await expect.poll(() => workspace().canvasExpanded).toBe('');
  expect(hasChat()).toBe(false);
  const stage = document.querySelector('.cv-stage') as HTMLElement;
  expect(stage.clientWidth).toBeGreaterThan(900);
  // The stage has the pointer, except on the composer.
  await userEvent.click(page.getByRole('region', { name: 'Orders' }).getByText('Total'));
  await expect.poll(() => document.querySelector('[data-selected-id]')).not.toBeNull();

  await composer.click();
  await expect.poll(hasChat).toBe(true);
  await expect.element(page.getByText('Request 30.')).toBeVisible();
  await userEvent.keyboard('{Control>}{Shift>}f{/Shift}{/Control}');
  expect(workspace().canvasExpanded).toBe('');
  await userEvent.keyboard('{Escape}');
  await expect.poll(hasChat).toBe(false);
  expect(document.querySelector('[data-selected-id]')).not.toBeNull();
  await expect.element(composer).not.toHaveFocus();

  await composer.click();
  await expect.poll(hasChat).toBe(true);
  pane().dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  await expect.poll(hasChat).toBe(false);

  await button('Show chat').click();
  await expect.poll(() => workspace().canvasExpanded).toBeUndefined();
  await expect.poll(read).toEqual(before);
});

test('the way to the latest turn is free above what waits, and over an expanded canvas', async () => {
  const { host } = await open({ folder: '/projects/shop', session: 'a' });
  const inbox = [{ id: 'msg_next', payload: { text: 'Next' } }] as never;
  host.show('a', '/projects/shop', { messages, inbox }, { working: true });
  const jump = async () => {
    await expect.element(page.getByText('Request 30.')).toBeVisible();
    await userEvent.click(thread());
    thread().scrollTop -= 900;
    await button('Jump to latest').click();
    await expect.poll(() => thread().scrollHeight - thread().scrollTop - thread().clientHeight).toBeLessThan(2);
  };
  await jump();
  await button('Expand canvas').click();
  await composer.click();
  await expect.poll(hasChat).toBe(true);
  await jump();
  expect(hasChat()).toBe(true);
});

test('layers that the draft names stay clear, and a question of the agent comes by itself', async () => {
  const { host } = await open({ folder: '/projects/shop', session: 'a' });
  const captured: unknown[] = [];
  bridge.canvas.captureReference = async (...args) => {
    captured.push(args);
    return { canvasId: 'cvs_1', canvasName: 'Orders', layerIds: args[2] ?? [] } as never;
  };
  host.answers['session.send'] = { id: 'a' };
  await button('Expand canvas').click();
  await userEvent.click(page.getByRole('region', { name: 'Orders' }).getByText('Total'));
  await expect.poll(() => document.querySelector('[data-selected-id]')).not.toBeNull();
  await userEvent.keyboard('{Control>}l{/Control}');
  await expect.poll(hasChat).toBe(true);
  await expect.poll(() => decodeURIComponent(pane().style.getPropertyValue('--cv-spotlight-mask'))).toContain('black');
  await composer.click();
  await userEvent.keyboard('Split it{Enter}');
  await expect.poll(() => host.asked('session.send')).toHaveLength(1);
  expect(captured).toEqual([['/projects/shop', 'cvs_1', expect.any(Array)]]);
  expect(hasChat()).toBe(false);
  await expect.poll(() => pane().style.getPropertyValue('--cv-spotlight-mask')).toBe('none');

  await new Promise((resolve) => setTimeout(resolve, 2100));
  ask(host, 'per_1');
  await expect.poll(hasChat).toBe(true);
  // Its keys answer at once.
  await expect.element(button('Allow once 1')).toHaveFocus();
  host.show('a', '/projects/shop', {}, { working: true });
  await expect.poll(hasChat).toBe(false);
  await expect.element(composer).not.toHaveFocus();
});

const ask = (host: ReturnType<typeof stubHost>, id: string) => {
  const permission = { id, action: 'shell', resources: ['npm test'] };
  host.show('a', '/projects/shop', { permissions: [permission as never] }, { working: true });
};

test.each(['beside', 'under'])(
  'who works on a canvas %s the conversation goes on when the agent asks',
  async (place) => {
    const { host } = await open({ folder: '/projects/shop', session: 'a' });
    if (place === 'under') await button('Expand canvas').click();
    const total = page.getByRole('region', { name: 'Orders' }).getByText('Total');
    await userEvent.click(total);
    await expect.poll(() => document.querySelector('[data-selected-id]')).not.toBeNull();
    ask(host, 'per_1');
    await expect.element(button('Allow once 1')).toBeVisible();
    await expect.element(page.getByRole('region', { name: 'Orders' })).toHaveFocus();
    expect(hasChat()).toBe(false);

    await userEvent.dblClick(total);
    await userEvent.keyboard('In');
    ask(host, 'per_2');
    await userEvent.keyboard(' all');
    expect(focusedElement()?.textContent).toContain('In all');
    if (place === 'beside') {
      await userEvent.keyboard('{F6}');
      await expect.element(button('Allow once 1')).toHaveFocus();
      return;
    }

    // One can turn to the question, and put it aside again.
    await page.getByRole('heading', { name: 'Run this command?' }).click();
    await expect.poll(hasChat).toBe(true);
    await userEvent.keyboard('{Escape}');
    await expect.poll(hasChat).toBe(false);

    // Nor does the next one come over the canvas when one was answered there.
    await button('Allow once 1').click();
    ask(host, 'per_3');
    await expect.element(page.getByRole('region', { name: 'Orders' })).toHaveFocus();
    expect(hasChat()).toBe(false);
  },
);

test('over a canvas one learns why nothing was drawn', async () => {
  const { host } = await open({ folder: '/projects/shop', session: 'a' });
  await button('Expand canvas').click();
  const asked = userMessage('msg_1', 'Draw a menu');
  host.show('a', '/projects/shop', { messages: [asked] }, { working: true });
  await expect.element(page.getByText('Draw a menu')).toBeInTheDocument();
  expect(hasChat()).toBe(false);
  const fail = (id: string) => {
    const answer = { id, type: 'assistant', content: [], error: { code: 'varnok_busy' } };
    host.show('a', '/projects/shop', { messages: [answer as never, { ...asked, id: `${id}_asked` }] });
  };
  // The canvas has the keyboard, and stays in sight.
  fail('msg_2');
  await expect.element(page.getByRole('alert')).toBeVisible();
  expect(hasChat()).toBe(false);
  await button('Dismiss').click();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  expect(hasChat()).toBe(false);
  fail('msg_3');
  await expect.poll(hasChat).toBe(true);
  await expect.element(page.getByRole('alert')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.poll(hasChat).toBe(false);
});

test('whoever clicks the tab of a canvas goes on with its layers', async () => {
  await open({ folder: '/projects/shop', session: 'a' });
  await button('New tab').click();
  await page.getByRole('tab', { name: 'Orders' }).click();
  await expect.element(page.getByRole('region', { name: 'Orders' })).toHaveFocus();
});

test('over a canvas one learns that the agent has answered, and reads it when one likes', async () => {
  const { host } = await open({ folder: '/projects/shop', session: 'a' });
  await button('Expand canvas').click();
  const asked = userMessage('msg_1', 'Can this be printed?');
  host.show('a', '/projects/shop', { messages: [asked] }, { working: true });
  await expect.element(page.getByText('Can this be printed?')).toBeInTheDocument();
  const text = { type: 'text', text: 'No, it is too small.' };
  const answer = { id: 'msg_2', type: 'assistant', content: [text], time: { created: 2, completed: 3 } };
  host.show('a', '/projects/shop', { messages: [answer as never, asked] });
  await expect.element(page.getByText('Varnok has answered')).toBeVisible();
  expect(hasChat()).toBe(false);
  await button('Read').click();
  await expect.element(page.getByText('No, it is too small.')).toBeVisible();
  await expect.element(page.getByText('Varnok has answered')).not.toBeInTheDocument();
  await userEvent.keyboard('{Escape}');
  await expect.poll(hasChat).toBe(false);
  await expect.element(page.getByText('Varnok has answered')).not.toBeInTheDocument();
});

test('a worktree shows the canvases of its project, and an agent’s canvas opens beside its conversation', async () => {
  const { shell } = await open({ folder: '/trees/shop-2', session: 'b', project: '/projects/shop' }, false);
  const asked: unknown[] = [];
  bridge.canvas.openSession = async (folder) => {
    asked.push(folder);
    return { doc: shell.doc(), canUndo: false, canRedo: false };
  };
  raise(bridge.canvas.onUpdated, {
    canUndo: true,
    canRedo: false,
    projectDir: '/projects/shop',
    canvasId: 'cvs_1',
    revision: 2,
    changedIds: [],
    actor: 'agent',
    agentId: 'b',
    // Another one was in front last, elsewhere or until its tab was closed.
    background: true,
    doc: shell.doc(),
  });
  await expect.element(page.getByRole('tab', { name: 'Orders' })).toBeVisible();
  await expect.poll(() => asked).toEqual(['/projects/shop']);
});
