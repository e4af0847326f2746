import { readFile } from 'node:fs/promises';
import { devNull } from 'node:os';
import { join } from 'node:path';
import { inGroups } from '@varnok/common/in-groups';
import { isCheckoutOf, withChange } from './commits-of-others';
import { readContent } from './file-content';
import { git, keptByGit, type Repository } from './git';

/* Work of the user's that Git has put aside, each time in a commit of its own. */

/** What a rebase or a merge that has come to a halt brings back at its end. */
const AUTOMATIC = ['rebase-merge/autostash', 'rebase-apply/autostash', 'MERGE_AUTOSTASH'];

const read = (path: string) => readFile(path, 'utf8').catch(() => '');

/** The commits on the list of stashes. */
export async function listedStashes({ common }: Repository): Promise<string[]> {
  const log = await read(join(common, 'logs/refs/stash'));
  return [...log.matchAll(/^\w+ (\w+) /gm)].map(([, stash = '']) => stash);
}

/** The commits of all that is put aside now. */
export async function stashesIn(repository: Repository): Promise<string[]> {
  const automatic = await Promise.all(AUTOMATIC.map((name) => read(join(repository.folder, name))));
  return [...(await listedStashes(repository)), ...automatic.flatMap((text) => /^\w+/.exec(text) ?? [])];
}

/** Whether the files have all that a stash holds. */
export async function isInFiles({ top }: Repository, stash: string): Promise<boolean> {
  const namesIn = async (...between: string[]) => {
    const options = ['-r', '-z', '--root', '--no-commit-id', '--no-renames', '--name-only'];
    return (await git(['diff-tree', ...options, ...between], { cwd: top }))
      .toString('utf8')
      .split('\0')
      .filter(Boolean);
  };
  // New files have a commit of their own, if there were any.
  const names = [...(await namesIn(`${stash}^`, stash)), ...(await namesIn(`${stash}^3`).catch(() => []))];
  const found = await inGroups(names, 16, async (name) => {
    const file = (await readContent(join(top, name)).catch(() => undefined))?.content;
    const old = await keptByGit(top, `${stash}^:${name}`);
    const now = (await keptByGit(top, `${stash}:${name}`)) ?? (await keptByGit(top, `${stash}^3:${name}`));
    // What is there can be taken back, and is there again once it is made anew.
    const without = withChange(file, now, old);
    return without !== file && isCheckoutOf(file, withChange(without, old, now));
  });
  return !found.includes(false);
}

/** Puts a stash on the list again, and answers its name there. */
export async function stashAgain({ top }: Repository, stash: string): Promise<string> {
  const commit = (await git(['cat-file', 'commit', stash], { cwd: top })).toString('utf8');
  const name = commit.slice(commit.indexOf('\n\n')).trim();
  // A repository that came from elsewhere may have hooks.
  await git(['-c', `core.hooksPath=${devNull}`, 'stash', 'store', '-m', name, stash], { cwd: top });
  return name;
}
