import type { ChatPart, ChatSelection, ChatUpload } from '@varnok/desktop/shared/service-records';
import { settled, show } from '@varnok/shell/testing/show';
import { useRef, useState } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { imageReferenceLimitText } from '../conversation/creation-options';
import { ChatComposer, type ChatComposerProps } from './chat-composer';

const calls = { send: vi.fn(), stop: vi.fn(), onError: vi.fn(), preview: vi.fn() };
const settings: ChatSelection = { model: 'auto', effort: 'default', profile: 'balanced', search: true };
const dictation = { phase: 'idle', detached: false, seconds: 0, error: '', available: true } as const;
const picture = (id: string): ChatUpload => ({ id, name: `${id}.png`, kind: 'image' });

/** What the composer told last, as one would read it. */
let parts: readonly ChatPart[] = [];
const told = () =>
  parts.map((part) => {
    if (part.type === 'text') return part.text;
    if (part.type === 'file') return `<${part.id}>`;
    return part.type === 'image'
      ? `{image ${part.options.references.join()}}`
      : `{video ${part.options.mode} ${part.options.reference_ids.join()}}`;
  });

interface FrameProps extends Partial<ChatComposerProps> {
  initial?: readonly ChatPart[];
}

/** Keeps the draft as the screen does. */
function Frame({ initial = [], upload, ...more }: FrameProps) {
  const [held, setHeld] = useState(initial);
  const [known, setKnown] = useState<readonly ChatUpload[]>(more.files ?? []);
  const [incoming, setIncoming] = useState<readonly string[]>([]);
  const [ahead, writeAhead] = useState(more.writtenAhead ?? '');
  parts = held;
  const ids = held.flatMap((part) => (part.type === 'file' ? [part.id] : []));
  const flags = { busy: false, uploading: false, loading: false, active: false, pending: false, temporary: false };
  return (
    <ChatComposer
      {...{ settings, ...calls, ...flags }}
      placeholder="Message Varnok…"
      dictation={dictation as unknown as ChatComposerProps['dictation']}
      startDictation={() => {}}
      setSettings={() => {}}
      models={[]}
      modelsOpened={() => {}}
      searchAvailable
      imageAvailable
      videoAvailable
      hasImages={false}
      incompatible={false}
      resetKey="new:0"
      composer={useRef(null)}
      {...more}
      writtenAhead={ahead}
      writeAhead={writeAhead}
      draft={held.map((part) => (part.type === 'text' ? part.text : '')).join('')}
      parts={held}
      setParts={setHeld}
      files={ids.flatMap((id) => known.find((file) => file.id === id) ?? [])}
      incoming={incoming}
      upload={async (files) => {
        setIncoming(files.map(({ name }) => name));
        const uploads = files.map(({ name }) => picture(name));
        setKnown((before) => [...before, ...uploads]);
        const arrived = await (upload?.(files) ?? uploads);
        setIncoming([]);
        return arrived;
      }}
    />
  );
}

const editor = () => page.getByRole('textbox', { name: 'Message' });
const button = (name: string) => page.getByRole('button', { name, exact: true });
const choose = async (item: string) => {
  await button('Open add menu').click();
  await page.getByRole('menuitem', { name: item }).click();
};
const drop = (...names: string[]) =>
  settled(() => {
    const dataTransfer = new DataTransfer();
    for (const name of names) dataTransfer.items.add(new File(['x'], name, { type: 'image/png' }));
    const target = document.querySelector('form');
    target?.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
  });

beforeEach(async () => {
  vi.clearAllMocks();
  await page.viewport(1000, 600);
});

test('Enter sends what is there, and a line break is part of it', async () => {
  await show(<Frame />);
  await editor().click();
  await userEvent.keyboard('{Enter}');
  expect(calls.send).not.toHaveBeenCalled();
  await userEvent.keyboard('a{Shift>}{Enter}{/Shift}b');
  expect(told()).toEqual(['a\nb']);
  await userEvent.keyboard('{Enter}');
  expect(calls.send).toHaveBeenCalledOnce();
});

test('Enter in the search for a model sends nothing', async () => {
  await show(<Frame initial={[{ type: 'text', text: 'Dear Mr Diaz, unfortunately the pri' }]} />);
  await button('Choose model').click();
  await userEvent.keyboard('powerful{Enter}');
  expect(calls.send).not.toHaveBeenCalled();
  await expect.element(page.getByRole('searchbox')).toHaveValue('powerful');
});

test('what is written while a message is on its way follows it, and what was refused is still there', async () => {
  let answer = () => {};
  function Sending() {
    const [isPending, setPending] = useState(false);
    answer = () => setPending(false);
    return <Frame pending={isPending} send={() => setPending(true)} />;
  }
  await show(<Sending />);
  await editor().click();
  await userEvent.keyboard('hi{Enter}a{Enter}');
  // The edge of the box
  (document.activeElement as HTMLElement).blur();
  await userEvent.click(document.querySelector('form') ?? document.body, { position: { x: 300, y: 4 } });
  await userEvent.keyboard('b');
  // As an input method or an emoji picker writes.
  await cdp().send('Input.insertText', { text: '日本' });
  expect(told()).toEqual(['hi']);
  await settled(answer);
  await userEvent.keyboard('c');
  await expect.poll(told).toEqual(['hi\nab日本c']);
});

test('what was written ahead before one left is in the draft when one comes back, and leaves the keyboard alone', async () => {
  let read = () => {};
  function Opened() {
    const [isLoading, setLoading] = useState(true);
    read = () => setLoading(false);
    return (
      <>
        <input aria-label="Title" />
        <Frame loading={isLoading} writtenAhead="And then?" />
      </>
    );
  }
  await show(<Opened />);
  await page.getByRole('textbox', { name: 'Title' }).click();
  await settled(read);
  await expect.poll(told).toEqual(['And then?']);
  await expect.element(page.getByRole('textbox', { name: 'Title' })).toHaveFocus();
});

test('whoever puts away what went wrong with a recording goes on writing', async () => {
  const error = 'No microphone was found.';
  await show(<Frame dictation={{ ...dictation, error, cancel: vi.fn() } as unknown as FrameProps['dictation']} />);
  await button('Dismiss dictation notice').click();
  await expect.element(editor()).toHaveFocus();
});

test('undo ends at the draft that was there', async () => {
  await show(<Frame initial={[{ type: 'text', text: 'a\n\nb' }]} />);
  await editor().click();
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(told()).toEqual(['a\n\nb']);
  await userEvent.keyboard('{Control>}{End}{/Control}c');
  expect(told()).toEqual(['a\n\nbc']);
  await userEvent.keyboard('{Control>}z{/Control}{Control>}z{/Control}');
  expect(told()).toEqual(['a\n\nb']);
});

test('"@" offers what can be added, and is written by whoever goes on writing', async () => {
  await show(<Frame />);
  await editor().click();
  await userEvent.keyboard('me@home @');
  await expect.element(page.getByRole('menu')).toBeVisible();
  await userEvent.keyboard('media');
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
  expect(told()).toEqual(['me@home @media']);
  await userEvent.keyboard(' @{Escape}x');
  expect(told()).toEqual(['me@home @media @x']);
});

test('a request for a picture stands where the caret was, with the pictures that are attached', async () => {
  await show(<Frame />);
  await drop('oven', 'roof');
  await editor().click();
  await userEvent.keyboard('hi');
  await choose('Create image');
  expect(told()).toEqual(['<oven>', '<roof>', 'hi ', '{image oven,roof}', ' ']);
  await userEvent.keyboard('there');
  await button('Open add menu').click();
  await expect.element(page.getByRole('menuitem', { name: 'Create video' })).toBeDisabled();
  await userEvent.keyboard('{Escape}');

  // The file and the reference to it go together, and come back together.
  await button('Remove oven.png').click();
  expect(told()).toEqual(['<roof>', 'hi ', '{image roof}', ' there']);
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(told()).toEqual(['<oven>', '<roof>', 'hi ', '{image oven,roof}', ' there']);

  // Cut and pasted it is the same request; copied it doesn't become a second one.
  // With a clipboard of its own: the system's belongs to all tests that run now.
  const clipboardData = new DataTransfer();
  const send = (kind: 'copy' | 'paste') =>
    settled(() => {
      editor()
        .element()
        .dispatchEvent(new ClipboardEvent(kind, { clipboardData, bubbles: true, cancelable: true }));
    });
  await userEvent.keyboard('{Control>}a{/Control}');
  await send('copy');
  await userEvent.keyboard('{ArrowRight}');
  await send('paste');
  await expect.poll(told).toEqual(['<oven>', '<roof>', 'hi ', '{image oven,roof}', ' therehi  there']);
});

test('nothing moves when files on their way are there', async () => {
  let arrive = () => {};
  const isThere = new Promise<void>((resolve) => (arrive = resolve));
  const files = ['one.png', 'two.png', 'three.png', 'four.png'];
  await page.viewport(600, 600);
  await show(<Frame upload={(given) => isThere.then(() => given.map(({ name }) => picture(name)))} />);
  const height = () => document.querySelector('form')?.offsetHeight ?? 0;
  const empty = height();
  await drop(...files);
  const waiting = height();
  expect(waiting).toBeGreaterThan(empty);
  arrive();
  await expect.poll(told).toEqual(files.map((name) => `<${name}>`));
  expect(height()).toBe(waiting);
});

test('nothing moves when it comes back into sight', async () => {
  const place = await show(<Frame />);
  const frame = () => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
  await expect.poll(() => place.querySelector('.composer-line')?.getAttribute('data-multiline')).toBe('false');
  place.style.display = 'none';
  await frame();
  place.style.display = '';
  await frame();
  expect(place.getAnimations({ subtree: true })).toEqual([]);
});

test('the mode of a video follows the number of its pictures', async () => {
  await show(<Frame />);
  await choose('Create video');
  await drop('a');
  await expect.poll(told).toEqual(['<a>', '{video first_frame a}', ' ']);
  await drop('b');
  await expect.poll(told).toEqual(['<a>', '<b>', '{video references a,b}', ' ']);
  await drop('c', 'd', 'e');
  await expect.poll(told).toEqual(['<a>', '<b>', '<c>', '<d>', '<e>', '{video references a,b}', ' ']);
  expect(calls.onError.mock.calls).toEqual([[imageReferenceLimitText]]);
});

test('text from elsewhere comes as plain text, files come as files', async () => {
  await show(<Frame />);
  await editor().click();
  const paste = (items: Record<string, string>, ...names: string[]) =>
    settled(() => {
      const clipboardData = new DataTransfer();
      for (const [type, text] of Object.entries(items)) clipboardData.setData(type, text);
      for (const name of names) clipboardData.items.add(new File(['x'], name, { type: 'image/png' }));
      editor()
        .element()
        .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    });
  await paste({ 'text/html': '<b>Soup</b>', 'text/plain': 'Soup\r\nSalad' }, 'picture of the text');
  await expect.poll(told).toEqual(['Soup\nSalad']);
  await paste({ 'text/html': '<img src="x">' }, 'photo');
  await expect.poll(told).toEqual(['<photo>', 'Soup\nSalad']);
});

test.each<[string, FrameProps, string]>([
  ['an empty draft', {}, 'disabled'],
  ['a word', { initial: [{ type: 'text', text: 'hi' }] }, 'enabled'],
  ['a word without search', { initial: [{ type: 'text', text: 'hi' }], searchAvailable: undefined }, 'disabled'],
  [
    'a word for a model that cannot take it',
    { initial: [{ type: 'text', text: 'hi' }], incompatible: true },
    'disabled',
  ],
])('%s', async (_name, props, state) => {
  await show(<Frame {...props} />);
  if (state === 'enabled') await expect.element(button('Send')).toBeEnabled();
  else await expect.element(button('Send')).toBeDisabled();
});

test('a press into an empty place beside attachments is meant for the text, one on words is not', async () => {
  const file: ChatUpload = { id: 'a', name: 'a.xlsx', kind: 'xlsx', warning: 'Only the first sheet is read.' };
  await show(<Frame initial={[{ type: 'file', id: 'a' }]} files={[file]} />);
  await page.getByText('Only the first sheet is read.').click();
  await expect.element(editor()).not.toHaveFocus();
  const cards = page.getByRole('group', { name: 'Attached files' });
  await cards.click({ position: { x: cards.element().clientWidth - 20, y: 20 } });
  await userEvent.keyboard('How much?');
  expect(told()).toContain('How much?');
});
