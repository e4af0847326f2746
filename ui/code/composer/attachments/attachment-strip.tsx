import { Icon } from '@varnok/shell/kit/icon';
import type { DraftDocument } from '../value/composer-value';
import { AttachedFileCard } from './file-card';
import type { DraftImage } from './image-drafts';
import './attachment-strip.css';

interface AttachmentStripProps {
  images: readonly DraftImage[];
  documents: readonly DraftDocument[];
  remove: (id: string) => void;
  removeDocument: (document: DraftDocument) => void;
}

/** What the message carries, above its text. Pictures have the numbers by which the agent knows them. */
export function AttachmentStrip({ images, documents, remove, removeDocument }: AttachmentStripProps) {
  if (images.length === 0 && documents.length === 0) return null;
  return (
    <div className="attachments" role="group" aria-label="Attachments">
      {documents.map((document) => (
        <AttachedFileCard key={document.path} file={document} remove={() => removeDocument(document)} />
      ))}
      {images.map(({ id, name, url, marks }, at) => (
        <span key={id} className="attachment-thumb">
          <img src={url} alt={`Image ${at + 1}: ${name}${marks ? ', marked' : ''}`} draggable={false} />
          <small aria-hidden="true">
            {at + 1}
            {marks && <Icon name="square-dashed" size={10} />}
          </small>
          <button type="button" className="attachment-remove" aria-label={`Remove ${name}`} onClick={() => remove(id)}>
            <Icon name="x" size={14} />
          </button>
        </span>
      ))}
    </div>
  );
}
