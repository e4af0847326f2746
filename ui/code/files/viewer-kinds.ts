import type { FileInfo } from '@varnok/desktop/shared/desktop-records';
import { baseName, extensionOf } from '@varnok/shell/files/file-paths';

export type FileViewerKind =
  'pdf' | 'image' | 'video' | 'audio' | 'sheet' | 'word' | 'zip' | 'markdown' | 'text' | 'other';

const IMAGES = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'avif', 'bmp', 'ico', 'svg'];
const VIDEOS = ['mp4', 'm4v', 'webm', 'mov', 'mkv'];
const SOUNDS = ['mp3', 'wav', 'ogg', 'oga', 'opus', 'flac', 'm4a', 'aac'];
const SHEETS = ['xlsx', 'xlsm', 'xls', 'ods', 'csv', 'tsv'];
const ARCHIVES = ['zip', 'jar', 'nupkg', 'vsix', 'epub'];
const DOCUMENTS = ['docx', 'docm', 'dotx', 'dotm'];
const MARKDOWN = ['md', 'markdown', 'mdx'];

const MB = 1024 * 1024;
/** Larger files are not read. */
export const MAX_SHEET_BYTES = 50 * MB;
export const MAX_ZIP_BYTES = 500 * MB;
export const MAX_DOCX_BYTES = 50 * MB;

type NamedContent = Pick<FileInfo, 'name' | 'kind'>;

export function fileViewerKind({ name, kind }: NamedContent): FileViewerKind {
  const extension = extensionOf(name);
  if (kind === 'folder') return 'other';
  if (extension === 'pdf') return 'pdf';
  if (IMAGES.includes(extension)) return 'image';
  if (VIDEOS.includes(extension)) return 'video';
  if (SOUNDS.includes(extension)) return 'audio';
  if (SHEETS.includes(extension)) return 'sheet';
  if (kind === 'binary' && DOCUMENTS.includes(extension)) return 'word';
  if (kind === 'binary' && ARCHIVES.includes(extension)) return 'zip';
  if (kind === 'text') return MARKDOWN.includes(extension) ? 'markdown' : 'text';
  return 'other';
}

/** Two ways to look at a file; the second one edits it. */
export function fileViewModes({ kind }: NamedContent, viewer: FileViewerKind): readonly [string, string] | undefined {
  if (viewer === 'markdown') return ['Preview', 'Edit'];
  if (viewer === 'sheet' && kind === 'text') return ['Table', 'Edit'];
  return undefined;
}

export function fileTypeLabel({ name, kind }: NamedContent): string {
  if (kind === 'folder') return 'Folder';
  const extension = extensionOf(name);
  if (extension === 'exe' || extension === 'msi') return 'Windows application';
  return extension ? `${extension.toUpperCase()} file` : 'File';
}

const SHOWN_BYTES = 64;
const ROW_BYTES = 16;

/** The first bytes, 16 a line: where the line begins, and its bytes. */
export function hexLines(head: readonly number[]): { offset: string; bytes: string }[] {
  const shown = head.slice(0, SHOWN_BYTES);
  return Array.from({ length: Math.ceil(shown.length / ROW_BYTES) }, (_, row) => ({
    offset: (row * ROW_BYTES).toString(16).padStart(8, '0'),
    bytes: shown
      .slice(row * ROW_BYTES, (row + 1) * ROW_BYTES)
      .map((byte) => byte.toString(16).toUpperCase().padStart(2, '0'))
      .join(' '),
  }));
}

/** Texts whose lines are paragraphs. In programs and tables they stand below each other for a reason. */
const PROSE =
  /\.(?:txt|text|md|markdown|mdx|rst|adoc|tex|html?|xhtml)$|^(?:readme|licen[cs]e|copying|changelog|notes|todo)$/i;
export const isProse = (path: string) => PROSE.test(baseName(path));
