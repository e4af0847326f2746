import { LayoutContext } from '@varnok/shell/layout/layout-context';
import { settled, show } from '@varnok/shell/testing/show';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { ChatFooter } from './chat-footer';
import { Chat, ChatContext } from './conversation/chat';
import { partsOfText } from './conversation/drafts';

let chat: Chat;
/** The composer of a chat whose message can't be sent: nobody answers. */
beforeEach(async () => {
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')));
  chat = new Chat('ada');
  chat.store.setState({ id: 'c', loading: false, searchAvailable: true });
  const ignore = () => undefined;
  const layout = { visible: true, leaving: false, navigate: ignore, switchProduct: ignore, created: ignore };
  await show(
    <LayoutContext value={layout}>
      <ChatContext value={chat}>
        <ChatFooter docked={false} />
      </ChatContext>
    </LayoutContext>,
  );
  await settled(() =>
    chat.drafts.changeDraft(chat.drafts.composerPlace(), (draft) => ({
      ...draft,
      text: 'Hello',
      parts: partsOfText('Hello'),
    })),
  );
  await page.getByRole('textbox', { name: 'Message' }).click();
  await userEvent.keyboard('{Enter}');
});
afterEach(() => void vi.unstubAllGlobals());

const followUp = page.getByRole('textbox', { name: 'Follow-up' });

test('whoever sends a message once more goes on writing', async () => {
  const retry = page.getByRole('button', { name: 'Retry same send' });
  await expect.element(retry).toBeVisible();
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  await retry.click();
  await expect.element(followUp).toHaveFocus();
});

test('a temporary chat that ends while a message is on its way takes no other', async () => {
  await expect.element(followUp).toHaveFocus();
  await settled(() => chat.temporary.endTemporaryChat('c'));
  await expect.element(followUp).not.toBeInTheDocument();
});
