import {
  type ChatConversation,
  type ChatMessage,
  type ChatSendRequest,
  longestMessage,
} from '@varnok/desktop/shared/service-records';
import { Dictation } from '@varnok/shell/dictation/dictation';
import { dictationEntryKey } from '@varnok/shell/dictation/recording';
import { chatErrorMessages } from '@varnok/shell/errors/error-kinds';
import { readTemporaryChat } from '@varnok/shell/lib/chat-session';
import { onWindowEvent } from '@varnok/shell/lib/window-events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Chat } from './chat';
import { createDelivery } from './deliver-dictation';
import { emptyDraft, partsOfText } from './drafts';
import { followNextVersion } from './next-version';

/** Answers requests as the service would, when the test lets it. */
const service = {
  chats: new Map<string, { conversation: ChatConversation; messages: ChatMessage[] }>(),
  asked: [] as string[],
  /** Requests that begin so wait until it completes. */
  held: new Map<string, Promise<void>>(),
  /** Status of the next messages, in place of taking them. */
  refusals: [] as number[],
};
const conversation = (id: string, more: Partial<ChatConversation> = {}): ChatConversation => ({
  id,
  title: id,
  title_state: 'done',
  temporary: false,
  expires_at: null,
  updated_at: new Date().toISOString(),
  ...more,
});
function add(id: string, more?: Partial<ChatConversation>) {
  const chat = { conversation: conversation(id, more), messages: [] };
  service.chats.set(id, chat);
  return chat.conversation;
}

const version = (id: string) => ({ id, kind: 'md', reference: { id, kind: 'file' as const } });
/** An answer that wrote this version of a file. */
const made = (id: string): ChatMessage => ({
  id,
  role: 'assistant',
  parent_id: null,
  text: '',
  attachments: [],
  sources: [],
  state: 'completed',
  files: [{ ...version(id), name: 'menu.md', bytes: 9 }],
});
function answer(request: string, body: string | null): unknown {
  const [, id = '', step] = /conversations\/([^/]+)\/?(.*)$/.exec(request) ?? [];
  const chat = service.chats.get(id);
  if (request === 'POST /api/chat/conversations') {
    const { id: chosen, temporary = false } = JSON.parse(body ?? '{}');
    const expires_at = temporary ? new Date(Date.now() + 60_000).toISOString() : null;
    return add(chosen ?? `made-${service.chats.size}`, { temporary, expires_at });
  }
  if (request === 'POST /api/chat/images') return { id: `image-${service.asked.length}` };
  if (request.startsWith('DELETE /api/chat/images/')) return {};
  if (request.startsWith('GET /api/chat/transcriptions/')) return { state: 'completed', text: 'Thank you.' };
  if (request.startsWith('GET /api/chat/conversations?')) return [];
  if (request.startsWith('GET /api/chat/files/')) return { id: 'new', history: [version('old'), version('new')] };
  if (!chat) return undefined;
  if (step === 'messages') {
    const { key, text }: ChatSendRequest = JSON.parse(body ?? '');
    const role = 'user' as const;
    const sent = { id: key, send_key: key, text, role, parent_id: null, state: 'completed' as const };
    chat.messages.push({ ...sent, attachments: [], sources: [] });
  }
  return step === '' || step === 'response' ? chat : {};
}

let chat: Chat;
beforeEach(() => {
  sessionStorage.clear();
  localStorage.clear();
  service.chats.clear();
  service.held.clear();
  service.refusals = [];
  service.asked = [];
  vi.stubGlobal('fetch', async (address: string, { method = 'GET', body }: RequestInit = {}) => {
    const request = `${method} ${address}`;
    service.asked.push(request);
    for (const [start, wait] of service.held) if (request.startsWith(start)) await wait;
    const refusal = address.endsWith('/messages') && service.refusals.shift();
    if (refusal) return Response.json({ error: 'Not now.' }, { status: refusal });
    const found = answer(request, typeof body === 'string' ? body : null);
    return Response.json(found ?? { error: 'This chat no longer exists.' }, { status: found ? 200 : 404 });
  });
  chat = new Chat('ada');
  chat.store.setState({ searchAvailable: true });
});
afterEach(() => void vi.unstubAllGlobals());

/** Holds such requests back; answers what lets them go on. */
function hold(start: string) {
  let go = () => {};
  service.held.set(start, new Promise((resolve) => (go = resolve)));
  return go;
}
const open = (id: string | null) => chat.conversations.openConversation(id, 'pop');
const write = (text: string) => chat.drafts.setParts(partsOfText(text));
const typed = () => chat.store.getState().composer.text;

test('a message that is still on its way when the user leaves arrives in a chat of its own', async () => {
  add('other');
  await open(null);
  write('Hello');
  const go = hold('POST /api/chat/conversations');
  const sending = chat.sending.sendChatMessage();
  await open('other');
  write('Something else');
  go();
  await sending;
  expect([chat.store.getState().id, typed()]).toEqual(['other', 'Something else']);
  const made = [...service.chats.values()].find(({ messages }) => messages.length > 0);
  expect(made?.messages).toMatchObject([{ text: 'Hello' }]);
  await open(null);
  expect([typed(), chat.store.getState().composer.pending]).toEqual(['', null]);
});

test.each(['arrives', 'is refused'])('what was typed after a message that %s stays with its chat', async (end) => {
  add('other');
  await open(null);
  write('Hello');
  if (end === 'is refused') service.refusals.push(400);
  const go = hold('POST /api/chat/conversations');
  const sending = chat.sending.sendChatMessage();
  chat.drafts.writeAhead('And you?');
  await open('other');
  expect(chat.store.getState().writtenAhead).toBe('');
  go();
  await sending;
  const made = [...service.chats.keys()].find((id) => id !== 'other') ?? null;
  sessionStorage.clear();
  chat = new Chat('ada');
  await open(made);
  expect([typed(), chat.store.getState().writtenAhead]).toEqual([end === 'arrives' ? '' : 'Hello', 'And you?']);
});

test('what was written for a new chat is found again after a look at its attachment, another chat and a restart', async () => {
  add('other');
  await open(null);
  chat.drafts.know({ id: 'menu', name: 'menu.png' });
  chat.drafts.setParts([...partsOfText('Shorter, please'), { type: 'file', id: 'menu' }]);
  await chat.files.openChatFile({ id: 'menu', kind: 'attachment' });
  chat.files.closeFileViewer();
  await open('other');
  await chat.conversations.openConversation(null);
  expect(typed()).toBe('Shorter, please');

  await open('other');
  sessionStorage.clear();
  chat = new Chat('ada');
  await chat.conversations.openConversation(null);
  expect(typed()).toBe('Shorter, please');

  // Nothing is left but the file that was looked at.
  write('');
  await chat.conversations.openConversation(null);
  expect(chat.store.getState().id).toBeNull();
});

test('a first message that was refused or not confirmed waits under "New chat", and arrives once', async () => {
  add('other');
  for (const status of [400, 503]) {
    await open(null);
    write('Hello');
    service.refusals.push(status);
    await chat.sending.sendChatMessage();
    await open('other');
    await chat.conversations.openConversation(null);
    expect([typed(), chat.store.getState().composer.pending !== null]).toEqual(['Hello', status === 503]);
    if (status === 503) {
      const { id } = chat.store.getState();
      // Nothing can be written here until it has arrived.
      await chat.conversations.openConversation(null);
      expect([typed(), chat.store.getState().id]).toEqual(['', null]);
      await open(id);
    }
    await chat.sending.sendChatMessage();
    await chat.conversations.openConversation(null);
    expect([typed(), chat.store.getState().id]).toEqual(['', null]);
  }
  expect([...service.chats.values()].flatMap(({ messages }) => messages)).toHaveLength(2);
});

test('after an answer that came at once, what is left of the week is read anew', async () => {
  add('menu');
  await open('menu');
  write('Hello');
  await chat.sending.sendChatMessage();
  expect(service.asked).toContain('GET /api/quota');
});

test.each(['before', 'after'])('a message that is shown %s its answer gets lost has arrived', async (when) => {
  const conversation = add('a');
  await open('a');
  write('Hello');
  service.refusals.push(503);
  const lose = hold('POST /api/chat/conversations/a/messages');
  const sending = chat.sending.sendChatMessage();
  const key = chat.store.getState().composer.pending?.key ?? '';
  const sent = { id: 'm', send_key: key, text: 'Hello', role: 'user', parent_id: null, state: 'completed' } as const;
  const show = () =>
    chat.conversations.showSnapshot({ conversation, messages: [{ ...sent, attachments: [], sources: [] }] });
  if (when === 'before') show();
  lose();
  await sending;
  expect(chat.store.getState().error).toBe(when === 'before' ? '' : 'Not now.');
  show();
  expect([typed(), chat.store.getState().composer.pending]).toEqual(['', null]);
  write('Next');
  show();
  expect(typed()).toBe('Next');
});

test('files on their way keep nobody from another chat, and end in the draft that they were meant for', async () => {
  add('costa');
  add('berg');
  await open('costa');
  const go = hold('POST /api/chat/images');
  const uploading = [chat.files.uploadChatFiles([new File(['1'], 'one.png')])];
  uploading.push(chat.files.uploadChatFiles([new File(['2'], 'two.png')]));
  write('See these');
  await open('berg');
  write('Thanks');
  // The second choice begins while this message is on its way.
  const arrive = hold('POST /api/chat/conversations/berg/messages');
  const sending = chat.sending.sendChatMessage();
  go();
  await Promise.all(uploading);
  arrive();
  await sending;
  expect(service.chats.get('berg')?.messages).toMatchObject([{ text: 'Thanks' }]);
  await open('costa');
  const { text, attachments } = chat.store.getState().composer;
  expect([text, attachments.map(({ name }) => name)]).toEqual(['See these', ['one.png', 'two.png']]);
});

test('whoever looks at a file of a new chat waits for no other one, and those on their way come along', async () => {
  await open(null);
  const go = hold('POST /api/chat/images');
  const uploading = chat.files.uploadChatFiles([new File(['1'], 'one.png')]);
  await chat.files.openChatFile({ id: 'menu', kind: 'attachment' });
  go();
  await uploading;
  chat.files.closeFileViewer();
  expect(chat.store.getState().composer.attachments.map(({ name }) => name)).toEqual(['one.png']);
});

test.each<[string, string | null, () => Promise<unknown>]>([
  ['with its chat', 'gone', () => chat.history.remove('gone')],
  [
    'out of its message, as soon as nothing brings it back',
    'gone',
    async () => {
      write('Without it');
      await open('other');
    },
  ],
  ['with a temporary chat that is left', null, () => open('other')],
  [
    'with the end of the application',
    'gone',
    async () => {
      write('Without it');
      chat.drafts.storeDraft();
      sessionStorage.clear();
      chat = new Chat('ada');
      chat.start()();
    },
  ],
])('a file that was never sent goes %s; those of drafts and of waiting messages stay', async (_, place, leave) => {
  for (const id of ['gone', 'other', 'waiting']) add(id);
  const attach = async () => {
    await chat.files.uploadChatFiles([new File(['1'], 'one.png')]);
    return chat.store.getState().composer.attachments[0]?.id;
  };
  await open('waiting');
  await attach();
  service.refusals.push(503);
  await chat.sending.sendChatMessage();
  await open('other');
  await attach();
  await open(place);
  if (!place) await chat.temporary.startTemporaryChat();
  const unsent = await attach();
  const removed = () => service.asked.filter((request) => request.startsWith('DELETE /api/chat/images/'));
  expect(removed()).toEqual([]);
  await leave();
  await vi.waitFor(() => expect(removed()).toEqual([`DELETE /api/chat/images/${unsent}`]));
});

test('a text that no service would take is refused before it is locked, stored or sent', async () => {
  await open(null);
  write('x'.repeat(longestMessage + 1));
  service.asked = [];
  await chat.sending.sendChatMessage();
  const { composer, error } = chat.store.getState();
  expect([composer.pending, error, service.asked]).toEqual([null, chatErrorMessages.size, []]);
});

test('of two quick choices the last one is shown, whichever answer comes first', async () => {
  add('slow');
  add('quick');
  const go = hold('GET /api/chat/conversations/slow');
  const first = open('slow');
  await open('quick');
  go();
  await first;
  expect(chat.store.getState()).toMatchObject({
    id: 'quick',
    loading: false,
    snapshot: { conversation: { id: 'quick' } },
  });
});

test.each(['menu', null])('a look at Code leaves the model that was chosen for the next message in %s', async (id) => {
  add('menu');
  await open(id);
  const model = () => chat.store.getState().selection.model;
  chat.store.setState(({ selection }) => ({ selection: { ...selection, model: 'large' } }));
  await chat.conversations.openConversation(id, 'initial');
  expect(model()).toBe('large');
  await open(id);
  expect(model()).toBe('auto');
});

test('the end of an answer is told to whoever isn’t looking at it, once', async () => {
  const answer = { role: 'assistant' as const, parent_id: null, text: '', attachments: [], sources: [] };
  const streams = new Map<string, Stream>();
  class Stream {
    declare onmessage?: (event: { data: string }) => void;
    close = () => {};
    constructor(address: string) {
      streams.set(address.split('/').at(-2) ?? '', this);
    }
  }
  vi.stubGlobal('EventSource', Stream);
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  const told: [chat: string, failed?: boolean][] = [];
  const hear = onWindowEvent('varnok-response-settled', (detail) => told.push([detail.conversation, detail.failed]));
  const layout = { visible: true, leaving: false, navigate: vi.fn(), switchProduct: vi.fn(), created: vi.fn() };
  const editor = document.body.appendChild(document.createElement('div'));
  chat.surroundings = { layout, dictation: { leave: vi.fn() } as never, editor: () => editor, docked: false };
  const stop = chat.start();
  const settle = async (id: string, state: ChatMessage['state'] = 'completed') => {
    const messages = [{ ...answer, id: 'a', state }];
    service.asked = [];
    streams.get(id)?.onmessage?.({ data: JSON.stringify({ ...service.chats.get(id), messages }) });
    // The list is read anew then, whoever looks.
    await vi.waitFor(() => expect(service.asked).toContain('GET /api/chat/conversations?offset=0'));
  };
  for (const id of ['seen', 'left', 'code']) {
    add(id);
    service.chats.get(id)?.messages.push({ ...answer, id: 'a', state: 'responding' });
    await open(id);
    if (id === 'seen') await settle('seen');
  }
  // On to Code
  stop();
  layout.visible = false;
  await settle('left');
  await settle('code', 'failed');
  expect(told).toEqual([
    ['left', false],
    ['code', true],
  ]);
  hear();
  editor.remove();
});

test('what was said goes into the chat it was said for, and only once', async () => {
  add('asked');
  add('open');
  await open('asked');
  write('Dear Ms Falk,');
  await open('open');
  const deliver = createDelivery(chat);
  const recording = { id: 'r', conversation: 'asked', base: '', temporary: false };
  await deliver(recording, ' thank you. ', false);
  await deliver(recording, ' thank you. ', false);
  expect(typed()).toBe('');
  await open('asked');
  expect(typed()).toBe('Dear Ms Falk,\nthank you.');
  const long = deliver({ ...recording, id: 's' }, 'word '.repeat(7000), false);
  await expect(long).rejects.toThrow('The combined draft is too long.');
  expect(typed()).toBe('Dear Ms Falk,\nthank you.');
});

test('what was said for a new chat comes into it also after a look at one of its files', async () => {
  const recording = { id: crypto.randomUUID(), conversation: null, base: '' };
  sessionStorage.setItem(dictationEntryKey('ada'), JSON.stringify(recording));
  const dictation = new Dictation('ada');
  dictation.deliverTo(createDelivery(chat));
  const end = dictation.mount();
  await vi.waitFor(() => expect(dictation.snapshot().phase).toBe('recover'));
  const layout = { visible: false, leaving: false, navigate: vi.fn(), switchProduct: vi.fn(), created: vi.fn() };
  chat.surroundings = { layout, dictation: dictation as never, editor: () => null, docked: false };
  await open(null);
  await chat.files.openChatFile({ id: 'menu', kind: 'attachment' });
  await dictation.recover();
  chat.files.closeFileViewer();
  expect(typed()).toBe('Thank you.');
  end();
});

test.each([
  ['an open file', { history: undefined }, false],
  ['an older version that was asked about', { history: [version('old'), version('between')] }, true],
])('%s gives way to what is made of it, also when the answer comes all at once', async (_, known, isAsked) => {
  const conversation = add('menu');
  service.chats.get('menu')?.messages.push(made('old'));
  await open('menu');
  const { kind, reference } = version('old');
  const record = { id: 'old', name: 'menu.md', mime: '', kind, ...known };
  chat.store.setState({ file: { reference, wantsDock: true, isAsked, record } });
  const stop = followNextVersion(chat);
  chat.conversations.showSnapshot({ conversation, messages: [made('old'), made('new')] });
  await vi.waitFor(() => expect(chat.store.getState().file?.reference.id).toBe('new'));
  stop();
});

test('an earlier answer brings back its version of the open file, and what is being written goes along', async () => {
  add('menu');
  const asked = { ...made('first'), id: 'asked', role: 'user' as const, selected_response_id: 'new' };
  const answers = ['old', 'new', 'words'].map((id) => ({
    ...made(id),
    parent_id: 'asked',
    ...(id === 'words' && { files: [] }),
  }));
  service.chats.get('menu')?.messages.push(asked, ...answers);
  await open('menu');
  const { kind, reference } = version('new');
  const record = { id: 'new', name: 'menu.md', mime: '', kind, history: ['first', 'old', 'new'].map(version) };
  chat.files.selectFileContext(reference);
  chat.files.takeFileRecord(reference, record);
  // As "Try again" does: what the newest answer made must not come back by itself.
  chat.files.expectNextVersion();
  write('Only make it');
  asked.selected_response_id = 'old';
  await chat.conversations.selectResponse('old');
  const { composer, file } = chat.store.getState();
  expect([composer.text, composer.context?.id, file?.isAsked]).toEqual(['Only make it', 'old', undefined]);
  expect(file?.reference.id).toBe('old');

  // One without a file is no way out of the newest version.
  const shown = async (id: string) => {
    asked.selected_response_id = id;
    await chat.conversations.selectResponse(id);
    return chat.store.getState().file?.reference.id;
  };
  expect([await shown('words'), await shown('new')]).toEqual(['first', 'new']);
  chat.files.selectFileContext(version('first').reference);
  expect(await shown('old')).toBe('first');
});

test('a question about a file stays while one looks at its versions, unless one of them has its own', async () => {
  add('menu');
  await open('menu');
  const versions = ['old', 'between', 'new'].map(version);
  const show = (id: string) => chat.files.selectFileContext(version(id).reference);
  show('old');
  write('About the first');
  show('new');
  expect(typed()).toBe('');
  const { file } = chat.store.getState();
  const record = { id: 'new', name: 'menu.md', mime: '', kind: 'md', history: versions };
  chat.store.setState({ file: file && { ...file, record } });
  write('Half a question');
  const uploading = chat.files.uploadChatFiles([new File(['1'], 'one.png')]);
  show('between');
  await uploading;
  const { text, attachments } = chat.store.getState().composer;
  expect([text, attachments.map(({ name }) => name)]).toEqual(['Half a question', ['one.png']]);
  show('old');
  expect(typed()).toBe('About the first');
  show('between');
  expect(typed()).toBe('Half a question');
  chat = new Chat('ada');
  await open('menu');
  expect([typed(), chat.store.getState().file?.reference.id]).toEqual(['Half a question', 'between']);

  // Back to the newest one, from the conversation.
  chat.files.closeFileViewer();
  await chat.files.openChatFile(version('new').reference);
  chat.files.takeFileRecord(version('new').reference, record);
  expect(typed()).toBe('Half a question');
});

test.each([
  ['was deleted elsewhere', 404],
  ['is damaged', 422],
])('a chat that %s gives way to a new one', async (_, status) => {
  vi.stubGlobal('fetch', async () => Response.json({ error: 'This chat no longer exists.' }, { status }));
  await open('gone');
  await vi.waitFor(() => expect(chat.store.getState()).toMatchObject({ id: null, loading: false }));
  expect(chat.store.getState().error).toBe('This chat no longer exists.');
});

test('a temporary chat that the user left before it began is ended, and leaves no draft on disk', async () => {
  add('other');
  await open(null);
  const go = hold('POST /api/chat/conversations');
  const starting = chat.temporary.startTemporaryChat();
  await open('other');
  go();
  await starting;
  await vi.waitFor(() => expect(service.asked.at(-1)).toMatch(/finish$/));
  expect(readTemporaryChat('ada')).toBeNull();

  service.held.clear();
  await open(null);
  await chat.temporary.startTemporaryChat();
  write('Nobody may read this');
  expect(JSON.stringify({ ...localStorage })).not.toContain('Nobody');
  await open('other');
  expect(chat.drafts.readRecord(readTemporaryChat('ada')?.id ?? null)).toMatchObject(emptyDraft);
  expect(JSON.stringify({ ...sessionStorage })).not.toContain('Nobody');
});
