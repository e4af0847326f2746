import { MAX_FILE_MATCHES } from '@varnok/desktop/shared/code-requests';
import { folderName } from '@varnok/shell/bridge';
import { FileIcon } from '@varnok/shell/files/file-icon';
import { baseName, pathToFileUrl } from '@varnok/shell/files/file-paths';
import { Icon } from '@varnok/shell/kit/icon';
import { SearchField } from '@varnok/shell/kit/search-field';
import { useNewest } from '@varnok/shell/lib/newest';
import { Fragment, useContext, useEffect, useMemo, useRef } from 'react';
import { useUnsentText } from '../drafts/unsent';
import { FilePathLabel } from '../files/file-path-label';
import { PageKeyboard } from '../files/page-keyboard';
import { unsavedFiles } from '../files/unsaved-texts';
import { type FileMatch, type ListNews, useFileAnswer } from '../records/code-queries';

interface FileResultsProps {
  results: readonly FileMatch[];
  openFile: (uri: string) => void;
  /** For web pages, which can be looked at as well as edited. */
  openURL: (url: string) => void;
  /** What Enter opens is marked. */
  isEntered?: boolean;
}

export function FileResults({ results, openFile, openURL, isEntered = false }: FileResultsProps) {
  return results.map(({ path, uri, isGone }) => (
    <Fragment key={path}>
      <button
        type="button"
        className="row"
        role="option"
        aria-selected={isEntered}
        data-tooltip={`Open ${path}`}
        data-tooltip-overflow=""
        onClick={() => openFile(uri)}
      >
        <FileIcon name={baseName(path)} />
        <FilePathLabel file={path} />
        {isEntered && <kbd>Enter</kbd>}
      </button>
      {isWebPage(path) && !isGone && (
        <button type="button" className="row" role="option" aria-selected={false} onClick={() => openURL(uri)}>
          <Icon name="globe" />
          <span className="cut">
            Open <strong>{baseName(path)}</strong> as a page
          </span>
        </button>
      )}
    </Fragment>
  ));
}

export const isWebPage = (path: string) => /\.x?html?$/i.test(path);

/** Files that fit what is typed, and what Enter does: it waits for them. Without words nothing is searched. */
export function useFileEntry(
  folder: string,
  words: string | undefined,
  enter: (files: readonly FileMatch[]) => void,
  news: ListNews,
) {
  const { query, matches: found } = useFileAnswer(folder, words, news);
  const matches = useMemo(() => [...deletedTexts(folder, query, found), ...found], [folder, query, found]);
  const isWaiting = words !== undefined && query !== words;
  const newest = useNewest(enter);
  const early = useRef<string>(undefined);
  useEffect(() => {
    const pressed = early.current;
    if (pressed === undefined || (isWaiting && pressed === words)) return;
    early.current = undefined;
    // Whoever types on has changed their mind.
    if (pressed === words) newest()(matches);
  }, [isWaiting, words, matches, newest]);
  const submit = () => {
    if (isWaiting) early.current = words;
    else enter(matches);
  };
  // Before the first answer nobody knows whether there are any.
  return { files: matches, hasNone: query !== undefined && matches.length === 0, submit };
}

/** Deleted or moved files with a text of the user's that isn't saved: no search of the folder finds them. */
function deletedTexts(folder: string, query: string | undefined, found: readonly FileMatch[]): FileMatch[] {
  if (query === undefined) return [];
  return unsavedFiles(folder)
    .filter(({ path }) => path.toLowerCase().includes(query.toLowerCase()) && !found.some((one) => one.path === path))
    .map(({ file, path }) => ({ path, uri: pathToFileUrl(file), isGone: true }));
}

interface PanelSearchProps {
  placeholder: string;
  label: string;
  query: string;
  setQuery: (query: string) => void;
  /** Enter. */
  submit: () => void;
  active: boolean;
}

/** The field at the top of a page that finds things. */
export function PanelSearch({ placeholder, label, query, setQuery, submit, active }: PanelSearchProps) {
  const field = useRef<HTMLInputElement>(null);
  const takesKeyboard = useContext(PageKeyboard);
  useEffect(() => {
    if (active && takesKeyboard()) field.current?.focus({ preventScroll: true });
  }, [active, takesKeyboard]);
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
  /** Of the tab. */
  id: string;
  folder: string;
  openFile: (uri: string) => void;
  openURL: (url: string) => void;
  active: boolean;
  /** Changes whenever the agent may have changed files. */
  revision: string;
}

/** Finds files of the project by their path. */
export function FilesTab({ id, folder, openFile, openURL, active, revision }: FilesTabProps) {
  const [query, setQuery] = useUnsentText(id);
  const words = query.trim();
  const enter = ([first]: readonly FileMatch[]) => first && openFile(first.uri);
  const { files: results, hasNone, submit } = useFileEntry(folder, words, enter, { active, revision });
  return (
    <>
      <PanelSearch
        placeholder={`Search files in ${folderName(folder)}`}
        label="Search files"
        query={query}
        setQuery={setQuery}
        submit={submit}
        active={active}
      />
      <div className="panel-scroll panel-list" role="listbox" aria-label="Files">
        <FileResults results={results} openFile={openFile} openURL={openURL} />
        {results.length >= MAX_FILE_MATCHES && <p className="panel-note">There are more. Type to find them.</p>}
        {hasNone && (
          <p className="panel-note">{words ? 'No files match.' : 'Type to find a file. It opens in a tab here.'}</p>
        )}
      </div>
    </>
  );
}
