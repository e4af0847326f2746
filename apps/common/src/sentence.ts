import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { errorCode } from './error-code';

/** The last one comes when a database is opened: its shared memory is a file too. */
const FULL = ['ENOSPC', 'SQLITE_FULL', 'SQLITE_IOERR_SHMSIZE'];
/** Whether a file or a database had no room. */
export const isDiskFull = (error: unknown) => FULL.includes(errorCode(error) ?? '');

/** What the user reads about a failure; the system's own texts name functions and codes. */
export function sentence(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  if ('syscall' in error && error.syscall === 'uv_os_homedir') {
    return 'Varnok can’t find your home folder. Set HOME to its path, then try again.';
  }
  const code = errorCode(error);
  if (isDiskFull(error)) return 'The disk is full. Free some space, then try again.';
  if (code === 'EACCES' || code === 'EPERM' || code === 'EROFS') {
    const place = 'path' in error && typeof error.path === 'string' ? existing(error.path) : 'this place';
    return `Varnok has no permission for ${place}. Change its permissions, then try again.`;
  }
  return error.message;
}

/** What can't be made is refused by the folder it would lie in. */
function existing(path: string): string {
  const folder = dirname(path);
  return existsSync(path) || folder === path ? path : existing(folder);
}

/** Ends a program that can't start. */
export function giveUp(error: unknown): never {
  // Errors of the system and plain ones are for the user; the others are mistakes, and show where they were made.
  const isMistake = error instanceof Error && !['Error', 'SystemError'].includes(error.name);
  console.error(isMistake ? error : sentence(error));
  process.exit(1);
}
