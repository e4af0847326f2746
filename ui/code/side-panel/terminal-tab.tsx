import { code, failure } from '@varnok/shell/bridge';
import { type KeyboardEvent, lazy, Suspense, useCallback, useContext, useEffect, useRef, useState } from 'react';
import { PageKeyboard } from '../files/page-keyboard';
import './terminal-tab.css';

/** Larger than all other pages of the side panel together. */
const TerminalView = lazy(async () => ({
  default: (await import('@varnok/shell/kit/terminal-view')).TerminalView,
}));

interface TerminalTabProps {
  /** Of the shell, once it has started. */
  id: string | undefined;
  visible: boolean;
  /** What the terminal's key does everywhere. */
  toggle: () => void;
  start: () => Promise<void>;
  /** False once the tab has been closed. */
  isOpen: () => boolean;
  hasEnded?: boolean;
  restart: () => void;
}

/** A shell in the project's folder. */
export function TerminalTab({ id, visible, toggle, start, isOpen, hasEnded = false, restart }: TerminalTabProps) {
  const takesKeyboard = useContext(PageKeyboard);
  const [problem, setProblem] = useState<string>();
  const [isUp, setUp] = useState(id !== undefined);
  const early = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    if (id !== undefined) return;
    start().catch((error: unknown) => {
      // The field goes, and the keyboard would go with it.
      const tab = early.current
        ?.closest('.side-panel')
        ?.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]');
      if (early.current?.matches(':focus')) tab?.focus({ preventScroll: true });
      setProblem(failure(error));
    });
    // oxlint-disable-next-line react/exhaustive-deps -- a new callback starts no new terminal
  }, [id]);
  useEffect(() => {
    if (visible && early.current && takesKeyboard()) early.current.focus();
  }, [visible, takesKeyboard]);
  const takesOver = useCallback(() => early.current?.matches(':focus') || takesKeyboard(), [takesKeyboard]);
  const handOver = () => {
    const data = early.current?.value.replaceAll('\n', '\r');
    if (id !== undefined && data) void code.call('terminal.write', { id, data }).catch(() => undefined);
    setUp(true);
  };

  if (id === undefined && problem !== undefined) return <p className="panel-note">{problem}</p>;
  return (
    <>
      {hasEnded && <Ended restart={restart} />}
      {!isUp && (
        <textarea
          ref={early}
          className="terminal-start"
          aria-label="Terminal"
          placeholder="Starting the terminal…"
          spellCheck={false}
          onKeyDown={typeControl}
        />
      )}
      {id !== undefined && (
        <Suspense>
          <TerminalView id={id} visible={visible} toggle={toggle} takesKeyboard={takesOver} isKept={isOpen} />
          {!isUp && <OnceShown run={handOver} />}
        </Suspense>
      )}
    </>
  );
}

/** Runs when what stands before it is there and has taken the keyboard, so that no key is lost in between. */
function OnceShown({ run }: { run: () => void }) {
  // oxlint-disable-next-line react/exhaustive-deps -- once
  useEffect(run, []);
  return null;
}

/** What Tab and Ctrl mean to a shell, also to one that is still starting: after Ctrl+U comes another command. */
function typeControl(event: KeyboardEvent<HTMLTextAreaElement>) {
  const { key, ctrlKey, shiftKey, altKey, metaKey, currentTarget: field } = event;
  // J and W are for the workspace.
  const letter = ctrlKey ? /^[a-ik-vx-z]$/i.exec(key)?.[0] : key === 'Tab' ? 'i' : undefined;
  if (!letter || shiftKey || altKey || metaKey) return;
  event.preventDefault();
  field.setRangeText(String.fromCharCode(letter.charCodeAt(0) % 32), field.selectionStart, field.selectionEnd, 'end');
}

function Ended({ restart }: { restart: () => void }) {
  const again = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    // The terminal would go on taking every key, Tab too.
    if (document.activeElement?.closest('.term-screen')) again.current?.focus();
  }, []);
  return (
    <div className="alert file-decision" role="status">
      <p>This terminal has ended.</p>
      <button ref={again} type="button" className="button low" onClick={restart}>
        Start again
      </button>
    </div>
  );
}
