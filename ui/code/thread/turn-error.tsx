import { type ChatError, chatErrorText } from '@varnok/shell/errors/error-kinds';
import { errorDetailsMenu } from '@varnok/shell/errors/error-menu';
import { Icon } from '@varnok/shell/kit/icon';
import { useState, useSyncExternalStore } from 'react';

interface TurnErrorProps {
  issue: ChatError;
  /** Given when the Code host can go on where the turn failed. */
  resume?: () => Promise<unknown> | void;
}

/** Why a turn ended, with the way on. */
export function TurnError({ issue, resume }: TurnErrorProps) {
  const [busy, setBusy] = useState(false);
  const isOnline = useSyncExternalStore(watchNetwork, () => navigator.onLine);
  const shown: ChatError = issue.kind === 'connection' && !isOnline ? { ...issue, kind: 'offline' } : issue;
  const isRetryable = issue.kind !== 'interrupted';
  const run = async () => {
    setBusy(true);
    await resume?.();
    setBusy(false);
  };
  return (
    <div className="alert failed turn-error" role="alert" onContextMenu={errorDetailsMenu(shown)}>
      <Icon name="circle-alert" />
      <p>{chatErrorText(resume && !isRetryable ? { kind: 'recovery' } : shown)}</p>
      {resume && shown.kind !== 'offline' && (
        <button type="button" className="button low" disabled={busy} aria-busy={busy} onClick={() => void run()}>
          <Icon name="rotate-cw" size={14} />
          {isRetryable ? 'Retry' : 'Resume'}
        </button>
      )}
    </div>
  );
}

function watchNetwork(changed: () => void) {
  const end = new AbortController();
  for (const name of ['online', 'offline']) window.addEventListener(name, changed, { signal: end.signal });
  return () => end.abort();
}
