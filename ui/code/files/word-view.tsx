import { plainArchive } from '@varnok/desktop/shared/bounded-archive';
import { localFileUrl } from '@varnok/shell/files/file-paths';
import { Skeleton } from '@varnok/shell/kit/loading';
import { useNewest } from '@varnok/shell/lib/newest';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { isWebLink, linkedElement } from './document-links';
import { useLeftPlace } from './left-places';
import { MAX_DOCX_BYTES } from './viewer-kinds';

interface WordFileViewProps {
  file: string;
  size: number;
  /** When it was changed last; a new time reads it again. */
  modified: number;
  zoom: number;
  /** Its tab is in front. */
  active: boolean;
  openURL: (url: string) => void;
}

/** Room beside the widest page. */
const BESIDE = 48;
/** On both sides together, for the line around a page; it is scaled with the page. */
const LINES = 2;

export function WordFileView({ file, size, modified, zoom, active, openURL }: WordFileViewProps) {
  const isTooLarge = size > MAX_DOCX_BYTES;
  const scroller = useRef<HTMLDivElement>(null);
  const place = useRef<HTMLDivElement>(null);
  /** The document keeps to itself: its names of styles reach the style sheet as they are. */
  const root = useRef<ShadowRoot>(undefined);
  const [pages, setPages] = useState<{ width: number }>();
  const [hasFailed, setFailed] = useState(false);
  const [width, setWidth] = useState(0);
  const url = localFileUrl(file, modified);

  useEffect(() => {
    if (isTooLarge || !place.current) return;
    root.current ??= place.current.attachShadow({ mode: 'open' });
    const shadow = root.current;
    let isWanted = true;
    renderDocument(url).then(
      (content) => {
        if (!isWanted) return;
        shadow.replaceChildren(content);
        setPages({ width: widestPage(shadow) });
      },
      // What was read before is still good to look at.
      () => isWanted && shadow.childElementCount === 0 && setFailed(true),
    );
    return () => {
      isWanted = false;
    };
  }, [url, isTooLarge]);

  useEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const observer = new ResizeObserver(() => element.clientWidth > 0 && setWidth(element.clientWidth));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  const follow = useNewest((event: MouseEvent) => {
    const link = event.composedPath().find((element) => element instanceof HTMLAnchorElement);
    if (!link || !root.current) return;
    event.preventDefault();
    const target = link.getAttribute('href') ?? '';
    if (target.startsWith('#')) linkedElement(root.current, target)?.scrollIntoView();
    else if (isWebLink(target)) openURL(target);
  });
  useEffect(() => {
    const element = place.current;
    const click = (event: MouseEvent) => follow()(event);
    element?.addEventListener('click', click);
    return () => element?.removeEventListener('click', click);
  }, [follow]);

  const scale =
    pages && pages.width > 0 && width > 0 ? Math.min(2, (width - BESIDE) / (pages.width + LINES)) * zoom : zoom;
  // A new size leaves the reader where they were.
  const lastScale = useRef(scale);
  useLayoutEffect(() => {
    if (scroller.current) scroller.current.scrollTop *= scale / lastScale.current;
    lastScale.current = scale;
  }, [scale]);
  useLeftPlace(scroller, file, active && pages !== undefined);

  if (isTooLarge) {
    return (
      <p className="file-note" role="alert">
        This document is too large to show here. Open it with another app.
      </p>
    );
  }
  return (
    <div className="file-desk">
      <div ref={scroller} className="file-papers" tabIndex={0} role="region" aria-label="Document">
        {!pages &&
          (hasFailed ? (
            <p className="file-note" role="alert">
              This document could not be read. Open it with another app.
            </p>
          ) : (
            <Skeleton className="file-skeleton" label="Opening document" shape="document" rows={4} />
          ))}
        <div ref={place} className="file-document" style={{ zoom: scale, visibility: pages ? undefined : 'hidden' }} />
      </div>
    </div>
  );
}

/** After the renderer's own rules, which put the pages on grey. */
const PAGE_STYLE = `
:host { color: #252525; color-scheme: only light; font: 11pt/normal Calibri, Carlito, Arial, sans-serif; word-spacing: normal; }
.ft-docx-wrapper { display: flex; flex-direction: column; align-items: center; gap: 14px; padding: 1px; background: none; }
.ft-docx-wrapper > section.ft-docx { flex: none; margin: 0; background: #ffffff; box-shadow: 0 0 0 1px rgb(0 0 0 / 12%); user-select: text; }
`;

/** Word's bullets stand in fonts of Windows, at places where other fonts have nothing. All others are dots. */
const BULLETS: Readonly<Record<string, string>> = {
  '\uf02d': '–',
  '\uf0a7': '▪',
  '\uf0a8': '◻',
  '\uf0d8': '➢',
  '\uf076': '❖',
  '\uf0fc': '✓',
};

/** The pages and their styles, to be put into a root of their own. */
async function renderDocument(url: string): Promise<DocumentFragment> {
  const load = async () => {
    const answer = await fetch(url, { cache: 'no-store' });
    if (!answer.ok) throw new Error('The file could not be read.');
    return new Uint8Array(await answer.arrayBuffer());
  };
  const [bytes, { renderAsync }] = await Promise.all([load(), import('docx-preview')]);
  const content = document.createDocumentFragment();
  const [styles, body] = [document.createElement('div'), document.createElement('div')];
  await renderAsync(plainArchive(bytes), body, styles, {
    className: 'ft-docx',
    inWrapper: true,
    breakPages: true,
    ignoreLastRenderedPageBreak: true,
    renderHeaders: true,
    renderFooters: true,
    renderFootnotes: true,
    renderEndnotes: true,
    renderComments: false,
    renderChanges: false,
    renderAltChunks: false,
    useBase64URL: true,
  });
  for (const link of body.querySelectorAll('a[href]')) {
    const target = link.getAttribute('href') ?? '';
    if (!target.startsWith('#') && !isWebLink(target)) link.removeAttribute('href');
  }
  for (const style of styles.querySelectorAll('style')) {
    style.textContent = style.textContent.replace(/[\uf000-\uf0ff]/g, (sign) => BULLETS[sign] ?? '•');
  }
  const own = document.createElement('style');
  own.textContent = PAGE_STYLE;
  content.append(styles, own, body);
  return content;
}

function widestPage(root: ShadowRoot): number {
  // Not `offsetWidth`, which the zoom changes.
  const widths = Array.from(root.querySelectorAll('section.ft-docx'), (page) =>
    parseFloat(getComputedStyle(page).width),
  );
  return Math.max(0, ...widths);
}
