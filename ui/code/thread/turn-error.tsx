import { type ChatError, chatErrorText } from '@varnok/shell/errors/error-kinds';
import { FailureCard } from '@varnok/shell/errors/failure-card';
import { useSyncExternalStore } from 'react';

interface TurnErrorProps {
  issue: ChatError;
  /** Given when the Code host can go on where the turn failed. */
  resume?: () => Promise<unknown> | void;
}

/** Such a model server needs no network. */
const ON_THIS_COMPUTER = /\bat (localhost|127\.|\[::1\])/;

/** Why a turn ended, with the way on. */
export function TurnError({ issue, resume }: TurnErrorProps) {
  const isOnline = useSyncExternalStore(watchNetwork, () => navigator.onLine);
  const isOffline = issue.kind === 'connection' && !isOnline && !ON_THIS_COMPUTER.test(issue.cause ?? '');
  if (isOffline) return <FailureCard error={{ ...issue, kind: 'offline' }} text={chatErrorText({ kind: 'offline' })} />;
  const isInterrupted = issue.kind === 'interrupted';
  const isResumed = resume !== undefined && isInterrupted;
  return (
    <FailureCard
      error={issue}
      text={issue.cause ?? chatErrorText(isResumed ? { kind: 'recovery' } : issue)}
      retry={resume && { run: resume, label: isInterrupted ? 'Resume' : 'Retry' }}
    />
  );
}

function watchNetwork(changed: () => void) {
  const end = new AbortController();
  for (const name of ['online', 'offline']) window.addEventListener(name, changed, { signal: end.signal });
  return () => end.abort();
}
