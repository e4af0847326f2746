/*
 * Renders the small buttons below a request and a finished reply, and the one that leads to a
 * turn's changed files. Both copy buttons take their icon and label from the flag of useCopied,
 * but the request copies its text as given while the reply copies what its element displays.
 * Rewind, fork and review come in as callbacks; nothing here decides whether they are possible at
 * the moment.
 */
import type { DiffFile } from '@varnok/desktop/shared/code-records';
import { Icon, type IconName } from '@varnok/shell/kit/icon';
import { IconButton } from '@varnok/shell/kit/icon-button';
import { copyFormatted } from '@varnok/shell/lib/copy-formatted';
import { onFirstUse } from '@varnok/shell/lib/on-first-use';
import { useCopied } from '@varnok/shell/lib/use-copied';
import { createContext, type RefObject } from 'react';
import { counted } from '../steps/step-texts';
import { lineTotals } from '../turns/diff-lines';

/** What can be done with a sent message; absent while the session works. */
export interface MessageActions {
  rewind: (message: string) => void;
  fork: (message: string) => void;
}
/**
 * The default is undefined, so a reader without a provider finds the same as one in a working
 * session: no actions.
 */
export const MessageActionsContext = createContext<MessageActions | undefined>(undefined);

/** The text as it is seen, not its source. */
export const copyElementText = (element: HTMLElement) => copyFormatted(element.innerText.trim(), element);

function ActionButton(props: { icon: IconName; label: string; tooltip?: string; run: () => void }) {
  const { icon, label, tooltip, run } = props;
  return <IconButton label={label} tooltip={tooltip} icon={<Icon name={icon} size={14} />} onClick={run} />;
}

interface RequestActionsProps {
  id: string;
  text: string;
  actions: MessageActions;
}

/** Below a request while it is used. */
export function RequestActions({ id, text, actions }: RequestActionsProps) {
  const [isCopied, copied] = useCopied();
  // A refused clipboard write is swallowed, so the button just keeps its copy icon and no
  // rejection goes unhandled.
  const copy = () =>
    void navigator.clipboard.writeText(text).then(
      () => copied(),
      () => undefined,
    );
  return (
    <div role="group" aria-label="Message">
      {text && (
        <ActionButton
          icon={isCopied ? 'check' : 'copy'}
          label={isCopied ? 'Copied' : 'Copy message'}
          tooltip={isCopied ? 'Copied' : 'Copy'}
          run={copy}
        />
      )}
      <ActionButton
        icon="undo-2"
        label="Rewind to this message"
        tooltip="Rewind to here"
        run={() => actions.rewind(id)}
      />
      <ActionButton
        icon="git-fork"
        label="Fork from this message"
        tooltip="Fork a new session from here"
        run={() => actions.fork(id)}
      />
    </div>
  );
}

/** As all times in the thread are told. */
export const clockTime = onFirstUse(
  () => new Intl.DateTimeFormat('en-GB', { hour: '2-digit', minute: '2-digit', hour12: false }),
);

interface ReplyActionsProps {
  /** Element of the final reply. */
  answer: RefObject<HTMLElement | null>;
  /** When it was complete. */
  completed: number | undefined;
}

export function ReplyActions({ answer, completed }: ReplyActionsProps) {
  const [isCopied, copied] = useCopied();
  const copy = () => {
    // The ref is null while no reply element is mounted; a click then does nothing.
    if (!answer.current) return;
    void copyElementText(answer.current).then(
      () => copied(),
      () => copied(false),
    );
  };
  // A number beyond the range of Date gives an invalid date, on which both format and toISOString
  // throw. The NaN check leaves the time undefined then, and the whole time element is dropped.
  const date = completed === undefined ? undefined : new Date(completed);
  const time = date && !Number.isNaN(date.getTime()) ? clockTime().format(date) : undefined;
  return (
    <span className="reply-actions">
      <ActionButton icon={isCopied ? 'check' : 'copy'} label={isCopied ? 'Copied' : 'Copy response'} run={copy} />
      {date && time && (
        <time dateTime={date.toISOString()}>
          <span className="unseen">Finished at </span>
          {time}
        </time>
      )}
    </span>
  );
}

interface TurnChangesButtonProps {
  /** Absent for an earlier turn, whose changes are read when they are reviewed. */
  changes?: readonly DiffFile[];
  review: () => void;
}

export function TurnChangesButton({ changes, review }: TurnChangesButtonProps) {
  // Without a list the totals are taken from an empty one and the label becomes "Review changes".
  // With 3 additions and 0 deletions only "+3" is shown; when both are 0 the counts are left out.
  const { additions, deletions } = lineTotals(changes ?? []);
  return (
    <button type="button" className="button low" onClick={review}>
      <Icon name="file-diff" size={14} />
      {changes ? `${counted(changes.length, 'file')} changed` : 'Review changes'}
      {additions + deletions > 0 && (
        <span className="counts">
          {additions > 0 && <ins>+{additions}</ins>}
          {deletions > 0 && <del>−{deletions}</del>}
        </span>
      )}
    </button>
  );
}
