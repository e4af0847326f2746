import { parentPort } from 'node:worker_threads';
import type { DocumentText, ReaderAnswer, ReaderTask } from '@varnok/common/document-reader';
import { decodeText } from '@varnok/common/text-encoding';
import { articleText } from './article-text';
import { isLocked } from './file-types';
import { pdfText } from './pdf-text';
import { sheetText } from './sheet-text';
import { slidesText } from './slides-text';
import { wordText } from './word-text';

/*
 * Reads documents in a thread of its own: a large one takes seconds, in which answers
 * must go on. Each message is a `ReaderTask`, and gets one `ReaderAnswer`.
 */

const plainText = (bytes: Uint8Array): DocumentText => ({ text: decodeText(Buffer.from(bytes)) ?? '' });

const READERS: Record<ReaderTask['kind'], (bytes: Uint8Array) => DocumentText | Promise<DocumentText>> = {
  pdf: pdfText,
  docx: wordText,
  pptx: slidesText,
  xlsx: sheetText,
  html: articleText,
  md: plainText,
  csv: plainText,
  txt: plainText,
};

parentPort?.on('message', ({ kind, bytes }: ReaderTask) => {
  void Promise.resolve()
    .then(() => {
      // Named as the reader of PDFs names it.
      if (isLocked(Buffer.from(bytes))) throw Object.assign(new Error('Locked'), { name: 'PasswordException' });
      return READERS[kind](bytes);
    })
    .catch((error: unknown) => ({ error: error instanceof Error ? `${error.name}: ${error.message}` : String(error) }))
    .then((answer) => parentPort?.postMessage(answer satisfies ReaderAnswer));
});
