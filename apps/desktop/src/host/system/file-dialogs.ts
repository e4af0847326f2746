import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, extname, isAbsolute, join, parse, resolve } from 'node:path';
import type { FileChoice } from '../application-host';
import type { CallWorld } from '../window/call-hidden-world';

/** What the dialog in the page is told once. */
export interface FileDialogOptions {
  kind: FileChoice['kind'];
  multiple?: boolean;
  title: string;
  /** Name of the only files that can be chosen. */
  filter?: string;
  places: { name: string; path: string }[];
}
/** One folder, as the dialog shows it. */
export interface FolderView {
  path: string;
  /** Absent at the top. */
  parent?: string;
  entries: { name: string; path: string; folder: boolean }[];
  /** Why the last step led nowhere. */
  problem?: string;
}
/** What the user does; a path may be typed. */
export type FileStep =
  | { kind: 'open'; path: string }
  /** `also` are files chosen together with it. */
  | { kind: 'choose'; path: string; also?: string[] }
  | { kind: 'make-folder'; name: string }
  | { kind: 'cancel' };

/** Lets the user choose a folder, a file or several, beginning in `start`; absolute paths, none when cancelled. */
export async function chooseFiles(call: CallWorld, choice: FileChoice, start: string): Promise<string[]> {
  const accepts = (name: string) =>
    !choice.filter || choice.filter.extensions.includes(extname(name).slice(1).toLowerCase());
  const title = choice.title ?? (choice.kind === 'folder' ? 'Open folder' : 'Open file');
  const { kind, multiple } = choice;
  await call('openFileDialog', { kind, multiple, title, filter: choice.filter?.name, places: await places() });
  try {
    let view = await readFolder(start, choice.kind, accepts).catch(() => readFolder(homedir(), choice.kind, accepts));
    for (;;) {
      const step = await call('fileStep', view);
      if (step.kind === 'cancel') return [];
      const { path } = view;
      try {
        const target = step.kind === 'make-folder' ? await makeFolder(path, step.name) : typedPath(path, step.path);
        const folder = (await stat(target)).isDirectory();
        const also = step.kind === 'choose' && multiple ? (step.also ?? []) : [];
        if (!folder && kind === 'file' && accepts(target)) return [target, ...also];
        if (!folder) throw new Error(`Choose a ${wanted(choice)}`);
        if (step.kind === 'choose' && kind === 'folder') return [target];
        view = await readFolder(target, choice.kind, accepts);
      } catch (error) {
        view = { ...view, problem: reason(error) };
      }
    }
  } finally {
    // The page may have gone, and the dialog with it.
    await call('closeFileDialog').catch(() => undefined);
  }
}

/** "PNG, JPG or WEBP file" */
function wanted({ kind, filter }: FileChoice): string {
  const types = filter?.extensions.map((extension) => extension.toUpperCase()) ?? [];
  return [new Intl.ListFormat('en-GB', { type: 'disjunction' }).format(types), kind].join(' ').trim();
}

/** Paths may begin with "~" or be relative to the folder that is shown. */
function typedPath(shown: string, typed: string): string {
  // Names may end in a blank.
  const path = typed.trimStart();
  if (path === '~' || path.startsWith('~/')) return join(homedir(), path.slice(1));
  return isAbsolute(path) ? resolve(path) : resolve(shown, path);
}

async function makeFolder(parent: string, name: string): Promise<string> {
  const path = join(parent, name.trim());
  if (dirname(path) !== parent || path === parent) throw new Error('Choose another name');
  await mkdir(path);
  return path;
}

async function readFolder(
  path: string,
  kind: FileChoice['kind'],
  accepts: (name: string) => boolean,
): Promise<FolderView> {
  const names = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });
  const found = await readdir(path, { withFileTypes: true });
  const entries = await Promise.all(
    found.map(async (entry) => {
      const full = join(path, entry.name);
      const folder = entry.isSymbolicLink() ? await isFolder(full) : entry.isDirectory();
      return { name: entry.name, path: full, folder };
    }),
  );
  return {
    path,
    parent: path === parse(path).root ? undefined : dirname(path),
    entries: entries
      .filter((entry) => entry.folder || (kind === 'file' && accepts(entry.name)))
      .sort((a, b) => Number(b.folder) - Number(a.folder) || names.compare(a.name, b.name)),
  };
}

/** Usual places that exist here. */
async function places(): Promise<FileDialogOptions['places']> {
  const home = homedir();
  const usual = ['Desktop', 'Documents', 'Downloads', 'Pictures'].map((name) => ({ name, path: join(home, name) }));
  const known = [{ name: 'Home', path: home }, ...usual, { name: 'Computer', path: parse(home).root }];
  const exist = await Promise.all(known.map(({ path }) => isFolder(path)));
  return known.filter((_place, index) => exist[index]);
}

/** Also through a link. */
async function isFolder(path: string): Promise<boolean> {
  const found = await stat(path).catch(() => undefined);
  return found?.isDirectory() ?? false;
}

function reason(error: unknown): string {
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  if (code === 'ENOENT') return 'There is no such file or folder';
  if (code === 'EACCES' || code === 'EPERM') return 'You may not open this folder';
  if (code === 'EEXIST') return 'This name is taken';
  return error instanceof Error ? error.message : String(error);
}
