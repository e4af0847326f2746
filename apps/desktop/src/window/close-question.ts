import { setTimeout as wait } from 'node:timers/promises';
import type { Dialogs, MainWindow } from '../host/application-host';
import type { ShellState } from '../shell-state';

export interface CloseQuestionOptions {
  shell: Pick<ShellState, 'window' | 'showWindow'>;
  ask: Dialogs['ask'];
  /** Does the user want to be asked, and is Code at work? */
  shouldConfirmClose: () => boolean;
  /** Time for the page to save what it can before anyone is asked. */
  saveMs?: number;
}

/** Asks before work is lost. */
export interface CloseQuestion {
  /**
   * May the window go? False also when another question is still open.
   * `confirmed` skips the question about running work, also one that is open.
   */
  mayClose: (action: 'Close' | 'Quit', confirmed?: boolean) => Promise<boolean>;
}

const CODE_WORKS = {
  title: 'Varnok',
  message: 'Code is still working',
  detail: 'Closing Varnok stops the task that is running.',
};
const UNSAVED = {
  title: 'Unsaved changes',
  message: 'Discard unsaved changes?',
  detail: 'Your changes have not been saved.',
  buttons: ['Keep editing', 'Discard changes'],
  cancel: 0,
};

const ASK_AGAIN_MS = 50;
/** The work may end by itself while the user is asked. */
const STILL_WORKS_MS = 250;

export function createCloseQuestion(options: CloseQuestionOptions): CloseQuestion {
  const { shell, ask, shouldConfirmClose, saveMs = 1000 } = options;
  let asking: Promise<boolean> | undefined;
  let needless = new AbortController();

  const mayStopWork = async (window: MainWindow, action: string) => {
    if (!shouldConfirmClose()) return true;
    shell.showWindow();
    const { signal } = needless;
    const watch = setInterval(() => shouldConfirmClose() || needless.abort(), STILL_WORKS_MS);
    const answer = ask(window, { ...CODE_WORKS, buttons: [action, 'Cancel'], cancel: 1 }, signal);
    return (await answer.finally(() => clearInterval(watch))) === 0 || signal.aborted;
  };
  /** The first time it is asked, the page begins to save. */
  const isUnsaved = async (window: MainWindow) => {
    const end = Date.now() + saveMs;
    while (!window.destroyed && (await window.hasUnsavedChanges())) {
      if (Date.now() >= end) return true;
      await wait(ASK_AGAIN_MS);
    }
    return false;
  };
  const mayDiscard = async (window: MainWindow) => {
    if (!(await isUnsaved(window))) return true;
    shell.showWindow();
    return (await ask(window, UNSAVED)) === 1;
  };

  const decide = async (window: MainWindow, action: string, confirmed: boolean) => {
    try {
      return (confirmed || (await mayStopWork(window, action))) && (await mayDiscard(window));
    } catch (error) {
      if (window.destroyed) return true;
      console.error('Could not confirm closing Varnok', error);
      return false;
    }
  };

  return {
    async mayClose(action, confirmed = false) {
      const window = shell.window();
      if (!window) return true;
      if (asking) {
        if (!confirmed) return false;
        needless.abort();
        return await asking;
      }
      needless = new AbortController();
      asking = decide(window, action, confirmed);
      return await asking.finally(() => (asking = undefined));
    },
  };
}
