import type { ChatVideoStatus } from '@varnok/desktop/shared/service-records';
import { Icon } from '@varnok/shell/kit/icon';
import { chatFileUrl } from '@varnok/shell/viewers/file-urls';
import { type CSSProperties, useEffect, useRef, useState } from 'react';

interface InlineVideoProps {
  conversation: string;
  file: NonNullable<ChatVideoStatus['result']>;
  /** Something lies over it. */
  suspended: boolean;
  expand: (control: HTMLElement) => void;
}

/** A video that an answer made. */
export function InlineVideo({ conversation, file, suspended, expand }: InlineVideoProps) {
  const { reference, width, height, name } = file;
  const video = useRef<HTMLVideoElement>(null);
  const [hasFailed, setFailed] = useState(false);
  const url = chatFileUrl(conversation, reference, 'content');

  useEffect(() => {
    if (suspended) video.current?.pause();
  }, [suspended]);

  if (hasFailed) {
    return (
      <div className="alert failed" role="alert">
        <Icon name="circle-alert" />
        <p>This video could not be played.</p>
        <a className="button low quiet" href={`${url}&download=1`} download={name}>
          Download video
        </a>
        <button type="button" className="button low" onClick={() => setFailed(false)}>
          Try again
        </button>
      </div>
    );
  }
  return (
    <div className="media" style={{ '--ratio': width / height } as CSSProperties}>
      <video
        ref={video}
        src={url}
        width={width}
        height={height}
        controls
        playsInline
        preload="metadata"
        aria-label="Video in chat"
        onError={() => setFailed(true)}
      />
      <footer>
        {width} × {height}
        <button
          type="button"
          className="icon-button"
          aria-label="Expand video"
          data-tooltip="Expand video"
          onClick={({ currentTarget }) => {
            video.current?.pause();
            expand(currentTarget);
          }}
        >
          <Icon name="maximize" size={14} />
        </button>
      </footer>
    </div>
  );
}
