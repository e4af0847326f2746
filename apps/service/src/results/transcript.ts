import { listServerModels, modelServer } from '@varnok/common/model-client';
import { isRecord } from '@varnok/desktop/shared/values';
import type { Recording } from '../files/recording';

export type Transcribe = (recording: Recording) => Promise<string>;

const LIMIT_MS = 120_000;

/** The words of a recording from the model server of the settings; without one that can listen, its length. */
export async function transcribe(recording: Recording): Promise<string> {
  if (recording.silent) return '';
  return (await askServer(recording)) ?? lengthSentence(recording.seconds);
}

function lengthSentence(seconds: number): string {
  const whole = Math.max(1, Math.round(seconds));
  return `[Recording of ${whole} ${whole === 1 ? 'second' : 'seconds'}; no speech recognition is set up.]`;
}

/** Nothing when the server has no speech recognition. */
async function askServer({ wav }: Recording): Promise<string | undefined> {
  const server = modelServer();
  if (!server) return undefined;
  const signal = AbortSignal.timeout(LIMIT_MS);
  const form = new FormData();
  form.set('file', new Blob([Buffer.from(wav)], { type: 'audio/wav' }), 'recording.wav');
  // Servers with several models want theirs for speech named, not the one that chats.
  const models = await listServerModels(server, signal).catch(() => []);
  const ids = models.map(({ id }) => String(id));
  form.set('model', ids.find((id) => /whisper|transcri|speech/i.test(id)) ?? server.model ?? ids[0] ?? 'default');
  const response = await fetch(`${server.base}/audio/transcriptions`, {
    method: 'POST',
    headers: server.key ? { authorization: `Bearer ${server.key}` } : {},
    body: form,
    signal,
  });
  if ([400, 404, 405, 422, 501].includes(response.status)) return undefined;
  const answer: unknown = response.ok ? await response.json() : undefined;
  if (!isRecord(answer) || typeof answer.text !== 'string') throw new Error('The speech server gave no text.');
  return answer.text;
}
