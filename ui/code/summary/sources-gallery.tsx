/*
 * Lists sources as buttons, narrowed by a search that lives in the component, and hands the
 * clicked source to the caller.
 */
import { SearchField } from '@varnok/shell/kit/search-field';
import { useState } from 'react';
import { type SessionSource, sourceTitle } from './summary-data';
import { SourceThumb } from './summary-parts';

interface SourcesGalleryProps {
  sources: readonly SessionSource[];
  open: (source: SessionSource) => void;
}

export function SourcesGallery({ sources, open }: SourcesGalleryProps) {
  const [search, setSearch] = useState('');
  // Trimmed and lowered only for the comparison; the field keeps what was typed. A blank search
  // becomes an empty string, which every title includes, so all sources show.
  const query = search.trim().toLowerCase();
  // Compares the title as it is shown, so `inbox` finds an appshot titled `Mail — Inbox`.
  const found = sources.filter((source) => sourceTitle(source).toLowerCase().includes(query));
  // An empty `sources` leads to the same message as a search without a match.
  return (
    <div className="sources-gallery">
      <SearchField label="Search sources" value={search} change={setSearch} />
      {found.length === 0 ? (
        <p className="summary-none">No matching sources</p>
      ) : (
        // A new search begins at the top again.
        <ul key={search}>
          {found.map((source) => (
            <li key={source.id}>
              <button
                type="button"
                data-tooltip={sourceTitle(source)}
                data-tooltip-overflow=""
                onClick={() => open(source)}
              >
                <span className="summary-thumb">
                  <SourceThumb source={source} />
                </span>
                <span className="cut" data-tooltip-label="">
                  {sourceTitle(source)}
                </span>
              </button>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
