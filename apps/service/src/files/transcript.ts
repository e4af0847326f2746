import { askServer, listServerModels, modelServer } from '@varnok/common/model-client';
import { ModelError } from '@varnok/common/model-errors';
import type { Recording } from './recording';

export type Transcribe = (recording: Recording) => Promise<string>;

const LIMIT_MS = 120_000;

export class ListeningMissing extends Error {
  override message = 'No speech recognition is set up. Your recording was kept.';
}

/** The words of a recording from the model server of the settings; fails where that can't listen. */
export async function transcribe(recording: Recording): Promise<string> {
  if (recording.silent) return '';
  const text = await askSpeechServer(recording);
  if (text === undefined) throw new ListeningMissing();
  return text;
}

/** Nothing when the server has no speech recognition. */
async function askSpeechServer({ wav }: Recording): Promise<string | undefined> {
  const server = modelServer();
  if (!server) return undefined;
  const signal = AbortSignal.timeout(LIMIT_MS);
  const form = new FormData();
  form.set('file', new Blob([Buffer.from(wav)], { type: 'audio/wav' }), 'recording.wav');
  // Servers with several models want theirs for speech named, not the one that chats.
  const models = await listServerModels(server, signal).catch(() => []);
  const ids = models.map(({ id }) => String(id));
  const listener = ids.find((id) => /whisper|transcri|speech/i.test(id));
  form.set('model', listener ?? server.model ?? ids[0] ?? 'default');
  try {
    const answer = await askServer(server, '/audio/transcriptions', form, signal);
    if (typeof answer?.text === 'string') return answer.text;
  } catch (error) {
    const status = error instanceof ModelError ? error.failure.response?.status : undefined;
    // A model that listens may still mind this recording.
    if ([404, 405, 501, ...(listener ? [] : [400, 422])].includes(status ?? 0)) return undefined;
    throw error;
  }
  throw new Error('The speech server gave no text.');
}
