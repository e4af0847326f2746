import type { CodePaths } from '@varnok/code-cli/shared/code-paths';
import type { ApplicationHost, MainWindow } from '../host/application-host';
import type { CodeHosts } from './event-routing';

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
  host: Pick<ApplicationHost, 'dialogs' | 'desktop'> & { app: { readonly packaged: boolean } };
  /** The main window while it lives. */
  window(): MainWindow | undefined;
}
/** Which folders Code works in, and the folder channels of the page. */
export interface Folders {
  /** May the page name this folder? */
  allowedFolder(folder: unknown): folder is string;
  /** All allowed folders. */
  allowed(): string[];
  /** Allows a folder that the Code host has handed out. */
  register(folder: string): void;

  projects(): Promise<string[]>;
  knownProjects(): Promise<string[]>;
  pickFolder(): Promise<string | undefined>;
  pickSkill(kind: unknown): Promise<string | undefined>;
  addFolder(folder: unknown): string;
  removeProject(folder: unknown): void;
  reveal(folder: unknown): Promise<void>;
}

export function createFolders(_options: FoldersOptions): Folders {
  throw new Error('Not available');
}

/** One text for each folder or file, to compare by. */
export function folderKey(_path: string, _platform: NodeJS.Platform = process.platform): string {
  throw new Error('Not available');
}
