import { randomUUID } from 'node:crypto';
import type { ChatMessage, ChatSendRequest, ChatSnapshot } from '@varnok/desktop/shared/service-records';
import type { TestService } from './service';

/** A request as the composer sends it. */
export const message = (text: string, more: Partial<ChatSendRequest> = {}): ChatSendRequest => ({
  key: randomUUID(),
  text,
  attachments: [],
  selection: { model: 'auto', effort: 'default', profile: 'balanced', search: true },
  parts: [{ type: 'text', text }],
  ...more,
});

/** Plain requests about chats, as the seeded account. */
export function chatsOf(service: TestService) {
  const read = async (request: string, body?: object) => {
    const response = await service.ask(request, { body });
    return { status: response.status, ...(await response.json()) };
  };
  const snapshot = (chat: string): Promise<ChatSnapshot> => read(`GET /api/chat/conversations/${chat}`);
  return {
    read,
    snapshot,
    create: async (): Promise<string> => (await read('POST /api/chat/conversations')).id,
    send: (chat: string, request: ChatSendRequest) => read(`POST /api/chat/conversations/${chat}/messages`, request),
    lastOf: async (chat: string): Promise<ChatMessage | undefined> => (await snapshot(chat)).messages.at(-1),
    async upload(content: Uint8Array, headers: Record<string, string> = {}) {
      const kind = headers['x-document-kind'] ? 'documents' : 'images';
      const response = await fetch(`${service.origin}/api/chat/${kind}`, {
        method: 'POST',
        headers: { authorization: `Bearer ${service.account.token}`, 'x-file-name': 'A%20photo.png', ...headers },
        body: new Uint8Array(content),
      });
      return { status: response.status, ...(await response.json()) };
    },
  };
}
