import { isRecord } from '@varnok/desktop/shared/values';
import { readTemporaryChat } from '../lib/chat-session';
import { perWindow } from '../lib/storage';
import { dictationAudioStore } from './audio-store';
import { SAMPLE_RATE, toPcm } from './wav';

/** What a recording is for. Its id also names the transcription at the service. */
export interface DictationRecording {
  id: string;
  /** Null in a chat that is still new, and in Code. */
  conversation: string | null;
  /** The draft when the recording started. */
  base: string;
  temporary: boolean;
  /** Handed back to the composer as it was. */
  fileContext?: unknown;
}

export const dictationEntryKey = (scope: string) => `varnok-dictation:${scope}`;

/** The audio of one composer that was not delivered yet, with what it is for. */
export class KeptRecordings {
  constructor(private readonly scope: string) {}

  private keyOf({ id }: DictationRecording) {
    return `${this.scope}:${id}`;
  }

  async keep(recording: DictationRecording, audio: Blob) {
    const entry = JSON.stringify(recording);
    await dictationAudioStore.put(this.keyOf(recording), audio, entry);
    perWindow.write(dictationEntryKey(this.scope), entry);
  }

  /** Takes the samples as they come, so that a crash costs a second and not the recording. */
  keepGrowing(recording: DictationRecording): (samples: Float32Array) => void {
    const entry = JSON.stringify(recording);
    const key = this.keyOf(recording);
    let second = new Float32Array(SAMPLE_RATE);
    let filled = 0;
    let parts = 0;
    return (samples) => {
      if (filled + samples.length > second.length) {
        // Without room the recording itself goes on; what fails is told when it stops.
        void dictationAudioStore.append(key, parts, toPcm(second.subarray(0, filled)), entry).catch(() => {});
        if (parts === 0) perWindow.write(dictationEntryKey(this.scope), entry);
        parts += 1;
        filled = 0;
      }
      second.set(samples, filled);
      filled += samples.length;
    };
  }

  audio(recording: DictationRecording): Promise<Blob | undefined> {
    return dictationAudioStore.get(this.keyOf(recording));
  }

  async forget(recording: DictationRecording | undefined) {
    perWindow.remove(dictationEntryKey(this.scope));
    if (recording) await dictationAudioStore.remove(this.keyOf(recording)).catch(() => {});
  }

  /** What an earlier page left: of this window, or of one that was closed or crashed. */
  async left(): Promise<DictationRecording | undefined> {
    await dictationAudioStore.cleanup().catch(() => {});
    const entry =
      perWindow.read(dictationEntryKey(this.scope)) ??
      (await dictationAudioStore.newest(this.scope).catch(() => undefined));
    const recording = entry ? readRecording(entry) : undefined;
    if (!recording?.temporary) return recording;
    const chat = readTemporaryChat(this.scope);
    if (chat?.id === recording.conversation && chat.expires > Date.now()) return recording;
    await this.forget(recording);
    return undefined;
  }
}

function readRecording(entry: string): DictationRecording | undefined {
  try {
    const value: unknown = JSON.parse(entry);
    if (!isRecord(value) || typeof value.base !== 'string') return undefined;
    const { id, base, conversation, temporary, fileContext } = value;
    if (typeof id !== 'string' || !/^[\da-f-]{36}$/.test(id)) return undefined;
    return {
      id,
      base,
      conversation: typeof conversation === 'string' ? conversation : null,
      temporary: temporary === true,
      fileContext,
    };
  } catch {
    return undefined;
  }
}
