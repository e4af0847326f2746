import { createHash } from 'node:crypto';
import {
  chmod,
  lstat,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  stat,
  writeFile,
} from 'node:fs/promises';
import { basename, dirname, join, posix } from 'node:path';
import { isInside } from '@varnok/common/is-inside';
import { unzipSync } from 'fflate';

/*
 * A skill is a folder with a SKILL.md: a few lines about it between two "---",
 * then instructions for the agent. Other files beside it are read when needed.
 */

export const SKILL_FILE = 'SKILL.md';

export interface SkillFile {
  /** Relative to the skill's folder, with slashes. */
  path: string;
  content: Uint8Array;
  /** Can be run. */
  runs?: boolean;
}

const MAX_TEXT = 1024 * 1024;
const MAX_FILES = 500;
const MAX_SIZE = 20 * 1024 * 1024;
const LARGEST = '20 MB';

/** The instructions in a skill's folder; a link may not lead to a file elsewhere. */
export async function readSkillText(folder: string): Promise<string> {
  const file = await realpath(join(folder, SKILL_FILE));
  if (!isInside(await realpath(folder), file)) throw new Error('The skill’s SKILL.md leads to another place.');
  if ((await stat(file)).size > MAX_TEXT) throw new Error('The skill’s SKILL.md is too long.');
  return readFile(file, 'utf8');
}

export interface SkillHead {
  name?: string;
  description?: string;
}

/** The lines at the top. Only the forms that people write there are known: plain, quoted and folded texts. */
export function readHead(text: string): SkillHead {
  const [, head = ''] = /^\uFEFF?---\r?\n([\s\S]*?)\r?\n---(?:\r?\n|$)/.exec(text) ?? [];
  const values = new Map<string, string>();
  for (const entry of head.split(/\r?\n(?=\S)/)) {
    const [, key, first = '', rest = ''] = /^([\w-]+):[ \t]*([^\r\n]*)([\s\S]*)$/.exec(entry) ?? [];
    if (!key) continue;
    const value = [/^[>|][+-]?$/.test(first.trim()) ? '' : first, ...rest.split(/\r?\n/)].map((line) => line.trim());
    values.set(key, unquote(value.filter(Boolean).join(' ')));
  }
  const [name, description] = [values.get('name'), values.get('description')];
  return { ...(name ? { name } : {}), ...(description ? { description } : {}) };
}

function unquote(text: string): string {
  if (/^".*"$/.test(text)) return text.slice(1, -1).replace(/\\(["\\])/g, '$1');
  return /^'.*'$/.test(text) ? text.slice(1, -1).replaceAll("''", "'") : text;
}

/** The files of a picked folder, its SKILL.md, or a .zip archive of it. */
export async function readPicked(source: string): Promise<SkillFile[]> {
  const info = await stat(source).catch(() => undefined);
  if (info?.isDirectory()) return readFolder(source);
  if (info && basename(source).toLowerCase() === 'skill.md') return readFolder(dirname(source));
  if (!info) throw new Error('The folder or file is no longer there. Choose it again.');
  if (info.size > MAX_SIZE) throw tooLarge();
  return readArchive(await readFile(source));
}

const tooLarge = () => new Error(`This is too large for a skill. It may have ${MAX_FILES} files and ${LARGEST}.`);
const notASkill = () => new Error('There is no SKILL.md in it. A skill is a folder with a file of that name.');

async function readFolder(folder: string): Promise<SkillFile[]> {
  const files: SkillFile[] = [];
  let size = 0;
  const walk = async (below: string) => {
    for (const entry of await readdir(join(folder, below), { withFileTypes: true })) {
      const path = posix.join(below, entry.name);
      if (isByTheWay(path)) continue;
      if (entry.isDirectory()) {
        await walk(path);
        continue;
      }
      if (!entry.isFile()) throw new Error(`“${path}” is a link. Put the file itself there, then import it again.`);
      const { size: length, mode } = await lstat(join(folder, path));
      size += length;
      if (size > MAX_SIZE || files.length >= MAX_FILES) throw tooLarge();
      files.push({ path, content: await readFile(join(folder, path)), runs: (mode & 0o100) !== 0 });
    }
  };
  await walk('');
  return ofSkill(files);
}

/** Checks names and sizes before anything is unpacked. */
export function readArchive(bytes: Uint8Array): SkillFile[] {
  let count = 0;
  let size = 0;
  let contents: Record<string, Uint8Array>;
  try {
    contents = unzipSync(bytes, {
      filter({ name, originalSize }) {
        const path = name.replaceAll('\\', '/');
        if (path.endsWith('/') || isByTheWay(path)) return false;
        if (path.startsWith('/') || /^[a-z]:/i.test(path) || path.split('/').includes('..') || path.includes('\0')) {
          throw new ArchiveError('The archive holds files that would land outside of the skill. It was not imported.');
        }
        count++;
        size += originalSize;
        if (count > MAX_FILES || size > MAX_SIZE) throw new ArchiveError(tooLarge().message);
        return true;
      },
    });
  } catch (error) {
    if (error instanceof ArchiveError) throw error;
    throw new Error('The archive can’t be read. It may be damaged or need a password.', { cause: error });
  }
  const files = Object.entries(contents).map(([name, content]) => ({
    path: posix.normalize(name.replaceAll('\\', '/')),
    content,
    // Archives seldom say which files are programs.
    runs: content[0] === 0x23 && content[1] === 0x21,
  }));
  return ofSkill(files);
}

class ArchiveError extends Error {}

const isByTheWay = (path: string) => /(^|\/)(\.git|node_modules|__MACOSX|\.DS_Store)(\/|$)/.test(path);

/** What belongs to the SKILL.md that stands highest, which may be in a folder of its own. */
function ofSkill(files: SkillFile[]): SkillFile[] {
  const heads = files.filter(({ path }) => posix.basename(path).toLowerCase() === 'skill.md');
  const [head] = heads.sort((a, b) => a.path.split('/').length - b.path.split('/').length);
  if (!head) throw notASkill();
  const top = posix.dirname(head.path) === '.' ? '' : `${posix.dirname(head.path)}/`;
  return files
    .filter(({ path }) => path.startsWith(top))
    .map((file) => ({ ...file, path: file === head ? SKILL_FILE : file.path.slice(top.length) }));
}

/** Puts a new skill in its place, whole or not at all. */
export async function writeSkill(root: string, id: string, files: readonly SkillFile[]): Promise<void> {
  const target = join(root, id);
  if (await lstat(target).catch(() => undefined)) {
    throw new Error(`There is a skill “${id}” already. Rename the new one, or remove the folder ${target} first.`);
  }
  await mkdir(root, { recursive: true });
  const draft = await mkdtemp(join(root, '.new-'));
  try {
    for (const { path, content, runs } of files) {
      await mkdir(dirname(join(draft, path)), { recursive: true });
      await writeFile(join(draft, path), content, { mode: runs ? 0o755 : 0o644 });
    }
    await chmod(draft, 0o755);
    await rename(draft, target);
  } catch (error) {
    await rm(draft, { recursive: true, force: true });
    throw error;
  }
}

/** Stands for exactly these files. */
export function revisionOf(files: readonly SkillFile[]): string {
  const hash = createHash('sha256');
  for (const { path, content } of [...files].sort((a, b) => (a.path < b.path ? -1 : 1))) {
    hash.update(`${path}\0${content.length}\0`).update(content);
  }
  return hash.digest('hex').slice(0, 40);
}
