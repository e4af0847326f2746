import type { ModelEntry } from '@varnok/desktop/shared/code-records';
import type {
  ChatConversation,
  ChatModelsInfo,
  ChatSendRequest,
  ChatSnapshot,
} from '@varnok/desktop/shared/service-records';
import { isPlainObject, isRecord } from '@varnok/desktop/shared/values';
import { classifyChatError } from '@varnok/shell/errors/classify';
import { chatErrorMessages } from '@varnok/shell/errors/error-kinds';
import { RequestError, requestJson } from '@varnok/shell/lib/request-json';

const FAILURE = 'Chat request failed.';

/** One request to the service; `path` follows `/api/chat/`. */
function chatRequest(path: string, method = 'GET', body?: object): Promise<unknown> {
  return requestJson(`/api/chat/${path}`, {
    method,
    cache: 'default',
    failure: FAILURE,
    ...(body && { headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }),
  });
}

/** The service understood the request and will never take it. */
export const isRefused = (error: unknown): error is RequestError =>
  error instanceof RequestError && error.status >= 400 && error.status < 500;

/** A temporary chat that is over. */
export const isGone = (error: unknown) => error instanceof RequestError && error.status === 410;

/** What the user reads of a failure. */
export function requestFailure(error: unknown): string {
  if (!(error instanceof Error)) return FAILURE;
  if (error instanceof RequestError && error.status === 401) return chatErrorMessages.signin;
  if (!(error instanceof RequestError) && !navigator.onLine) return chatErrorMessages.offline;
  return classifyChatError(error.message).kind === 'connection' ? chatErrorMessages.connection : error.message;
}

const conversation = (id: string) => `conversations/${encodeURIComponent(id)}`;

function isConversation(value: unknown): value is ChatConversation {
  return isPlainObject(value) && typeof value.id === 'string' && typeof value.title === 'string';
}

export function isSnapshot(value: unknown): value is ChatSnapshot {
  return isPlainObject(value) && isConversation(value.conversation) && Array.isArray(value.messages);
}

async function answered<T>(answer: Promise<unknown>, isExpected: (value: unknown) => value is T): Promise<T> {
  const value = await answer;
  if (!isExpected(value)) throw new Error(FAILURE);
  return value;
}

/** The service answers with this many while it has more. */
export const CONVERSATIONS_PAGE = 30;

export const listConversations = (offset: number): Promise<ChatConversation[]> =>
  answered(
    chatRequest(`conversations?offset=${offset}`),
    (value) => Array.isArray(value) && value.every(isConversation),
  );

export const createConversation = () => answered(chatRequest('conversations', 'POST'), isConversation);

/** The page chooses the id, so that asked twice the service still makes one. */
export const createTemporaryConversation = (id: string, attachments: readonly string[]) =>
  answered(chatRequest('conversations', 'POST', { id, temporary: true, attachments }), isConversation);

export const readConversation = (id: string) => answered(chatRequest(conversation(id)), isSnapshot);

export const renameConversation = (id: string, title: string) => chatRequest(conversation(id), 'PATCH', { title });

export const deleteConversation = (id: string) => chatRequest(conversation(id), 'DELETE');

export const postMessage = (id: string, request: ChatSendRequest) =>
  chatRequest(`${conversation(id)}/messages`, 'POST', request);

export const chooseResponse = (id: string, answer: string) =>
  answered(chatRequest(`${conversation(id)}/response`, 'POST', { id: answer }), isSnapshot);

/** Of a file that is in no message; of any kind. */
export const removeUpload = (id: string) => chatRequest(`images/${encodeURIComponent(id)}`, 'DELETE');

/** "cancel" stops the running answer; the others are steps in the life of a temporary chat. */
export const changeConversation = (id: string, step: 'cancel' | 'keep' | 'reset' | 'finish') =>
  chatRequest(`${conversation(id)}/${step}`, 'POST');

/** Renews a temporary chat; answers when it now ends, in milliseconds since the epoch. */
export async function renewConversation(id: string): Promise<number> {
  const answer = await chatRequest(`${conversation(id)}/activity`, 'POST');
  return endOf(isRecord(answer) && typeof answer.expires_at === 'string' ? answer.expires_at : null);
}

export function endOf(expires: string | null): number {
  const end = Date.parse(expires ?? '');
  if (Number.isNaN(end)) throw new Error(FAILURE);
  return end;
}

export const eventsUrl = (id: string) => `/api/chat/${conversation(id)}/events`;

/** Whoever reads "GPT-4" sees a code, "GPT 4" is a name. */
const spacedName = (model: ModelEntry): ModelEntry => ({
  ...model,
  name: model.name.replace(/^gpt-(?=\d)/i, 'GPT '),
});

export async function readModels(): Promise<ChatModelsInfo> {
  const answer = await answered(
    chatRequest('models'),
    (value): value is ChatModelsInfo => isPlainObject(value) && Array.isArray(value.models),
  );
  return { ...answer, models: answer.models.map(spacedName) };
}
