import { MOST_SAMPLES } from './wav';

/** The way back from the microphone's own thread. "stop" is all that goes there. */
export type DictationWorkletMessage =
  { type: 'samples'; samples: Float32Array<ArrayBuffer> } | { type: 'limit' } | { type: 'stopped' };

// What a worklet's scope has; the library of page types doesn't know it.
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;

class DictationCapture extends AudioWorkletProcessor {
  private sent = 0;
  private finished = false;

  constructor() {
    super();
    this.port.onmessage = ({ data }) => {
      if (data !== 'stop') return;
      this.finished = true;
      this.post({ type: 'stopped' });
    };
  }

  process([channels = []]: readonly (readonly Float32Array[])[]): boolean {
    const [first] = channels;
    // True keeps the processor alive while nothing is connected, too.
    if (this.finished || !first) return true;
    const samples = new Float32Array(Math.min(first.length, MOST_SAMPLES - this.sent));
    for (const channel of channels) {
      for (let at = 0; at < samples.length; at++)
        samples[at] = (samples[at] ?? 0) + (channel[at] ?? 0) / channels.length;
    }
    this.sent += samples.length;
    this.post({ type: 'samples', samples }, [samples.buffer]);
    if (this.sent === MOST_SAMPLES) {
      this.finished = true;
      this.post({ type: 'limit' });
    }
    return true;
  }

  private post(message: DictationWorkletMessage, transfer: Transferable[] = []) {
    this.port.postMessage(message, transfer);
  }
}

registerProcessor('dictation-capture', DictationCapture);
