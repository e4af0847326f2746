import type { Dialogs, MainWindow } from '../host/application-host';
import type { ShellState } from '../shell-state';

export interface CloseQuestionOptions {
  shell: Pick<ShellState, 'window' | 'showWindow'>;
  ask: Dialogs['ask'];
  /** Does the user want to be asked, and is Code at work? */
  shouldConfirmClose: () => boolean;
}

/** Asks before work is lost. */
export interface CloseQuestion {
  /**
   * May the window go? False also when another question is still open.
   * `confirmed` skips the question about running work.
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

export function createCloseQuestion({ shell, ask, shouldConfirmClose }: CloseQuestionOptions): CloseQuestion {
  let asking = false;

  const mayStopWork = async (window: MainWindow, action: string) => {
    if (!shouldConfirmClose()) return true;
    shell.showWindow();
    return (await ask(window, { ...CODE_WORKS, buttons: [action, 'Cancel'], cancel: 1 })) === 0;
  };
  const mayDiscard = async (window: MainWindow) => {
    if (window.destroyed || !(await window.hasUnsavedChanges())) return true;
    shell.showWindow();
    return (await ask(window, UNSAVED)) === 1;
  };

  return {
    async mayClose(action, confirmed = false) {
      const window = shell.window();
      if (!window) return true;
      if (asking) return false;
      asking = true;
      try {
        return (confirmed || (await mayStopWork(window, action))) && (await mayDiscard(window));
      } catch (error) {
        if (window.destroyed) return true;
        console.error('Could not confirm closing Varnok', error);
        return false;
      } finally {
        asking = false;
      }
    },
  };
}
