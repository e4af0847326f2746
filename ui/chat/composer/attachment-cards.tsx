import type { ChatUpload } from '@varnok/desktop/shared/service-records';
import { Thumbnail } from '@varnok/shell/composer/thumbnail';
import { FileIcon } from '@varnok/shell/files/file-icon';
import { Icon } from '@varnok/shell/kit/icon';
import { documentKindOf } from '@varnok/shell/lib/upload-file';
import { isImage } from '../conversation/model-fit';
import { DocumentThumbnail } from './document-thumbnail';
import { ScrollingFileName } from './scrolling-name';
import '@varnok/shell/composer/attached-files.css';
import './attachment-cards.css';

interface AttachmentCardsProps {
  files: readonly ChatUpload[];
  /** Names of those on their way. */
  incoming: readonly string[];
  /** A new value: the cards that were opened out are put away again. */
  resetKey: string;
  open: (file: ChatUpload, control: HTMLElement) => void;
  remove: (file: ChatUpload) => void;
  locked: boolean;
}

/** So many have a card of their own at once. */
const SHOWN = 2;

/** What the message takes along. */
export function ChatAttachmentCards(props: AttachmentCardsProps) {
  const { files, incoming, resetKey, open, remove, locked } = props;
  if (files.length === 0 && incoming.length === 0) return null;
  const card = (file: ChatUpload) => <AttachmentCard key={file.id} {...{ file, open, remove, locked }} />;
  const others = files.slice(SHOWN);
  // Those on their way already stand as they will, so that nothing moves when they are there.
  const room = Math.max(0, SHOWN - files.length);
  const waiting = incoming.map((name, at) => <IncomingCard key={at} name={name} />);
  const more = others.length + waiting.slice(room).length;
  return (
    <div className="attached-cards" role="group" aria-label="Attached files">
      {files.slice(0, SHOWN).map(card)}
      {waiting.slice(0, room)}
      {/* It stays open while a file has arrived and isn't attached yet. */}
      <details key={resetKey} hidden={more === 0}>
        <summary>
          +{more} {more === 1 ? 'file' : 'files'}
        </summary>
        {others.map(card)}
        {waiting.slice(room)}
      </details>
    </div>
  );
}

function IncomingCard({ name }: { name: string }) {
  const spinner = <span className="spinner" />;
  return (
    <div className="attached-card" role="status" aria-label={`Uploading ${name || 'Pasted image'}`}>
      {documentKindOf(name) ? (
        <div>
          <span className="attached-page">{spinner}</span>
          <span className="attached-name">
            <small>Uploading…</small>
            <b className="cut">{name}</b>
          </span>
        </div>
      ) : (
        <div className="attached-picture">{spinner}</div>
      )}
    </div>
  );
}

type CardProps = Pick<AttachmentCardsProps, 'open' | 'remove' | 'locked'> & { file: ChatUpload };

function AttachmentCard({ file, open, remove, locked }: CardProps) {
  const { id, name, kind = 'image', warning } = file;
  const isPdf = kind === 'pdf';
  return (
    <div className="attached-card">
      <button
        type="button"
        className={isImage(file) ? 'attached-picture' : undefined}
        aria-label={`Open ${name}`}
        data-tooltip={name}
        data-tooltip-overflow={isImage(file) ? undefined : ''}
        onClick={({ currentTarget }) => open(file, currentTarget)}
      >
        {isImage(file) ? (
          <Thumbnail url={`/api/chat/images/${id}`} />
        ) : (
          <>
            {isPdf ? (
              <DocumentThumbnail id={id} />
            ) : (
              <span className="attached-page">
                <FileIcon name={`document.${kind}`} />
              </span>
            )}
            <span className="attached-name">
              <small>{kind.toUpperCase()}</small>
              {isPdf ? (
                <b>
                  <ScrollingFileName name={name} />
                </b>
              ) : (
                <b className="cut" dir="auto" data-tooltip-label="">
                  {name}
                </b>
              )}
            </span>
          </>
        )}
      </button>
      <button
        type="button"
        className="attachment-remove"
        aria-label={`Remove ${name}`}
        disabled={locked}
        onClick={() => remove(file)}
      >
        <Icon name="x" />
      </button>
      {!isPdf && !isImage(file) && warning && <p role="status">{warning}</p>}
    </div>
  );
}
