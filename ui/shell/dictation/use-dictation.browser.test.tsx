/*
 * Runs the dictation in a real browser, from pressed buttons to the delivered text, with only the
 * service and the microphone replaced. A small composer prints its state as JSON, and the tests
 * poll that output, since each step ends at its own time. The replaced `fetch` logs every request
 * in `asked` and takes its replies from `answers`. Recordings go through the real IndexedDB and
 * session storage, which are emptied after each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { show } from '../testing/show';
import { dictationAudioStore } from './audio-store';
import type { Deliver } from './dictation';
import { dictationEntryKey } from './recording';
import { useDictation } from './use-dictation';
import type { WaveformRecorder } from './waveform';

type Answer = Response | Promise<Response>;
let asked: { request: string; size: number }[];
/** Answers of the service, one a request; the last one stays. */
let answers: (() => Answer)[];
let delivered: [text: string, send: boolean][];
let deliver: Deliver;
let microphone: MediaStreamTrack | undefined;
let waveform: WaveformRecorder | undefined;

/**
 * Gives a function and not a response, because a body can be read only once and the last answer
 * may serve several requests.
 */
const json =
  (body: object, status = 200) =>
  () =>
    Response.json(body, { status });
const completed = json({ state: 'completed', text: 'Hello there' });

beforeEach(() => {
  asked = [];
  delivered = [];
  answers = [completed];
  deliver = (_, text, send) => void delivered.push([text, send]);
  vi.spyOn(window, 'fetch').mockImplementation(async (address, init) => {
    const size = init?.body instanceof Blob ? init.body.size : 0;
    // Ids are random, so each is replaced by "id" to make requests comparable.
    asked.push({ request: `${init?.method ?? 'GET'} ${String(address).replace(/[\da-f-]{36}/, 'id')}`, size });
    const answer = answers.length > 1 ? answers.shift() : answers[0];
    return answer?.() ?? Response.error();
  });
  // A steady tone on a real media stream, so that the audio worklet gets actual samples without a
  // device or a permission prompt.
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async () => {
    const context = new AudioContext();
    const tone = new OscillatorNode(context);
    const output = context.createMediaStreamDestination();
    tone.connect(output);
    tone.start();
    [microphone] = output.stream.getTracks();
    return output.stream;
  });
});
afterEach(async () => {
  vi.restoreAllMocks();
  sessionStorage.clear();
  // A recording left here would be offered to the next test's composer, which would then stand at
  // "recover", where Start does nothing.
  await dictationAudioStore.removeUser('code');
});

function Composer() {
  const dictation = useDictation('code', (...values) => deliver(...values));
  const { phase, seconds, error } = dictation;
  waveform = dictation.waveform;
  return (
    <>
      <output>{JSON.stringify({ phase, seconds, error })}</output>
      {/* A new draft is what the composer stands at. */}
      <button type="button" onClick={() => void dictation.start(null, 'Draft')}>
        Start
      </button>
      <button type="button" onClick={() => void dictation.finish(false)}>
        Stop
      </button>
      <button type="button" onClick={() => void dictation.finish(true)}>
        Send
      </button>
      <button type="button" onClick={() => void dictation.recover()}>
        Recover
      </button>
      <button type="button" onClick={() => void dictation.cancel()}>
        Cancel
      </button>
    </>
  );
}

const press = (name: string) => page.getByRole('button', { name }).click();
/**
 * The crash test leaves its first composer in the document, so the last output is the one that
 * counts.
 */
const state = () => JSON.parse([...document.querySelectorAll('output')].at(-1)?.textContent ?? '{}');
const phase = (expected: string) => expect.poll(() => state().phase).toBe(expected);
const left = () => dictationAudioStore.newest('code');

async function record(seconds = 0) {
  await press('Start');
  await phase('recording');
  // With the default of 0 this passes at once; the wait below is what ensures there are samples.
  // Without any, stopping would end in "No audio was recorded" and ask the service nothing.
  await expect.poll(() => state().seconds).toBeGreaterThanOrEqual(seconds);
  // A busy computer hears nothing at first.
  await expect.poll(() => waveform?.position).toBeGreaterThan(0);
}

test('what was said comes into the draft and nothing stays behind', async () => {
  answers = [json({ state: 'queued' }), json({ state: 'processing' }), completed];
  await show(<Composer />);
  await record();
  await press('Send');
  await phase('idle');
  expect(delivered).toEqual([['Hello there', true]]);
  const [upload, ...polls] = asked;
  expect(upload?.request).toBe('POST /api/chat/transcriptions/id');
  expect(upload?.size).toBeGreaterThan(44);
  // The upload itself is answered "queued"; the two polls then get "processing" and "completed".
  expect(polls.map(({ request }) => request)).toEqual(Array(2).fill('GET /api/chat/transcriptions/id'));
  // The phase turns idle before the deletion is done. The store still reads as empty, because this
  // look opens the database after the deletion asked for it.
  expect([sessionStorage.getItem(dictationEntryKey('code')), await left()]).toEqual([null, undefined]);
});

// Each row presses Send. Pending usage still delivers the text, but with `false`, so that it isn't
// sent; only the error page leaves a recording to recover.
test.each([
  [
    'silence',
    json({ state: 'completed', text: ' ' }),
    { phase: 'idle', error: 'No speech was recognized. Your draft was kept.' },
    [],
  ],
  [
    'usage that is still verified',
    json({ state: 'completed', text: 'Hi', usagePending: true }),
    { phase: 'idle', error: 'Your text was saved. Usage is still being verified before sending.' },
    [['Hi', false]],
  ],
  ['a recording the service has dropped', json({}, 410), { phase: 'idle', error: '' }, []],
  [
    'an error page',
    () => new Response('<html>', { status: 502 }),
    { phase: 'recover', error: 'Transcription is unavailable.' },
    [],
  ],
])('after %s the composer says how it stands', async (_, answer, expected, texts) => {
  answers = [answer];
  await show(<Composer />);
  await record();
  await press('Send');
  await phase(expected.phase);
  expect(state()).toMatchObject(expected);
  expect(delivered).toEqual(texts);
});

test.each([
  ['refused', 'NotAllowedError', 'Microphone access was denied. Allow it in your browser to dictate.'],
  ['missing', 'NotFoundError', 'No microphone was found. Connect one and try again.'],
])('a %s microphone is explained', async (_, name, text) => {
  vi.mocked(navigator.mediaDevices.getUserMedia).mockRejectedValue(new DOMException('No', name));
  await show(<Composer />);
  await press('Start');
  // The error is awaited first, since the phase is also idle before Start has taken effect.
  await expect.poll(() => state().error).toBe(text);
  await phase('idle');
});

test('an unplugged microphone ends the recording, and what was said counts', async () => {
  await show(<Composer />);
  await record();
  // Dispatched by hand, as a track stopped by script fires no "ended". Nobody presses Stop here:
  // the event alone finishes the recording, without sending.
  microphone?.dispatchEvent(new Event('ended'));
  await phase('idle');
  expect(delivered).toEqual([['Hello there', false]]);
});

test.each([
  ['the same window', () => {}],
  ['another window', () => sessionStorage.clear()],
])('a recording that a crash cut off is recovered in %s', async (_, before) => {
  const crashed = await show(<Composer />);
  // Samples are stored a second at a time, and a part is written only when the next samples no
  // longer fit. Two seconds therefore guarantee at least one stored part.
  await record(2);
  // The page is gone from one moment to the next.
  window.dispatchEvent(new Event('pagehide'));
  // Hidden buttons aren't found by role, so the presses below reach only the second composer.
  crashed.hidden = true;
  // Clearing the session storage takes away the window's own note, so the recording has to be
  // found as the newest one in the database.
  before();

  // Recovery first asks for a text under the old id. The 404 makes it join the stored parts into a
  // file and upload that, hence GET and then POST.
  answers = [json({ error: 'Unknown' }, 404), completed];
  await show(<Composer />);
  await phase('recover');
  expect(state().error).toBe('A recording is ready to recover.');
  await press('Recover');
  await phase('idle');
  expect(delivered).toEqual([['Hello there', false]]);
  expect(asked.map(({ request }) => request.split(' ')[0])).toEqual(['GET', 'POST']);
  // One part is 16,000 samples of two bytes, and with the header of 44 bytes the file has at least
  // 32,044.
  expect(asked[1]?.size).toBeGreaterThan(32_000);
});

test('a discarded recording is forgotten everywhere', async () => {
  // A delivery that throws keeps the recording, although the service has finished the text.
  deliver = () => {
    throw new Error('The message is too long.');
  };
  await show(<Composer />);
  await record();
  await press('Stop');
  await phase('recover');
  expect(state().error).toBe('The message is too long.');
  expect(await left()).toContain('"base":"Draft"');
  await press('Cancel');
  await phase('idle');
  await expect.poll(left).toBeUndefined();
  expect(asked.at(-1)?.request).toBe('DELETE /api/chat/transcriptions/id');
  expect(sessionStorage).toHaveLength(0);
});
