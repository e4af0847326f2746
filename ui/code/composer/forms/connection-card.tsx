import { code, failure } from '@varnok/shell/bridge';
import { Icon } from '@varnok/shell/kit/icon';
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { keepKeyboard, useQuestionFocus } from '../dock-place';
import { useAnswerGuard } from '../stray-keys';
import type { ConnectionOffer } from './agent-forms';
import './ask-card.css';

interface ConnectionCardProps {
  folder: string;
  session?: string;
  /** The keyboard stays with the message that is being written. */
  isBeside?: boolean;
  /** Of the form that carries the proposal. */
  id: string;
  connection: ConnectionOffer;
}

/** A tool connection that an agent proposes; nothing is added before the user says so. */
export function ConnectionProposalCard({ folder, session, isBeside = false, id, connection }: ConnectionCardProps) {
  const { name, type, target, reason, variables } = connection;
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const isLocal = type === 'local';
  const card = useRef<HTMLElement>(null);
  const guard = useAnswerGuard();

  // The card and not a button: nothing may be decided by a key that was meant for the message.
  useQuestionFocus(card, !isBeside);

  const decide = async (decision: 'add' | 'decline') => {
    const giveBack = keepKeyboard(card.current);
    setBusy(true);
    setError('');
    try {
      await code.call('session.replyForm', { directory: folder, session, id, answer: { decision } });
    } catch (problem) {
      setError(failure(problem));
      flushSync(() => setBusy(false));
      giveBack();
    }
  };

  return (
    <section
      ref={card}
      className="card-ask"
      role="alertdialog"
      aria-label={`Add connection ${name}`}
      data-beside={isBeside ? '' : undefined}
      tabIndex={-1}
      {...guard}
    >
      <header>
        <Icon name="plug" />
        <h2>
          Connection proposal <small>{name}</small>
        </h2>
        <div className="ask-actions">
          <button type="button" className="button low" disabled={busy} onClick={() => void decide('decline')}>
            Not now
          </button>
          <button
            type="button"
            className="button low primary"
            disabled={busy}
            aria-busy={busy}
            onClick={() => void decide('add')}
          >
            Add connection
          </button>
        </div>
      </header>
      <div className="ask-connection">
        {reason && <p>{reason}</p>}
        <dl>
          <div>
            <dt>{isLocal ? 'Command' : 'Server URL'}</dt>
            <dd>
              <code>{target}</code>
            </dd>
          </div>
          {variables.length > 0 && (
            <div>
              <dt>{variables.length === 1 ? 'Environment variable' : 'Environment variables'}</dt>
              {variables.map((variable) => (
                <dd key={variable.name} data-set={variable.set ? '' : undefined}>
                  <Icon name={variable.set ? 'check' : 'triangle-alert'} size={14} />
                  <code>{variable.name}</code>
                  {!variable.set && ' is not set'}
                </dd>
              ))}
            </div>
          )}
        </dl>
        <p className="ask-note">
          {isLocal ? 'Runs a program on this computer.' : 'Sends requests to this address.'}
          {variables.some(({ set }) => !set)
            ? ' It is added turned off: set the missing variables, restart Varnok and turn it on in Connections.'
            : ' Its tools are ready from your next message.'}
        </p>
        {error && (
          <p className="ask-error" role="alert">
            {error}
          </p>
        )}
      </div>
    </section>
  );
}
