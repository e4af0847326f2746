import { useState } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { LayoutContext } from '../layout/layout-context';
import { SideControls } from '../layout/side-controls';
import { MenuHost } from '../menu/menu-host';
import { settled, show } from '../testing/show';
import { ChatSidebar, type ChatSidebarProps } from './chat-sidebar';
import { HistoryList, historyTexts } from './history-list';

const calls = { open: vi.fn(), rename: vi.fn(), remove: vi.fn(), settings: vi.fn() };
const { open, rename, remove } = calls;
const now = new Date().toISOString();
const list = [
  { id: 'menu', title: 'New prices for the lunch menu', updated_at: now },
  { id: 'oven', title: 'Questions for the oven dealer', updated_at: now },
];
const layout = {
  visible: true,
  leaving: false,
  navigate: () => {},
  switchProduct: () => {},
  created: () => {},
  renderDesktopControls: SideControls,
};

const showSidebar = (more: Partial<ChatSidebarProps> = {}) =>
  show(
    <LayoutContext value={layout}>
      <div className="varnok-theme" style={{ height: 500 }}>
        <ChatSidebar
          {...{ list, open, name: 'Ines Falk', image: null, id: 'menu', busy: false, manage: { rename, remove } }}
          settings={calls.settings}
          switchProduct={() => {}}
          {...more}
        />
      </div>
      <MenuHost />
    </LayoutContext>,
  );

beforeEach(async () => {
  vi.clearAllMocks();
  await page.viewport(1000, 600);
});

const row = (name: string) => page.getByRole('button', { name, exact: true });

test('a conversation is renamed and deleted from the menu of its row', async () => {
  await showSidebar();
  const oven = list[1]?.title ?? '';
  const choose = async (item: string) => {
    await row(`${oven} options`).click();
    await page.getByRole('menuitem', { name: item }).click();
  };
  const field = page.getByRole('textbox', { name: 'Chat title' });
  for (const typed of ['{Enter}', '  {Enter}', 'Oven{Escape}', ' Oven {Enter}']) {
    await choose('Rename');
    await expect.element(field).toHaveFocus();
    await userEvent.keyboard(typed);
    await expect.element(row(oven)).toHaveFocus();
  }
  expect(rename.mock.calls).toEqual([['oven', 'Oven']]);

  await choose('Delete');
  await expect.element(page.getByRole('alertdialog', { name: 'Delete this chat?' })).toBeVisible();
  expect(remove).not.toHaveBeenCalled();
  await page.getByRole('button', { name: 'Delete' }).click();
  expect(remove.mock.calls).toEqual([['oven']]);
});

test('a half-written title stays when another product takes the place of the sidebar', async () => {
  let leave = () => {};
  function Products() {
    const [isGone, setGone] = useState(false);
    leave = () => setGone(true);
    return (
      isGone || (
        <HistoryList
          {...{ list, open }}
          texts={historyTexts.Chat}
          id={null}
          busy={false}
          more={false}
          manage={{ rename, remove }}
        />
      )
    );
  }
  await show(
    <>
      <Products />
      <MenuHost />
    </>,
  );
  await row(`${list[1]?.title} options`).click();
  await page.getByRole('menuitem', { name: 'Rename' }).click();
  await userEvent.keyboard('Oven');
  await settled(leave);
  expect(rename.mock.calls).toEqual([['oven', 'Oven']]);
});

test('the ring around the button of a row is not cut off where its day ends', async () => {
  await showSidebar();
  await userEvent.keyboard('{Shift}');
  const button = row(`${list[1]?.title} options`).element() as HTMLElement;
  button.focus();
  const { outlineStyle, outlineOffset, outlineWidth } = getComputedStyle(button);
  expect(outlineStyle).toBe('solid');
  const day = button.closest('.history-day')?.getBoundingClientRect();
  const edge = button.getBoundingClientRect().right + parseFloat(outlineOffset) + parseFloat(outlineWidth);
  expect(edge).toBeLessThanOrEqual(day?.right ?? 0);
});

test('while something is under way nothing else begins, and the keyboard stays where it is', async () => {
  await showSidebar({ busy: true });
  await expect.element(row('New chat')).toBeDisabled();
  const menu = row(list[0]?.title ?? '');
  await settled(() => (menu.element() as HTMLElement).focus());
  await userEvent.keyboard('{Enter}');
  await userEvent.keyboard('{Tab}{Enter}');
  expect(open).not.toHaveBeenCalled();
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
});

test('after the oldest are loaded too the keyboard is on the first of them', async () => {
  function Growing() {
    const [pages, setPages] = useState(1);
    const entries = Array.from({ length: 2 * pages }, (_, at) => ({
      id: `${at}`,
      title: `Chat ${at}`,
      updated_at: now,
    }));
    return <HistoryList {...props} list={entries} more={pages < 3} loadMore={() => setPages(pages + 1)} />;
  }
  const props = { texts: historyTexts.Chat, id: null, busy: false, open, manage: { rename, remove } };
  await show(<Growing />);
  await settled(() => (row('Load more conversations').element() as HTMLElement).focus());
  await userEvent.keyboard('{Enter}');
  await expect.element(row('Load more conversations')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(row('Chat 4')).toHaveFocus();
});

test('the sidebar is put away by its edge and comes back as wide as it was', async () => {
  await showSidebar();
  const edge = page.getByRole('separator', { name: 'Resize chat history' });
  const width = () => Number(edge.element().getAttribute('aria-valuenow'));
  const element = edge.element();
  element.setPointerCapture = () => {};
  const drag = (to: number) =>
    settled(() => {
      for (const [type, clientX] of [
        ['pointerdown', width()],
        ['pointermove', to],
        ['pointerup', to],
      ] as const) {
        element.dispatchEvent(new PointerEvent(type, { bubbles: true, clientX }));
      }
    });
  const controls = () => page.getByRole('button', { name: /(Hide|Show) sidebar/ });

  await drag(300);
  await drag(100);
  await expect.element(controls()).toHaveAttribute('aria-expanded', 'false');
  await controls().click();
  expect(width()).toBe(300);
  await drag(150);
  await expect.element(controls()).toHaveAttribute('aria-expanded', 'true');
  expect(width()).toBe(200);

  await settled(() => (element as HTMLElement).focus());
  await userEvent.keyboard('{ArrowRight}{ArrowLeft}');
  expect(width()).toBe(200);
  await userEvent.keyboard('{ArrowLeft}');
  await expect.element(controls()).toHaveAttribute('aria-expanded', 'false');
  await expect.element(controls()).toHaveFocus();
});

test('a small window has the history in a drawer, which ends with every choice', async () => {
  await page.viewport(720, 520);
  await showSidebar({ product: 'Create', manage: undefined });
  const drawer = page.getByRole('dialog', { name: 'Create sessions' });
  const begin = async () => {
    await row('Open Create history').click();
    await expect.element(drawer).toBeVisible();
  };
  await begin();
  await expect.element(drawer.getByRole('button', { name: /options/ })).not.toBeInTheDocument();
  await drawer.getByRole('button', { name: 'New session' }).click();
  await expect.element(drawer).not.toBeInTheDocument();
  await begin();
  await drawer.getByRole('button', { name: 'Questions for the oven dealer' }).click();
  await begin();
  await page.viewport(1000, 600);
  await expect.element(drawer).not.toBeInTheDocument();
  expect(open.mock.calls).toEqual([[null], ['oven']]);
});
