import type { FileInfo } from '@varnok/desktop/shared/desktop-records';
import { desktop } from '@varnok/shell/bridge';
import { FileIcon } from '@varnok/shell/files/file-icon';
import { dirName } from '@varnok/shell/files/file-paths';
import { formatBytes } from '@varnok/shell/files/file-size';
import { onFirstUse } from '@varnok/shell/lib/on-first-use';
import { hexLines } from './viewer-kinds';

const time = onFirstUse(
  () =>
    new Intl.DateTimeFormat('en-GB', {
      day: 'numeric',
      month: 'short',
      year: 'numeric',
      hour: '2-digit',
      minute: '2-digit',
      hourCycle: 'h23',
    }),
);

/** A file that nothing here can show. */
export function FileInfoCard({ info, label }: { info: FileInfo; label: string }) {
  const { path, name, kind, size, modified, head } = info;
  const quietly = (action: (file: string) => Promise<void>) => () => void action(path).catch(() => undefined);
  return (
    <div className="panel-scroll" tabIndex={0}>
      <article className="file-info">
        <header>
          <FileIcon name={name} />
          <div>
            <h2>{name}</h2>
            <p>
              {label}
              {kind !== 'folder' && ` · ${formatBytes(size)}`}
            </p>
          </div>
        </header>
        <dl>
          <div>
            <dt>Location</dt>
            <dd>{dirName(path)}</dd>
          </div>
          <div>
            <dt>Modified</dt>
            <dd>{time().format(modified)}</dd>
          </div>
        </dl>
        <div className="actions">
          <button type="button" className="button" onClick={quietly(desktop.files.openDefault)}>
            Open with default app
          </button>
          <button type="button" className="button" onClick={quietly(desktop.files.reveal)}>
            Show in folder
          </button>
        </div>
        {head.length > 0 && (
          <>
            <h3 className="heading">First bytes</h3>
            <pre className="file-bytes" aria-label="First bytes">
              {hexLines(head).map(({ offset, bytes }) => (
                <span key={offset}>
                  <i>{offset}</i>
                  {`  ${bytes}\n`}
                </span>
              ))}
            </pre>
          </>
        )}
      </article>
    </div>
  );
}
