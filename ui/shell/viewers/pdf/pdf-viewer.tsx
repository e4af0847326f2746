import { type KeyboardEvent, memo, useCallback, useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { DelayedStatus } from '../../kit/loading';
import { SearchField } from '../../kit/search-field';
import { useNewest } from '../../lib/newest';
import { ViewerButton } from '../viewer-button';
import { saveViewerState, viewerState } from '../viewer-states';
import { openPdf, type PageSize, type PdfDocument, readPageSizes } from './pdf-document';
import { PdfPage } from './pdf-page';
import {
  canZoomIn,
  canZoomOut,
  fitScale,
  pageInset,
  type ReadingPosition,
  readingPosition,
  scrollTopOf,
  stepScale,
  typedPage,
} from './pdf-position';
import { besideMatch, matchingPages } from './pdf-search';

interface PdfViewerProps {
  url: string;
  /** A deck: its pages are called slides. */
  slides: boolean;
}

/** A PDF of a conversation. */
export function PdfViewer({ url, slides }: PdfViewerProps) {
  const [pdf, setPdf] = useState<{ document: PdfDocument; sizes: readonly PageSize[] }>();
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    const { document: opening, close } = openPdf(url);
    let isWanted = true;
    const load = async () => {
      const document = await opening;
      const sizes = await readPageSizes(document, () => isWanted);
      if (isWanted) setPdf({ document, sizes });
    };
    load().catch(() => isWanted && setFailed(true));
    return () => {
      isWanted = false;
      close();
    };
  }, [url]);
  if (hasFailed) {
    return (
      <p className="viewer-note" role="alert">
        This PDF could not be displayed. Download the file to open it.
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

type Popover = 'pages' | 'search' | undefined;

function PdfPages({ document, sizes, url, slides }: PdfPagesProps) {
  const count = sizes.length;
  const area = useRef<HTMLDivElement>(null);
  const [inset, setInset] = useState(() => pageInset(innerWidth));
  const [fitted, setFitted] = useState(0);
  const [kept] = useState(() => viewerState<PdfViewState>(url));
  const [chosen, setChosen] = useState<number | null>(kept.scale ?? null);
  const scale = chosen ?? fitted;
  const start = Math.min(count, kept.page ?? 1);
  const [position, setPosition] = useState<ReadingPosition>({
    page: start,
    first: start,
    last: start,
    fraction: kept.top ?? 0,
  });
  /** What stays at the top when the pages get another size. */
  const anchor = useRef({ page: start, fraction: kept.top ?? 0 });
  const lastTop = useRef(-1);

  const look = useCallback(
    (jumped?: number) => {
      const element = area.current;
      if (!element || scale === 0) return;
      const { scrollTop: top, clientHeight: height, scrollHeight } = element;
      lastTop.current = top;
      const next = readingPosition(sizes, scale, { top, height, scrollHeight }, jumped);
      anchor.current = { page: next.page, fraction: next.fraction };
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
      if (element.clientWidth === 0) return;
      const room = pageInset(innerWidth);
      setInset(room);
      setFitted(fitScale(sizes, { width: element.clientWidth, height: element.clientHeight }, room));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [sizes]);

  useLayoutEffect(() => {
    if (!area.current || scale === 0) return;
    area.current.scrollTop = scrollTopOf(sizes, scale, anchor.current);
    look(anchor.current.page);
  }, [sizes, scale, look]);

  useEffect(
    () => () => saveViewerState(url, { page: anchor.current.page, top: anchor.current.fraction, scale: chosen }),
    [url, chosen],
  );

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

interface PdfToolbarProps {
  document: PdfDocument;
  sizes: readonly PageSize[];
  unit: 'Page' | 'Slide';
  page: number;
  goTo: (page: number) => void;
  scale: number;
  isFitted: boolean;
  /** Null fits the page. */
  setScale: (scale: number | null) => void;
}

function PdfToolbar(props: PdfToolbarProps) {
  const { document, sizes, unit, page, goTo, scale, isFitted, setScale } = props;
  const [popover, setPopover] = useState<Popover>();
  const id = useId();
  const bar = useRef<HTMLDivElement>(null);
  const count = sizes.length;
  const word = unit.toLowerCase();
  const close = () => {
    bar.current?.querySelector<HTMLElement>('[aria-expanded="true"]')?.focus();
    setPopover(undefined);
  };
  const toggle = (kind: 'pages' | 'search') => ({
    'aria-expanded': popover === kind,
    'aria-controls': popover === kind ? id : undefined,
    onClick: () => setPopover(popover === kind ? undefined : kind),
  });
  return (
    <div
      ref={bar}
      className="viewer-tools"
      role="group"
      aria-label="Document controls"
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || !popover) return;
        event.preventDefault();
        close();
      }}
    >
      {count > 1 && (
        <>
          <ViewerButton label={`${unit}s`} icon="panel-left" {...toggle('pages')} />
          <i />
        </>
      )}
      <ViewerButton label={`Previous ${word}`} icon="chevron-up" disabled={page <= 1} onClick={() => goTo(page - 1)} />
      <PageNumber unit={unit} page={page} count={count} goTo={goTo} />
      <ViewerButton
        label={`Next ${word}`}
        icon="chevron-down"
        disabled={page >= count}
        onClick={() => goTo(page + 1)}
      />
      <i />
      <ViewerButton
        label="Zoom out"
        icon="minus"
        disabled={!canZoomOut(scale)}
        onClick={() => setScale(stepScale(scale, -1))}
      />
      <span className="viewer-zoom number">{Math.round(scale * 100)}%</span>
      <ViewerButton
        label="Zoom in"
        icon="plus"
        disabled={!canZoomIn(scale)}
        onClick={() => setScale(stepScale(scale, 1))}
      />
      <ViewerButton label={`Fit ${word}`} icon="scan" pressed={isFitted} onClick={() => setScale(null)} />
      <i />
      <ViewerButton label="Find in document" icon="search" {...toggle('search')} />
      {popover === 'pages' && (
        <nav id={id} className="popover pdf-thumbnails" aria-label={`Browse ${word}s`}>
          {sizes.map((size, at) => (
            <PdfThumbnail
              key={at}
              document={document}
              number={at + 1}
              size={size}
              isCurrent={at + 1 === page}
              unit={unit}
              choose={(number) => {
                goTo(number);
                close();
              }}
            />
          ))}
        </nav>
      )}
      {popover === 'search' && <PdfSearch id={id} document={document} word={word} page={page} goTo={goTo} />}
    </div>
  );
}

interface PageNumberProps {
  unit: string;
  page: number;
  count: number;
  goTo: (page: number) => void;
}

function PageNumber({ unit, page, count, goTo }: PageNumberProps) {
  const [typed, setTyped] = useState<string>();
  const commit = () => {
    const wanted = typed === undefined ? undefined : typedPage(typed, count);
    if (wanted !== undefined) goTo(wanted);
    setTyped(undefined);
  };
  return (
    <>
      <input
        className="number"
        aria-label={`${unit} number`}
        inputMode="numeric"
        style={{ width: `calc(${String(count).length + 1}ch + 12px)` }}
        value={typed ?? String(page)}
        onChange={(event) => setTyped(event.target.value)}
        onFocus={(event) => event.target.select()}
        onBlur={commit}
        onKeyDown={(event) => {
          if (event.key === 'Enter') commit();
          else if (event.key === 'Escape' && typed !== undefined) {
            event.preventDefault();
            event.stopPropagation();
            setTyped(undefined);
          }
        }}
      />
      <span className="number" role="img" aria-label={`of ${count}`}>
        / {count}
      </span>
    </>
  );
}

const THUMBNAIL = { width: 76, height: 82 };

interface PdfThumbnailProps {
  document: PdfDocument;
  number: number;
  size: PageSize;
  isCurrent: boolean;
  unit: string;
  choose: (number: number) => void;
}

function PdfThumbnail({ document, number, size, isCurrent, unit, choose }: PdfThumbnailProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    const element = button.current;
    if (!element) return;
    const observer = new IntersectionObserver(([entry]) => setNear(entry?.isIntersecting === true), {
      root: element.parentElement,
      rootMargin: '100px',
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  // The place in the document, when the popover opens.
  const isCurrentAtFirst = useRef(isCurrent);
  useLayoutEffect(() => {
    if (isCurrentAtFirst.current) button.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  const scale = Math.min(THUMBNAIL.width / size.width, THUMBNAIL.height / size.height);
  return (
    <button
      ref={button}
      type="button"
      aria-label={`${unit} ${number}`}
      aria-current={isCurrent ? 'page' : undefined}
      onClick={() => choose(number)}
    >
      <span className="pdf-slot" style={{ width: size.width * scale, height: size.height * scale }}>
        {isNear && <PdfPage document={document} number={number} scale={scale} thumbnail />}
      </span>
      {number}
    </button>
  );
}

const PAUSE_MS = 180;

interface PdfSearchProps {
  id: string;
  document: PdfDocument;
  word: string;
  page: number;
  goTo: (page: number) => void;
}

interface SearchResult {
  term: string;
  pages: readonly number[];
  hasFailed?: boolean;
}

function PdfSearch({ id, document, word, page, goTo }: PdfSearchProps) {
  const [text, setText] = useState('');
  const [found, setFound] = useState<SearchResult>();
  const term = text.trim().toLowerCase();
  const result = found?.term === term ? found : undefined;
  const newestGoTo = useNewest(goTo);
  useEffect(() => {
    if (term === '') return;
    let isWanted = true;
    const timer = setTimeout(async () => {
      try {
        const pages = await matchingPages(document, term, () => isWanted);
        if (!pages || !isWanted) return;
        setFound({ term, pages });
        if (pages[0] !== undefined) newestGoTo()(pages[0]);
      } catch {
        if (isWanted) setFound({ term, pages: [], hasFailed: true });
      }
    }, PAUSE_MS);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [document, term, newestGoTo]);

  const pages = result?.pages ?? [];
  const step = (direction: 1 | -1) => {
    const next = besideMatch(pages, page, direction);
    if (next !== undefined) goTo(next);
  };
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    step(event.shiftKey ? -1 : 1);
  };
  return (
    <div id={id} className="popover pdf-search" role="search">
      <SearchField
        className="head"
        label="Search document"
        placeholder="Find in document"
        value={text}
        change={setText}
        autoFocus
        onKeyDown={press}
      />
      <p>
        <span role="status">{term !== '' && searchStatus(result, word)}</span>
        <ViewerButton label="Previous match" icon="chevron-up" disabled={pages.length === 0} onClick={() => step(-1)} />
        <ViewerButton label="Next match" icon="chevron-down" disabled={pages.length === 0} onClick={() => step(1)} />
      </p>
    </div>
  );
}

function searchStatus(result: SearchResult | undefined, word: string): string {
  if (!result) return 'Searching…';
  if (result.hasFailed) return 'Search unavailable';
  const { length } = result.pages;
  return length === 0 ? 'No matches' : `${length} matching ${word}${length === 1 ? '' : 's'}`;
}
