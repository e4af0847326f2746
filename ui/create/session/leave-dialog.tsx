import { useLayoutEffect, useRef } from 'react';
import { useStudio, useStudioState } from '../studio';
import { discardAndSwitch } from './temporary-canvas';

/** Asks before a temporary canvas is lost; `open` then opens what was chosen. */
export function LeaveDialog({ open }: { open: (session: string | undefined) => Promise<void> }) {
  const studio = useStudio();
  const leaving = useStudioState((state) => state.leaving);
  const dialog = useRef<HTMLDialogElement>(null);
  const isOpen = leaving !== undefined;
  useLayoutEffect(() => {
    if (isOpen) dialog.current?.showModal();
    else dialog.current?.close();
  }, [isOpen]);
  const stay = () => studio.store.setState({ leaving: undefined });
  const isBusy = leaving?.isDiscarding ?? false;
  return (
    <dialog
      ref={dialog}
      className="dialog create-leave-dialog"
      aria-labelledby="create-leave-title"
      aria-describedby="create-leave-text"
      onCancel={(event) => {
        event.preventDefault();
        if (!isBusy) stay();
      }}
    >
      <h2 id="create-leave-title">Leave temporary canvas?</h2>
      <p id="create-leave-text">If you switch without saving, you’ll lose this canvas.</p>
      {leaving?.error && (
        <p className="create-leave-error" role="alert">
          {leaving.error}
        </p>
      )}
      <div className="actions create-leave-actions">
        <button
          type="button"
          className="button danger create-discard"
          disabled={isBusy}
          onClick={() => void discardAndSwitch(studio, open)}
        >
          Discard and switch
        </button>
        {/* oxlint-disable-next-line no-autofocus -- the answer that loses nothing */}
        <button type="button" className="button primary create-keep-editing" disabled={isBusy} autoFocus onClick={stay}>
          Keep editing
        </button>
      </div>
    </dialog>
  );
}
