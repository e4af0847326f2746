import type { FileContent } from './file-content';
import type { FolderMode } from './modes';

/* What it takes to remember a folder, of whichever kind. */

export interface ChangedFile {
  path: string;
  /** Null for no file. Undefined when nobody knows how it was: then it has to stay as it is. */
  before: FileContent | null | undefined;
  /** When what lies there now was written, in milliseconds since 1970. */
  written?: number;
  /** The folders that may have gone with it. */
  folders?: FolderMode[];
  /** Git ignores it, so it may hold secrets. */
  ignored?: true;
}

/** How a folder was, for `changesSince`. */
export interface FolderMark {
  directory: string;
  /** Milliseconds since 1970. */
  from: number;
  /** Repositories inside it, which are remembered by themselves. */
  inner: string[];
  /** Files too large to be remembered: a list of their paths, by its hash. */
  large?: string;
  /** Who could use its files and folders: a list, by its hash. */
  modes?: string;
  /** In a repository: its files as a tree of Git, its head, the file with the head's log and the last line in it. */
  tree?: string;
  /** What Git ignored: a list, by its hash, and where the single files among it are kept. */
  ignored?: string;
  settings?: string;
  /** What was staged: a list, by its hash. */
  staged?: string;
  head?: string;
  log?: string;
  lastLog?: string;
  /** The commit that is being merged, and those in which the user's stashes lie. */
  merge?: string;
  stashes?: string[];
  /** Of these, the ones that commands of the same session made: what comes out of them is theirs. */
  ownStashes?: readonly string[];
  /** Elsewhere: the list of copies, by its hash. */
  copies?: string;
}

/** What lies in a folder, but isn't remembered with it: repositories inside it, and files that are too large. */
export interface Apart {
  inner: string[];
  large: string[];
}

export const asUnknown = ({ inner, large }: Apart): ChangedFile[] =>
  [...inner, ...large].map((path) => ({ path, before: undefined }));

/** How one kind of folder is remembered, and compared with how it was. */
export interface Memory {
  remember: () => Promise<Omit<FolderMark, 'from' | 'directory'> | undefined>;
  changes: (mark: FolderMark) => Promise<ChangedFile[] | undefined>;
  /** What Git ignores now. */
  ignored?: () => Promise<string[]>;
}

/** More changed files than this is an installation or another checkout, not an edit. */
export const MAX_CHANGED = 1000;

/** Larger files are left out: copying them would hold up every command. */
export const MAX_FILE_BYTES = 5 * 1024 * 1024;
/** A smaller one may grow so far. */
export const MAX_GROWN_BYTES = 100 * 1024 * 1024;
