/*
 * Drives a started service over its dictation routes in the first three tests: WAV recordings made
 * here are uploaded under ids that the test chooses, and the state is asked for until it is the
 * expected one. The last test leaves the service out and calls transcribe against a small HTTP
 * server that plays the model server. Whatever service a test starts goes into one shared
 * variable, so that the hook after the test can close it even when an expectation has failed.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { afterEach, expect, test, vi } from 'vitest';
import { startService, type TestService } from '../../../../tests/support/service';
import { readRecording } from './recording';
import { transcribe } from './transcript';

let service: TestService | undefined;
afterEach(async () => {
  await service?.close();
  service = undefined;
  vi.unstubAllEnvs();
});

/** 16,000 samples a second, one channel. */
function recording(seconds: number, level = 3000): Uint8Array<ArrayBuffer> {
  // Two bytes a sample make 32,000 bytes a second, so 12 seconds give 384,000 bytes behind the 44
  // of the header.
  const size = seconds * 32_000;
  const wav = Buffer.alloc(44 + size);
  wav.write('RIFF', 0);
  wav.writeUInt32LE(36 + size, 4);
  wav.write('WAVEfmt ', 8);
  wav.writeUInt32LE(16, 16);
  wav.writeUInt16LE(1, 20);
  wav.writeUInt16LE(1, 22);
  wav.writeUInt32LE(16_000, 24);
  wav.writeUInt32LE(32_000, 28);
  wav.writeUInt16LE(2, 32);
  wav.writeUInt16LE(16, 34);
  wav.write('data', 36);
  wav.writeUInt32LE(size, 40);
  // Samples alternate between -level and +level, beginning with -level at byte 44, so `level`
  // alone decides how loud the recording is.
  for (let at = 44; at < wav.length; at += 2) wav.writeInt16LE(at % 4 ? level : -level, at);
  return new Uint8Array(wav);
}

test('a recording becomes a text once, whatever is lost on the way', async () => {
  const jobs: ((text: string | Error) => void)[] = [];
  // Each call leaves its settling function in `jobs`: the test ends a transcription when it likes,
  // and the length tells how many were begun.
  const job = () =>
    new Promise<string>((resolve, reject) => {
      jobs.push((result) => (typeof result === 'string' ? resolve(result) : reject(result)));
    });
  const { ask, loseAnswer, goAway, comeBack } = (service = await startService({ engines: { transcribe: job } }));
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const path = '/api/chat/transcriptions/4a6e';
  const upload = () => ask(`POST ${path}`, { body: recording(1) });
  const state = async () => {
    const response = await ask(`GET ${path}`);
    return response.ok ? response.json() : response.status;
  };

  loseAnswer(`POST ${path}`);
  await expect(upload()).rejects.toThrow();
  expect(await (await upload()).json()).toEqual({ state: 'processing' });
  // Still one job after two uploads: the first had arrived although its answer was lost, and the
  // second joined it.
  expect(jobs).toHaveLength(1);
  jobs[0]?.(new Error('overloaded'));
  // A failure is told once; then the page may upload again.
  expect(await state()).toEqual({ state: 'failed', error: 'The recording could not be transcribed. Try again.' });
  expect(await state()).toBe(404);

  await upload();
  await goAway();
  await comeBack();
  // The job that was running lived in memory only, so the id is unknown after the restart.
  expect(await state()).toBe(404);
  await upload();
  // The newest job is meant; the one before it belonged to the service that went away.
  jobs.at(-1)?.('Hello');
  await expect.poll(state).toEqual({ state: 'completed', text: 'Hello' });
  await goAway();
  await comeBack();
  expect(await state()).toEqual({ state: 'completed', text: 'Hello' });
  expect((await ask(`DELETE ${path}`)).status).toBe(200);
  expect((await ask(`DELETE ${path}`)).status).toBe(200);
  expect(await state()).toBe(404);
});

test('five minutes are taken, more or something else is not', async () => {
  service = await startService({ engines: { transcribe: async () => '' } });
  const upload = async (id: number, body: Uint8Array<ArrayBuffer>) =>
    (await service?.ask(`POST /api/chat/transcriptions/${id}`, { body }))?.status;
  // 300 seconds are 9,600,044 bytes with the header, exactly the limit; one second more is
  // refused.
  expect(await upload(1, recording(300))).toBe(200);
  expect(await upload(2, recording(301))).toBe(413);
  expect(await upload(3, new TextEncoder().encode('RIFF what?'))).toBe(415);
});

test('where nobody can listen the recording is not thrown away, unless it is silent', async () => {
  vi.stubEnv('VARNOK_MODEL_URL', '');
  const { ask } = (service = await startService());
  const upload = (id: string, level?: number) =>
    ask(`POST /api/chat/transcriptions/${id}`, { body: recording(12, level) });
  const state = async (id: string) => (await ask(`GET /api/chat/transcriptions/${id}`)).json();
  await upload('spoken');
  const error = 'No speech recognition is set up. Your recording was kept.';
  // A failure is told once, so the poll has to match the first time it meets one; the next reading
  // would find nothing.
  await expect.poll(() => state('spoken')).toEqual({ state: 'failed', error });
  await upload('silent', 20);
  await expect.poll(() => state('silent')).toEqual({ state: 'completed', text: '' });
});

test('the model server is asked with its model for speech, unless it has none', async () => {
  let status = 200;
  const asked: string[] = [];
  const server = createServer(async (request, response) => {
    let body = '';
    // One character for each byte, so the sound within the form can't disturb the search for its
    // fields.
    for await (const piece of request) body += piece.toString('latin1');
    // Answered before anything is noted, so `asked` holds only the requests for a transcription.
    if (request.url === '/v1/models') return response.end('{"data":[{"id":"chatty"},{"id":"speech-1"}]}');
    asked.push(`${request.url} ${/name="model"\s+(\S+)/.exec(body)?.[1]} ${request.headers.authorization}`);
    response.statusCode = status;
    response.end('{"text":"Good morning"}');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  vi.stubEnv('VARNOK_MODEL_URL', `http://127.0.0.1:${typeof address === 'object' && address?.port}`);
  vi.stubEnv('VARNOK_MODEL_KEY', 'key');
  const read = readRecording(Buffer.from(recording(1)));
  expect(read && (await transcribe(read))).toBe('Good morning');
  status = 400;
  await expect(read && transcribe(read)).rejects.toThrow('refused the request');
  status = 404;
  await expect(read && transcribe(read)).rejects.toThrow('No speech recognition is set up.');
  // Three calls, three requests: neither 400 nor 404 is tried again.
  expect(asked).toEqual(Array(3).fill('/v1/audio/transcriptions speech-1 Bearer key'));
  server.close();
});
