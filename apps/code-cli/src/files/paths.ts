import { realpathSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import { errorCode } from '@varnok/common/error-code';
import { isInside } from '@varnok/common/is-inside';

/** How a file is named to model and user. */
export function shownPath(directory: string, path: string): string {
  // Tools know files by the path behind links, and the project may have been opened through one.
  const root = isInside(directory, path) ? directory : realFolder(directory);
  const inside = relative(root, path);
  return inside && isInside(root, path) ? inside.replaceAll(sep, '/') : path;
}

function realFolder(directory: string): string {
  try {
    return realpathSync(directory);
  } catch {
    return directory;
  }
}

/** The path with all links resolved, also when its last parts don't exist yet. */
export async function behindLinks(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    const code = errorCode(error);
    if (code !== 'ENOENT' || dirname(path) === path) return path;
    return join(await behindLinks(dirname(path)), basename(path));
  }
}
