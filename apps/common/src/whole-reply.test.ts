import { expect, test } from 'vitest';
import type { ChatRequest } from './model-client';
import { ModelError } from './model-errors';
import type { Reply } from './server-models';
import { wholeReplies, withSight } from './whole-reply';

const tokens = { input: 1, output: 1, reasoning: 0, cache: { read: 0, write: 0 } };
const picture = { type: 'image_url' as const, image_url: { url: 'data:' } };

async function collect(reply: Reply, request: ChatRequest) {
  let text = '';
  for await (const piece of reply(request, new AbortController().signal)) {
    if (piece.type === 'text') text += piece.text;
  }
  return text;
}

test('a reply that was cut off goes on, an empty one is asked for again, and silence is a failure', async () => {
  const parts = [
    ['', 'stop'],
    ['Half a ', 'length'],
    // It thought until the limit.
    ['', 'length'],
    ['sentence', 'stop'],
  ];
  const asked: unknown[] = [];
  const reply = wholeReplies(async function* ({ messages }) {
    asked.push(messages.map(({ role }) => role).join());
    const [text = '', finish] = parts.shift() ?? [];
    if (text) yield { type: 'text', text };
    yield { type: 'end', finish, tokens };
  });
  const request: ChatRequest = { model: 'm', vision: true, messages: [{ role: 'user', content: 'Go' }] };
  expect(await collect(reply, request)).toBe('Half a sentence');
  expect(asked).toEqual(['user', 'user,user', 'user,assistant,user', 'user,assistant,user']);
  await expect(collect(reply, request)).rejects.toThrow('The model gave no answer');
});

test('a long text comes whole from a server that cuts it every few hundred words, and ends where it never does', async () => {
  const words = Array.from({ length: 10 }, (_, part) => `${part} ${'word '.repeat(300)}`);
  let asked = 0;
  const reply = wholeReplies(async function* () {
    yield { type: 'text', text: words[asked++] ?? 'again ' };
    yield { type: 'end', finish: asked === words.length ? 'stop' : 'length', tokens };
  });
  const request: ChatRequest = { model: 'm', vision: true, messages: [] };
  expect(await collect(reply, request)).toBe(words.join(''));
  await collect(reply, request);
  expect(asked).toBeLessThan(100);
});

test('a call that was written as text is asked for again, and fails in words when nothing else comes', async () => {
  const written = 'I’ll look.\n<tool_call>{"name": "read", "arguments": {}}</tool_call>';
  const parts = ['Look:\n<tool_call>\n</tool_call> is how it is written.', written, 'Done.', ...Array(4).fill(written)];
  const asked: unknown[] = [];
  const reply = wholeReplies(async function* ({ messages }) {
    asked.push(messages.at(-2)?.content);
    for (const text of (parts.shift() ?? '').split(/(?<=_)/)) yield { type: 'text', text };
    yield { type: 'end', finish: 'stop', tokens };
  });
  const tools = [{ type: 'function' as const, function: { name: 'read', description: '', parameters: {} } }];
  const request: ChatRequest = { model: 'm', vision: false, tools, messages: [{ role: 'user', content: 'Go' }] };
  expect(await collect(reply, request)).toBe('Look:\n<tool_call>\n</tool_call> is how it is written.');
  expect(await collect(reply, request)).toBe('I’ll look.\nDone.');
  expect(asked.at(-1)).toBe(written);
  await expect(collect(reply, request)).rejects.toThrow('writes its tool calls as text');
});

test.each([
  // In the words of several servers.
  ['Model does not support images. Please use a model that does.', ['m']],
  ['image input is not supported - hint: if this is unexpected, you may need to provide the mmproj', ['m']],
  ['failed to process inputs: this model is missing data required for image input', ['m']],
  ['Vision add-on is not loaded, but images were provided for processing', ['m']],
  ['No endpoints found that support image input. See the guide for more information.', ['m']],
  ['Invalid content type. image_url is only supported by certain models.', ['m']],
  ['messages[1]: unknown variant `image_url`, expected `text`', ['m']],
  ['m is not a multimodal model', ['m']],
  ['At most 0 image(s) may be provided in one prompt.', ['m']],
  ["'messages.1.content' : value must be a string", ['m']],
  ["Only 'text' content type is supported.", ['m']],
  ['Image input modality is not enabled for models/m', ['m']],
  // The next picture may be smaller.
  ['image exceeds 5 MB', []],
  ['Could not process image', []],
  ['You uploaded an unsupported image. Please make sure it has one of the following formats', []],
  ['At most 1 image may be provided in one request', []],
  ['This model does not support images larger than 20 MB', []],
  ['This image is not supported', []],
])('a server that refuses a picture with “%s” is asked without it', async (message, expected) => {
  const sightless = new Set<string>();
  const seeing = withSight(async function* ({ vision }) {
    if (vision) throw new ModelError(message, { status: 400, type: 'provider.invalid-request' });
    yield { type: 'text', text: 'blind' };
    yield { type: 'end', finish: 'stop', tokens };
  }, sightless);
  const reply = wholeReplies(seeing);
  const request: ChatRequest = { model: 'm', vision: true, messages: [{ role: 'user', content: [picture] }] };
  expect(await collect(reply, request)).toBe('blind');
  expect([...sightless]).toEqual(expected);
});

test.each([
  [400, 'provider.invalid-request'],
  [413, 'provider.context-overflow'],
])('a picture that is too large for a server hides no other, as status %s', async (status, type) => {
  const large = { type: 'image_url' as const, image_url: { url: `data:${'A'.repeat(6_000_000)}` } };
  let seen: unknown;
  const seeing = withSight(async function* ({ vision, messages }) {
    if (vision && JSON.stringify(messages).length > 5_500_000) {
      throw new ModelError('5 MB are the maximum', { status, type });
    }
    seen = vision && messages.map(({ content }) => content);
    yield { type: 'text', text: 'Seen' };
  }, new Set());
  const messages = [large, picture].map((each) => ({ role: 'user' as const, content: [each] }));
  await collect(seeing, { model: 'm', vision: true, messages });
  expect(seen).toEqual([[{ type: 'text', text: expect.stringContaining('too large') }], [picture]]);
});
