import { parentPort } from 'node:worker_threads';
import { Readability } from '@mozilla/readability';
import type { DocumentText, ReaderAnswer, ReaderTask } from '@varnok/common/document-reader';
import { pageText } from '@varnok/common/page-text';
import { parseHTML } from 'linkedom';
import { isLocked } from './file-types';
import { pdfText } from './pdf-text';
import { sheetText } from './sheet-text';
import { slidesText } from './slides-text';
import { wordText } from './word-text';

/*
 * Reads documents in a thread of its own: a large one takes seconds, in which answers
 * must go on. Each message is a `ReaderTask`, and gets one `ReaderAnswer`.
 */

const READERS: Record<ReaderTask['kind'], (bytes: Uint8Array) => DocumentText | Promise<DocumentText>> = {
  pdf: pdfText,
  docx: wordText,
  pptx: slidesText,
  xlsx: sheetText,
  html: articleText,
};

parentPort?.on('message', ({ kind, bytes }: ReaderTask) => {
  void Promise.resolve()
    .then(() => READERS[kind](bytes))
    .catch((error: unknown) => {
      if (isLocked(Buffer.from(bytes)))
        return { error: 'PasswordException: Office documents are wrapped in a container' };
      return { error: error instanceof Error ? `${error.name}: ${error.message}` : String(error) };
    })
    .then((answer) => parentPort?.postMessage(answer satisfies ReaderAnswer));
});

function articleText(bytes: Uint8Array): DocumentText {
  const html = new TextDecoder().decode(bytes);
  const { document } = parseHTML(html);
  // The parser takes the page apart, so what there was besides the article comes first.
  // It finds no body where the page leaves out tags that HTML allows to leave out.
  const whole = document.body?.innerHTML || html;
  return { text: pageText(new Readability(document).parse()?.content ?? whole) };
}
