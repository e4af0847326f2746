import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { persistent, perWindow, storedKeys } from '../lib/storage';
import { settled, show } from '../testing/show';
import { clientRouter, currentRoute, installRouter } from './client-router';
import { useApplicationLayout } from './layout-context';
import { ProductRouter } from './product-router';

const user = { id: 'u1', name: 'Ines Falk', email: 'ines@falk.example', image: null };
const conversation = '0b5a3c1e-7f42-4d0a-9c1b-2f6e8d7a9b10';
const chat = `/chat?c=${conversation}`;

// Chat counts how often it was made; Create and Code are plain pages.
const made = vi.hoisted(() => vi.fn());
// By its whole name: a relative one is not found where the path of this folder has a blank.
vi.mock('@varnok/shell/products', async () => {
  const { useState } = await import('react');
  const { SideControls } = await import('./side-controls');
  const { clientRouter: router } = await import('./client-router');
  const { returnRoute } = await import('./return-routes');
  function ChatScreen() {
    useState(made);
    const { visible, leaving, created, switchProduct, renderDesktopControls } = useApplicationLayout();
    return (
      <>
        {renderDesktopControls?.({ product: 'Chat', hidden: false, toggle: () => {}, switchProduct })}
        <p>Chat {visible ? (leaving ? 'being left' : 'on screen') : 'hidden'}</p>
        <input aria-label="Message" />
        <dialog>Sources</dialog>
        <button type="button" aria-label="Open chat history" />
        <button type="button" onClick={() => created('0b5a3c1e-7f42-4d0a-9c1b-2f6e8d7a9b11')}>
          Send
        </button>
      </>
    );
  }
  const CreateCanvas = () => (
    <button type="button" onClick={() => clientRouter.push('/settings/general')}>
      Create
    </button>
  );
  const CodeApp = () => (
    <SideControls product="Code" hidden toggle={() => {}} switchProduct={(route) => router.push(returnRoute(route))} />
  );
  return { ChatScreen, CreateCanvas, CodeApp, useLoadedRoute: (route: string) => route };
});

beforeAll(installRouter);
beforeEach(async () => {
  sessionStorage.clear();
  localStorage.clear();
  made.mockClear();
});

const at = async (route: string) => {
  clientRouter.replace(route);
  await show(<ProductRouter user={user} />);
};
const switchTo = async (product: string) => {
  await page.getByRole('button', { name: /^(Chat|Create|Code)$/ }).click();
  await page.getByRole('menuitem', { name: product }).click();
};

test('Chat keeps its state behind the settings and is come back to at the same conversation', async () => {
  await at(chat);
  await page.getByLabelText('Message').fill('half a thought');
  document.querySelector('dialog')?.show();
  await settled(() => clientRouter.push('/settings/about'));
  await expect.element(page.getByRole('heading', { name: 'About' })).toHaveFocus();
  expect(document.querySelector('dialog[open]')).toBeNull();
  expect(document.querySelector('.application-chat')).toHaveProperty('inert', true);

  await page.getByRole('button', { name: 'Back to Chat' }).click();
  expect(currentRoute()).toBe(chat);
  await expect.element(page.getByLabelText('Message')).toHaveValue('half a thought');
  await expect.element(page.getByLabelText('Open chat history')).toHaveFocus();
  expect(made).toHaveBeenCalledTimes(1);
});

test('each page of the settings begins at its top, wherever the last one was left', async () => {
  clientRouter.replace('/settings/general');
  await show(
    <div style={{ height: 100 }}>
      <ProductRouter user={user} />
    </div>,
  );
  const scroller = () => document.querySelector('.settings-page') as HTMLElement;
  scroller().scrollTop = 50;
  expect(scroller().scrollTop).toBe(50);
  await settled(() => clientRouter.push('/settings/appearance'));
  await expect.element(page.getByRole('heading', { name: 'Appearance' })).toHaveFocus();
  expect(scroller().scrollTop).toBe(0);
});

test('the product menu works by keys and leads to each product as it was left', async () => {
  await at(chat);
  await page.getByRole('button', { name: 'Chat', exact: true }).click();
  const item = (name: string) => page.getByRole('menuitem', { name });
  await expect.element(item('Chat')).toHaveFocus();
  await userEvent.keyboard('{ArrowUp}');
  await expect.element(item('Code')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  expect(currentRoute()).toBe('/code');
  expect(persistent.read(storedKeys.route)).toBe('/code');
  await switchTo('Chat');
  expect(currentRoute()).toBe(chat);
  await page.getByRole('button', { name: 'Chat', exact: true }).click();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('button', { name: 'Chat', exact: true })).toHaveFocus();
  expect(page.getByRole('menu').query()).toBeNull();
});

test('a new conversation takes over the address without a new entry in the history', async () => {
  await at('/chat');
  const entries = history.length;
  await page.getByRole('button', { name: 'Send' }).click();
  expect(currentRoute()).toBe('/chat?c=0b5a3c1e-7f42-4d0a-9c1b-2f6e8d7a9b11');
  expect(history.length).toBe(entries);
});

test('a temporary chat is come back to while it lives, and its route is never stored', async () => {
  const record = { id: conversation, expires: Date.now() + 60_000, pending: false };
  perWindow.writeJson('varnok-temporary:u1', record);
  perWindow.write('varnok-chat-return:u1', '/chat');
  await at('/settings/general');
  await page.getByRole('button', { name: 'Back to Chat' }).click();
  expect(currentRoute()).toBe(chat);
  expect(perWindow.read('varnok-chat-return:u1')).toBe('/chat');
});

test('the last chat is come back to from Code and the settings, though a temporary one lives', async () => {
  const record = { id: '0b5a3c1e-7f42-4d0a-9c1b-2f6e8d7a9b12', expires: Date.now() + 60_000, pending: false };
  perWindow.writeJson('varnok-temporary:u1', record);
  await at(chat);
  for (const route of ['/code', '/settings/general', '/code']) await settled(() => clientRouter.push(route));
  await switchTo('Chat');
  expect(currentRoute()).toBe(chat);
});

test('a route that is none leads to Chat', async () => {
  await at('/codex');
  expect(currentRoute()).toBe('/chat');
  await settled(() => clientRouter.push('/settings/About'));
  expect(currentRoute()).toBe('/chat');
});
