import { readFile } from 'node:fs/promises';
import {
  type DocumentReader,
  type DocumentText,
  type ReadDocument,
  tellDocument,
} from '@varnok/common/document-reader';
import type { DocumentKind } from '@varnok/desktop/shared/service-records';
import type { FileRow } from './file-records';
import type { StoredFiles } from './stored-files';

export interface DocumentTexts {
  /** Read at the upload and kept. */
  textOf(file: FileRow): Promise<ReadDocument>;
  /** Reads a new upload; answers what the model will not get of it. */
  prepare(file: FileRow, content: Uint8Array): Promise<string | undefined>;
}

export function createDocumentTexts(stored: StoredFiles, reader: DocumentReader): DocumentTexts {
  const reading = new Map<string, Promise<DocumentText>>();

  function read({ id, kind }: FileRow, content: Uint8Array): Promise<DocumentText> {
    const known = reading.get(id);
    if (known) return known;
    const task = reader.read(kind as DocumentKind, content).then(async (told) => {
      await stored.write(id, told.text, 'telling');
      return told;
    });
    reading.set(id, task);
    void task.catch(() => {}).then(() => reading.delete(id));
    return task;
  }

  return {
    async prepare(file, content) {
      const task = read(file, content);
      // Nothing is ever missing from the text of a PDF, so nobody waits for a long one.
      if (file.kind === 'pdf') return void task.catch(() => {});
      return task.then(
        ({ text, warning }) => (text ? warning : 'There is no text in it.'),
        () => 'Its text can’t be read.',
      );
    },
    async textOf(file) {
      // What an answer wrote is text as it is.
      if (file.reference === 'file') return { text: await readFile(stored.path(file.id), 'utf8') };
      const kept = reading.has(file.id)
        ? undefined
        : await readFile(stored.path(file.id, 'telling'), 'utf8').catch(() => undefined);
      if (kept !== undefined) return tellDocument(Promise.resolve({ text: kept }));
      return tellDocument(readFile(stored.path(file.id)).then((content) => read(file, content)));
    },
  };
}
