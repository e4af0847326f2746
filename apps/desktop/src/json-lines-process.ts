import { spawn } from 'node:child_process';
import { createLineReader, TOO_LONG } from '@varnok/common/line-reader';

export interface JsonLinesOptions {
  command: string;
  args: readonly string[];
  env?: NodeJS.ProcessEnv;
  /** Each line of standard output, parsed. */
  onMessage: (message: unknown) => void;
  /** A line that is not JSON; without this, such lines are skipped. */
  onNonsense?: (line: string) => void;
  /** Standard error as it comes; without this it is thrown away. */
  onErrorText?: (text: string) => void;
  /** While it says so, nothing more is read, and the process has to wait with what it writes. */
  isBehind?: () => boolean;
  /** Called once: the process has ended with all its streams, or could not be started (`failure`). */
  onEnd: (failure?: Error, exitCode?: number | null) => void;
}

export interface JsonLinesProcess {
  /** Writes one line; after the end it does nothing. */
  send(message: object): void;
  /** Ends the input and completes when the process is gone, killing it when it takes longer than the limit. */
  close(limitMs?: number): Promise<void>;
  kill(): void;
}

/** How long after its exit a process may still have unread output. */
const STREAMS_END_MS = 1000;
const BEHIND_LOOK_MS = 8;

/** A child process that takes and gives one JSON value a line. */
export function startJsonLines(options: JsonLinesOptions): JsonLinesProcess {
  const child = spawn(options.command, options.args, {
    env: options.env,
    stdio: ['pipe', 'pipe', options.onErrorText ? 'pipe' : 'ignore'],
    windowsHide: true,
  });
  let over = false;
  let tellEnd: () => void;
  const ended = new Promise<void>((resolve) => {
    tellEnd = resolve;
  });
  const end = (failure?: Error) => {
    if (over) return;
    over = true;
    tellEnd();
    options.onEnd(failure, child.exitCode);
  };
  child.on('close', () => end());
  // Its own children may hold the streams open for ever.
  child.on('exit', () => setTimeout(end, STREAMS_END_MS).unref());
  child.on('error', (error) => {
    // The same event reports a failed `kill`, which ends nothing.
    if (child.pid === undefined) end(error);
  });
  // Writing to a process that has just died; its end is told by "close".
  child.stdin?.on('error', () => {});
  const read = createLineReader(
    (line) => readMessage(line, options),
    () => {
      options.onErrorText?.(`${TOO_LONG}\n`);
      child.kill('SIGKILL');
    },
  );
  const readOn = () => {
    // A process that has ended has few last words, and its end is told after them.
    const running = child.exitCode === null && child.signalCode === null;
    if (!running || !options.isBehind?.()) return void child.stdout?.resume();
    child.stdout?.pause();
    setTimeout(readOn, BEHIND_LOOK_MS);
  };
  child.stdout?.on('data', (bytes: Buffer) => {
    read(bytes);
    readOn();
  });
  if (options.onErrorText) {
    child.stderr?.setEncoding('utf8');
    child.stderr?.on('data', options.onErrorText);
  }
  return {
    send(message) {
      if (!over) child.stdin?.write(`${JSON.stringify(message)}\n`);
    },
    async close(limitMs) {
      if (over) return;
      child.stdin?.end();
      const timer = limitMs === undefined ? undefined : setTimeout(() => child.kill('SIGKILL'), limitMs);
      await ended;
      clearTimeout(timer);
    },
    kill: () => void child.kill(),
  };
}

function readMessage(line: string, { onMessage, onNonsense }: JsonLinesOptions): void {
  let message: unknown;
  try {
    message = JSON.parse(line);
  } catch {
    return onNonsense?.(line);
  }
  try {
    onMessage(message);
  } catch (error) {
    // Nested too deeply for anyone to pass on, for example: the other messages still count.
    console.error(error);
  }
}
