import { useState } from 'react';
import { Icon } from '../kit/icon';
import { type ChatError, chatErrorText } from './error-kinds';
import { errorDetailsMenu } from './error-menu';

interface FailureCardProps {
  error: ChatError;
  /** In place of what is generally said of such failures. */
  text?: string | undefined;
  retry?: Retry | undefined;
}

export interface Retry {
  run: () => Promise<unknown> | void;
  /** "Retry" without one. */
  label?: string;
  /** For screen readers, where several such buttons may be read one after the other. */
  name?: string;
  disabled?: boolean;
}

/** Why an answer ended, with the way on. */
export function FailureCard({ error, text = chatErrorText(error), retry }: FailureCardProps) {
  const [busy, setBusy] = useState(false);
  const run = async () => {
    setBusy(true);
    await retry?.run();
    setBusy(false);
  };
  return (
    <div className="alert failed failure-card" role="alert" onContextMenu={errorDetailsMenu(error)}>
      <Icon name="circle-alert" />
      <p>{text}</p>
      {retry && (
        <button
          type="button"
          className="button low"
          aria-label={retry.name}
          disabled={busy || retry.disabled}
          aria-busy={busy}
          onClick={() => void run()}
        >
          <Icon name="rotate-cw" size={14} />
          {retry.label ?? 'Retry'}
        </button>
      )}
    </div>
  );
}
