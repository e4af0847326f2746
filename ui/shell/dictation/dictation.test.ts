/*
 * Checks the WAV writer byte by byte and the waveform's arithmetic on hand-made samples, with no
 * microphone or page involved.
 */
import { expect, test } from 'vitest';
import { toPcm, wavFile } from './wav';
import { WaveformRecorder, waveformBars } from './waveform';

test('a file holds mono 16-bit samples at 16,000 Hz, clamped', async () => {
  const file = wavFile([toPcm(Float32Array.of(1.5, -1.5)), new Blob([toPcm(Float32Array.of(0.5))])]);
  const view = new DataView(await file.arrayBuffer());
  const text = (at: number) => String.fromCharCode(...new Uint8Array(view.buffer, at, 4));
  expect([0, 8, 12, 36].map(text)).toEqual(['RIFF', 'WAVE', 'fmt ', 'data']);
  // Three samples of two bytes make 6 bytes of data, so the size at 4 is 36 + 6 = 42; the byte
  // rate at 28 is 16,000 × 2.
  expect([4, 16, 24, 28, 40].map((at) => view.getUint32(at, true))).toEqual([42, 16, 16_000, 32_000, 6]);
  expect([20, 22, 32, 34].map((at) => view.getUint16(at, true))).toEqual([1, 1, 2, 16]);
  expect([44, 46, 48].map((at) => view.getInt16(at, true))).toEqual([32_767, -32_768, 16_384]);
  expect(wavFile([]).size).toBe(44);
});

test('the waveform keeps the loudest moment of every 40 ms', () => {
  const recorder = new WaveformRecorder();
  recorder.push(Float32Array.of(-0.25));
  // At 16,000 Hz, 40 ms are 640 samples. The single sample before and these 1,599 make 1,600: two
  // full windows and half of a third, hence position 2.5 and a peak not yet among the peaks.
  recorder.push(new Float32Array(639 + 640 + 320).fill(0.125));
  expect(recorder).toMatchObject({ peaks: [0.25, 0.125], peak: 0.125, position: 2.5 });
  expect(recorder.resample(2)).toEqual([0.25, 0.125]);
  expect(recorder.resample(0.5)).toEqual([]);
});

test.each([
  ['still', true, 20, 10],
  ['scrolling', false, 21, 120 - 13 - 2.5],
])('a %s waveform fills its box', (_, still, count, first) => {
  const recorder = new WaveformRecorder();
  recorder.push(new Float32Array(960).fill(1));
  const bars = waveformBars(recorder, 120, 38, still);
  expect(bars).toHaveLength(count);
  expect(bars[0]).toEqual({ x: first, height: 22 });
  expect(bars.at(-1)?.height).toBe(2);
});
