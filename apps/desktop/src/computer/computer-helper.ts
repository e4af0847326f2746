import { existsSync } from 'node:fs';
import { startJsonLines } from '../json-lines-process';
import { createPendingCalls } from '../pending-calls';
import { isRecord } from '../shared/values';
import { HELPER_MISSING, type WindowsHelper } from '../windows-helper';

/** The helper works on windows that may hang, and says nothing then. */
const ANSWER_MS = 6000;

/** The Windows helper, for the length of one task. */
export interface ComputerHelper {
  /** Fails with the helper's own words. */
  call(action: string, parameters?: object): Promise<unknown>;
  /** Kills it; what it had still to answer fails with the error. */
  close(error?: Error): void;
}

/** Silence and lines that nobody can read end it: nobody knows then what it does to the window. */
export function startComputerHelper({ path, exclude }: WindowsHelper, ended: () => void): ComputerHelper {
  if (!existsSync(path)) throw new Error(HELPER_MISSING);
  const calls = createPendingCalls();
  let closed = false;
  const close = (error = new Error('Computer was stopped.')) => {
    if (closed) return;
    closed = true;
    child.kill();
    calls.fail(error);
    ended();
  };
  const child = startJsonLines({
    command: path,
    args: ['--computer', ...exclude],
    onMessage(message) {
      if (!isRecord(message)) return;
      const { id, error, result } = message;
      if (typeof error === 'string') calls.reject(id, error);
      else calls.resolve(id, result);
    },
    onNonsense: () => close(new Error('Computer returned an invalid response.')),
    onEnd: close,
  });
  return {
    async call(action, parameters) {
      if (closed) throw new Error('Computer is closed.');
      const timer = setTimeout(() => close(new Error('The selected app did not respond in time.')), ANSWER_MS);
      try {
        return await calls.call((id) => child.send({ ...parameters, id, action }));
      } finally {
        clearTimeout(timer);
      }
    },
    close,
  };
}
