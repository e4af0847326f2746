import { Icon } from '@varnok/shell/kit/icon';
import { type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import type { ImageMarks } from './marks-record';
import './image-lightbox.css';

export interface LightboxItem {
  id: string;
  /** Of an appshot its application. */
  name: string;
  title?: string;
  /** Base64. */
  image: string;
  mime?: string;
  icon?: string;
  /** What the window said. */
  text?: string;
  complete?: boolean;
  marks?: ImageMarks;
  number?: number;
}

export interface ImageLightboxProps {
  items: readonly LightboxItem[];
  index: number;
  setIndex: (index: number) => void;
  close: () => void;
  /** Lets the user mark the pictures; told what is on one of them now. */
  updateMarks?: (id: string, marks: ImageMarks | undefined) => void;
  /** Puts the name of a zone into the message: number of the picture, number of the zone. */
  insertReference?: (image: number, zone: number) => void;
  /** Of all marks only this zone is shown. */
  focusZone?: number;
}

/** One picture of a list over the whole window. */
export function ImageLightbox({ items, index, setIndex, close }: ImageLightboxProps) {
  const dialog = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    const { dataset } = document.documentElement;
    // Browser tabs lie over the page and hide meanwhile.
    dataset.codeViewer = '';
    dialog.current?.showModal();
    return () => {
      delete dataset.codeViewer;
    };
  }, []);

  const item = items[index];
  const keys = ({ key }: KeyboardEvent) => {
    const next = key === 'ArrowLeft' ? index - 1 : key === 'ArrowRight' ? index + 1 : index;
    if (next !== index && items[next]) setIndex(next);
  };
  if (!item) return null;
  return (
    <dialog ref={dialog} className="lightbox" aria-label={item.title || item.name} onClose={close} onKeyDown={keys}>
      <img src={`data:${item.mime ?? 'image/png'};base64,${item.image}`} alt={item.title || item.name} />
      <button type="button" className="icon-button" aria-label="Close" onClick={() => dialog.current?.close()}>
        <Icon name="x" />
      </button>
    </dialog>
  );
}
