import { Skeleton } from '@varnok/shell/kit/loading';
import {
  needsPassword,
  openPdf,
  type PageSize,
  type PdfDocument,
  readPageSizes,
  readPageText,
} from '@varnok/shell/viewers/pdf/pdf-document';
import { PdfPage } from '@varnok/shell/viewers/pdf/pdf-page';
import { memo, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useLeftPlace } from './left-places';
import {
  currentPage,
  drawnPages,
  matchAt,
  type PageRange,
  pageTops,
  pdfMatches,
  pdfScale,
  placeAt,
  type ReadingPlace,
  topOf,
  wheelZoomStep,
} from './pdf-layout';

/** `step` is moved by one with each result asked for, and may go below zero. */
export interface PdfFindState {
  query: string;
  step: number;
}

export interface PdfViewReport {
  /** From 1. */
  page: number;
  /** 0 while the document loads. */
  pages: number;
  matches: number;
  /** From 0; -1 without matches. */
  match: number;
  /** More may come: some pages are not searched yet. */
  isSearching: boolean;
}

interface PdfFileViewerProps {
  file: string;
  /** Of the file as it is now. */
  url: string;
  /** Its tab is in front. */
  active: boolean;
  zoom: number;
  setZoom: (zoom: number) => void;
  find: PdfFindState | undefined;
  thumbs: boolean;
  report: (report: PdfViewReport) => void;
}

/** Zoomed in, a page is sharp up to this size. */
const MOST_PIXELS = 24_000_000;
const THUMB_WIDTH = 96;
const NOTHING: PageRange = { first: 0, end: 0 };

export function PdfFileViewer(props: PdfFileViewerProps) {
  const { file, url, active, zoom, setZoom, find, thumbs, report } = props;
  const { pdf, texts, error } = usePdf(url);
  const scroller = useRef<HTMLDivElement>(null);
  useLeftPlace(scroller, file, active && pdf !== undefined);
  const [width, setWidth] = useState(0);
  const [drawn, setDrawn] = useState(NOTHING);
  const [page, setPage] = useState(1);

  const sizes = pdf?.sizes;
  const scale = sizes ? pdfScale(sizes, width, zoom) : 1;
  const tops = useMemo(() => (sizes ? pageTops(sizes, scale) : []), [sizes, scale]);

  const query = find?.query.trim().toLowerCase() ?? '';
  const matches = useMemo(() => pdfMatches(texts, query), [texts, query]);
  const match = matchAt(find?.step ?? 0, matches.length);
  const found = matches[match];

  // What is in sight, read from the scroller so that it is right at any moment.
  const look = useCallback(() => {
    const element = scroller.current;
    if (!element || element.clientHeight === 0) return;
    const view = { top: element.scrollTop, height: element.clientHeight };
    setPage(currentPage(tops, view));
    setDrawn((last) => {
      const next = drawnPages(tops, view, last);
      return next.first === last.first && next.end === last.end ? last : next;
    });
  }, [tops]);
  useEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const observer = new ResizeObserver(() => {
      if (element.clientWidth === 0) return;
      setWidth(element.clientWidth);
      look();
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [look]);

  // Pages of another size leave the reader where they were.
  const place = useRef<ReadingPlace>({ page: 0, share: 0 });
  const shownTops = useRef(tops);
  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element || !sizes || tops === shownTops.current) return;
    const wasShown = shownTops.current.length > 0;
    shownTops.current = tops;
    if (wasShown) element.scrollTop = topOf(place.current, tops, sizes, scale);
    look();
  }, [tops, sizes, scale, look]);
  const scrolled = () => {
    const top = scroller.current?.scrollTop ?? 0;
    if (sizes) place.current = placeAt(tops, sizes, scale, top);
    look();
  };
  const goTo = useCallback(
    (number: number) => {
      if (scroller.current) scroller.current.scrollTop = (tops[number - 1] ?? 0) - (tops[0] ?? 0);
    },
    [tops],
  );

  const latestGoTo = useRef(goTo);
  useEffect(() => {
    latestGoTo.current = goTo;
  });
  const [foundPage, foundOnPage] = [found?.page, found?.onPage];
  /** A find to be brought into sight as soon as its page is drawn. */
  const isSought = useRef(false);
  useEffect(() => {
    if (foundPage === undefined) return;
    isSought.current = true;
    latestGoTo.current(foundPage);
  }, [foundPage, foundOnPage, query]);
  const showFind = useCallback((element: HTMLElement) => {
    if (isSought.current) element.scrollIntoView({ block: 'nearest' });
    isSought.current = false;
  }, []);

  const latestReport = useRef(report);
  useEffect(() => {
    latestReport.current = report;
  });
  const pages = sizes?.length ?? 0;
  const isSearching = error === undefined && (pages === 0 || texts.length < pages);
  useEffect(
    () => latestReport.current({ page, pages, matches: matches.length, match, isSearching }),
    [page, pages, matches.length, match, isSearching],
  );

  // React's own wheel listeners can't keep the page from zooming.
  useEffect(() => {
    const element = scroller.current;
    if (!element || !pdf) return;
    const turn = (event: WheelEvent) => {
      if (!event.ctrlKey) return;
      event.preventDefault();
      setZoom(wheelZoomStep(zoom, event.deltaY));
    };
    element.addEventListener('wheel', turn, { passive: false });
    return () => element.removeEventListener('wheel', turn);
  }, [pdf, zoom, setZoom]);

  if (error !== undefined) {
    return (
      <p className="file-note" role="alert">
        {error}
      </p>
    );
  }
  return (
    <div className="file-desk">
      {pdf && thumbs && (
        <nav className="file-thumbs" aria-label="Pages">
          {pdf.sizes.map((size, at) => (
            <Thumbnail
              key={at}
              document={pdf.document}
              number={at + 1}
              size={size}
              isCurrent={at + 1 === page}
              choose={goTo}
            />
          ))}
        </nav>
      )}
      <div ref={scroller} className="file-papers" tabIndex={0} role="region" aria-label="PDF" onScroll={scrolled}>
        {!pdf && <Skeleton className="file-skeleton" label="Opening PDF" shape="document" rows={4} />}
        {pdf?.sizes.map((size, at) => (
          <Paper
            key={at}
            document={pdf.document}
            number={at + 1}
            width={size.width * scale}
            height={size.height * scale}
            scale={scale}
            isDrawn={at >= drawn.first && at < drawn.end}
            query={query}
            current={found?.page === at + 1 ? found.onPage : undefined}
            showFind={showFind}
          />
        ))}
      </div>
    </div>
  );
}

interface PaperProps {
  document: PdfDocument;
  number: number;
  width: number;
  height: number;
  scale: number;
  isDrawn: boolean;
  query: string;
  current: number | undefined;
  showFind: (element: HTMLElement) => void;
}

const Paper = memo(function Paper(props: PaperProps) {
  const { document, number, width, height, scale, isDrawn, query, current, showFind } = props;
  return (
    <div className="file-paper" style={{ width, height }}>
      {isDrawn && (
        <PdfPage
          document={document}
          number={number}
          scale={scale}
          find={{ query, current }}
          onFind={showFind}
          mostPixels={MOST_PIXELS}
          failure="This page could not be displayed. Open the file with another app."
        />
      )}
    </div>
  );
});

interface ThumbnailProps {
  document: PdfDocument;
  number: number;
  size: PageSize;
  isCurrent: boolean;
  choose: (number: number) => void;
}

const Thumbnail = memo(function Thumbnail({ document, number, size, isCurrent, choose }: ThumbnailProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    if (!button.current) return;
    const observer = new IntersectionObserver(([entry]) => setNear(entry?.isIntersecting === true), {
      root: button.current.parentElement,
      rootMargin: '600px 0px',
    });
    observer.observe(button.current);
    return () => observer.disconnect();
  }, []);
  useEffect(() => {
    if (isCurrent) button.current?.scrollIntoView({ block: 'nearest' });
  }, [isCurrent]);
  const scale = THUMB_WIDTH / size.width;
  return (
    <button
      ref={button}
      type="button"
      aria-label={`Page ${number}`}
      aria-current={isCurrent ? 'page' : undefined}
      onClick={() => choose(number)}
    >
      <span className="file-paper" style={{ width: THUMB_WIDTH, height: size.height * scale }}>
        {isNear && <PdfPage document={document} number={number} scale={scale} thumbnail />}
      </span>
      {number}
    </button>
  );
});

interface OpenPdf {
  document: PdfDocument;
  sizes: readonly PageSize[];
}

/** Pages whose texts are shown to the search together: each time all finds are counted anew. */
const TEXTS_TOGETHER = 50;

/** The document with its sizes; the texts of its pages follow while it is read already. */
function usePdf(url: string): { pdf?: OpenPdf; texts: readonly string[]; error?: string } {
  const [pdf, setPdf] = useState<OpenPdf>();
  const [texts, setTexts] = useState<readonly string[]>([]);
  const [error, setError] = useState<string>();
  /** Ends the document on screen, which stays until the changed file is read. */
  const closeShown = useRef<() => void>(undefined);
  useEffect(() => () => closeShown.current?.(), []);
  useEffect(() => {
    const { document: opening, close } = openPdf(url);
    let isWanted = true;
    let isShown = false;
    const load = async () => {
      const document = await opening;
      const sizes = await readPageSizes(document, () => isWanted);
      if (!isWanted) return;
      isShown = true;
      closeShown.current?.();
      closeShown.current = close;
      setPdf({ document, sizes });
      setTexts([]);
      setError(undefined);
      const read: string[] = [];
      while (read.length < sizes.length && isWanted) {
        // A page without readable text has no finds; the others still have theirs.
        read.push(await readPageText(document, read.length + 1).catch(() => ''));
        if (read.length % TEXTS_TOGETHER === 0 || read.length === sizes.length) setTexts([...read]);
      }
    };
    load().catch((reason: unknown) => {
      if (!isWanted || closeShown.current) return;
      setError(
        needsPassword(reason)
          ? 'This PDF is protected with a password. Open it with another app.'
          : 'This PDF could not be opened. Open it with another app.',
      );
    });
    return () => {
      isWanted = false;
      if (!isShown) close();
    };
  }, [url]);
  return { pdf, texts, error };
}
