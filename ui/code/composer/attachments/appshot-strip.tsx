import type { QueuedAppshot } from '@varnok/shell/appshots/appshot-queue';
import { Icon } from '@varnok/shell/kit/icon';
import { memo, useLayoutEffect, useRef, useState } from 'react';
import { ImageLightbox, type LightboxItem } from '../../images/image-lightbox';
import { landAppshot } from './appshot-landing';
import '@varnok/shell/composer/attached-files.css';
import './appshots.css';

interface AppshotStripProps {
  shots: readonly QueuedAppshot[];
  remove: (id: string) => void;
}

/** The appshots of a draft. As long as the pictures, their addresses are not made with every word of an answer. */
export const AppshotStrip = memo(function AppshotStrip({ shots, remove }: AppshotStripProps) {
  const [open, setOpen] = useState<number>();
  // Gone with the last one, or the next appshot would open by itself.
  if (open !== undefined && !shots[open]) setOpen(undefined);
  if (shots.length === 0) return null;
  return (
    <div className="attachments" role="group" aria-label="Appshots">
      {shots.map((shot, at) => (
        <AppshotCard key={shot.id} shot={shot} open={() => setOpen(at)} remove={() => remove(shot.id)} />
      ))}
      {open !== undefined && (
        <ImageLightbox
          items={shots.map(appshotLightboxItem)}
          index={open}
          setIndex={setOpen}
          close={() => setOpen(undefined)}
        />
      )}
    </div>
  );
});

function appshotLightboxItem({ id, app, title, image, icon, text, complete }: QueuedAppshot): LightboxItem {
  return { id, name: app, title, image, icon, text, complete };
}

interface AppshotCardProps {
  shot: QueuedAppshot;
  open: () => void;
  remove: () => void;
}

function AppshotCard({ shot, open, remove }: AppshotCardProps) {
  const { app, title, image, icon } = shot;
  const card = useRef<HTMLSpanElement>(null);
  const frame = useRef<HTMLButtonElement>(null);
  const arrived = useRef(shot);
  // Before it is painted, so that the picture doesn't show twice.
  useLayoutEffect(() => {
    if (frame.current && card.current) landAppshot(arrived.current, frame.current, card.current);
  }, []);
  return (
    <span ref={card} className="appshot">
      <button
        ref={frame}
        type="button"
        aria-label={`View appshot of ${app}`}
        aria-description={title !== app && title ? title : undefined}
        onClick={open}
      >
        <img src={`data:image/png;base64,${image}`} alt="" draggable={false} />
      </button>
      <AppshotBadge icon={icon} />
      <button type="button" className="attachment-remove" aria-label={`Remove appshot of ${app}`} onClick={remove}>
        <Icon name="x" size={14} />
      </button>
    </span>
  );
}

export function AppshotBadge({ icon }: { icon: string | null | undefined }) {
  return (
    <span className="appshot-badge">
      {icon ? (
        <img src={`data:image/png;base64,${icon}`} alt="" draggable={false} />
      ) : (
        <Icon name="app-window" size={14} />
      )}
    </span>
  );
}
