import { appendFileSync } from 'node:fs';

/**
 * Adds time-stamped lines to a file. Written at once, so that the last words before
 * quitting are kept; a log that can't be written never stops what it tells of.
 */
export function createLog(file: string): (line: string) => void {
  return (line) => appendLine(file, `${new Date().toISOString()} ${line}`);
}

export function appendLine(file: string, line: string): void {
  try {
    appendFileSync(file, `${line}\n`);
  } catch {
    // A full disk or a missing folder: the line is lost.
  }
}
