import { isRecord, optionalString } from '@varnok/desktop/shared/values';
import { useEffect } from 'react';
import { createStore, useStore } from 'zustand';
import { Icon } from '../kit/icon';
import { RequestError, requestJson } from '../lib/request-json';
import { persistent } from '../lib/storage';

/** The folder whose notice was closed. */
const CLOSED_KEY = 'varnok-damaged-chats-closed';
const RETRY_MS = 15_000;

/** Where the chats are kept that were damaged last, until the user closes the notice. Chat stays mounted behind Create. */
const store = createStore<{ folder?: string }>(() => ({}));

/** Says in Chat and Create why everything is gone there, and where it is. */
export function DamagedChatsNotice({ className = '' }: { className?: string }) {
  const folder = useStore(store, (state) => state.folder);
  useEffect(() => {
    const gone = new AbortController();
    void look(gone.signal);
    return () => gone.abort();
  }, []);
  if (folder === undefined) return null;
  const close = () => {
    persistent.write(CLOSED_KEY, folder);
    store.setState({ folder: undefined });
  };
  return (
    <div className={`alert ${className}`} role="alert">
      <Icon name="triangle-alert" />
      <p>Your chats are damaged. They are kept in {folder}</p>
      <button type="button" className="icon-button" aria-label="Dismiss" data-tooltip="Dismiss" onClick={close}>
        <Icon name="x" />
      </button>
    </div>
  );
}

/** Asks until the service answers: it may still be starting. */
async function look(gone: AbortSignal): Promise<void> {
  try {
    const answer = await requestJson('/api/chat/damaged', { failure: '', signal: gone });
    const folder = isRecord(answer) ? optionalString(answer.folder) : undefined;
    if (folder !== persistent.read(CLOSED_KEY)) store.setState({ folder });
  } catch (error) {
    const isRefused = error instanceof RequestError && error.status < 500;
    if (!gone.aborted && !isRefused) setTimeout(() => void look(gone), RETRY_MS);
  }
}
