/** Samples a second, one channel. */
export const SAMPLE_RATE = 16_000;
/** Five minutes. */
export const MOST_SAMPLES = 300 * SAMPLE_RATE;
/** A file of this size holds no audio. */
export const WAV_HEADER_SIZE = 44;

/** Samples from -1 to 1 as 16-bit numbers. */
export function toPcm(samples: Float32Array): Int16Array<ArrayBuffer> {
  return Int16Array.from(samples, (sample) => {
    const level = Math.max(-1, Math.min(1, sample));
    return Math.round(level * (level < 0 ? 32_768 : 32_767));
  });
}

/** What stands before that many bytes of 16-bit samples. */
function wavHeader(bytes: number): ArrayBuffer {
  const view = new DataView(new ArrayBuffer(WAV_HEADER_SIZE));
  const text = (at: number, value: string) => new Uint8Array(view.buffer).set(new TextEncoder().encode(value), at);
  text(0, 'RIFF');
  view.setUint32(4, WAV_HEADER_SIZE - 8 + bytes, true);
  text(8, 'WAVEfmt ');
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, 1, true);
  view.setUint32(24, SAMPLE_RATE, true);
  view.setUint32(28, SAMPLE_RATE * 2, true);
  view.setUint16(32, 2, true);
  view.setUint16(34, 16, true);
  text(36, 'data');
  view.setUint32(40, bytes, true);
  return view.buffer;
}

/** Parts of one recording as a file. */
export function wavFile(parts: readonly (Int16Array<ArrayBuffer> | Blob)[]): Blob {
  const size = parts.reduce((sum, part) => sum + (part instanceof Blob ? part.size : part.byteLength), 0);
  return new Blob([wavHeader(size), ...parts], { type: 'audio/wav' });
}
