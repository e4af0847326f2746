import { stat } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import type { CodePaths } from '@varnok/common/code-paths';
import { conversationWorkspaces, isManagedWorktree } from '@varnok/common/conversation-workspaces';
import type { ApplicationHost, MainWindow } from '../host/application-host';
import { isRecord } from '../shared/values';
import type { CodeHosts } from './code-hosts';

export interface FoldersOptions {
  /** Folders the user has opened, kept in the settings file. */
  settings: {
    projects(): string[];
    hiddenProjects(): string[];
    rememberProject(folder: string): void;
    hideProject(folder: string): void;
  };
  paths: CodePaths;
  code: Pick<CodeHosts, 'call'>;
  host: {
    app: { readonly packaged: boolean };
    dialogs: Pick<ApplicationHost['dialogs'], 'choose'>;
    desktop: Pick<ApplicationHost['desktop'], 'openPath'>;
  };
  /** The main window while it lives. */
  window: () => MainWindow | undefined;
}
/** Which folders Code works in, and the folder channels of the page. */
export interface Folders {
  /** May the page name this folder? */
  allowedFolder(folder: unknown): folder is string;
  /** All allowed folders. */
  allowed(): string[];
  /** Allows a folder that the Code host has handed out; a worktree comes with its project. */
  register(folder: string, project?: string): void;
  /** The project that a worktree belongs to; any other folder itself. */
  projectOf(folder: string): string;

  projects(): Promise<string[]>;
  knownProjects(): Promise<string[]>;
  pickFolder(): Promise<string | undefined>;
  pickSkill(kind: unknown): Promise<string | undefined>;
  addFolder(folder: unknown): string;
  removeProject(folder: unknown): void;
  reveal(folder: unknown): Promise<void>;
}

export function createFolders({ settings, paths, code, host, window }: FoldersOptions): Folders {
  const workspaces = conversationWorkspaces(paths);
  /** Keys of the Code host's own projects, and of the folders it made for conversations. */
  let known = new Set<string>();
  const conversations = new Set<string>();
  /** Projects by the keys of their worktrees. */
  const projectsOfWorktrees = new Map<string, string>();

  const isPrivate = (folder: string) => workspaces.isInternal(folder) || isManagedWorktree(paths.data, folder);
  const keysOf = (folders: readonly string[]) => new Set(folders.map((folder) => folderKey(folder)));

  function allowedFolder(folder: unknown): folder is string {
    if (typeof folder !== 'string') return false;
    const key = folderKey(folder);
    return known.has(key) || conversations.has(key) || keysOf(settings.projects()).has(key);
  }

  function remember(folder: string): string {
    const resolved = resolve(folder);
    settings.rememberProject(resolved);
    return resolved;
  }

  return {
    allowedFolder,
    allowed: () => [...settings.projects(), ...known, ...conversations],
    register(folder, project) {
      conversations.add(folderKey(folder));
      if (project) projectsOfWorktrees.set(folderKey(folder), project);
    },
    projectOf: (folder) => projectsOfWorktrees.get(folderKey(folder)) ?? folder,

    async projects() {
      const folders = settings.projects();
      const exist = await Promise.all(folders.map(isFolder));
      return folders.filter((folder, i) => exist[i] && !isPrivate(folder));
    },
    async knownProjects() {
      const folders = readFolders(await code.call('projects.known')).map(({ directory }) => directory);
      known = keysOf(folders);
      const listed = keysOf([...settings.projects(), ...settings.hiddenProjects()]);
      return folders.filter((folder) => !listed.has(folderKey(folder)));
    },
    async pickFolder() {
      const owner = window();
      const chosen = owner && (await host.dialogs.choose(owner, { kind: 'folder', title: 'Open folder' }));
      if (!chosen) return undefined;
      if (isPrivate(chosen)) throw new Error('Open this workspace from Conversations.');
      return remember(chosen);
    },
    async pickSkill(kind) {
      const owner = window();
      if (!owner) return undefined;
      const title = 'Import skill';
      if (kind !== 'zip') return host.dialogs.choose(owner, { kind: 'folder', title });
      return host.dialogs.choose(owner, {
        kind: 'file',
        title,
        filter: { name: 'Skill archive', extensions: ['zip'] },
      });
    },
    addFolder(folder) {
      if (host.app.packaged || typeof folder !== 'string' || !isAbsolute(folder)) throw new Error('Not available');
      return remember(folder);
    },
    removeProject(folder) {
      if (typeof folder === 'string' && isAbsolute(folder)) settings.hideProject(folder);
    },
    async reveal(folder) {
      if (!allowedFolder(folder)) throw new Error('Unknown folder');
      await host.desktop.openPath(resolve(folder));
    },
  };
}

/** One text for each folder or file, to compare by. */
export function folderKey(path: string, platform: NodeJS.Platform = process.platform): string {
  const resolved = resolve(path);
  return platform === 'win32' ? resolved.toLowerCase() : resolved;
}

/** A folder as the Code host names it; of a worktree also its project. */
export interface NamedFolder {
  directory: string;
  project?: string;
}

export function readFolder(row: unknown): NamedFolder | undefined {
  const { directory, project } = isRecord(row) ? row : {};
  if (typeof directory !== 'string' || !isAbsolute(directory)) return undefined;
  return typeof project === 'string' && isAbsolute(project) ? { directory, project } : { directory };
}

/** The folders that the rows of an answer name. */
export function readFolders(rows: unknown): NamedFolder[] {
  return Array.isArray(rows) ? rows.flatMap((row) => readFolder(row) ?? []) : [];
}

async function isFolder(path: string): Promise<boolean> {
  const stats = await stat(path).catch(() => undefined);
  return stats?.isDirectory() ?? false;
}
