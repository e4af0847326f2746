import type { SessionGoal } from '@varnok/desktop/shared/code-records';
import { Icon } from '@varnok/shell/kit/icon';
import { useOutsidePress } from '@varnok/shell/lib/use-outside-press';
import {
  type AnimationEvent,
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { segmentsToText } from '../message/composer-value';
import { segmentMentions } from '../message/sent-blocks';
import { useClosingByEscape } from '../workspace/closing-keys';
import { useKeysBack } from './use-keys-back';
import './floats.css';
import './goal-pill.css';

export type GoalAction = 'pause' | 'resume' | 'clear';

interface GoalPillProps {
  goal: SessionGoal | undefined;
  /** The goal has just been set. */
  enter: boolean;
  /** The goal was cleared and still fades out; `settled` is called when it is gone. */
  closing: boolean;
  settled: () => void;
  changeGoal: (action: GoalAction) => void;
  canChange: boolean;
  queue: readonly { id: string; text: ReactNode }[];
  remove: (id: string) => void;
  /** Brings the composer under the keyboard. */
  write: () => void;
}

/** The goal of the session and the messages that wait for it. */
export function GoalPill({ goal, queue, remove, write, ...pill }: GoalPillProps) {
  const keys = useKeysBack(write);
  if (!goal && queue.length === 0) return null;
  return (
    <div className="goal-pill" {...keys}>
      {goal && <Goal goal={goal} {...pill} />}
      {queue.length > 0 && <Queue queue={queue} remove={remove} />}
    </div>
  );
}

type GoalProps = Omit<GoalPillProps, 'goal' | 'queue' | 'remove' | 'write'> & { goal: SessionGoal };

function Goal({ goal, enter, closing, settled, changeGoal, canChange }: GoalProps) {
  const { objective, status, reason } = goal;
  const text = segmentsToText(segmentMentions(objective));
  const isPaused = status === 'paused';
  const endOf = ({ target, currentTarget }: AnimationEvent) => {
    if (closing && target === currentTarget) settled();
  };
  return (
    <div
      className="goal"
      role="group"
      aria-label="Goal"
      data-status={status}
      data-enter={enter ? '' : undefined}
      data-closing={closing ? '' : undefined}
      onAnimationEnd={endOf}
    >
      <Icon name="mountain-flag" size={14} />
      <span className="cut" data-tooltip={text} data-tooltip-overflow="">
        {text}
      </span>
      {status !== 'active' && (
        <span className="goal-state" data-tooltip={reason}>
          {isPaused ? 'Paused' : 'Complete'}
        </span>
      )}
      {status !== 'complete' && (
        <button
          type="button"
          className="icon-button"
          aria-label={isPaused ? 'Resume goal' : 'Pause goal'}
          data-tooltip={isPaused ? 'Resume goal' : 'Pause goal'}
          disabled={!canChange}
          onClick={() => changeGoal(isPaused ? 'resume' : 'pause')}
        >
          <Icon name={isPaused ? 'play' : 'pause'} size={14} />
        </button>
      )}
      <button
        type="button"
        className="icon-button"
        aria-label="Clear goal"
        data-tooltip="Clear goal"
        disabled={!canChange}
        onClick={() => changeGoal('clear')}
      >
        <Icon name="x" size={14} />
      </button>
    </div>
  );
}

/** Mounted only while something waits, so it begins closed each time. */
function Queue({ queue, remove }: Pick<GoalPillProps, 'queue' | 'remove'>) {
  const [open, setOpen] = useState(false);
  const root = useRef<HTMLDivElement>(null);
  const heading = useRef<HTMLHeadingElement>(null);
  const trigger = useRef<HTMLButtonElement>(null);

  useOutsidePress(root, open, () => setOpen(false));
  useClosingByEscape(open, () => setOpen(false));
  useEffect(() => {
    if (open) heading.current?.focus({ preventScroll: true });
  }, [open]);
  useLayoutEffect(() => {
    // The row that had the keyboard was removed, or its turn has come.
    if (open && document.activeElement === document.body) heading.current?.focus({ preventScroll: true });
  }, [open, queue]);

  const close = () => {
    setOpen(false);
    trigger.current?.focus();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !open) return;
    event.preventDefault();
    event.stopPropagation();
    close();
  };

  return (
    <div className="queue" ref={root} onKeyDown={onKeyDown}>
      <button
        ref={trigger}
        type="button"
        className="chip float"
        aria-label={`Queued messages, ${queue.length}`}
        aria-expanded={open}
        data-tooltip="Queued"
        onClick={() => setOpen(!open)}
      >
        <Icon name="list" size={14} />
        <span className="number">{queue.length}</span>
      </button>
      {open && (
        <section className="popover float-popover queue-popover" aria-label="Queued">
          <header>
            <h3 ref={heading} tabIndex={-1}>
              Queued
            </h3>
            <button type="button" className="icon-button" aria-label="Close queued messages" onClick={close}>
              <Icon name="x" />
            </button>
          </header>
          <ol>
            {queue.map(({ id, text }, at) => (
              <li key={id}>
                <span className="number">{at + 1}</span>
                <div>{text}</div>
                <button
                  type="button"
                  className="icon-button"
                  aria-label="Remove queued message"
                  data-tooltip="Remove queued message"
                  onClick={() => remove(id)}
                >
                  <Icon name="x" size={14} />
                </button>
              </li>
            ))}
          </ol>
        </section>
      )}
    </div>
  );
}
