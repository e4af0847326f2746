import { failure } from '@varnok/shell/bridge';
import { TerminalView } from '@varnok/shell/kit/terminal-view';
import { useContext, useEffect, useRef, useState } from 'react';
import { PageKeyboard } from '../files/page-keyboard';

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
  useEffect(() => {
    if (id === undefined) start().catch((error: unknown) => setProblem(failure(error)));
    // oxlint-disable-next-line react/exhaustive-deps -- a new callback starts no new terminal
  }, [id]);

  if (id === undefined) return <p className="panel-note">{problem ?? 'Starting the terminal…'}</p>;
  return (
    <>
      {hasEnded && <Ended restart={restart} />}
      <TerminalView id={id} visible={visible} toggle={toggle} takesKeyboard={takesKeyboard} isKept={isOpen} />
    </>
  );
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
