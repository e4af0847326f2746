import { Icon } from '@varnok/shell/kit/icon';
import { useState } from 'react';
import { ImageLightbox, type LightboxItem } from '../../images/image-lightbox';
import type { SentPicture } from '../../records/sent-images';
import type { SentAppshot } from '../../turns/turn';
import type { ZoneReference } from '../../turns/turn-texts';
import './sent-attachments.css';

interface SentAttachmentsProps {
  appshots: readonly SentAppshot[];
  images: readonly SentPicture[];
  /** A zone that the text names and the user wants to see. */
  openReference?: ZoneReference;
  clearReference?: () => void;
}

/** Pictures of a sent message; each opens in full size. */
export function SentAttachments({ appshots, images, openReference, clearReference }: SentAttachmentsProps) {
  const [opened, setOpened] = useState<number>();
  const items: LightboxItem[] = [
    ...appshots.flatMap(({ app, image, ...shot }, at) =>
      image ? [{ ...shot, id: `shot-${at}`, name: app, image: image.data, mime: image.mime }] : [],
    ),
    ...images.map(({ name, data, ...picture }, at) => ({
      ...picture,
      id: picture.marks?.id ?? `image-${at}`,
      name: name || 'Image',
      image: data,
    })),
  ];
  if (items.length === 0) return null;

  const referred = openReference && items.findIndex(({ number }) => number === openReference.number);
  const index = referred !== undefined && referred >= 0 ? referred : opened;
  const show = (next: number | undefined) => {
    clearReference?.();
    setOpened(next);
  };
  return (
    <div className="sent-pictures">
      {items.map(({ id, name, image, mime, marks }, at) => (
        <button key={id} type="button" aria-label={`View ${name}`} onClick={() => setOpened(at)}>
          <img src={`data:${mime};base64,${image}`} alt="" loading="lazy" decoding="async" />
          {marks && <Icon name="square-dashed" size={14} />}
        </button>
      ))}
      {index !== undefined && (
        <ImageLightbox items={items} index={index} setIndex={show} close={() => show(undefined)} />
      )}
    </div>
  );
}
