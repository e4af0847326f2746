import { Icon } from '@varnok/shell/kit/icon';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { AppMark } from '../apps/app-mark';
import type { PermissionPrompt } from '../turns/permission-prompt';
import { focusQuestion, isWritingElsewhere } from './dock-place';
import { isStrayKey } from './stray-keys';
import './forms/ask-card.css';

export type PermissionDecision = 'once' | 'reject';

interface PermissionCardProps {
  prompt: PermissionPrompt;
  /** The keyboard stays with the message that is being written. */
  isBeside: boolean;
  /** Answers whether the decision arrived. */
  decide: (decision: PermissionDecision) => Promise<boolean>;
}

/** The first pending permission. Mount it anew for each request. */
export function PermissionCard({ prompt, isBeside, decide }: PermissionCardProps) {
  const { action, title, detail, message, app, account, target } = prompt;
  const [busy, setBusy] = useState(false);
  const card = useRef<HTMLElement>(null);

  useEffect(() => {
    if (!isBeside && !isWritingElsewhere()) focusQuestion(card.current);
  }, [isBeside]);

  const answer = async (decision: PermissionDecision) => {
    setBusy(true);
    if (!(await decide(decision))) setBusy(false);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (isStrayKey(event.nativeEvent)) {
      event.preventDefault();
      event.stopPropagation();
      return;
    }
    if (busy || event.ctrlKey || event.metaKey || event.altKey || (event.key !== '1' && event.key !== '2')) return;
    event.preventDefault();
    void answer(event.key === '1' ? 'once' : 'reject');
  };

  return (
    <section
      ref={card}
      className="card-ask"
      role="alertdialog"
      aria-label="Permission request"
      data-beside={isBeside ? '' : undefined}
      onKeyDownCapture={onKeyDown}
    >
      <header>
        {app ? (
          <AppMark id={app.id} eager />
        ) : (
          <Icon name={action === 'shell' || action === 'bash' ? 'terminal' : 'shield'} />
        )}
        <h2>{title}</h2>
        <div className="ask-actions">
          <button type="button" className="button low" disabled={busy} onClick={() => void answer('reject')}>
            Deny <kbd>2</kbd>
          </button>
          <button
            data-first=""
            type="button"
            className="button low primary"
            disabled={busy}
            aria-busy={busy}
            onClick={() => void answer('once')}
          >
            Allow once <kbd>1</kbd>
          </button>
        </div>
      </header>
      {(account || target || detail || message) && (
        <div className="ask-detail">
          {account && <p>Account: {account}</p>}
          {target && (
            <p>
              Conversation target: <span data-tooltip={target.url}>{target.label}</span>
            </p>
          )}
          {detail && <pre>{detail}</pre>}
          {message && <p>{message}</p>}
        </div>
      )}
    </section>
  );
}
