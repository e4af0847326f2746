import { isRecord } from '@varnok/desktop/shared/values';
import { persistent, perWindow } from './storage';

/** A chat that the service forgets after a while. Each user has one in a window at most. */
interface TemporaryChat {
  /** Chosen by the page, before the service knows the chat. */
  id: string;
  /** Milliseconds since the epoch. */
  expires: number;
  /** The service has not confirmed the chat yet. */
  pending: boolean;
}

export const defaultChatSelection = { model: 'auto', effort: 'default', profile: 'balanced', search: true } as const;

export const defaultVideoSettings = {
  /** Seconds. */
  duration: 5,
  resolution: '768p',
  aspect_ratio: '16:9',
  mode: 'text',
  reference_ids: [],
} as const;

/** Pictures one request may refer to. */
export const maxImageReferences = 4;

export const isTitleRunning = (state: string | null | undefined) => state === 'running' || state === 'running_retry';

const CHAT_KEYS = ['varnok-chat:', 'varnok-temporary:', 'varnok-temporary-finish:', 'varnok-create-'];

const temporaryChatKey = (user: string) => `varnok-temporary:${user}`;
const chatDraftKey = (user: string, conversation: string) => `varnok-chat:${user}:${conversation}`;

/** The stored record, expired or not. */
export function readTemporaryChat(user: string): TemporaryChat | null {
  const stored = perWindow.readJson(temporaryChatKey(user));
  if (!isRecord(stored) || typeof stored.id !== 'string' || typeof stored.expires !== 'number') return null;
  return { id: stored.id, expires: stored.expires, pending: stored.pending === true };
}

/** Throws when the window's storage takes nothing: a chat that can't be found again must not begin. */
export function writeTemporaryChat(user: string, id: string, expires: number, pending = false) {
  sessionStorage.setItem(temporaryChatKey(user), JSON.stringify({ id, expires, pending }));
}

/** Forgets this temporary chat and its draft; another one stays. */
export function clearTemporaryChat(user: string, id: string) {
  if (readTemporaryChat(user)?.id === id) perWindow.remove(temporaryChatKey(user));
  removeChatDrafts(user, id);
}

/** The drafts of a conversation as this window left them; of one that it doesn't know, as any window did. */
export function readChatDrafts(user: string, conversation: string): unknown {
  const key = chatDraftKey(user, conversation);
  return perWindow.readJson(key) ?? persistent.readJson(key);
}

/** What has `content` outlives the window and the application, unless the chat is a temporary one. */
export function writeChatDrafts(user: string, conversation: string, drafts: object, content: boolean) {
  const key = chatDraftKey(user, conversation);
  perWindow.writeJson(key, drafts);
  if (content && readTemporaryChat(user)?.id !== conversation) persistent.writeJson(key, drafts);
  else if (persistent.read(key) !== null) persistent.remove(key);
}

/** The drafts of all conversations, here and on disk. */
export const allChatDrafts = (user: string): unknown[] =>
  [perWindow, persistent].flatMap((area) =>
    area
      .keys()
      .filter((key) => key.startsWith(chatDraftKey(user, '')))
      .map(area.readJson),
  );

export function removeChatDrafts(user: string, conversation: string) {
  const key = chatDraftKey(user, conversation);
  perWindow.remove(key);
  persistent.remove(key);
}

/** Leaves no trace of any chat or canvas, whoever was signed in. */
export function clearChatSessionKeys() {
  for (const area of [perWindow, persistent]) {
    for (const key of area.keys()) {
      if (CHAT_KEYS.some((prefix) => key.startsWith(prefix))) area.remove(key);
    }
  }
}
