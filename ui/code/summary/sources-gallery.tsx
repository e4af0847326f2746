import { Icon } from '@varnok/shell/kit/icon';
import { useRef, useState } from 'react';
import { type SessionSource, sourceTitle } from './summary-data';
import { SourceThumb } from './summary-parts';

interface SourcesGalleryProps {
  sources: readonly SessionSource[];
  open: (source: SessionSource) => void;
}

export function SourcesGallery({ sources, open }: SourcesGalleryProps) {
  const [search, setSearch] = useState('');
  const field = useRef<HTMLInputElement>(null);
  const query = search.trim().toLowerCase();
  const found = sources.filter((source) => sourceTitle(source).toLowerCase().includes(query));
  return (
    <div className="sources-gallery">
      <label className="search">
        <Icon name="search" />
        <input
          ref={field}
          type="search"
          placeholder="Search sources"
          aria-label="Search sources"
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
        {search && (
          <button
            type="button"
            className="icon-button"
            aria-label="Clear search"
            onClick={() => {
              setSearch('');
              field.current?.focus();
            }}
          >
            <Icon name="x" size={14} />
          </button>
        )}
      </label>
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
