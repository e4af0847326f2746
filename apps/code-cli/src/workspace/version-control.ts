/*
 * Answers with a folder's branch, or with the short commit hash when HEAD is detached. The branch
 * is asked first, by `symbolic-ref`, which also works in a new repository that has no commit yet.
 */
import { git } from '../files/git';
import { folder, type MethodGroup, method } from '../host/method';

/** The branch a folder is on; the commit when it is on none. */
async function currentBranch(directory: string): Promise<string> {
  const ask = async (...args: string[]) => (await git(args, { cwd: directory })).toString('utf8').trim();
  const branch = await ask('symbolic-ref', '--short', '-q', 'HEAD').catch(() => '');
  if (branch) return branch;
  return ask('rev-parse', '--short', 'HEAD').catch(() => {
    throw new Error('This folder belongs to no Git repository.');
  });
}

export const versionControlMethods = {
  'vcs.branch': method(folder, ({ directory }) => currentBranch(directory)),
} satisfies MethodGroup;
