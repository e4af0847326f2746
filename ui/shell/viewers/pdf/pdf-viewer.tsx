/*
 * Opens a PDF and shows it as a scrolling stack of pages, of which only those near the view are
 * drawn. Loading yields the document and its page sizes, from which the whole stack is laid out.
 * Scrolling turns the offset into a page and a share of it; these feed the toolbar, decide what is
 * drawn and serve as the anchor. When the scale changes, the anchor is turned back into an offset.
 */
import { memo, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { DelayedStatus } from '../../kit/loading';
import { saveViewerState, viewerState } from '../viewer-states';
import { needsPassword, openPdf, type PageSize, type PdfDocument, readPageSizes } from './pdf-document';
import { PdfPage } from './pdf-page';
import { fitScale, pageInset, type ReadingPosition, readingPosition, scrollTopOf } from './pdf-position';
import { PdfToolbar } from './pdf-toolbar';

interface PdfViewerProps {
  url: string;
  /** A deck: its pages are called slides. */
  slides: boolean;
}

/** A PDF of a conversation. */
export function PdfViewer({ url, slides }: PdfViewerProps) {
  const [pdf, setPdf] = useState<{ document: PdfDocument; sizes: readonly PageSize[] }>();
  const [failure, setFailure] = useState('');
  useEffect(() => {
    const { document: opening, close } = openPdf(url);
    let isWanted = true;
    const load = async () => {
      const document = await opening;
      const sizes = await readPageSizes(document, () => isWanted);
      if (isWanted) setPdf({ document, sizes });
    };
    load().catch((reason: unknown) => {
      if (!isWanted) return;
      const problem = needsPassword(reason) ? 'is protected with a password' : 'could not be displayed';
      setFailure(`This PDF ${problem}. Download the file to open it.`);
    });
    return () => {
      // Falls before `close`, so an error that closing causes in a pending load isn't shown as a
      // failure.
      isWanted = false;
      close();
    };
  }, [url]);
  if (failure) {
    return (
      <p className="viewer-note" role="alert">
        {failure}
      </p>
    );
  }
  if (!pdf) return <DelayedStatus className="viewer-note">Loading document…</DelayedStatus>;
  return <PdfPages {...pdf} url={url} slides={slides} />;
}

interface PdfViewState {
  page: number;
  /** Share of that page above the view. */
  top: number;
  /** Null while the whole page fits. */
  scale: number | null;
}

interface PdfPagesProps extends PdfViewerProps {
  document: PdfDocument;
  sizes: readonly PageSize[];
}

function PdfPages({ document, sizes, url, slides }: PdfPagesProps) {
  const count = sizes.length;
  const area = useRef<HTMLDivElement>(null);
  const [inset, setInset] = useState(() => pageInset(innerWidth));
  // 0 means not measured yet, as `fitScale` gives at least 0.01. Without a chosen scale, toolbar
  // and pages wait for it.
  const [fitted, setFitted] = useState(0);
  const [kept] = useState(() => viewerState<PdfViewState>(url));
  const [chosen, setChosen] = useState<number | null>(kept.scale ?? null);
  const scale = chosen ?? fitted;
  // A kept page beyond the end leads to the last one.
  const start = Math.min(count, kept.page ?? 1);
  const [position, setPosition] = useState<ReadingPosition>({
    page: start,
    first: start,
    last: start,
    fraction: kept.top ?? 0,
  });
  /** What stays at the top when the pages get another size. */
  const anchor = useRef({ page: start, fraction: kept.top ?? 0 });
  // The offset evaluated last. Setting `scrollTop` in code fires a scroll event too; as the offset
  // is then the same, that event can't replace the page just jumped to. No real offset is -1 at
  // the start.
  const lastTop = useRef(-1);

  const look = useCallback(
    (jumped?: number) => {
      const element = area.current;
      if (!element || scale === 0) return;
      const { scrollTop: top, clientHeight: height, scrollHeight } = element;
      // Read from the element, since the browser limits the offset that was asked for.
      lastTop.current = top;
      const next = readingPosition(sizes, scale, { top, height, scrollHeight }, jumped);
      anchor.current = { page: next.page, fraction: next.fraction };
      // Keeping the old object avoids a render while the same pages stay in view. The fraction in
      // this state may thus be out of date; the exact one is in `anchor`.
      setPosition((last) =>
        last.page === next.page && last.first === next.first && last.last === next.last ? last : next,
      );
    },
    [sizes, scale],
  );

  useLayoutEffect(() => {
    const element = area.current;
    if (!element) return;
    const measure = () => {
      // A hidden area has no width and would shrink the pages to 0.01, so the last scale stays.
      if (element.clientWidth === 0) return;
      const room = pageInset(innerWidth);
      setInset(room);
      setFitted(fitScale(sizes, { width: element.clientWidth, height: element.clientHeight }, room));
    };
    // Measured before the first paint, so the pages appear at their fitted size straight away.
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [sizes]);

  // Runs once the slots have their new heights but before the paint, so the view doesn't jump.
  // Halfway down page 6 of pages 988 high, going from scale 1 to 2 moves the offset from 5494 to
  // 10928. Passing the page to `look` keeps the anchor on it, even if another one is now in the
  // middle.
  useLayoutEffect(() => {
    if (!area.current || scale === 0) return;
    area.current.scrollTop = scrollTopOf(sizes, scale, anchor.current);
    look(anchor.current.page);
  }, [sizes, scale, look]);

  // Saves in the cleanup, when the viewer goes away or the chosen scale changes. The anchor is
  // read at that moment, so scrolling needs no saving of its own.
  useEffect(
    () => () => saveViewerState(url, { page: anchor.current.page, top: anchor.current.fraction, scale: chosen }),
    [url, chosen],
  );

  // The page is named to `look` because one near the end can't reach the top, and the offset alone
  // would point to another.
  const goTo = (wanted: number) => {
    const page = Math.max(1, Math.min(count, wanted));
    if (area.current) area.current.scrollTop = scrollTopOf(sizes, scale, { page, fraction: 0 });
    look(page);
  };

  const unit = slides ? 'Slide' : 'Page';
  return (
    <div className="pdf-viewer">
      {scale > 0 && (
        <PdfToolbar
          document={document}
          sizes={sizes}
          unit={unit}
          page={position.page}
          goTo={goTo}
          scale={scale}
          isFitted={chosen === null}
          setScale={setChosen}
        />
      )}
      <div
        ref={area}
        className="pdf-area"
        tabIndex={0}
        role="region"
        aria-label={slides ? 'Slide preview' : 'PDF preview'}
        style={{ padding: inset }}
        onScroll={({ currentTarget }) => currentTarget.scrollTop !== lastTop.current && look()}
      >
        {scale > 0 &&
          sizes.map(({ width, height }, at) => (
            <PageSlot
              key={at}
              document={document}
              number={at + 1}
              width={width * scale}
              height={height * scale}
              scale={scale}
              isDrawn={at + 1 >= position.first && at + 1 <= position.last}
            />
          ))}
      </div>
    </div>
  );
}

interface PageSlotProps {
  document: PdfDocument;
  number: number;
  width: number;
  height: number;
  scale: number;
  isDrawn: boolean;
}

/**
 * The props stay equal while scrolling, except `isDrawn`, so only slots that enter or leave the
 * drawn range render again. An empty slot keeps its size, on which all offsets rest.
 */
const PageSlot = memo(function PageSlot({ document, number, width, height, scale, isDrawn }: PageSlotProps) {
  return (
    <div className="pdf-slot" style={{ width, height }}>
      {isDrawn && (
        <PdfPage
          document={document}
          number={number}
          scale={scale}
          failure="This page could not be displayed. Download the file to open it."
        />
      )}
    </div>
  );
});
