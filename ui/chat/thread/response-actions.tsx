import { withSourceAddresses } from '@varnok/desktop/shared/chat-thread';
import { type ChatMessage, isPendingState } from '@varnok/desktop/shared/service-records';
import type { Retry } from '@varnok/shell/errors/failure-card';
import { Icon, type IconName } from '@varnok/shell/kit/icon';
import { copyFormatted } from '@varnok/shell/lib/copy-formatted';
import { useCopied } from '@varnok/shell/lib/use-copied';
import { type MouseEvent, useLayoutEffect, useRef } from 'react';
import { useChat, useChatState } from '../conversation/chat';
import { mayAct } from '../conversation/chat-state';

/** All answers to one message, and which of them is shown. */
export interface Versions {
  /** Counted from 0. */
  at: number;
  ids: readonly string[];
}

interface ResponseActionsProps {
  message: ChatMessage;
  /** Then the way to another answer stands on the card that tells why. */
  failed: boolean;
  versions: Versions;
}

/** Another answer to the same message; none while this one is on its way, nor of a picture or clip that is there. */
export function useRetry({ state, parent_id, image, generated, video }: ChatMessage): Retry | undefined {
  const chat = useChat();
  const disabled = !useChatState(mayAct);
  const isMade = (image && generated) || video?.result;
  if (isPendingState(state) || parent_id === null || isMade) return undefined;
  return { name: 'Retry response', disabled, run: () => chat.sending.sendChatMessage(parent_id) };
}

/** Under an answer: its sources, copy, retry, and the way to its other versions. */
export function ResponseActions({ message, failed, versions }: ResponseActionsProps) {
  const chat = useChat();
  const disabled = !useChatState(mayAct);
  const again = useRetry(message);
  const retry = failed ? undefined : again;
  const { text, sources } = message;
  if (!text && !retry && sources.length === 0 && versions.ids.length < 2) return null;
  return (
    <footer className="answer-end">
      {sources.length > 0 && (
        <button
          type="button"
          className="button low"
          onClick={() => chat.store.setState({ sources: { list: sources } })}
        >
          Sources <small>{sources.length}</small>
        </button>
      )}
      {text && <CopyResponseButton message={message} />}
      {retry && (
        <button
          type="button"
          className="icon-button"
          aria-label={retry.name}
          data-tooltip={retry.name}
          disabled={retry.disabled}
          onClick={() => void retry.run()}
        >
          <Icon name="rotate-ccw" size={14} />
        </button>
      )}
      {versions.ids.length > 1 && <VersionSwitch versions={versions} disabled={disabled} />}
    </footer>
  );
}

function CopyResponseButton({ message }: Pick<ResponseActionsProps, 'message'>) {
  const chat = useChat();
  const { text } = message;
  const [isShown, copied] = useCopied(2000);
  const last = useRef('');
  const isCopied = isShown && last.current === text;
  const copy = ({ currentTarget }: MouseEvent) => {
    const answer = currentTarget.closest('article')?.querySelector<HTMLElement>('.answer');
    if (!answer) return;
    copyFormatted(withSourceAddresses(message), answer).then(
      () => {
        last.current = text;
        copied();
      },
      () => chat.showError('Could not copy. Select and copy the text instead.'),
    );
  };
  const label = isCopied ? 'Response copied' : 'Copy response';
  return (
    <>
      <button type="button" className="icon-button" aria-label={label} data-tooltip={label} onClick={copy}>
        <Icon name={isCopied ? 'check' : 'copy'} size={14} />
      </button>
      <span className="unseen" role="status">
        {isCopied && 'Response copied.'}
      </span>
    </>
  );
}

function VersionSwitch({ versions: { at, ids }, disabled }: { versions: Versions; disabled: boolean }) {
  const chat = useChat();
  const group = useRef<HTMLDivElement>(null);
  /** The button that was pressed; it loses the focus while the service answers. */
  const pressed = useRef<string>(undefined);

  useLayoutEffect(() => {
    const label = pressed.current;
    if (disabled || label === undefined) return;
    pressed.current = undefined;
    const { activeElement } = document;
    if (activeElement !== document.body && !group.current?.contains(activeElement)) return;
    const buttons = [...(group.current?.querySelectorAll('button') ?? [])].filter((button) => !button.disabled);
    const same = buttons.find((button) => button.ariaLabel === label);
    (same ?? buttons[0])?.focus({ preventScroll: true });
  });

  const step = (label: string, icon: IconName, id: string | undefined) => (
    <button
      type="button"
      className="icon-button"
      aria-label={label}
      data-tooltip={label}
      disabled={disabled || id === undefined}
      onClick={() => {
        if (id === undefined) return;
        pressed.current = label;
        void chat.conversations.selectResponse(id);
      }}
    >
      <Icon name={icon} size={14} />
    </button>
  );
  return (
    <div ref={group} className="versions" role="group" aria-label="Response versions">
      {step('Previous response', 'chevron-left', ids[at - 1])}
      <span aria-live="polite" aria-atomic="true">
        {at + 1}/{ids.length}
      </span>
      {step('Next response', 'chevron-right', ids[at + 1])}
    </div>
  );
}
