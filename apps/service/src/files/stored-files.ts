import { mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '@varnok/common/atomic-file';
import { inGroups } from '@varnok/common/in-groups';

/**
 * What is made out of a file: a smaller picture, a document's contents or pages, the last frames of a clip.
 * "text", "words", "contents" and "reading" are what older readers made of documents: they left so much out that
 * those are read again.
 */
const FORMS = [
  'small',
  'telling',
  'reading',
  'contents',
  'words',
  'text',
  'pdf',
  'frame-0',
  'frame-1',
  'frame-2',
  'frame-3',
] as const;
export type Form = (typeof FORMS)[number];

/** Bytes of uploads and results, each under an id that this service made. */
export interface StoredFiles {
  path(id: string, form?: Form): string;
  /** Writes the whole file; only then may a record name it. */
  write(id: string, bytes: Uint8Array | string, form?: Form): Promise<void>;
  remove(ids: readonly string[]): Promise<void>;
  /** Removes what a kill left without a record. */
  sweep(isKnown: (id: string) => boolean): Promise<void>;
}

export async function openStoredFiles(folder: string): Promise<StoredFiles> {
  await mkdir(folder, { recursive: true });
  /** Their records may still be on the way. */
  const written = new Set<string>();
  const removed = new Set<string>();
  const path = (id: string, form?: Form) => join(folder, form ? `${id}.${form}` : id);
  const removeAll = (paths: readonly string[]) => inGroups(paths, 50, (file) => rm(file, { force: true }));
  return {
    path,
    async write(id, bytes, form) {
      written.add(id);
      await writeFileAtomically(path(id, form), bytes);
      // A document may have been deleted while it was read.
      if (removed.has(id)) await removeAll([path(id, form)]);
    },
    async remove(ids) {
      for (const id of ids) removed.add(id);
      await removeAll(ids.flatMap((id) => [path(id), ...FORMS.map((form) => path(id, form))]));
    },
    async sweep(isKnown) {
      const names = await readdir(folder);
      const loose = names.filter((name) => {
        const [id = ''] = name.split('.');
        return !written.has(id) && !isKnown(id);
      });
      await removeAll(loose.map((name) => join(folder, name)));
    },
  };
}
