/*
 * Shows what a sent message carried as thumbnails and opens one of them in a lightbox. Appshots
 * and pictures get ids from their positions, and the lightbox steps through one joint list with
 * the appshots in front. Two sources say what is open: a zone reference from the parent and the
 * local `opened` id. The reference wins while it finds a picture.
 */
import { Thumbnail } from '@varnok/shell/composer/thumbnail';
import { Icon } from '@varnok/shell/kit/icon';
import { memo, useState } from 'react';
import { ImageLightbox, type LightboxItem } from '../../images/image-lightbox';
import type { SentPicture } from '../../images/sent-images';
import type { SentAppshot } from '../../turns/turn';
import type { ZoneReference } from '../../turns/turn-texts';
import { appshotIconOf } from './appshot-icons';
import { AppshotBadge } from './appshot-strip';
import './sent-attachments.css';

interface SentAttachmentsProps {
  appshots: readonly SentAppshot[];
  images: readonly SentPicture[];
  /** A zone that the text names and the user wants to see. */
  openReference?: ZoneReference;
  clearReference?: () => void;
}

/** Appshots and pictures of a sent message; each opens in full size. */
export function SentAttachments({ appshots, images, openReference, clearReference }: SentAttachmentsProps) {
  const [opened, setOpened] = useState<string>();
  if (appshots.length + images.length === 0) return null;

  // The prefixes keep the two lists apart, as both count from 0.
  const shots = appshots.map((shot, at) => ({ ...shot, id: `shot-${at}`, icon: appshotIconOf(shot.app) }));
  const pictures = images.map(({ name, data, ...picture }, at): LightboxItem => {
    return { ...picture, id: `image-${at}`, name: name || 'Image', image: data };
  });
  // An appshot without an image has no place here, so an index counts only what can be shown. With
  // two appshots, the first without an image, and one picture, `shot-1` is at 0 and `image-0` at
  // 1.
  const items = [
    ...shots.flatMap(({ app, image, ...shot }) =>
      image ? [{ ...shot, name: app, image: image.data, mime: image.mime }] : [],
    ),
    ...pictures,
  ];
  const referred = openReference && pictures.find(({ number }) => number === openReference.number);
  // With no reference and nothing opened, no id matches; the -1 keeps the lightbox closed.
  const index = items.findIndex(({ id }) => id === (referred?.id ?? opened));
  // The reference has to go on each move. If it stayed, it would outrank the id set here, and the
  // lightbox could neither step on nor close.
  const show = (id: string | undefined) => {
    clearReference?.();
    setOpened(id);
  };
  return (
    <div className="sent-pictures">
      {shots.map(({ id, app, title, image, icon }) => (
        <span key={id} className="appshot">
          <button
            type="button"
            aria-label={`View appshot of ${app}`}
            aria-description={title !== app && title ? title : undefined}
            disabled={!image}
            onClick={() => show(id)}
          >
            {image ? <SentThumbnail mime={image.mime} data={image.data} /> : <Icon name="app-window" />}
          </button>
          <AppshotBadge icon={icon} />
          <small className="cut">{app}</small>
        </span>
      ))}
      {pictures.map(({ id, name, image, mime, marks }, at) => (
        <button
          key={id}
          type="button"
          className="sent-picture"
          aria-label={images[at]?.name ? `View ${name}` : 'View image'}
          onClick={() => show(id)}
        >
          <SentThumbnail mime={mime} data={image} />
          {marks && (
            <span className="sent-marked" role="img" aria-label="Marked image">
              <Icon name="square-dashed" size={14} />
            </span>
          )}
        </button>
      ))}
      {index >= 0 && (
        <ImageLightbox
          items={items}
          index={index}
          setIndex={(next) => show(items[next]?.id)}
          close={() => show(undefined)}
          focusZone={referred && openReference?.zone}
        />
      )}
    </div>
  );
}

/** Its address is as long as the picture: it is made once. */
const SentThumbnail = memo(function SentThumbnail({ mime, data }: { mime: string | undefined; data: string }) {
  // Both props are strings, which memo compares by value, so new objects around the same picture
  // cost nothing here.
  return <Thumbnail url={`data:${mime};base64,${data}`} />;
});
