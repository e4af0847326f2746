import type { DictationWorkletMessage } from './dictation-worklet';
import workletUrl from './dictation-worklet?worker&url';
import { SAMPLE_RATE, toPcm, wavFile } from './wav';

/** The audio thread answers at once, unless it hangs. */
const STOP_LIMIT_MS = 1000;

export interface AudioCapture {
  /** The recording as a WAV file. A second call gets the same answer. */
  stop: () => Promise<Blob>;
  /** Releases the microphone; what was recorded is dropped. */
  cancel: () => void;
}

interface CaptureEvents {
  /** Whole seconds recorded. */
  seconds: (seconds: number) => void;
  /** The recording can't go on: it is as long as it may be, or the microphone has gone. */
  limit: () => void;
  samples: (samples: Float32Array) => void;
}

/** Opens the microphone. Fails with a sentence for the user, or as the platform refuses it. */
export async function startAudioCapture(events: CaptureEvents): Promise<AudioCapture> {
  if (!navigator.mediaDevices?.getUserMedia || !globalThis.AudioWorkletNode) {
    throw new Error('Dictation is not supported in this browser. Use HTTPS or localhost.');
  }
  const stream = await navigator.mediaDevices
    .getUserMedia({ audio: { channelCount: 1, echoCancellation: true, noiseSuppression: true } })
    .catch((error: unknown) => {
      // The platform says "Requested device not found".
      const isMissing = error instanceof Error && error.name === 'NotFoundError';
      throw isMissing ? new Error('No microphone was found. Connect one and try again.') : error;
    });
  let released = false;
  let context: AudioContext | undefined;
  let node: AudioWorkletNode | undefined;
  const release = () => {
    released = true;
    for (const track of stream.getTracks()) track.stop();
    node?.disconnect();
    if (context?.state !== 'closed') void context?.close().catch(() => {});
  };
  const end = () => {
    if (!released) events.limit();
  };

  const parts: Int16Array<ArrayBuffer>[] = [];
  let total = 0;
  let confirmStop = () => {};
  const read = ({ data }: MessageEvent<DictationWorkletMessage>) => {
    if (released) return;
    if (data.type === 'limit') end();
    else if (data.type === 'stopped') confirmStop();
    else {
      parts.push(toPcm(data.samples));
      total += data.samples.length;
      events.samples(data.samples);
      events.seconds(Math.floor(total / SAMPLE_RATE));
    }
  };

  try {
    context = await openContext();
    node = new AudioWorkletNode(context, 'dictation-capture');
    node.port.onmessage = read;
    for (const track of stream.getTracks()) track.addEventListener('ended', end);
    context.onstatechange = () => {
      if (context?.state === 'suspended') end();
    };
    // The worklet runs only while it leads to the output; nothing of it is heard.
    const source = context.createMediaStreamSource(stream);
    source
      .connect(node)
      .connect(new GainNode(context, { gain: 0 }))
      .connect(context.destination);
    await context.resume();
  } catch (error) {
    release();
    throw error;
  }

  const { port } = node;
  const output = context;
  const finish = async () => {
    if (output.state === 'running') {
      await new Promise<void>((resolve) => {
        confirmStop = resolve;
        setTimeout(resolve, STOP_LIMIT_MS);
        port.postMessage('stop');
      });
    }
    release();
    return wavFile(parts);
  };
  let recording: Promise<Blob> | undefined;
  return {
    stop: () => (recording ??= finish()),
    cancel: release,
  };
}

async function openContext(): Promise<AudioContext> {
  const context = new AudioContext({ sampleRate: SAMPLE_RATE });
  try {
    if (context.sampleRate !== SAMPLE_RATE) {
      throw new Error('This browser cannot record at the required sample rate.');
    }
    await context.audioWorklet.addModule(workletUrl);
    return context;
  } catch (error) {
    void context.close().catch(() => {});
    throw error;
  }
}
