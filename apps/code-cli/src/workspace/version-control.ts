import { folder, type MethodGroup, method } from '../host/method';
import { git } from '../sessions/git';

/** The branch a folder is on; the commit when it is on none. */
async function currentBranch(directory: string): Promise<string> {
  const ask = async (...args: string[]) => (await git(args, { cwd: directory })).toString('utf8').trim();
  const branch = await ask('symbolic-ref', '--short', '-q', 'HEAD').catch(() => '');
  if (branch) return branch;
  return ask('rev-parse', '--short', 'HEAD').catch(() => {
    throw new Error('This folder belongs to no Git repository.');
  });
}

/** Whether a worktree of the last commit would hold this folder. */
export function isCommitted(directory: string): Promise<boolean> {
  return git(['rev-parse', '-q', '--verify', 'HEAD:./'], { cwd: directory }).then(
    () => true,
    () => false,
  );
}

export const versionControlMethods: MethodGroup = {
  'vcs.branch': method(folder, ({ directory }) => currentBranch(directory)),
};
