import { Icon } from '@varnok/shell/kit/icon';
import { useState } from 'react';
import { ImageLightbox } from '../images/image-lightbox';
import { downloadFileName } from '../images/lightbox-view';
import { type SessionSource, sourceImageUrl, sourceTitle } from '../summary/summary-data';
import './source-viewer.css';

/** A picture or appshot of the conversation, as large as the panel. */
export function SourceViewer({ source }: { source: SessionSource }) {
  const [isOpen, setOpen] = useState(false);
  const { image, text, name, mime } = source;
  if (image === undefined) {
    return text ? <pre className="source-body">{text}</pre> : <p className="panel-note">This source has no preview.</p>;
  }
  const title = sourceTitle(source);
  const url = sourceImageUrl(source);
  return (
    <>
      <div className="panel-tools">
        <span className="cut source-title" data-tooltip={title} data-tooltip-overflow="">
          {title}
        </span>
        <span className="panel-space" />
        <button
          type="button"
          className="icon-button"
          aria-label="Open full viewer"
          data-tooltip="Open full viewer"
          onClick={() => setOpen(true)}
        >
          <Icon name="maximize-2" />
        </button>
        <a
          className="icon-button"
          aria-label="Download"
          data-tooltip="Download"
          href={url}
          download={downloadFileName(name, mime)}
        >
          <Icon name="download" />
        </a>
      </div>
      <div className="panel-scroll source-picture">
        <img src={url} alt={title} draggable={false} />
      </div>
      {isOpen && (
        <ImageLightbox
          items={[{ ...source, image }]}
          index={0}
          setIndex={() => undefined}
          close={() => setOpen(false)}
        />
      )}
    </>
  );
}
