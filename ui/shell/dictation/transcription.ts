/*
 * Talks to the service about one recording, whose id is part of the address: a POST uploads the
 * audio, a GET asks how far it is, a DELETE drops it. Upload and poll both pass through
 * `readAnswer`, so the dictation's polling loop sees the same shape from either.
 */
import type { Transcription } from '@varnok/desktop/shared/service-records';
import { isRecord, oneOf } from '@varnok/desktop/shared/values';
import { RequestError, requestJson } from '../lib/request-json';

const addressOf = (id: string) => `/api/chat/transcriptions/${id}`;
const failure = 'Transcription is unavailable.';

/** The service doesn't know the recording, or knows that it is gone for good. */
export const isUnknown = (error: unknown) => error instanceof RequestError && error.status === 404;
export const isGone = (error: unknown) => error instanceof RequestError && error.status === 410;

export async function startTranscription(id: string, audio: Blob, conversation: string | null): Promise<Transcription> {
  const headers = new Headers({ 'content-type': 'audio/wav' });
  if (conversation) headers.set('x-chat-conversation', conversation);
  return readAnswer(await requestJson(addressOf(id), { method: 'POST', headers, body: audio, failure }));
}

export async function readTranscription(id: string): Promise<Transcription> {
  return readAnswer(await requestJson(addressOf(id), { failure }));
}

/**
 * The status isn't looked at: a refusal resolves like a success, and only a failed request
 * rejects.
 */
export async function discardTranscription(id: string) {
  await fetch(addressOf(id), { method: 'DELETE' });
}

const states = ['queued', 'processing', 'completed'] as const;

/**
 * Any state not listed becomes "failed", which ends the polling instead of prolonging it: `{}`
 * gives "failed", no text and no pending usage.
 */
function readAnswer(answer: unknown): Transcription {
  const { state, text, error, usagePending } = isRecord(answer) ? answer : {};
  return {
    state: oneOf(states, state) ?? 'failed',
    text: typeof text === 'string' ? text : undefined,
    error: typeof error === 'string' ? error : undefined,
    usagePending: usagePending === true,
  };
}
