import { decodedPath, fileUrlToPath } from '@varnok/shell/files/file-paths';

function isRootedPath(text: string): boolean {
  return /^(?:[a-z]:[\\/]|\/)/i.test(text);
}

/** The file on this computer that a link of an agent names, if it names one. */
export function resolveLinkPath(target: string, folder: string | undefined): string | undefined {
  // Before it is decoded: a name may have such signs, too.
  const path = targetPath(withoutPosition(target)) ?? '';
  if (path === '') return undefined;
  if (isNetworkPath(path)) return folder && liesInside(path, folder) ? path : undefined;
  if (isRootedPath(path)) return path;
  return folder ? joinPath(folder, path) : undefined;
}

function targetPath(target: string): string | undefined {
  if (/^file:/i.test(target)) return fileUrlToPath(target);
  const path = decodedPath(target) ?? target;
  return /^[a-z][a-z0-9+.-]*:/i.test(target) && !isRootedPath(path) ? undefined : path;
}

/** "#L10-L20", and ":12:5" behind an extension. */
const LINES = /#L?(\d+)(?:-L?\d+)?$/i;
const POSITION = /(?<=\.[^./\\:]+):(\d+)(?::\d+)?$/;
/** "#set-up" behind an extension. Folders may be called "C#". */
const HEADING = /(?<=\.[^./\\#]+)#[^./\\]*$/;
/** "?raw", behind an extension too. */
const QUERY = /(?<=\.\w+)\?.*$/s;

function withoutPosition(path: string): string {
  return path.replace(LINES, '').replace(HEADING, '').replace(POSITION, '').replace(QUERY, '');
}

/** The first line that a link to a file names, counted from 1. */
export function linkLine(target: string): number | undefined {
  const [, line] = LINES.exec(target) ?? POSITION.exec(target) ?? [];
  return line === undefined ? undefined : Number(line);
}

/** What `varnok:open-file` takes for a link to this file. */
export function linkedPlace(path: string, target: string): string | { path: string; line: number } {
  const line = linkLine(target);
  return line === undefined ? path : { path, line };
}

/** Opening such a path would sign in to another computer. */
function isNetworkPath(path: string): boolean {
  return /^[\\/]{2}/.test(path);
}

function liesInside(path: string, folder: string): boolean {
  const [inner, outer] = [path, folder].map((text) => text.replaceAll('\\', '/').replace(/\/+$/, '').toLowerCase());
  return inner?.startsWith(`${outer}/`) === true && !inner.split('/').includes('..');
}

function joinPath(folder: string, path: string): string {
  const separator = folder.includes('\\') ? '\\' : '/';
  const parts = folder.replace(/[\\/]+$/, '').split(/[\\/]/);
  for (const part of path.split(/[\\/]/)) {
    if (part === '..') parts.pop();
    else if (part !== '' && part !== '.') parts.push(part);
  }
  return parts.join(separator);
}
