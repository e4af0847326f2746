import { Thumbnail } from '@varnok/shell/composer/thumbnail';
import { Icon } from '@varnok/shell/kit/icon';
import { useMemo, useState } from 'react';
import { flushSync } from 'react-dom';
import type { DraftImage } from '../../drafts/image-drafts';
import { ImageLightbox } from '../../images/image-lightbox';
import { type ImageMarks, zoneLetter } from '../../images/marks-record';
import { type DraftDocument, documentKey } from '../../message/composer-value';
import { AttachedFileCard } from './file-card';
import '@varnok/shell/composer/attached-files.css';

interface AttachmentStripProps {
  images: readonly DraftImage[];
  documents: readonly DraftDocument[];
  remove: (id: string) => void;
  removeDocument: (document: DraftDocument) => void;
  mark: (id: string, marks: ImageMarks | undefined) => void;
  /** Writes into the message at its caret. */
  insertText: (text: string) => void;
}

/** What the message carries, above its text. Pictures have the numbers by which the agent knows them. */
export function AttachmentStrip(props: AttachmentStripProps) {
  const { images, documents, remove, removeDocument, mark, insertText } = props;
  const [open, setOpen] = useState<number>();
  const items = useMemo(() => images.map((image, at) => ({ ...image, image: image.data, number: at + 1 })), [images]);
  if (open !== undefined && !items[open]) setOpen(undefined);
  if (images.length === 0 && documents.length === 0) return null;
  return (
    <div className="attachments" role="group" aria-label="Attachments">
      {documents.map((document) => (
        <AttachedFileCard key={documentKey(document)} file={document} remove={() => removeDocument(document)} />
      ))}
      {images.map(({ id, name, url, marks }, at) => (
        <span key={id} className="attachment-thumb">
          <button
            type="button"
            aria-label={`Open Image ${at + 1}: ${name}${marks ? ', marked' : ''}`}
            onClick={() => setOpen(at)}
          >
            <Thumbnail url={url} />
            <small>
              {at + 1}
              {marks && <Icon name="square-dashed" size={10} />}
            </small>
          </button>
          <button type="button" className="attachment-remove" aria-label={`Remove ${name}`} onClick={() => remove(id)}>
            <Icon name="x" size={14} />
          </button>
        </span>
      ))}
      {open !== undefined && items[open] && (
        <ImageLightbox
          items={items}
          index={open}
          setIndex={setOpen}
          close={() => setOpen(undefined)}
          updateMarks={mark}
          insertReference={(image, zone) => {
            // Under the open viewer the message can't take the focus.
            flushSync(() => setOpen(undefined));
            insertText(`Zone ${zoneLetter(zone)} in Image ${image}`);
          }}
        />
      )}
    </div>
  );
}
