import type { Application } from './host/application-host';
import { messageOf } from './shared/values';
import type { ShellState } from './shell-state';
import type { CloseQuestion } from './window/close-question';

export interface QuitOptions {
  app: Pick<Application, 'quit' | 'onBeforeQuit' | 'onWillQuit'>;
  shell: Pick<ShellState, 'quitting' | 'startQuitting' | 'endServices'>;
  question: CloseQuestion;
  /** Completes when everything worth keeping is on disk. */
  saved: () => Promise<void>;
  update: {
    ready: () => boolean;
    /** Stops what an update would replace, then has it applied after the exit. */
    handOver: (restart: boolean) => Promise<void>;
  };
  log: (line: string) => void;
}

export interface Quit {
  /** Quits, applies the update that is ready and starts again. */
  restartToUpdate: () => void;
}

/**
 * Quitting takes several passes: the first asks the user, a second hands over an
 * update, and the last one lets the process go.
 */
export function createQuit({ app, shell, question, saved, update, log }: QuitOptions): Quit {
  let restart = false;
  let deciding = false;
  let releasing = false;

  const decide = async (bySignal: boolean) => {
    deciding = true;
    const allowed = await question.mayClose('Quit', restart || bySignal);
    deciding = false;
    if (!allowed) {
      restart = false;
      return;
    }
    shell.startQuitting();
    await saved();
    app.quit();
  };
  const handOver = async () => {
    releasing = true;
    try {
      await update.handOver(restart);
    } catch (error) {
      log(`quit: update not applied: ${messageOf(error)}`);
    }
    app.quit();
  };

  app.onBeforeQuit((attempt) => {
    if (!shell.quitting) {
      attempt.cancel();
      if (!deciding) void decide(attempt.bySignal);
      else if (attempt.bySignal) void question.mayClose('Quit', true);
    } else if (update.ready() && !releasing) {
      attempt.cancel();
      void handOver();
    }
  });
  app.onWillQuit(({ finish }) => finish(shell.endServices()));

  return {
    restartToUpdate() {
      restart = true;
      app.quit();
    },
  };
}
