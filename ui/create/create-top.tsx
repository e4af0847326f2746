import { Icon } from '@varnok/shell/kit/icon';
import { useApplicationLayout } from '@varnok/shell/layout/layout-context';
import { useNewest } from '@varnok/shell/lib/newest';
import { type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { renameSession } from './actions/node-actions';
import { isAnyRunPending } from './graph/graph-records';
import { goOnWriting } from './session/left-field';
import { saveSession } from './session/save-session';
import { keepTemporaryCanvas } from './session/temporary-canvas';
import { useStudio, useStudioState } from './studio';

/** The session's name, and whether it stays. */
export function CreateTop() {
  const studio = useStudio();
  const { renderDesktopControls } = useApplicationLayout();
  const session = useStudioState((state) => (state.isLoading ? undefined : state.session));
  const isRunning = useStudioState((state) => state.isRunning);
  const isAttaching = useStudioState(({ attaching }) => attaching !== undefined);
  const hasPlacement = useStudioState(
    ({ placement, session: open }) => placement !== undefined && placement.session === open?.id,
  );
  if (!session) {
    return (
      <header className="create-top">{renderDesktopControls && <h1 className="create-title">Varnok Create</h1>}</header>
    );
  }
  const { id, title, draft, temporary = false } = session;
  const isRunPending = isAnyRunPending(session);
  const toggle = () => void saveSession(studio, (open) => ({ ...open, temporary: !open.temporary }));
  return (
    <header className="create-top">
      {temporary ? (
        <h1 className="create-title create-temporary-title">Temporary canvas</h1>
      ) : (
        <SessionName key={`${id}:${title}`} id={id} title={title} disabled={isRunning || isAttaching} />
      )}
      {draft && (
        <button
          type="button"
          className="chip create-temporary-action"
          aria-pressed={temporary}
          data-tooltip="Temporary canvas"
          onClick={toggle}
        >
          <Icon name="ghost" filled={temporary} />
          Temporary canvas
        </button>
      )}
      {temporary && !draft && (
        <button
          type="button"
          className="button low create-temporary-action"
          data-tooltip="Save canvas"
          disabled={isRunning || isRunPending || isAttaching || hasPlacement}
          onClick={() => void keepTemporaryCanvas(studio)}
        >
          <Icon name="save" size={14} />
          Save canvas
        </button>
      )}
    </header>
  );
}

function SessionName({ id, title, disabled }: { id: string; title: string; disabled: boolean }) {
  const studio = useStudio();
  const input = useRef<HTMLInputElement>(null);
  const commit = () => {
    const field = input.current;
    const name = field?.value.trim();
    if (name && name !== title) void renameSession(studio, name);
    else if (field) field.value = title;
  };
  // Another product takes its place without a word to the field.
  const leave = useNewest(() => {
    const { session } = studio.store.getState();
    if (session?.id === id && session.title === title) commit();
  });
  useLayoutEffect(() => () => leave()(), [leave]);
  useLayoutEffect(() => goOnWriting(input.current), []);
  const keys = ({ key, nativeEvent, currentTarget: field }: KeyboardEvent<HTMLInputElement>) => {
    if (nativeEvent.isComposing || (key !== 'Enter' && key !== 'Escape')) return;
    if (key === 'Escape') field.value = title;
    document.querySelector<HTMLElement>('.create-stage')?.focus({ preventScroll: true });
  };
  return (
    <input
      ref={input}
      className="create-session-name"
      aria-label="Session name"
      data-field={id}
      maxLength={100}
      defaultValue={title}
      disabled={disabled}
      onBlur={commit}
      onKeyDown={keys}
    />
  );
}
