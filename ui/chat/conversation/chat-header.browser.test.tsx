/*
 * Runs the chat header in a browser on a real Chat whose requests all fail. State is written
 * straight into the store, so the header shows a listed chat that has not been read. One test
 * follows the title, the other a failed deletion and two ways to dismiss its question.
 */
import { settled, show } from '@varnok/shell/testing/show';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { Chat, ChatContext } from './chat';
import { ChatHeader } from './chat-header';

let chat: Chat;
/** Nobody answers. */
beforeEach(async () => {
  // Rejects as fetch does when the network fails, so the deletion ends in an error.
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')));
  chat = new Chat('ada');
  const tides = { id: 'c', title: 'Tides', title_state: 'done', temporary: false, expires_at: null, updated_at: '' };
  chat.store.setState({ id: 'c', list: [tides], loading: true });
  await show(
    <ChatContext value={chat}>
      <ChatHeader />
      <p style={{ marginTop: 400 }}>Elsewhere</p>
    </ChatContext>,
  );
});
afterEach(() => void vi.unstubAllGlobals());

/**
 * A locator looks the element up at each use, so it can be made before anything is shown.
 */
const question = page.getByRole('alertdialog');

test('a chat that is still being read has its name', async () => {
  await expect.element(page.getByRole('heading', { name: 'Tides' })).toBeVisible();
  // This id is in no list row, so the title is empty and the heading falls back to the product's
  // name.
  await settled(() => chat.store.setState({ id: 'unknown' }));
  await expect.element(page.getByRole('heading', { name: 'Varnok Chat' })).toBeVisible();
});

test('a question whose deletion failed still hears the keyboard, and goes by a press elsewhere', async () => {
  const ask = page.getByRole('button', { name: 'Delete chat' });
  await ask.click();
  await page.getByRole('button', { name: 'Delete permanently' }).click();
  // Waits until the failed request has ended: the question must outlast it.
  await vi.waitFor(() =>
    expect(chat.store.getState()).toMatchObject({ busy: false, error: expect.stringMatching(/./) }),
  );
  // On the window it hears the key after the question's own handler, and returns whether that one
  // prevented the default.
  const heard = vi.fn(({ defaultPrevented }: Event) => defaultPrevented);
  window.addEventListener('keydown', heard, { once: true });
  await userEvent.keyboard('{Escape}');
  await expect.element(question).not.toBeInTheDocument();
  await expect.element(ask).toHaveFocus();
  // Else a file that is open beside the chat would go, too.
  expect(heard).toHaveReturnedWith(true);
  await ask.click();
  await page.getByText('Elsewhere').click();
  await expect.element(question).not.toBeInTheDocument();
});
