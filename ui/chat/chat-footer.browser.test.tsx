import { LayoutContext } from '@varnok/shell/layout/layout-context';
import { settled, show } from '@varnok/shell/testing/show';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { ChatFooter } from './chat-footer';
import { Chat, ChatContext } from './conversation/chat';
import { createDelivery } from './conversation/deliver-dictation';

let chat: Chat;
/** The composer of an open chat. Nobody answers. */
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
});
afterEach(() => void vi.unstubAllGlobals());

const message = page.getByRole('textbox', { name: 'Message' });
const followUp = page.getByRole('textbox', { name: 'Follow-up' });
async function send() {
  await message.click();
  await userEvent.keyboard('Hello{Enter}');
  await expect.element(followUp).toHaveFocus();
}
function answer() {
  const conversation = { id: 'c', title: '', title_state: 'done', temporary: false, expires_at: null, updated_at: '' };
  const running = { id: 'm', role: 'assistant', parent_id: 'a', state: 'responding', text: '' } as const;
  const messages = [{ ...running, attachments: [], sources: [] }];
  return settled(() => chat.store.setState({ snapshot: { conversation, messages } }));
}

test.each([
  ['Retry same send', send, followUp],
  ['Stop', answer, message],
])('whoever presses "%s" goes on writing, whenever the service answers', async (name, begin, field) => {
  await begin();
  const button = page.getByRole('button', { name });
  await expect.element(button).toBeVisible();
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  await button.click();
  await expect.element(field).toHaveFocus();
});

test('a temporary chat that ends while a message is on its way takes no other', async () => {
  await send();
  await settled(() => chat.temporary.endTemporaryChat('c'));
  await expect.element(followUp).not.toBeInTheDocument();
});

test('whoever has dictated goes on behind what was said', async () => {
  await message.click();
  await userEvent.keyboard('Hello');
  // As during a recording: the keyboard is on the line around the text, which takes none.
  document.querySelector<HTMLElement>('.composer-line')?.focus();
  await settled(() => chat.store.setState({ ended: true }));
  await createDelivery(chat)({ id: 'r', conversation: 'c' } as never, 'there', false);
  await settled(() => chat.store.setState({ ended: false }));
  chat.focusComposer();
  await expect.element(message).toHaveFocus();
  await userEvent.keyboard('!');
  await expect.poll(() => chat.store.getState().composer.text).toBe('Hello\nthere!');
});

test('whoever opens a chat writes in it while it is still being read', async () => {
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  void chat.conversations.openConversation('d');
  await expect.element(message).toHaveFocus();
  await userEvent.keyboard('Hello{Enter}');
  expect(chat.store.getState().composer).toMatchObject({ text: 'Hello', pending: null });
});

test('a file on its way is seen where its draft is, also in the next version of the open file', async () => {
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  const [first, second] = [
    { id: 'first', kind: 'file' },
    { id: 'second', kind: 'file' },
  ];
  const card = page.getByRole('status', { name: 'Uploading one.png' });
  await settled(() => chat.files.selectFileContext(first));
  void chat.files.uploadChatFiles([new File(['1'], 'one.png')]);
  await expect.element(card).toBeVisible();
  await settled(() => chat.drafts.moveToVersion(first, second));
  await expect.element(card).toBeVisible();
  await settled(() => chat.files.closeFileViewer());
  await expect.element(card).not.toBeInTheDocument();
});
