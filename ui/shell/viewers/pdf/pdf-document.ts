import type { PDFDocumentLoadingTask, PDFDocumentProxy } from 'pdfjs-dist';

export type PdfDocument = PDFDocumentProxy;

/** In the document's own units, which are the pixels of scale 1. */
export interface PageSize {
  width: number;
  height: number;
}

const DATA = '/file-viewer/';
/** Pages asked for in one go: each is a message to the renderer's worker and back. */
const BATCH = 100;

type Renderer = typeof import('pdfjs-dist');
let renderer: Promise<Renderer> | undefined;

/** Half a megabyte with a worker of its own, loaded with the first PDF. */
export function loadPdfRenderer(): Promise<Renderer> {
  renderer ??= import('pdfjs-dist').then(
    (loaded) => {
      loaded.GlobalWorkerOptions.workerSrc = `${DATA}pdf.worker.min.mjs`;
      return loaded;
    },
    (error: unknown) => {
      renderer = undefined;
      throw error;
    },
  );
  return renderer;
}

export interface OpeningPdf {
  document: Promise<PdfDocument>;
  /** Ends the document and its worker, opened or not. */
  close: () => void;
}

interface OpenOptions {
  /**
   * The worker decodes pictures too. That takes longer than the browser's own decoder,
   * which holds up the page with each of them.
   */
  decodesAside?: boolean;
}

/** Opens a PDF by its address on the page's origin. It is read by ranges, so a large one needn't arrive whole. */
export function openPdf(url: string, { decodesAside = false }: OpenOptions = {}): OpeningPdf {
  let task: PDFDocumentLoadingTask | undefined;
  let isClosed = false;
  const close = () => {
    isClosed = true;
    void task?.destroy().catch(() => undefined);
  };
  const open = async () => {
    const { getDocument } = await loadPdfRenderer();
    if (isClosed) throw new Error('The document was closed.');
    task = getDocument({
      url,
      cMapUrl: `${DATA}cmaps/`,
      cMapPacked: true,
      standardFontDataUrl: `${DATA}standard_fonts/`,
      wasmUrl: `${DATA}wasm/`,
      iccUrl: `${DATA}iccs/`,
      enableXfa: false,
      isImageDecoderSupported: decodesAside ? false : undefined,
      useSystemFonts: true,
      // What isn't asked for stays on disk; a book of pictures has hundreds of megabytes.
      disableAutoFetch: true,
      disableStream: true,
    });
    return task.promise;
  };
  const document = open();
  // Whoever closed it no longer waits.
  document.catch(() => undefined);
  return { document, close };
}

export const needsPassword = (error: unknown) => error instanceof Error && error.name === 'PasswordException';

/** The sizes of all pages. One that can't be read counts as large as the first; without a first there is nothing to show. */
export async function readPageSizes(document: PdfDocument, isWanted: () => boolean): Promise<PageSize[]> {
  const sizeOf = async (number: number): Promise<PageSize> => {
    const { width, height } = (await document.getPage(number)).getViewport({ scale: 1 });
    return { width, height };
  };
  const first = await sizeOf(1);
  const sizes = [first];
  while (sizes.length < document.numPages && isWanted()) {
    const from = sizes.length + 1;
    const count = Math.min(BATCH, document.numPages - sizes.length);
    sizes.push(...(await Promise.all(Array.from({ length: count }, (_, at) => sizeOf(from + at).catch(() => first)))));
  }
  return sizes;
}

/** A page's pieces of text, lower-cased and with a blank between them: what finds are looked up in. */
export async function readPageText(document: PdfDocument, number: number): Promise<string> {
  const { items } = await (await document.getPage(number)).getTextContent();
  return searchableText(items.flatMap((item) => ('str' in item ? [item.str] : [])));
}

export function searchableText(pieces: readonly string[]): string {
  return pieces.join(' ').toLowerCase();
}
