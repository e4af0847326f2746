import { Icon } from '@varnok/shell/kit/icon';
import { type KeyboardEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { AppMark } from '../apps/app-mark';
import type { PermissionPrompt } from '../turns/permission-prompt';
import { keepKeyboard, useQuestionFocus } from './dock-place';
import { useAnswerGuard } from './stray-keys';
import './forms/ask-card.css';

export type PermissionDecision = 'once' | 'always' | 'reject';

interface PermissionCardProps {
  prompt: PermissionPrompt;
  /** The keyboard stays with the message that is being written. */
  isBeside?: boolean;
  /** A subagent asks, from within the thread. */
  isInThread?: boolean;
  /** Answers whether the decision arrived. */
  decide: (decision: PermissionDecision) => Promise<boolean>;
}

/** The first pending permission. Mount it anew for each request. */
export function PermissionCard({ prompt, isBeside = false, isInThread = false, decide }: PermissionCardProps) {
  const { action, title, detail, message, lasting, app, account, target } = prompt;
  const [busy, setBusy] = useState(false);
  const card = useRef<HTMLElement>(null);
  const guard = useAnswerGuard();

  useQuestionFocus(card, !isBeside && !isInThread);

  const answer = async (decision: PermissionDecision) => {
    const giveBack = keepKeyboard(card.current);
    setBusy(true);
    if (await decide(decision)) return;
    flushSync(() => setBusy(false));
    giveBack();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (busy || event.ctrlKey || event.metaKey || event.altKey || (event.key !== '1' && event.key !== '2')) return;
    event.preventDefault();
    void answer(event.key === '1' ? 'once' : 'reject');
  };

  return (
    <section
      ref={card}
      className="card-ask"
      role={isInThread ? undefined : 'alertdialog'}
      aria-label="Permission request"
      data-beside={isBeside ? '' : undefined}
      data-keys="12"
      tabIndex={-1}
      {...guard}
      onKeyDown={onKeyDown}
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
          {lasting && (
            <button
              type="button"
              className="button low"
              data-tooltip={`${lasting}, from now on, in this project`}
              disabled={busy}
              onClick={() => void answer('always')}
            >
              Always allow
            </button>
          )}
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
