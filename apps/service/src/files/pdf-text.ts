import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import type { DocumentText } from '@varnok/common/document-reader';
import type { PDFPageProxy } from 'pdfjs-dist';
import { dynamicFormText } from './pdf-dynamic-form';
import { writtenOnPage } from './pdf-fields';
import { type Line, layOutTables, linesOf } from './pdf-lines';

const UNREADABLE_PAGE = "(This page can't be read.)";
const UNREADABLE_WORDS = "(The words of this page can't be read.)";
const NO_WORDS = '(This page has no text of its own. It may be a scan, a picture or empty.)';

interface PageText {
  /** What is printed; nothing for a page that has none. */
  lines?: Line[];
  /** What lies over them. */
  written: string[];
}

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
    const pages: PageText[] = [];
    let failure: unknown;
    let read = 0;
    for (let number = 1; number <= document.numPages; number++) {
      try {
        const page = await document.getPage(number);
        pages.push(isForm ? { written: [dynamicFormText(await page.getXfa())] } : await pageText(page));
        page.cleanup();
        read++;
      } catch (error) {
        failure ??= error;
        pages.push({ written: [UNREADABLE_PAGE] });
      }
    }
    if (read === 0) throw failure;
    layOutTables(pages.map(({ lines = [] }) => lines));
    const texts = pages.map(({ lines, written }) => {
      const printed = lines && legible(lines.map(({ text }) => text).join('\n'));
      return { isScan: printed === '', text: [printed, ...written].filter(Boolean).join('\n') };
    });
    if (!texts.some(({ text }) => text)) return isForm ? undefined : { text: '' };
    const told = texts.flatMap(({ isScan, text }, at) => {
      const words = [isScan ? NO_WORDS : '', text].filter(Boolean).join('\n');
      return words ? [`[Page ${at + 1}]\n${words}`] : [];
    });
    return { text: told.join('\n\n') };
  } finally {
    await task.destroy();
  }
}

async function pageText(page: PDFPageProxy): Promise<PageText> {
  const [{ items }, annotations] = await Promise.all([page.getTextContent(), page.getAnnotations()]);
  const words = items.flatMap((item) => ('str' in item ? [item] : []));
  return { lines: linesOf(words), written: writtenOnPage(annotations, words) };
}

/** Where a font doesn't tell which letters its signs are, they come as control characters. */
function legible(text: string): string {
  const signs = text.match(/[\0-\x08\x0e-\x1f\x7f]/g)?.length ?? 0;
  if (signs === 0) return text.replace(/^\s*\n/, '').trimEnd();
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
