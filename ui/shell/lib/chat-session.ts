import { isRecord } from '@varnok/desktop/shared/values';
import { perWindow } from './storage';

/** A chat that the service forgets after a while. Each user has one in a window at most. */
export interface TemporaryChat {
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

/** States of a message that still waits for its text, picture or video. */
export const pendingMessageStates = ['queued', 'verifying', 'selecting', 'responding', 'searching'] as const;

export const isTitleRunning = (state: string | null | undefined) => state === 'running' || state === 'running_retry';

const CHAT_KEYS = ['varnok-chat:', 'varnok-temporary:', 'varnok-temporary-finish:'];

export const temporaryChatKey = (user: string) => `varnok-temporary:${user}`;
export const chatDraftKey = (user: string, conversation: string) => `varnok-chat:${user}:${conversation}`;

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
  perWindow.remove(chatDraftKey(user, id));
}

/** Leaves no trace of any chat in this window, whoever was signed in. */
export function clearChatSessionKeys() {
  for (const key of perWindow.keys()) {
    if (CHAT_KEYS.some((prefix) => key.startsWith(prefix))) perWindow.remove(key);
  }
}
