import type { ChatMessage, ChatSnapshot } from '@varnok/desktop/shared/service-records';
import { LayoutContext } from '@varnok/shell/layout/layout-context';
import { settled, show } from '@varnok/shell/testing/show';
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { Chat, ChatContext } from '../conversation/chat';
import { ChatThread } from './thread';
import '@varnok/shell/tokens.css';
import '@varnok/shell/base.css';

const message = (at: number, text: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: `m${at}`,
  role: at % 2 ? 'assistant' : 'user',
  parent_id: at ? `m${at - 1}` : null,
  state: 'completed',
  text,
  attachments: [],
  sources: [],
  ...more,
});
const snapshot = (messages: ChatMessage[]): ChatSnapshot => ({
  conversation: { id: 'c', title: '', title_state: 'done', temporary: false, expires_at: null, updated_at: '' },
  messages,
});
const long = Array.from({ length: 12 }, (_, at) => message(at, `Paragraph ${at}\n\n`.repeat(12)));

/** The thread in a window of 400 pixels, which another screen can take. */
async function showThread(messages: ChatMessage[]) {
  const chat = new Chat('ada');
  chat.store.setState({ id: 'c', loading: false, snapshot: snapshot(messages) });
  const ignore = () => undefined;
  let change = (_: { visible: boolean; hasThread: boolean }) => {};
  function Window() {
    const [{ visible, hasThread }, set] = useState({ visible: true, hasThread: true });
    change = set;
    const layout = { visible, leaving: false, navigate: ignore, switchProduct: ignore, created: ignore };
    return (
      <LayoutContext value={layout}>
        <ChatContext value={chat}>
          <div style={{ display: visible ? 'flex' : 'none', flexDirection: 'column', height: 400, width: 700 }}>
            {hasThread && <ChatThread />}
          </div>
        </ChatContext>
      </LayoutContext>
    );
  }
  const place = await show(<Window />);
  const thread = () => place.querySelector('.thread') ?? place;
  const setVisible = (visible: boolean, hasThread = true) => settled(() => change({ visible, hasThread }));
  return { chat, place, thread, setVisible };
}
const distance = ({ scrollHeight, scrollTop, clientHeight }: Element) => scrollHeight - scrollTop - clientHeight;

test('the end is followed until the user scrolls up, and the place is found again after another screen', async () => {
  const { chat, thread, setVisible } = await showThread(long);
  await vi.waitFor(() => expect(distance(thread())).toBeLessThan(2));
  const grow = (text: string) =>
    settled(() => chat.store.setState({ snapshot: snapshot([...long.slice(0, -1), message(11, text)]) }));
  await grow('Longer\n\n'.repeat(40));
  expect(distance(thread())).toBeLessThan(2);

  thread().scrollTop -= 300;
  await vi.waitFor(() => expect(chat.following.current).toBe(false));
  // Above it, turns out of sight get their true heights by and by.
  const top = () => thread().querySelector('.turn:last-child')?.getBoundingClientRect().top;
  const before = top();
  await grow('Longer\n\n'.repeat(60));
  expect(top()).toBe(before);
  // Another product hides the thread, or ends it, or both.
  for (const [isSeen, hasThread] of [
    [false, true],
    [true, false],
    [false, false],
  ] as const) {
    await setVisible(isSeen);
    await setVisible(isSeen, hasThread);
    await grow('Longer\n\n'.repeat(80));
    await setVisible(true);
    expect(top()).toBe(before);
  }
});

const picture = { model: 'ambrel', aspectRatio: '1:1', resolution: '1K', quality: 'medium' } as const;
const image = { ...picture, transparent: false, references: [] };
test.each<[string, Partial<ChatMessage>, string[]]>([
  ['a text that broke off', { state: 'failed', error: 'The disk is full.' }, ['Copy response', 'Retry response']],
  ['a picture that failed', { state: 'failed', text: '', image, error: 'No.' }, ['Retry response']],
  ['a clip that was stopped', { state: 'cancelled', text: '', video: {} }, ['Retry response']],
  ['a picture that is there', { text: '', image, generated: { id: 'g', width: 1, height: 1 } }, []],
])('%s is had again from one button', async (_, answer, expected) => {
  const { chat, place } = await showThread([message(0, 'One'), message(1, 'Two', answer)]);
  const buttons = [...place.querySelectorAll<HTMLElement>('[data-role=assistant] :is(.alert, footer) button')];
  expect(buttons.map(({ ariaLabel }) => ariaLabel).toSorted()).toEqual(expected);
  const send = vi.spyOn(chat.sending, 'sendChatMessage').mockResolvedValue();
  buttons.find(({ ariaLabel }) => ariaLabel === 'Retry response')?.click();
  expect(send.mock.calls).toEqual(expected.includes('Retry response') ? [['m0']] : []);
});

test('an answer names its model alone, and says that it was stopped, with or without a word', async () => {
  const by = { model: 'tide-1', effort: 'default' };
  const { place } = await showThread([
    message(0, 'One'),
    message(1, 'Well', { ...by, state: 'cancelled' }),
    message(2, 'Two'),
    message(3, '', { ...by, state: 'cancelled' }),
  ]);
  const answers = [...place.querySelectorAll('[data-role=assistant]')];
  expect(answers.map(({ textContent }) => textContent)).toEqual(['tide-1WellStopped', 'Stopped']);
});

test('a message on its way stands at the end until the conversation has it', async () => {
  const { chat, place } = await showThread([message(0, 'One'), message(1, 'Two')]);
  const { composer, selection } = chat.store.getState();
  const pending = { key: 'k', text: 'Three', attachments: [], selection };
  await settled(() => chat.store.setState({ busy: true, composer: { ...composer, pending } }));
  expect(place.textContent).toMatch(/ThreeSending…$/);
  await settled(() => chat.store.setState({ busy: false }));
  expect(place.textContent).toMatch(/ThreeDelivery not confirmed\. Reconnect or retry this same send\.$/);
  const known = [message(0, 'One'), message(1, 'Two'), message(2, 'Three', { send_key: 'k' })];
  await settled(() => chat.store.setState({ snapshot: snapshot(known) }));
  expect(place.textContent?.match(/Three/g)).toHaveLength(1);
  expect(place.textContent).not.toContain('Delivery');

  // Neither a picture alone nor the wish for another answer has words.
  for (const retry of ['m2', undefined]) {
    const wordless = { ...pending, key: `${retry}`, text: '', retry };
    await settled(() => chat.store.setState({ composer: { ...composer, pending: wordless } }));
    expect(place.textContent).toContain(`${retry ? 'Retrying response' : 'Message with attachments'}Delivery`);
  }
});

test('an answer is copied as Markdown, and beside it as it looks, in the colours of wherever it goes', async () => {
  const written = vi.spyOn(navigator.clipboard, 'write').mockResolvedValue();
  const url = 'https://a.example/';
  const sources = [{ url, title: 'A', highlight: '' }];
  const text = '**Seeblick**\nLindau [1](#source-1)\n\n- [x] `bus`\n\n| Cost |\n|--:|\n| 9 € |\n\n```js\nlet a\n```';
  const { place } = await showThread([message(0, 'One'), message(1, text, { sources })]);
  place.querySelector<HTMLElement>('[aria-label="Copy response"]')?.click();
  const [item] = written.mock.lastCall?.[0] ?? [];
  const read = async (type: string) => (await item?.getType(type))?.text();
  expect(await read('text/plain')).toBe(text.replace('#source-1', url));
  expect((await read('text/html'))?.replace(/>\s+</g, '><')).toBe(
    `<p dir="auto"><strong>Seeblick</strong><br>Lindau<a href="${url}">[1]</a></p>` +
      '<ul dir="auto"><li>☑ <code>bus</code></li></ul>' +
      '<table dir="auto" border="1" cellpadding="6" style="border-collapse: collapse;">' +
      '<thead><tr><th style="text-align: right;">Cost</th></tr></thead>' +
      '<tbody><tr><td style="text-align: right;">9 €</td></tr></tbody></table>' +
      '<pre><code>let a</code></pre>',
  );
});
