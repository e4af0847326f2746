import { randomUUID } from 'node:crypto';
import type { ChatMessage, ChatSendRequest, ChatSnapshot } from '@varnok/desktop/shared/service-records';
import { afterEach, expect, test, vi } from 'vitest';
import { type ModelServer, say, startModelServer } from './support/model-server';
import { startService, type TestService } from './support/service';

let service: TestService;
let model: ModelServer;
const start = async (options?: Parameters<typeof startService>[0]) => {
  model = await startModelServer();
  for (const [name, value] of Object.entries(model.env)) vi.stubEnv(name, value);
  service = await startService(options);
};
afterEach(async () => {
  await service.close();
  model.close();
  vi.unstubAllEnvs();
});

const read = async (request: string, body?: object) => {
  const response = await service.ask(request, { body });
  return { status: response.status, ...(await response.json()) };
};
const create = async (): Promise<string> => (await read('POST /api/chat/conversations')).id;
const message = (text: string, more: Partial<ChatSendRequest> = {}): ChatSendRequest => ({
  key: randomUUID(),
  text,
  attachments: [],
  selection: { model: 'auto', effort: 'default', profile: 'balanced', search: true },
  parts: [{ type: 'text', text }],
  ...more,
});
const send = (chat: string, request: ChatSendRequest) => read(`POST /api/chat/conversations/${chat}/messages`, request);
const snapshot = (chat: string): Promise<ChatSnapshot> => read(`GET /api/chat/conversations/${chat}`);
const lastOf = async (chat: string): Promise<ChatMessage | undefined> => (await snapshot(chat)).messages.at(-1);

test('a message is answered once, whatever gets lost', async () => {
  await start();
  model.answers.push(say('Hello there'), say('A greeting'));
  const chat = await create();
  const request = message('Hi, who are you?');
  service.loseAnswer('POST /api/chat/conversations');
  await expect(send(chat, request)).rejects.toThrow();
  expect(await send(chat, request)).toEqual({ status: 200 });
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed', text: 'Hello there', model: 'tiny-1' });
  await expect.poll(async () => (await snapshot(chat)).conversation).toMatchObject({ title: 'A greeting' });
  expect(await send(chat, request)).toEqual({ status: 200 });
  expect((await snapshot(chat)).messages.map(({ role }) => role)).toEqual(['user', 'assistant']);
});
