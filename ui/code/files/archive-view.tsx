import { desktop, failure } from '@varnok/shell/bridge';
import { FileIcon } from '@varnok/shell/files/file-icon';
import { baseName, localFileUrl } from '@varnok/shell/files/file-paths';
import { formatBytes } from '@varnok/shell/files/file-size';
import { type ArchiveEntry, readArchiveDirectory, readArchiveEntry } from '@varnok/shell/files/read-archive';
import { Icon } from '@varnok/shell/kit/icon';
import { LoadingSignal, Skeleton } from '@varnok/shell/kit/loading';
import { useNearEnd } from '@varnok/shell/lib/use-near-end';
import { Fragment, useEffect, useMemo, useRef, useState } from 'react';
import { archiveSummary, keptEntries, listArchive } from './archive-listing';
import { MAX_ZIP_BYTES } from './viewer-kinds';
import './archive-view.css';

interface ZipFileViewProps {
  file: string;
  size: number;
  /** When it was changed last; a new time reads it again. */
  modified: number;
  /** Shows a file that was taken out. */
  openCopy: (path: string) => void;
}

/** That of the folder which takes the copy. */
const COPY_LIMIT = {
  bytes: 100 * 1024 * 1024,
  message: 'Pasted files can be up to 100 MB. Attach the file from its folder instead.',
};
const ROWS_TOGETHER = 200;

export function ZipFileView({ file, size, modified, openCopy }: ZipFileViewProps) {
  const isTooLarge = size > MAX_ZIP_BYTES;
  const url = localFileUrl(file, modified);
  const [entries, setEntries] = useState<readonly ArchiveEntry[]>();
  const [error, setError] = useState<string>();
  const [prefix, setPrefix] = useState('');
  const [opening, setOpening] = useState<string>();
  const isRead = useRef(false);
  useEffect(() => {
    if (isTooLarge) return;
    let isWanted = true;
    readArchiveDirectory(url).then(
      (read) => {
        if (!isWanted) return;
        isRead.current = true;
        setEntries(keptEntries(read));
        setError(undefined);
      },
      // What was read before is still good to look at.
      () => isWanted && !isRead.current && setError(UNREADABLE),
    );
    return () => {
      isWanted = false;
    };
  }, [url, isTooLarge]);

  const open = async (entry: ArchiveEntry) => {
    setOpening(entry.name);
    setError(undefined);
    try {
      const bytes = await readArchiveEntry(url, entry, COPY_LIMIT);
      openCopy(await desktop.files.save(entry.name.split('/').at(-1) || 'file', bytes));
    } catch (reason) {
      setError(failure(reason));
    } finally {
      setOpening(undefined);
    }
  };

  if (isTooLarge || (error !== undefined && !entries)) {
    return (
      <p className="file-note" role="alert">
        {isTooLarge ? 'This archive is too large to look inside here. Open it with another app.' : error}
      </p>
    );
  }
  if (!entries) return <Skeleton className="file-skeleton" label="Opening archive" rows={6} />;
  return (
    <>
      <ArchivePath name={baseName(file)} prefix={prefix} entries={entries} go={setPrefix} />
      {error !== undefined && (
        <div className="alert file-decision" role="alert">
          <Icon name="triangle-alert" />
          <p>{error}</p>
          <button type="button" className="icon-button" aria-label="Dismiss" onClick={() => setError(undefined)}>
            <Icon name="x" />
          </button>
        </div>
      )}
      <ArchiveRows key={prefix} entries={entries} prefix={prefix} opening={opening} enter={setPrefix} open={open} />
    </>
  );
}

const UNREADABLE = 'This archive could not be read. Open it with another app.';

interface ArchivePathProps {
  name: string;
  prefix: string;
  entries: readonly ArchiveEntry[];
  go: (prefix: string) => void;
}

function ArchivePath({ name, prefix, entries, go }: ArchivePathProps) {
  const { files, bytes } = useMemo(() => archiveSummary(entries), [entries]);
  const folders = prefix.split('/').slice(0, -1);
  return (
    <nav className="archive-path" aria-label="Place in the archive">
      <button type="button" disabled={prefix === ''} onClick={() => go('')}>
        {name}
      </button>
      {folders.map((folder, at) => {
        const own = `${folders.slice(0, at + 1).join('/')}/`;
        return (
          <Fragment key={own}>
            <Icon name="chevron-right" size={14} />
            <button type="button" disabled={own === prefix} onClick={() => go(own)}>
              {folder}
            </button>
          </Fragment>
        );
      })}
      <span className="panel-space" />
      <span className="archive-size number">
        {files} {files === 1 ? 'file' : 'files'} · {formatBytes(bytes)}
      </span>
    </nav>
  );
}

interface ArchiveRowsProps {
  entries: readonly ArchiveEntry[];
  prefix: string;
  /** Name of the entry that is being taken out. */
  opening: string | undefined;
  enter: (prefix: string) => void;
  open: (entry: ArchiveEntry) => Promise<void>;
}

function ArchiveRows({ entries, prefix, opening, enter, open }: ArchiveRowsProps) {
  const { folders, files } = useMemo(() => listArchive(entries, prefix), [entries, prefix]);
  const [shown, setShown] = useState(ROWS_TOGETHER);
  const end = useNearEnd(() => setShown((last) => last + ROWS_TOGETHER));
  const count = folders.length + files.length;
  if (count === 0) return <p className="file-note">This archive is empty.</p>;
  return (
    <div className="panel-scroll panel-list">
      {folders.slice(0, shown).map((folder) => (
        <button key={folder} type="button" className="row" onClick={() => enter(`${prefix}${folder}/`)}>
          <Icon name="folder" />
          <span className="cut">{folder}</span>
          <span className="end">Folder</span>
        </button>
      ))}
      {files.slice(0, Math.max(0, shown - folders.length)).map((entry) => {
        const isOpening = entry.name === opening;
        return (
          <button
            key={`${entry.offset} ${entry.name}`}
            type="button"
            className="row"
            data-tooltip="Open in a tab"
            disabled={opening !== undefined}
            aria-busy={isOpening}
            onClick={() => void open(entry)}
          >
            <FileIcon name={entry.name} />
            <span className="cut">{entry.name.slice(prefix.length)}</span>
            {isOpening ? (
              <LoadingSignal label={`Opening ${entry.name}`} />
            ) : (
              <span className="end">{formatBytes(entry.size)}</span>
            )}
          </button>
        );
      })}
      {shown < count && <div key={shown} ref={end} />}
    </div>
  );
}
