import { perWindow } from '@varnok/shell/lib/storage';
import { useEffect, useRef, useState } from 'react';
import { type Chat, useChat, useChatState } from './chat';
import { partsOfText } from './drafts';

/** A message that was written before anybody was signed in. */
const KEY = 'varnok-public-draft';

/** Brings such a message into the composer; the user decides when there is another one. */
export function DraftRecovery() {
  const chat = useChat();
  const current = useChatState(({ composer }) => composer.text);
  const isReady = useChatState(
    ({ loading, ended, file, composer, snapshot }) =>
      !loading && !ended && !file && !composer.pending && !snapshot?.conversation.temporary,
  );
  const [earlier, setEarlier] = useState('');
  const wasLookedFor = useRef(false);
  const dialog = useRef<HTMLDialogElement>(null);

  useEffect(() => {
    if (!isReady || wasLookedFor.current) return;
    wasLookedFor.current = true;
    const text = perWindow.read(KEY) ?? '';
    const typed = chat.store.getState().composer.text;
    if (text && typed.trim() && typed !== text) setEarlier(text);
    else if (text) takeOver(chat, text);
  }, [chat, isReady]);
  useEffect(() => {
    if (earlier) dialog.current?.showModal();
  }, [earlier]);

  if (!earlier) return null;
  const decide = (isEarlier: boolean) => {
    if (isEarlier) takeOver(chat, earlier);
    else perWindow.remove(KEY);
    setEarlier('');
  };
  return (
    <dialog
      ref={dialog}
      className="dialog"
      aria-label="Recover your draft"
      onCancel={(event) => event.preventDefault()}
      onKeyDown={(event) => event.key === 'Escape' && event.preventDefault()}
    >
      <h2>Which draft would you like to keep?</h2>
      <p>You wrote a message before logging in. This chat already has a draft.</p>
      <p className="draft-choice">
        <strong>Before logging in:</strong> {earlier}
      </p>
      <p className="draft-choice">
        <strong>Current draft:</strong> {current}
      </p>
      <div className="actions">
        <button type="button" className="button" onClick={() => decide(false)}>
          Keep current draft
        </button>
        <button type="button" className="button" onClick={() => decide(true)}>
          Use previous draft
        </button>
      </div>
    </dialog>
  );
}

function takeOver({ drafts }: Chat, text: string) {
  drafts.changeDraft(drafts.composerPlace(), (draft) => {
    const files = draft.parts.filter(({ type }) => type === 'file');
    return { ...draft, text, parts: [...files, ...partsOfText(text)] };
  });
  perWindow.remove(KEY);
}
