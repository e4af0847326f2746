export interface Recording {
  wav: Buffer;
  seconds: number;
  silent: boolean;
}

/** Quieter than this, of 32767, is the noise of an open microphone. */
const NOISE = 200;

/** Reads a WAV file of 16-bit samples; nothing for anything else. */
export function readRecording(wav: Buffer): Recording | undefined {
  if (wav.toString('latin1', 0, 4) !== 'RIFF' || wav.toString('latin1', 8, 12) !== 'WAVE') return undefined;
  let bytesPerSecond = 0;
  for (let at = 12; at + 8 <= wav.length; ) {
    const name = wav.toString('latin1', at, at + 4);
    const start = at + 8;
    const size = wav.readUInt32LE(at + 4);
    if (name === 'fmt ' && start + 16 <= wav.length) {
      if (wav.readUInt16LE(start) !== 1 || wav.readUInt16LE(start + 14) !== 16) return undefined;
      bytesPerSecond = wav.readUInt32LE(start + 8);
    }
    if (name === 'data' && bytesPerSecond > 0) {
      const samples = wav.subarray(start, start + size);
      return { wav, seconds: samples.length / bytesPerSecond, silent: isSilent(samples) };
    }
    // Odd chunks are followed by a byte that doesn't count.
    at = start + size + (size % 2);
  }
  return undefined;
}

function isSilent(samples: Buffer): boolean {
  for (let at = 0; at + 2 <= samples.length; at += 2) {
    if (Math.abs(samples.readInt16LE(at)) > NOISE) return false;
  }
  return true;
}
