import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { code, failure } from '@varnok/shell/bridge';
import { TerminalView } from '@varnok/shell/kit/terminal-view';
import { useEffect, useRef, useState } from 'react';

interface TerminalTabProps {
  folder: string;
  visible: boolean;
  /** What the terminal's key does everywhere. */
  toggle: () => void;
  started: (id: string) => void;
  hasEnded?: boolean;
  restart: () => void;
}

/** A shell in the project's folder; it lives as long as its tab. */
export function TerminalTab({ folder, visible, toggle, started, hasEnded = false, restart }: TerminalTabProps) {
  const [id, setId] = useState<string>();
  const [problem, setProblem] = useState<string>();

  useEffect(() => {
    let isOver = false;
    const opened = code.call('terminal.open', { directory: folder, cols: 80, rows: 20 }).then((answer: unknown) => {
      const opening = isPlainObject(answer) ? optionalString(answer.id) : undefined;
      if (opening === undefined) throw new Error('The terminal did not start.');
      return opening;
    });
    opened.then(
      (opening) => {
        if (isOver) return;
        setId(opening);
        started(opening);
      },
      (error: unknown) => !isOver && setProblem(failure(error)),
    );
    // Also one that starts only now.
    const close = () =>
      void opened.then((opening) => code.call('terminal.close', { id: opening })).catch(() => undefined);
    // A page that is left, as at signing out, takes nothing down; what runs would go on out of reach.
    window.addEventListener('pagehide', close);
    return () => {
      isOver = true;
      window.removeEventListener('pagehide', close);
      close();
    };
    // oxlint-disable-next-line react/exhaustive-deps -- a new callback starts no new terminal
  }, [folder]);

  if (id === undefined) return <p className="panel-note">{problem ?? 'Starting the terminal…'}</p>;
  return (
    <>
      {hasEnded && <Ended restart={restart} />}
      <TerminalView id={id} visible={visible} toggle={toggle} />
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
