import { useEffect, useRef, useState } from 'react';
import { markFinds, type PageFind } from './page-finds';
import { loadPdfRenderer, type PdfDocument } from './pdf-document';
import './pdf-page.css';

interface PdfPageProps {
  document: PdfDocument;
  /** From 1. */
  number: number;
  scale: number;
  /** A small picture only, without text to select and nothing for a screen reader. */
  thumbnail?: boolean;
  find?: PageFind;
  /** The current find stands on this page, in this element. */
  onFind?: (element: HTMLElement) => void;
  /** Said in place of a page that can't be drawn. */
  failure?: string;
  /** Area of the drawing from which it gets coarser than the screen. */
  mostPixels?: number;
}

/** Canvases with longer sides stay blank on some graphics cards. */
const LONGEST_SIDE = 8192;
const MOST_PIXELS = 8_000_000;

/** One page, drawn to the size it has at this scale. It fills its place and draws anew whenever something changes. */
export function PdfPage(props: PdfPageProps) {
  const { document: pdf, number, scale, thumbnail = false, find, onFind, failure, mostPixels = MOST_PIXELS } = props;
  const place = useRef<HTMLDivElement>(null);
  /** Elements of the text that lies over the drawing. */
  const [texts, setTexts] = useState<readonly HTMLElement[]>([]);
  const [hasFailed, setFailed] = useState(false);

  useEffect(() => {
    const surface = place.current;
    if (!surface) return;
    const drawing = drawPage({ pdf, number, scale, thumbnail, mostPixels });
    let isWanted = true;
    drawing.drawn.then(
      (drawn) => {
        if (!isWanted) return release(drawn.canvas);
        const older = surface.querySelector('canvas');
        surface.replaceChildren(drawn.canvas, ...drawn.layers);
        release(older);
        setFailed(false);
        setTexts(drawn.texts);
      },
      () => isWanted && setFailed(true),
    );
    return () => {
      isWanted = false;
      drawing.cancel();
      setTexts([]);
    };
  }, [pdf, number, scale, thumbnail, mostPixels]);

  // Thousands of pages scroll by, and a canvas keeps its memory until it is collected.
  useEffect(() => {
    const surface = place.current;
    return () => release(surface?.querySelector('canvas'));
  }, []);

  const { query = '', current } = find ?? {};
  const latestOnFind = useRef(onFind);
  useEffect(() => {
    latestOnFind.current = onFind;
  });
  useEffect(() => {
    if (query === '') return;
    const marks = markFinds(texts, { query, current });
    if (marks.current) latestOnFind.current?.(marks.current);
    return marks.remove;
  }, [texts, query, current]);

  return (
    <>
      <div ref={place} className="pdf-page" data-thumbnail={thumbnail ? '' : undefined} aria-hidden={thumbnail} />
      {hasFailed && failure && <p className="pdf-page-failure">{failure}</p>}
    </>
  );
}

function release(canvas: HTMLCanvasElement | null | undefined) {
  if (canvas) canvas.width = canvas.height = 0;
}

/** Pixels of the drawing for each of the page's on screen. */
export function pixelRatio(width: number, height: number, mostPixels: number, screen = 1): number {
  return Math.min(screen, LONGEST_SIDE / Math.max(width, height), Math.sqrt(mostPixels / (width * height)));
}

interface PageDrawing {
  drawn: Promise<{ canvas: HTMLCanvasElement; layers: HTMLElement[]; texts: HTMLElement[] }>;
  cancel: () => void;
}

type DrawOptions = Required<Pick<PdfPageProps, 'number' | 'scale' | 'thumbnail' | 'mostPixels'>> & { pdf: PdfDocument };

function drawPage({ pdf, number, scale, thumbnail, mostPixels }: DrawOptions): PageDrawing {
  let isCancelled = false;
  let cancelStep = () => {};
  const draw = async () => {
    const [{ TextLayer }, page] = await Promise.all([loadPdfRenderer(), pdf.getPage(number)]);
    if (isCancelled) throw new Error('cancelled');
    const viewport = page.getViewport({ scale });
    const { width, height } = viewport;
    const ratio = pixelRatio(width, height, mostPixels, window.devicePixelRatio || 1);
    const canvas = document.createElement('canvas');
    canvas.width = Math.ceil(width * ratio);
    canvas.height = Math.ceil(height * ratio);
    const task = page.render({ canvas, viewport, transform: ratio === 1 ? undefined : [ratio, 0, 0, ratio, 0, 0] });
    cancelStep = () => task.cancel();
    try {
      await task.promise;
    } catch (error) {
      release(canvas);
      throw error;
    }
    if (thumbnail) return { canvas, layers: [], texts: [] };

    canvas.setAttribute('role', 'img');
    canvas.setAttribute('aria-label', `Page ${number}`);
    const container = document.createElement('div');
    container.className = 'pdf-text';
    container.style.setProperty('--total-scale-factor', String(scale * page.userUnit));
    const text = new TextLayer({ textContentSource: await page.getTextContent(), container, viewport });
    cancelStep = () => text.cancel();
    if (isCancelled) throw new Error('cancelled');
    await text.render();
    return { canvas, layers: [container], texts: [...text.textDivs] };
  };
  return {
    drawn: draw(),
    cancel() {
      isCancelled = true;
      cancelStep();
    },
  };
}
