/*
 * Keeps dictations in two places: a map in memory for those that are running or have failed, and a
 * store for finished texts, which outlives a restart. An upload starts the work without waiting
 * for its end, and later questions look the id up in the store first, then in the map. Work that
 * ends writes its result only while the map still holds the very object it put there, so removing
 * the key is enough to discard a running job.
 */
import { isDiskFull, sentence } from '@varnok/common/sentence';
import type { Transcription } from '@varnok/desktop/shared/service-records';
import * as v from 'valibot';
import { json, Refusal, type SignedInRoutes } from '../http/answer';
import { readBytes } from '../http/request-body';
import type { Endings } from '../products/endings';
import { isWithin, listOf, type Store } from '../store';
import { type Recording, readRecording } from './recording';
import { ListeningMissing, type Transcribe } from './transcript';

/** Five minutes of 16,000 samples a second, 16 bits each, and the header. */
const LONGEST = 5 * 60 * 16_000 * 2 + 44;
/**
 * Applied when another text is stored, not when one is asked for.
 */
const KEPT_MS = 24 * 3_600_000;

/** Texts only: the page keeps the sound itself until it has the text. */
const transcript = v.object({ id: v.string(), account: v.string(), text: v.string(), createdAt: v.number() });

export interface Transcriptions {
  routes: SignedInRoutes;
  forget(account: string): Promise<void>;
}

/** Dictation: the page uploads a recording under an id of its own and asks until the text is there. */
export async function openTranscriptions(
  store: Store,
  transcribe: Transcribe,
  endings: Pick<Endings, 'named'>,
  now: () => number,
): Promise<Transcriptions> {
  const finished = await store.open('transcriptions', (stored) =>
    v.parse(v.object({ transcripts: listOf(transcript) }), stored ?? {}),
  );
  /** Lost with a restart; the page then uploads its recording again. */
  const running = new Map<string, Transcription>();
  // Without an id this is the beginning that all keys of an account share. The space keeps
  // accounts apart: "ann " begins "ann 4a6e", but not "anna 4a6e".
  const keyOf = (account: string, id = '') => `${account} ${id}`;

  const find = (account: string, id = ''): Transcription | undefined => {
    const known = finished.value.transcripts.find((entry) => entry.id === id && entry.account === account);
    return known ? { state: 'completed', text: known.text } : running.get(keyOf(account, id));
  };

  async function work(account: string, id: string, recording: Recording): Promise<void> {
    const key = keyOf(account, id);
    const job: Transcription = { state: 'processing' };
    // Set before the first await, so the upload that started this work already finds it as
    // processing when it answers.
    running.set(key, job);
    try {
      const text = await transcribe(recording);
      // It may have been discarded meanwhile, or its account deleted.
      if (running.get(key) !== job) return;
      await finished.change((draft) => {
        draft.transcripts = draft.transcripts.filter((entry) => isWithin(KEPT_MS, entry.createdAt, now()));
        draft.transcripts.push({ id, account, text, createdAt: now() });
      });
      // Only after the text is stored: a question in between finds the job or the text, never
      // nothing.
      running.delete(key);
    } catch (error) {
      const isKnown = error instanceof ListeningMissing || isDiskFull(error);
      if (!isKnown) console.error(error);
      // As above: a discarded job must not come back as a failed one.
      if (running.get(key) !== job) return;
      const reason = isKnown ? sentence(error) : 'The recording could not be transcribed. Try again.';
      running.set(key, { state: 'failed', error: reason });
    }
  }

  return {
    routes: {
      'POST /api/chat/transcriptions/:id': async ({ account, params, headers, request }) => {
        const { id = '' } = params;
        endings.named(headers);
        const wav = await readBytes(request, LONGEST, 'This recording is longer than five minutes.');
        // Looked up after the body has arrived. Nothing is awaited from here until the job is in
        // the map, so two uploads of the same id can't both start one.
        const known = find(account, id);
        if (!known || known.state === 'failed') {
          const recording = readRecording(wav);
          if (!recording) throw new Refusal(415, 'This recording could not be read.');
          // Not awaited: errors of the transcription end up in the state that the page asks for.
          void work(account, id, recording);
        }
        return json(find(account, id));
      },

      'GET /api/chat/transcriptions/:id': ({ account, params }) => {
        const found = find(account, params.id);
        if (!found) throw new Refusal(404, 'This recording is not known.');
        // Told once: trying again then uploads the recording anew instead of failing for ever.
        if (found.state === 'failed') running.delete(keyOf(account, params.id));
        return json(found);
      },

      'DELETE /api/chat/transcriptions/:id': async ({ account, params }) => {
        // First the map, so that a transcription still under way finds its entry gone and stores
        // nothing.
        running.delete(keyOf(account, params.id));
        await finished.change((draft) => {
          draft.transcripts = draft.transcripts.filter((entry) => entry.id !== params.id || entry.account !== account);
        });
        return json();
      },
    },
    async forget(account) {
      for (const key of running.keys()) if (key.startsWith(keyOf(account))) running.delete(key);
      await finished.change((draft) => {
        draft.transcripts = draft.transcripts.filter((entry) => entry.account !== account);
      });
    },
  };
}
