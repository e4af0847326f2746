import { readdir, readFile, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { errorCode } from '@varnok/common/error-code';
import { isInside } from '@varnok/common/is-inside';
import { messageOf } from '@varnok/desktop/shared/values';
import { statsOf } from '../files/modes';
import { behindLinks } from '../files/paths';
import { attachedPaths } from '../sessions/attachments';
import { type ToolCall, ToolError } from './tool';

/**
 * The file a tool means, once it may be touched: anything in the session's
 * folder, and for reading the user's attachments too. Everything else needs
 * permission. Links are followed before that is judged, and the answer is the
 * path behind them. Deleted is a link itself, not what it leads to.
 */
export async function reachFile(
  given: unknown,
  purpose: 'read' | 'change' | 'delete',
  call: ToolCall,
): Promise<string> {
  if (typeof given !== 'string' || !given.trim()) throw new ToolError('Give the `path` of a file.');
  const exact = absolutePath(given, call.session.directory);
  const path = statsOf(exact)
    ? exact
    : await pathOnDisk(absolutePath(given.trim(), call.session.directory), purpose === 'read');
  const place =
    purpose === 'delete' ? behindLinks(dirname(path)).then((above) => join(above, basename(path))) : behindLinks(path);
  const [target, root] = await Promise.all([place, behindLinks(call.session.directory)]);
  if (isInside(root, target)) {
    // A hook or setting planted there would run without anyone's leave.
    if (purpose !== 'read' && relative(root, target).toLowerCase().split(sep).includes('.git')) {
      throw new ToolError('Git’s own files are changed with git commands only.');
    }
    return target;
  }
  if (purpose === 'read' && (await isReadable(target, call))) return target;
  // The very path: that is what the user reads, and may allow for good.
  await call.allow({ action: 'external_directory', resources: [target] });
  return target;
}

async function isReadable(target: string, { host, session }: ToolCall): Promise<boolean> {
  const folders = host.providers.flatMap((provider) => provider.readable?.({ host, session }) ?? []);
  for (const path of [...attachedPaths(session.visible()), ...folders]) {
    if (isInside(await behindLinks(path), target)) return true;
  }
  return false;
}

/** A small text file of the project itself; empty when there is none, or when a link leads elsewhere. */
export async function projectText(directory: string, name: string, maxBytes: number): Promise<string> {
  try {
    const [path, root] = await Promise.all([realpath(join(directory, name)), realpath(directory)]);
    const stats = await stat(path);
    return isInside(root, path) && stats.isFile() && stats.size <= maxBytes ? await readFile(path, 'utf8') : '';
  } catch {
    return '';
  }
}

function absolutePath(given: string, directory: string): string {
  if (given.startsWith('file://')) return fileURLToPath(given);
  if (given === '~' || given.startsWith('~/')) return join(homedir(), given.slice(1));
  return resolve(directory, given);
}

/**
 * The path of a file that looks the same when there is none of this very name. An "ü" may be a "u" with two dots on
 * disk, and a blank one of several kinds, but models write the usual ones. Blanks may be what a new file is to differ in.
 */
async function pathOnDisk(path: string, anyBlank: boolean): Promise<string> {
  if (dirname(path) === path || statsOf(path)) return path;
  const folder = await pathOnDisk(dirname(path), anyBlank);
  const looks = (name: string) => (anyBlank ? name.replace(/\s/g, ' ') : name).normalize();
  const wanted = basename(path);
  const alike = (await readdir(folder).catch(() => [])).filter((name) => looks(name) === looks(wanted));
  return join(folder, alike.length === 1 && alike[0] ? alike[0] : wanted);
}

/** A file system failure in words that say what to do. */
export function fileError(error: unknown, path: string): ToolError {
  if (error instanceof ToolError) return error;
  const code = errorCode(error);
  const known: Record<string, string> = {
    ENOENT: `${path} doesn’t exist. List the folder to find the right name.`,
    EACCES: `${path} can’t be opened: this user has no permission for it.`,
    EPERM: `${path} can’t be opened: this user has no permission for it.`,
    EISDIR: `${path} is a folder.`,
    ENOTDIR: `A part of ${path} is a file, not a folder.`,
    ENOSPC: `The disk is full; ${path} was not changed. The user has to free some space.`,
    EROFS: `${path} is on a disk that can only be read.`,
  };
  return new ToolError(known[code ?? ''] ?? `${path}: ${messageOf(error)}`);
}
