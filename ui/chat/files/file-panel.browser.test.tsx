import { LayoutContext } from '@varnok/shell/layout/layout-context';
import { show } from '@varnok/shell/testing/show';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { ChatFooter } from '../chat-footer';
import { Chat, ChatContext } from '../conversation/chat';
import { FilePanel } from './file-panel';

afterEach(() => void vi.unstubAllGlobals());

test('a file that was clicked on is asked about at once, one that was reached by keys has the keyboard', async () => {
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')));
  const chat = new Chat('ada');
  chat.store.setState({ id: 'c', loading: false, searchAvailable: true });
  const ignore = () => undefined;
  const layout = { visible: true, leaving: false, navigate: ignore, switchProduct: ignore, created: ignore };
  const dock = { docked: false, canDock: false, width: 400, min: 300, max: 500, fallback: 400, choose: ignore };
  await show(
    <LayoutContext value={layout}>
      <ChatContext value={chat}>
        <button
          type="button"
          onClick={({ currentTarget }) => void chat.files.openChatFile({ id: 'f', kind: 'attachment' }, currentTarget)}
        >
          photo.png
        </button>
        <ChatFooter docked={false} />
        <FilePanel dock={dock} />
      </ChatContext>
    </LayoutContext>,
  );
  const photo = page.getByRole('button', { name: 'photo.png' });
  const close = page.getByRole('button', { name: 'Close viewer' });
  await photo.click();
  await expect.element(page.getByRole('textbox', { name: 'Message' })).toHaveFocus();
  await userEvent.keyboard('Make it darker');
  await expect.element(close).toBeVisible();
  expect(chat.store.getState().composer.text).toBe('Make it darker');
  await userEvent.keyboard('{Escape}');
  await expect.element(close).not.toBeInTheDocument();

  (photo.element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(close).toHaveFocus();
});
