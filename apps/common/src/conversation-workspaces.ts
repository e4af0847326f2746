import { lstat, mkdir, mkdtemp } from 'node:fs/promises';
import { join, relative } from 'node:path';
import type { CodePaths } from './code-paths';

/** Private working folders of conversations that belong to no project. */
export interface ConversationWorkspaces {
  /** Folder of the conversation that is not sent yet. */
  readonly draft: string;
  /** The draft folder or a conversation's own. */
  isInternal(directory: string): boolean;
  /** A conversation's own folder, judged by its path alone. */
  isWorkspace(directory: string): boolean;
  /** Makes sure that the draft folder exists, and answers it. */
  prepareDraft(): Promise<string>;
  /** Makes the folder of a new conversation. */
  create(): Promise<string>;
  /** Is there such a folder, and is it none that a link leads to? */
  exists(directory: string): Promise<boolean>;
}

const GROUP_AND_OTHERS = 0o077;

export function conversationWorkspaces({ data, cache }: Pick<CodePaths, 'data' | 'cache'>): ConversationWorkspaces {
  const root = join(data, 'conversations');
  const draft = join(cache, 'conversation-draft');
  const isWorkspace = (directory: string) => /^session-[A-Za-z0-9]{6}$/.test(relative(root, directory));
  return {
    draft,
    isWorkspace,
    isInternal: (directory) => relative(draft, directory) === '' || isWorkspace(directory),
    prepareDraft: () => ensurePrivate(draft),
    create: async () => mkdtemp(join(await ensurePrivate(root), 'session-')),
    async exists(directory) {
      if (!isWorkspace(directory)) return false;
      const stats = await lstat(directory).catch(() => undefined);
      return stats?.isDirectory() ?? false;
    },
  };
}

async function ensurePrivate(folder: string): Promise<string> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const stats = await lstat(folder);
  const open = process.platform !== 'win32' && (stats.mode & GROUP_AND_OTHERS) !== 0;
  if (!stats.isDirectory() || open) throw new Error('Conversations require private working directories.');
  return folder;
}

/** Is the folder a worktree that Code made for a session, or inside one? */
export function isManagedWorktree(data: string, directory: string): boolean {
  return /^run-[0-9a-f-]{36}(?:$|[\\/])/.test(relative(join(data, 'worktrees'), directory));
}
