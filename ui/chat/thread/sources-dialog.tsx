import { Icon } from '@varnok/shell/kit/icon';
import { isLetter } from '@varnok/shell/lib/is-letter';
import { type KeyboardEvent, type MouseEvent, useLayoutEffect, useRef } from 'react';
import { useChat, useChatState } from '../conversation/chat';
import { WebLink } from './web-link';
import './sources-dialog.css';

/** What an answer rests on, at the source that was asked for. */
export function SourcesDialog() {
  const { store, passLetters } = useChat();
  const shown = useChatState(({ sources }) => sources);
  const dialog = useRef<HTMLDialogElement>(null);
  const selected = useRef<HTMLLIElement>(null);

  useLayoutEffect(() => {
    if (!shown) dialog.current?.close();
    else if (!dialog.current?.open) dialog.current?.showModal();
    selected.current?.scrollIntoView({ block: 'nearest' });
  }, [shown]);

  const close = () => store.setState({ sources: undefined });
  const closeOutside = ({ target, clientX: x, clientY: y }: MouseEvent) => {
    if (target !== dialog.current) return;
    const { left, right, top, bottom } = dialog.current.getBoundingClientRect();
    if (x < left || x > right || y < top || y > bottom) close();
  };
  const press = (event: KeyboardEvent) => {
    // Whoever goes on writing has seen enough; behind the dialog the composer would get nothing.
    if (isLetter(event)) dialog.current?.close();
    passLetters(event);
  };
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-noninteractive-element-interactions -- Escape closes it
    <dialog
      ref={dialog}
      className="dialog sources"
      aria-labelledby="sources-title"
      onClose={close}
      onClick={closeOutside}
      onKeyDown={press}
    >
      <header>
        <h2 id="sources-title">Sources</h2>
        <button type="button" className="icon-button" aria-label="Close preview" data-tooltip="Close" onClick={close}>
          <Icon name="x" />
        </button>
      </header>
      <ol>
        {shown?.list.map(({ url, title, highlight }, at) => {
          const isSelected = at === shown.selected;
          return (
            <li
              key={url}
              ref={isSelected ? selected : undefined}
              className="source"
              data-number={at + 1}
              aria-current={isSelected ? 'true' : undefined}
            >
              <WebLink href={url}>
                <span className="unseen">{at + 1} </span>
                {title || url}
              </WebLink>
              <small>{URL.canParse(url) && new URL(url).hostname}</small>
              <p>{highlight}</p>
            </li>
          );
        })}
      </ol>
    </dialog>
  );
}
