import type { ModelEntry } from '@varnok/desktop/shared/code-records';
import type { ChatPart, ChatSelection, ChatUpload } from '@varnok/desktop/shared/service-records';
import type { useDictation } from '@varnok/shell/dictation/use-dictation';
import type { RefObject } from 'react';

export interface ChatComposerProps {
  placeholder: string;
  dictation: ReturnType<typeof useDictation>;
  startDictation: () => void;
  settings: ChatSelection;
  setSettings: (change: (before: ChatSelection) => ChatSelection) => void;
  models: readonly ModelEntry[];
  /** The picker opens: new models may be there. */
  modelsOpened: () => void;
  /** Unknown until the models are there. */
  searchAvailable: boolean | undefined;
  imageAvailable: boolean;
  videoAvailable: boolean;
  /** Conversation, attachments or the open file hold pictures. */
  hasImages: boolean;
  /** The chosen model can't take the next message. */
  incompatible: boolean;
  /** The text parts, joined. */
  draft: string;
  parts: readonly ChatPart[];
  setParts: (parts: readonly ChatPart[]) => void;
  /** A new value: the editor takes its content from `parts` again. */
  resetKey: string;
  files: readonly ChatUpload[];
  busy: boolean;
  uploading: boolean;
  /** Nothing can be written now. */
  loading: boolean;
  /** An answer is on its way. */
  active: boolean;
  /** A message was sent, and nobody knows whether it arrived. */
  pending: boolean;
  /** Nothing written here will be kept. */
  temporary: boolean;
  send: () => void;
  stop: () => void;
  upload: (files: readonly File[]) => Promise<ChatUpload[]>;
  onError: (text: string) => void;
  /** The editable element. */
  composer: RefObject<HTMLElement | null>;
  /** Opens an attached file. */
  preview: (upload: ChatUpload, control?: HTMLElement) => void;
}

/** Where messages are written. */
export function ChatComposer(props: ChatComposerProps) {
  const { placeholder, draft, setParts, resetKey, busy, loading, active, pending, send, stop, composer } = props;
  return (
    <form
      className="composer"
      onSubmit={(event) => {
        event.preventDefault();
        if (active) stop();
        else send();
      }}
    >
      <textarea
        ref={composer as RefObject<HTMLTextAreaElement | null>}
        key={resetKey}
        aria-label="Message"
        placeholder={placeholder}
        defaultValue={draft}
        readOnly={loading || pending}
        onChange={({ target }) => setParts([{ type: 'text', text: target.value }])}
      />
      <button type="submit" className="button" disabled={busy || loading}>
        {active ? 'Stop' : pending && !busy ? 'Retry same send' : 'Send'}
      </button>
    </form>
  );
}
