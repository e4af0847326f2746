import { randomUUID } from 'node:crypto';
import { access, mkdir, readdir, realpath, rm } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { isInside } from '@varnok/common/is-inside';
import type { AttachedFile, SkillRef } from '@varnok/desktop/shared/session-records';
import { messageOf } from '@varnok/desktop/shared/values';
import * as v from 'valibot';
import { findRepository, git, gitInTree, isCommitted, type Repository } from '../files/git';
import { type CodeHost, perHost } from '../host/code-host';
import { mustBeFolder } from '../host/folders';
import { attachedFile, directory, list, type MethodGroup, method, optional, skillRef } from '../host/method';
import type { Session } from '../sessions/session';
import type { ToolProvider } from '../tools/tool';

/*
 * Checkouts of a project's last commit in which a task can run beside another
 * one. They hang on no branch, and of the user's repository only the list of its
 * worktrees changes.
 */

/** Large repositories take their time to be written out. */
const CHECKOUT_MS = 10 * 60_000;

interface Moved {
  directory: string;
  project: string;
  files: AttachedFile[];
  skills: SkillRef[];
}

interface Request {
  directory: string;
  session?: string;
  files: AttachedFile[];
  skills: SkillRef[];
}

/** Worktrees handed out in this run, which a session may still move to. */
const handedOut = perHost(() => new Set<string>());

async function moveToWorktree(host: CodeHost, { directory, session: id, files, skills }: Request): Promise<Moved> {
  await mustBeFolder(directory);
  const session = id ? await host.sessions.open(id) : undefined;
  mustRest(session);
  const repository = await findRepository(directory);
  if (!repository) throw new Error('A worktree needs a Git repository, and this folder belongs to none.');
  if (!(await isCommitted(directory))) {
    throw new Error('A worktree starts from the last commit, and this folder is in none. Commit it first.');
  }
  const folder = join(host.paths.data, 'worktrees', `run-${randomUUID()}`);
  handedOut(host).add(folder);
  // The user may prepare the next conversation during a long checkout.
  const draft = session ? undefined : host.folders.takeDraft(directory);
  try {
    await checkOut(repository, folder, join(host.paths.cache, 'no-hooks'));
  } catch (error) {
    if (draft) host.folders.changeDraft(directory, draft);
    throw error;
  }
  void removeUnused(host).catch(() => {});

  const target = join(folder, relative(repository.top, await realpath(directory)));
  const project = host.folders.projectOf(directory);
  // A message that waited may have begun during a long checkout.
  mustRest(session);
  host.folders.useWorktree(target, project, session);
  if (draft) host.folders.changeDraft(target, draft);
  /** Where a path of the project lies in the worktree; what isn't committed stays where it is. */
  const moved = async (path: string) => {
    const real = await realpath(path).catch(() => path);
    const copy = join(folder, relative(repository.top, real));
    const there = isInside(repository.top, real) && (await exists(copy));
    return there ? copy : path;
  };
  return {
    directory: target,
    project,
    files: await Promise.all(
      files.map(async (file) => {
        const path = filePath(file.uri);
        return path === undefined ? file : { ...file, uri: pathToFileURL(await moved(path)).href };
      }),
    ),
    skills: await Promise.all(
      skills.map(async (skill) => (skill.path ? { ...skill, path: await moved(skill.path) } : skill)),
    ),
  };
}

function mustRest(session: Session | undefined): void {
  if (session?.live.working) throw new Error('Stop the task first, then run it in a worktree.');
}

async function checkOut({ top }: Repository, folder: string, noHooks: string): Promise<void> {
  await mkdir(join(folder, '..'), { recursive: true, mode: 0o700 });
  try {
    // Hooks are the user's, for checkouts of their own.
    const own = ['-c', `core.hooksPath=${noHooks}`];
    await git([...own, 'worktree', 'add', '--no-checkout', '--detach', '--quiet', folder, 'HEAD'], { cwd: top });
    // Settings may hold for worktrees alone, and name filters there.
    const fill = [...own, 'reset', '--hard', '--quiet', '--no-recurse-submodules'];
    await gitInTree(fill, { cwd: folder, timeoutMs: CHECKOUT_MS });
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    await git(['worktree', 'prune'], { cwd: top }).catch(() => {});
    throw new Error(`The worktree couldn’t be made: ${messageOf(error)}`, {
      cause: error,
    });
  }
}

/** Removes worktrees whose sessions were deleted, unless that would lose work. */
async function removeUnused(host: CodeHost): Promise<void> {
  const root = join(host.paths.data, 'worktrees');
  const used = host.sessions.summaries().map((row) => row.directory);
  for (const name of await readdir(root)) {
    const folder = join(root, name);
    if (handedOut(host).has(folder) || used.some((each) => isInside(folder, each))) continue;
    // One that git refuses to judge or to remove, as with submodules, keeps no other.
    await removeWithoutLoss(folder).catch(() => {});
  }
}

async function removeWithoutLoss(folder: string): Promise<void> {
  const repository = await findRepository(folder);
  if (!repository || repository.top !== (await realpath(folder))) return;
  const ask = async (...args: string[]) => (await gitInTree(args, { cwd: folder })).toString('utf8').trim();
  // The user's settings may hide new files, and git would then remove them too.
  const changes = await ask('status', '--porcelain', '--untracked-files=normal');
  const kept = await ask('for-each-ref', '--contains', 'HEAD', '--count=1');
  if (!changes && kept) await gitInTree(['worktree', 'remove', folder], { cwd: repository.common }, folder);
}

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

function filePath(uri: string | undefined): string | undefined {
  try {
    return uri?.startsWith('file:') ? fileURLToPath(uri) : undefined;
  } catch {
    return undefined;
  }
}

export const worktreeMethods = {
  'project.worktree': method(
    v.object({ directory, session: optional(v.string()), files: list(attachedFile), skills: list(skillRef) }),
    (params, host) => moveToWorktree(host, params),
  ),
} satisfies MethodGroup;

/** A file the user names may be read, also when only the project has it and not the worktree. */
export const namedFiles: ToolProvider = {
  readable: ({ session }) =>
    session
      .visible()
      .flatMap((message) => (message.type === 'user' ? (message.files ?? []) : []))
      .flatMap(({ uri }) => filePath(uri) ?? []),
};
