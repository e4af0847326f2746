import { folderName } from '@varnok/shell/bridge';
import { FileIcon } from '@varnok/shell/files/file-icon';
import { baseName } from '@varnok/shell/files/file-paths';
import { SearchField } from '@varnok/shell/kit/search-field';
import { useEffect, useRef, useState } from 'react';
import { FilePathLabel } from '../files/file-path-label';
import { type FileMatch, useFileSearch } from '../records/code-queries';

interface FileResultsProps {
  results: readonly FileMatch[];
  openFile: (uri: string) => void;
}

export function FileResults({ results, openFile }: FileResultsProps) {
  return results.map(({ path, uri }) => (
    <button
      key={path}
      type="button"
      className="row"
      role="option"
      aria-selected={false}
      data-tooltip={`Open ${path}`}
      data-tooltip-overflow=""
      onClick={() => openFile(uri)}
    >
      <FileIcon name={baseName(path)} />
      <FilePathLabel file={path} />
    </button>
  ));
}

interface PanelSearchProps {
  placeholder: string;
  label: string;
  query: string;
  setQuery: (query: string) => void;
  /** Enter. */
  submit: () => void;
  /** Takes the focus. */
  active: boolean;
}

/** The field at the top of a page that finds things. */
export function PanelSearch({ placeholder, label, query, setQuery, submit, active }: PanelSearchProps) {
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (active) field.current?.focus({ preventScroll: true });
  }, [active]);
  return (
    <SearchField
      ref={field}
      className="head"
      label={label}
      placeholder={placeholder}
      value={query}
      change={setQuery}
      clearOnEscape
      onKeyDown={(event) => {
        if (event.key !== 'Enter') return;
        event.preventDefault();
        submit();
      }}
    />
  );
}

interface FilesTabProps {
  folder: string;
  openFile: (uri: string) => void;
  active: boolean;
}

/** Finds files of the project by their path. */
export function FilesTab({ folder, openFile, active }: FilesTabProps) {
  const [query, setQuery] = useState('');
  const words = query.trim();
  const results = useFileSearch(folder, words);
  return (
    <>
      <PanelSearch
        placeholder={`Search files in ${folderName(folder)}`}
        label="Search files"
        query={query}
        setQuery={setQuery}
        submit={() => results[0] && openFile(results[0].uri)}
        active={active}
      />
      <div className="panel-scroll panel-list" role="listbox" aria-label="Files">
        <FileResults results={results} openFile={openFile} />
        {results.length === 0 && (
          <p className="panel-note">{words ? 'No files match.' : 'Type to find a file. It opens in a tab here.'}</p>
        )}
      </div>
    </>
  );
}
