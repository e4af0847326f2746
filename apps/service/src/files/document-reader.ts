import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { parentPort } from 'node:worker_threads';
import { read, utils } from '@e965/xlsx';
import { Readability } from '@mozilla/readability';
import { pageText } from '@varnok/common/page-text';
import { plainArchive } from '@varnok/desktop/shared/bounded-archive';
import type { DocumentKind } from '@varnok/desktop/shared/service-records';
import { parseHTML } from 'linkedom';
import { type DocumentText, slidesText, wordText } from './office-text';

/*
 * Reads documents in a thread of its own: a large one takes seconds, in which answers
 * must go on. Each message is a `ReaderTask`, and gets one `ReaderAnswer`.
 */

export interface ReaderTask {
  id: number;
  kind: DocumentKind | 'html';
  bytes: Uint8Array;
}
export type ReaderAnswer = { id: number } & (DocumentText | { error: string });

const READERS: Record<ReaderTask['kind'], (bytes: Uint8Array) => DocumentText | Promise<DocumentText>> = {
  pdf: pdfText,
  docx: wordText,
  pptx: slidesText,
  xlsx: sheetText,
  html: articleText,
};

parentPort?.on('message', ({ id, kind, bytes }: ReaderTask) => {
  void Promise.resolve()
    .then(() => READERS[kind](bytes))
    .catch((error: unknown) => ({ error: error instanceof Error ? `${error.name}: ${error.message}` : String(error) }))
    .then((answer) => parentPort?.postMessage({ id, ...answer } satisfies ReaderAnswer));
});

async function pdfText(data: Uint8Array): Promise<DocumentText> {
  // Node.js 20 has none, and the library asks for it while it loads.
  if (!('withResolvers' in Promise)) Object.assign(Promise, { withResolvers });
  const { getDocument, VerbosityLevel } = await import('pdfjs-dist/legacy/build/pdf.mjs');
  const library = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));
  const task = getDocument({
    data,
    // Without these, many Japanese and Chinese documents come out empty.
    cMapUrl: join(library, 'cmaps/'),
    cMapPacked: true,
    standardFontDataUrl: join(library, 'standard_fonts/'),
    enableXfa: false,
    verbosity: VerbosityLevel.ERRORS,
  });
  try {
    const document = await task.promise;
    const pages: string[] = [];
    for (let number = 1; number <= document.numPages; number++) {
      const page = await document.getPage(number);
      const { items } = await page.getTextContent();
      const text = items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join('');
      // Signs that the document's fonts don't tell come as this one.
      const told = text.replaceAll('\0', '').trim();
      if (told) pages.push(`[Page ${number}]\n${told}`);
      page.cleanup();
    }
    return { text: pages.join('\n\n') };
  } finally {
    await task.destroy();
  }
}

function sheetText(bytes: Uint8Array): DocumentText {
  const book = read(plainArchive(bytes), { dense: true, cellHTML: false, cellFormula: false });
  const tables = book.SheetNames.flatMap((name) => {
    const sheet = book.Sheets[name];
    const rows = sheet ? utils.sheet_to_csv(sheet, { blankrows: false }).trim() : '';
    return rows ? [`[Sheet “${name}”]\n${rows}`] : [];
  });
  return { text: tables.join('\n\n') };
}

function articleText(bytes: Uint8Array): DocumentText {
  const { document } = parseHTML(new TextDecoder().decode(bytes));
  // The parser takes the page apart, so what there was besides the article comes first.
  const whole = document.body?.innerHTML ?? '';
  return { text: pageText(new Readability(document).parse()?.content ?? whole) };
}

function withResolvers() {
  let settle = {};
  const promise = new Promise((resolve, reject) => {
    settle = { resolve, reject };
  });
  return { promise, ...settle };
}
