import type { Transcription } from '@varnok/desktop/shared/service-records';
import { type AudioCapture, startAudioCapture } from './microphone';
import { type DictationRecording, KeptRecordings } from './recording';
import { discardTranscription, isGone, isUnknown, readTranscription, startTranscription } from './transcription';
import { WAV_HEADER_SIZE } from './wav';
import { WaveformRecorder } from './waveform';

interface DictationState {
  phase: 'idle' | 'starting' | 'recording' | 'processing' | 'recover';
  /** The conversation of the recording was given up; the composer shows nothing of it. */
  detached: boolean;
  /** Whole seconds recorded. */
  seconds: number;
  /** A failure or a plain notice; empty when there is nothing to say. */
  error: string;
  /** Whether the service takes recordings, as the composer found out. */
  available: boolean;
}

/** Puts the text into its draft. What it throws is shown, and the recording stays. */
export type Deliver = (recording: DictationRecording, text: string, send: boolean) => Promise<void> | void;

const POLL_MS = 750;
const LINK_MS = 1000;

/** One composer's dictation, from the microphone to the draft. Every wait may end in another state than it began. */
export class Dictation {
  readonly waveform = new WaveformRecorder();

  private state: DictationState = { phase: 'idle', detached: false, seconds: 0, error: '', available: false };
  private readonly listeners = new Set<() => void>();
  private readonly kept: KeptRecordings;
  private deliver: Deliver = () => {};
  private mounted = false;
  private recording: DictationRecording | undefined;
  /** Of the recording, from its stop to its delivery. */
  private audio: Blob | undefined;
  private capture: AudioCapture | undefined;
  private readonly abandoned = new Set<string>();
  /** A microphone that opens after this has moved is no longer wanted. */
  private starts = 0;
  private sendAtOnce = false;

  constructor(scope: string) {
    this.kept = new KeptRecordings(scope);
  }

  readonly snapshot = () => this.state;

  readonly subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => {
      this.listeners.delete(listener);
    };
  };

  /** Answers what ends it when the composer goes away. */
  readonly mount = () => {
    this.mounted = true;
    void this.offerLeft();
    addEventListener('pagehide', this.release);
    return () => {
      removeEventListener('pagehide', this.release);
      this.leave();
      this.mounted = false;
    };
  };

  readonly deliverTo = (deliver: Deliver) => {
    this.deliver = deliver;
  };

  readonly setAvailable = (available: boolean) => this.set({ available });

  readonly start = async (conversation: string | null, base: string, temporary = false, fileContext?: unknown) => {
    if (this.state.phase !== 'idle') return;
    this.sendAtOnce = false;
    this.audio = undefined;
    this.waveform.reset();
    const recording = { id: crypto.randomUUID(), conversation, base, temporary, fileContext };
    this.recording = recording;
    this.starts += 1;
    const start = this.starts;
    this.set({ phase: 'starting', seconds: 0, error: '' });

    const keep = this.kept.keepGrowing(recording);
    let ended = false;
    try {
      const capture = await startAudioCapture({
        seconds: (seconds) => this.set({ seconds }),
        limit: () => {
          ended = true;
          void this.finish(false);
        },
        samples: (samples) => {
          this.waveform.push(samples);
          keep(samples);
        },
      });
      if (start !== this.starts) return capture.cancel();
      this.capture = capture;
      this.set({ phase: 'recording' });
      if (ended) await this.finish(false);
    } catch (error) {
      if (start === this.starts) this.end(startFailure(error));
    }
  };

  /** Stops the recording and has it written down. */
  readonly finish = async (send: boolean) => {
    const { capture, recording } = this;
    if (this.state.phase !== 'recording' || !capture || !recording) return;
    this.sendAtOnce = send;
    this.capture = undefined;
    this.set({ phase: 'processing' });
    try {
      const audio = await capture.stop();
      if (this.isAbandoned(recording)) return await this.forget(recording);
      if (audio.size <= WAV_HEADER_SIZE) {
        return await this.forget(recording, 'No audio was recorded. Your draft was kept.');
      }
      this.audio = audio;
      await this.kept.keep(recording, audio);
    } catch {
      this.set({ phase: 'recover', error: 'Recording could not be saved. Your draft was kept.' });
      return;
    }
    await this.transcribe(recording, () => this.upload(recording));
  };

  /** The composer goes away: the recording is kept for review. */
  readonly leave = () => {
    const { phase } = this.state;
    if (phase === 'recording') void this.finish(false);
    if (phase !== 'starting') return;
    this.starts += 1;
    this.end();
  };

  /** Waits on for a text the service still works on, or sends the recording again. */
  readonly recover = async () => {
    const { recording } = this;
    if (this.state.phase !== 'recover' || !recording) return;
    this.sendAtOnce = false;
    await this.transcribe(recording, async () => {
      try {
        return await readTranscription(recording.id);
      } catch (error) {
        if (!isUnknown(error)) throw error;
      }
      this.audio ??= await this.kept.audio(recording);
      if (!this.audio) throw new Error('The saved recording is no longer available. Your draft was kept.');
      await this.kept.keep(recording, this.audio);
      return this.upload(recording);
    });
  };

  readonly cancel = async () => {
    const { recording, capture } = this;
    const { phase } = this.state;
    if (phase === 'processing') return;
    this.starts += 1;
    capture?.cancel();
    this.capture = undefined;
    if (phase === 'recover' && recording) void discardTranscription(recording.id).catch(() => {});
    await this.forget(recording);
  };

  /** The conversation is given up, and what was said for it. */
  readonly abandon = async (conversation: string | null) => {
    const { recording } = this;
    if (!recording || recording.conversation !== conversation) return;
    this.sendAtOnce = false;
    this.abandoned.add(recording.id);
    this.audio = undefined;
    this.set({ detached: true });
    if (this.state.phase === 'processing') await this.kept.forget(recording);
    else await this.cancel();
  };

  /** A chat is known under another id from now on, and what is said for it goes along. */
  readonly move = (from: string | null, to: string | null) => {
    if (this.recording?.conversation === from) this.recording.conversation = to;
  };

  readonly download = async () => {
    const { recording } = this;
    if (!recording) return;
    const audio = this.audio ?? (await this.kept.audio(recording).catch(() => undefined));
    if (!audio) return;
    const link = document.createElement('a');
    link.href = URL.createObjectURL(audio);
    link.download = 'dictation.wav';
    link.click();
    setTimeout(() => URL.revokeObjectURL(link.href), LINK_MS);
  };

  /** Waits for the text and hands it over. `first` gives the service's first answer. */
  private async transcribe(recording: DictationRecording, first: () => Promise<Transcription>) {
    this.set({ phase: 'processing', error: '' });
    try {
      let answer = await first();
      while (answer.state === 'queued' || answer.state === 'processing') {
        if (!this.mounted) return;
        if (this.isAbandoned(recording)) break;
        await new Promise((resolve) => setTimeout(resolve, POLL_MS));
        if (!this.mounted) return;
        answer = await readTranscription(recording.id);
      }
      if (!this.mounted) return;
      if (this.isAbandoned(recording)) return await this.forget(recording);
      if (answer.state !== 'completed') throw new Error(answer.error || 'Transcription could not finish.');
      const { text = '', usagePending = false } = answer;
      if (!text.trim()) return await this.forget(recording, 'No speech was recognized. Your draft was kept.');
      await this.deliver(recording, text, this.sendAtOnce && !usagePending);
      await this.forget(
        recording,
        usagePending ? 'Your text was saved. Usage is still being verified before sending.' : '',
      );
    } catch (error) {
      if (!this.mounted) return;
      this.sendAtOnce = false;
      if (isGone(error) || this.isAbandoned(recording)) return await this.forget(recording);
      const message = error instanceof Error ? error.message : '';
      this.set({ phase: 'recover', error: message || 'Transcription could not finish. Your draft was kept.' });
    }
  }

  private upload({ id, conversation }: DictationRecording): Promise<Transcription> {
    if (!this.audio) return readTranscription(id);
    return startTranscription(id, this.audio, conversation);
  }

  private async offerLeft() {
    const recording = await this.kept.left();
    if (!recording || !this.mounted || this.state.phase !== 'idle') return;
    this.recording = recording;
    this.set({ phase: 'recover', error: 'A recording is ready to recover.' });
  }

  /** The page goes at once; the next one offers what was recorded so far. */
  private readonly release = () => {
    this.starts += 1;
    this.sendAtOnce = false;
    this.capture?.cancel();
    this.capture = undefined;
  };

  private isAbandoned({ id }: DictationRecording) {
    return this.abandoned.has(id);
  }

  /** Nothing is left of the recording, here or in the store. */
  private async forget(recording: DictationRecording | undefined, notice = '') {
    this.end(notice);
    await this.kept.forget(recording);
  }

  private end(notice = '') {
    this.recording = undefined;
    this.audio = undefined;
    this.set({ phase: 'idle', detached: false, error: notice });
  }

  private set(change: Partial<DictationState>) {
    if (!this.mounted) return;
    this.state = { ...this.state, ...change };
    for (const listener of this.listeners) listener();
  }
}

function startFailure(error: unknown): string {
  if (error instanceof Error && error.name === 'NotAllowedError') {
    return 'Microphone access was denied. Allow it in your browser to dictate.';
  }
  return (error instanceof Error && error.message) || 'The microphone could not start.';
}
