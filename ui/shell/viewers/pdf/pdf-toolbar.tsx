/*
 * Renders the controls of a PDF: stepping through pages, zoom, fit, and popovers for thumbnails
 * and search. Page and scale belong to the caller: the controls report through `goTo` and
 * `setScale`, and the bar shows what comes back as props. Its own state is the open popover, at
 * most one at a time.
 */
import { useCallback, useEffect, useId, useRef, useState } from 'react';
import { IconButton } from '../../kit/icon-button';
import { PageNumber } from './page-number';
import type { PageSize, PdfDocument } from './pdf-document';
import { canZoomIn, canZoomOut, stepScale } from './pdf-position';
import { PdfSearch } from './pdf-search-box';
import { PdfThumbnail } from './pdf-thumbnail';

interface PdfToolbarProps {
  document: PdfDocument;
  sizes: readonly PageSize[];
  unit: 'Page' | 'Slide';
  page: number;
  goTo: (page: number) => void;
  scale: number;
  /**
   * The scale then follows the size of the view. A zoom step ends this, as it sets a number.
   */
  isFitted: boolean;
  /** Null fits the page. */
  setScale: (scale: number | null) => void;
}

/** Pages, zoom and search of a PDF. */
export function PdfToolbar(props: PdfToolbarProps) {
  const { document: pdf, sizes, unit, page, goTo, scale, isFitted, setScale } = props;
  const [popover, setPopover] = useState<'pages' | 'search'>();
  const id = useId();
  const bar = useRef<HTMLDivElement>(null);
  const count = sizes.length;
  const word = unit.toLowerCase();
  // Gives the focus back to the button that opened the popover before the focused element inside
  // disappears. The button is found by `aria-expanded`, which is still true here because the state
  // changes last.
  const close = useCallback(() => {
    const focused = document.activeElement;
    // Whoever is writing a message goes on with it.
    const isHere = focused === document.body || bar.current?.parentElement?.contains(focused);
    if (isHere) bar.current?.querySelector<HTMLElement>('[aria-expanded="true"]')?.focus();
    setPopover(undefined);
  }, []);
  // Listens only while a popover is open, so that Escape otherwise goes its usual way.
  useEffect(() => {
    if (!popover) return;
    const press = (event: KeyboardEvent) => {
      // Leaves the key to a control that has already used it, and to an input method that is still
      // composing text.
      if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return;
      // Tells listeners further out that the key has been used.
      event.preventDefault();
      close();
    };
    // Before the window hears of it, where Escape closes the file.
    document.addEventListener('keydown', press);
    return () => document.removeEventListener('keydown', press);
  }, [popover, close]);
  // Both buttons share one state, so opening one popover closes the other. They also share one id,
  // which is named only by the button whose popover exists.
  const toggle = (kind: 'pages' | 'search') => ({
    'aria-expanded': popover === kind,
    'aria-controls': popover === kind ? id : undefined,
    onClick: () => setPopover(popover === kind ? undefined : kind),
  });
  return (
    <div ref={bar} className="viewer-tools" data-tooltip-placement="bottom" role="group" aria-label="Document controls">
      {count > 1 && (
        <>
          <IconButton label={`${unit}s`} icon="panel-left" {...toggle('pages')} />
          <i />
        </>
      )}
      <IconButton label={`Previous ${word}`} icon="chevron-up" disabled={page <= 1} onClick={() => goTo(page - 1)} />
      <PageNumber unit={unit} page={page} count={count} goTo={goTo} />
      <IconButton label={`Next ${word}`} icon="chevron-down" disabled={page >= count} onClick={() => goTo(page + 1)} />
      <i />
      <IconButton
        label="Zoom out"
        icon="minus"
        disabled={!canZoomOut(scale)}
        onClick={() => setScale(stepScale(scale, -1))}
      />
      <span className="viewer-zoom number">{Math.round(scale * 100)}%</span>
      <IconButton
        label="Zoom in"
        icon="plus"
        disabled={!canZoomIn(scale)}
        onClick={() => setScale(stepScale(scale, 1))}
      />
      <IconButton label={`Fit ${word}`} icon="scan" pressed={isFitted} onClick={() => setScale(null)} />
      <i />
      <IconButton label="Find in document" icon="search" {...toggle('search')} />
      {popover === 'pages' && (
        <nav id={id} className="popover pdf-thumbnails" aria-label={`Browse ${word}s`}>
          {sizes.map((size, at) => (
            <PdfThumbnail
              key={at}
              document={pdf}
              number={at + 1}
              size={size}
              isCurrent={at + 1 === page}
              unit={unit}
              choose={(number) => {
                // The jump comes first and the list closes after it, so one choice does both.
                goTo(number);
                close();
              }}
            />
          ))}
        </nav>
      )}
      {popover === 'search' && <PdfSearch id={id} document={pdf} word={word} page={page} goTo={goTo} />}
    </div>
  );
}
