import { fork } from 'node:child_process';
import type { WorkerProcess } from './application-host';
import { signal } from './signal';

/**
 * A background process without a console. Its script gets what is posted with
 * `process.on('message')` and answers with `process.send`.
 */
export function startWorker(name: string, script: string): WorkerProcess {
  const message = signal<{ message: unknown }>();
  const exit = signal<{ code: number }>();
  const child = fork(script, [], {
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    serialization: 'advanced',
    execArgv: [`--title=${name}`],
  });
  let over = false;
  const end = (code: number) => {
    if (over) return;
    over = true;
    exit.emit({ code });
  };
  child.on('message', (value) => message.emit({ message: value }));
  child.on('exit', (code) => end(code ?? 1));
  // It could not be started.
  child.on('error', () => end(1));
  return {
    onMessage: message.on,
    onExit: exit.on,
    post: (value) => {
      // One that has ended takes nothing more; its exit tells so.
      if (child.connected) child.send(value as object, () => undefined);
    },
    kill: () => void child.kill('SIGKILL'),
  };
}
