import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import type { DocumentText } from '@varnok/common/document-reader';
import type { PDFPageProxy } from 'pdfjs-dist';
import type { TextItem } from 'pdfjs-dist/types/src/display/api';
import { dynamicFormText } from './pdf-dynamic-form';
import { writtenOnPage } from './pdf-fields';

const UNREADABLE_PAGE = "(This page can't be read.)";
const UNREADABLE_WORDS = "(The words of this page can't be read.)";

/** What stands on the pages of a PDF, and what people have filled in, typed or noted there. */
export async function pdfText(bytes: Uint8Array): Promise<DocumentText> {
  // A form that its author's program draws anew. Where nothing comes of that, the file has a page that says so.
  return (await readPages(new Uint8Array(bytes), true)) ?? (await readPages(bytes, false)) ?? { text: '' };
}

/** Nothing for a dynamic form without words. */
async function readPages(data: Uint8Array, enableXfa: boolean): Promise<DocumentText | undefined> {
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
    enableXfa,
    verbosity: VerbosityLevel.ERRORS,
  });
  try {
    const document = await task.promise;
    const isForm = document.isPureXfa;
    const pages: string[] = [];
    let failure: unknown;
    let read = 0;
    for (let number = 1; number <= document.numPages; number++) {
      let text: string;
      try {
        const page = await document.getPage(number);
        text = isForm ? dynamicFormText(await page.getXfa()) : await pageWords(page);
        page.cleanup();
        read++;
      } catch (error) {
        failure ??= error;
        text = UNREADABLE_PAGE;
      }
      if (text) pages.push(`[Page ${number}]\n${text}`);
    }
    if (read === 0) throw failure;
    return isForm && pages.length === 0 ? undefined : { text: pages.join('\n\n') };
  } finally {
    await task.destroy();
  }
}

async function pageWords(page: PDFPageProxy): Promise<string> {
  const [{ items }, annotations] = await Promise.all([page.getTextContent(), page.getAnnotations()]);
  const words = items.flatMap((item) => ('str' in item ? [item] : []));
  const lines = words.map((item, at) => {
    if (item.hasEOL) return `${item.str}\n`;
    return goesBack(item, words[at + 1]) ? `${item.str} ` : item.str;
  });
  const printed = legible(lines.join(''));
  return [printed, ...writtenOnPage(annotations, words)].filter(Boolean).join('\n');
}

/** The next words begin further left and almost as high, in another column; the library takes them for the same line. */
const goesBack = (item: TextItem, next: TextItem | undefined): boolean =>
  next !== undefined &&
  next.str !== '' &&
  item.dir === 'ltr' &&
  next.dir === 'ltr' &&
  item.transform[4] - next.transform[4] > 2 * item.height;

/** Where a font doesn't tell which letters its signs are, they come as control characters. */
function legible(text: string): string {
  const signs = text.match(/[\0-\x08\x0e-\x1f\x7f]/g)?.length ?? 0;
  if (signs === 0) return text.trim();
  const letters = text.replace(/\s/g, '').length;
  return signs * 2 > letters ? UNREADABLE_WORDS : text.replace(/[\0-\x08\x0e-\x1f\x7f]+/g, ' ').trim();
}

function withResolvers() {
  let settle = {};
  const promise = new Promise((resolve, reject) => {
    settle = { resolve, reject };
  });
  return { promise, ...settle };
}
