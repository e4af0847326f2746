import { Icon } from '@varnok/shell/kit/icon';
import { DiscardDialog } from '@varnok/shell/layout/navigation-guard';
import { useEffect, useState } from 'react';
import type { TextSync, TextSyncState } from './text-sync';

interface TextDecisionProps {
  sync: TextSync;
  state: TextSyncState;
  goOn: () => void;
  onDiscarded: () => void;
}

/** What is to become of a text that can't be saved as it is. Nothing is saved before it is answered. */
export function TextDecision({ sync, state, goOn, onDiscarded }: TextDecisionProps) {
  const { question, canLoad, error } = state;
  const [isDiscarding, setDiscarding] = useState(false);
  const isSettled = question === undefined && error === undefined;
  useEffect(() => {
    if (!isSettled || !isDiscarding) return;
    // The file came back, and the dialog went while it had the keyboard.
    setDiscarding(false);
    goOn();
  }, [isSettled, isDiscarding, goOn]);
  if (isSettled) return null;
  const choice = (label: string, choose: () => unknown) => (
    <button
      type="button"
      className="button low"
      onClick={() => {
        // The button goes with the question, and the keyboard would go with it.
        goOn();
        void choose();
      }}
    >
      {label}
    </button>
  );
  const discard = choice('Discard', () => setDiscarding(true));
  return (
    <div className="alert file-decision" role="alert">
      <Icon name="triangle-alert" />
      {question === 'changed' && (
        <>
          <p>Changed on disk while you were editing.</p>
          {choice('Keep mine', sync.keepMine)}
          {canLoad ? choice('Load new text', sync.loadNew) : discard}
        </>
      )}
      {question === 'deleted' && (
        <>
          <p>This file was deleted. Your text is still here.</p>
          {choice('Save it again', sync.saveAgain)}
          {discard}
        </>
      )}
      {error !== undefined && (
        <>
          <p>{error}</p>
          {question === undefined && choice('Try again', sync.save)}
        </>
      )}
      <DiscardDialog
        guard={{
          asking: isDiscarding,
          decide(isMeant) {
            setDiscarding(false);
            if (isMeant) void sync.discard().then(onDiscarded);
          },
        }}
      />
    </div>
  );
}
