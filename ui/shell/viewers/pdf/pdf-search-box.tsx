/*
 * Finds the pages that contain a typed text and moves the reader between them. A changed term
 * starts a search after a pause; its result leads to the first matching page and enables the
 * buttons. Steps start from the page being read, not from a remembered match, so scrolling in
 * between changes where they lead.
 */
import { type KeyboardEvent, useEffect, useState } from 'react';
import { IconButton } from '../../kit/icon-button';
import { SearchField } from '../../kit/search-field';
import { useNewest } from '../../lib/newest';
import type { PdfDocument } from './pdf-document';
import { besideMatch, matchingPages } from './pdf-search';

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

/** Finds the pages with a text, and goes from one to the next. */
export function PdfSearch({ id, document, word, page, goTo }: PdfSearchProps) {
  const [text, setText] = useState('');
  const [found, setFound] = useState<SearchResult>();
  const term = text.trim().toLowerCase();
  // A result counts only for its own term, so old matches vanish with the first changed letter,
  // before the next search has begun.
  const result = found?.term === term ? found : undefined;
  // `PdfPages` makes a new `goTo` on every render. As a dependency of the effect it would restart
  // the search and jump back to the first match.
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
    // With matches on 2 and 7 and page 4 in view, Enter leads to 7 and Shift+Enter to 2.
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
        <IconButton label="Previous match" icon="chevron-up" disabled={pages.length === 0} onClick={() => step(-1)} />
        <IconButton label="Next match" icon="chevron-down" disabled={pages.length === 0} onClick={() => step(1)} />
      </p>
    </div>
  );
}

function searchStatus(result: SearchResult | undefined, word: string): string {
  // Covers the pause before a search as well as the search itself.
  if (!result) return 'Searching…';
  if (result.hasFailed) return 'Search unavailable';
  const { length } = result.pages;
  return length === 0 ? 'No matches' : `${length} matching ${word}${length === 1 ? '' : 's'}`;
}
