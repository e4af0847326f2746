import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { isInside } from '@varnok/common/is-inside';
import { behindLinks } from '../files/paths';

/** Git tells in a worktree where the user's own checkout is. */
const ASKS_GIT = /\bworktree list\b|--git-common-dir\b/;

/** Of quotes in the middle of a word a shell makes one word. */
const WORDS = /(?:"[^"]*"|'[^']*'|[^\s;&|()<>"'`])+/g;

/** Whether a command that runs in `cwd` names a folder, or something in it, by whichever path. */
export async function namesFolder(folder: string, command: string, cwd: string): Promise<boolean> {
  if (command.includes(folder) || ASKS_GIT.test(command)) return true;
  const target = await behindLinks(folder);
  const values = new Map(Object.entries(process.env));
  const filledIn = (text: string) =>
    text
      .replace(/^~(?=\/|$)/, homedir())
      .replace(/\$(?:(\w+)|\{(\w+)\})/g, (whole, name, inBraces) => values.get(name ?? inBraces) ?? whole);
  let here = cwd;
  let previous = '';
  for (const [written] of command.matchAll(WORDS)) {
    const word = written.replace(/["']/g, '');
    const [, name = '', value = word] = /^([\w-]+)=(.*)/s.exec(word) ?? [];
    const given = filledIn(value);
    values.set(name, given);
    const path = resolve(here, given);
    if (!isInside(cwd, path) && isInside(target, await behindLinks(path))) return true;
    // A command for another shell.
    if (/\s/.test(word) && (await namesFolder(folder, given, here))) return true;
    if (previous === 'cd' || previous === 'pushd') here = path;
    previous = word;
  }
  return false;
}
