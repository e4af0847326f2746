import type { Session } from './devtools-pipe';

const ASK_MS = 5000;
/** Longer than any honest work of a page. */
const HANGS_MS = 20_000;

/**
 * Ends a script that never does. A page that hangs would keep its window for ever: its
 * close button asks the page first, and Chromium's own help is off while we are attached.
 * A script that `mayWait` for the user, as behind a dialog, is left alone.
 */
export function freeWhenHung(page: Session, mayWait: () => boolean = () => false): () => void {
  let asked: number | undefined;
  const answered = () => {
    asked = undefined;
  };
  const timer = setInterval(() => {
    if (mayWait()) {
      if (asked !== undefined) asked = performance.now();
    } else if (asked === undefined) {
      asked = performance.now();
      page.send('Runtime.evaluate', { expression: '0' }).then(answered, answered);
    } else if (performance.now() - asked > HANGS_MS) {
      page.send('Runtime.terminateExecution').catch(() => undefined);
    }
  }, ASK_MS);
  timer.unref();
  return () => clearInterval(timer);
}
