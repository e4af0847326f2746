import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';

/** Files pasted into a message, kept in a folder of their own. */
export interface Attachments {
  /** Answers the saved file's path. */
  saveAttachment(name: unknown, bytes: unknown): Promise<string>;
  /** Removes those of more than 30 days ago. */
  pruneAttachments(): Promise<void>;
}

const LIMIT_BYTES = 100 * 1024 * 1024;
const KEPT_MS = 30 * 24 * 60 * 60 * 1000;

export function createAttachments(root: string): Attachments {
  return {
    async saveAttachment(name, bytes) {
      if (typeof name !== 'string' || !(bytes instanceof Uint8Array)) throw new Error('Invalid attachment');
      if (bytes.byteLength > LIMIT_BYTES) {
        throw new Error('Pasted files can be up to 100 MB. Attach the file from its folder instead.');
      }
      const folder = join(root, randomUUID());
      const file = join(folder, safeFileName(name));
      try {
        await mkdir(folder, { recursive: true, mode: 0o700 });
        // The folder is the user's alone. What agents copy from it into a project may be for others, too.
        await writeFile(file, bytes, { mode: 0o644 });
        return file;
      } catch (error) {
        // Half a file would keep a full disk full for a month.
        await rm(folder, { recursive: true, force: true }).catch(() => {});
        throw error;
      }
    },
    async pruneAttachments() {
      const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
      const folders = entries.filter((entry) => entry.isDirectory()).map((entry) => join(root, entry.name));
      const oldest = Date.now() - KEPT_MS;
      await Promise.allSettled(
        folders.map(async (folder) => {
          if ((await stat(folder)).mtimeMs < oldest) await rm(folder, { recursive: true, force: true });
        }),
      );
    },
  };
}

const LONGEST_NAME = 120;
/** File systems count bytes, most of them up to 255. */
const LONGEST_NAME_BYTES = 240;
const LONGEST_EXTENSION = 20;
/** Windows takes these for devices, whatever extension follows. */
const RESERVED = /^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[0-9¹²³])(?:$|[ .])/i;

/** The last part of a name in a form that every system takes. */
export function safeFileName(name: string): string {
  const last = name.split(/[\\/]/).at(-1) ?? '';
  const plain = trimEnd(last.replace(/[<>:"|?*\p{Cc}]/gu, '_'));
  const extension = extname(plain);
  const kept = extension.length <= LONGEST_EXTENSION ? extension : '';
  const stem = cut(plain.slice(0, plain.length - kept.length), kept);
  const safe = trimEnd(stem + kept) || 'attachment';
  return RESERVED.test(safe) ? `_${safe}` : safe;
}

/** Windows drops blanks and points at the end of a name. */
const trimEnd = (name: string) => name.replace(/[ .]+$/, '');

/** The start of a stem that leaves room for its extension; characters stay whole. */
function cut(stem: string, extension: string): string {
  let length = extension.length;
  let bytes = Buffer.byteLength(extension);
  let kept = '';
  for (const character of stem) {
    length += character.length;
    bytes += Buffer.byteLength(character);
    if (length > LONGEST_NAME || bytes > LONGEST_NAME_BYTES) break;
    kept += character;
  }
  return kept;
}
