/*
 * Lets the user edit the instructions text and save or discard it. The text shown is the draft if
 * there is one, else the stored value from `useCodeSettings`, and whether the two differ is
 * reported through `dirty`. Saving sends the text as it was at the press and drops the draft only
 * after success.
 */
import { useEffect, useRef, useState } from 'react';
import { SettingsAlert, SettingsWait } from '../rows';
import { useCodeSettings } from './use-code-settings';
import './instructions.css';

/** What every session is told first. Saved on request, since half a sentence would already count. */
export function InstructionsSettings({ dirty }: { dirty: (dirty: boolean) => void }) {
  const { settings, error, save, saving } = useCodeSettings();
  // Undefined means nothing was typed and the field follows the stored text. An empty string is a
  // draft too, one that clears the instructions.
  const [draft, setDraft] = useState<string>();
  const [saved, setSaved] = useState(false);
  const field = useRef<HTMLTextAreaElement>(null);
  const stored = settings?.instructions ?? '';
  // Typing back to the stored text counts as unchanged: with 'a' stored, the draft 'ab' is a
  // change and 'a' is not.
  const changed = draft !== undefined && draft !== stored;

  useEffect(() => {
    dirty(changed);
  }, [dirty, changed]);
  // Leaving the page takes the draft with it, so the parent must not go on believing that
  // something is unsaved.
  useEffect(() => () => dirty(false), [dirty]);

  if (!settings) return <SettingsWait error={error}>Starting Varnok Code…</SettingsWait>;
  const text = draft ?? stored;
  const submit = async () => {
    // Both buttons are about to be disabled, and would leave the keyboard on nothing.
    field.current?.focus();
    // After a failed save the draft stays, so the text can be sent again.
    if (!(await save({ instructions: text }))) return;
    // What was typed meanwhile is a draft of its own.
    setDraft((now) => (now === text ? undefined : now));
    setSaved(true);
  };
  const discard = () => {
    field.current?.focus();
    setDraft(undefined);
  };
  const idle = !changed || saving;
  return (
    <>
      <p className="lead">
        Instructions for every Code session, in every project and in the terminal. Each project can add its own
        AGENTS.md.
      </p>
      {error && <SettingsAlert>{error}</SettingsAlert>}
      <textarea
        ref={field}
        className="field code-lines instructions-text"
        aria-label="Instructions for every session"
        placeholder="For example: Run the tests after changing code and report any failures."
        spellCheck
        value={text}
        onChange={(event) => {
          // "Saved" spoke of the earlier text, so typing withdraws it.
          setDraft(event.target.value);
          setSaved(false);
        }}
      />
      <div className="actions instructions-actions">
        <span role="status">{saving ? 'Saving…' : saved && !changed && 'Saved'}</span>
        <button type="button" className="button quiet" disabled={idle} onClick={discard}>
          Discard
        </button>
        <button type="button" className="button primary" disabled={idle} onClick={() => void submit()}>
          Save
        </button>
      </div>
    </>
  );
}
