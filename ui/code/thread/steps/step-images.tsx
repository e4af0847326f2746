import { useNewest } from '@varnok/shell/lib/newest';
import { createContext, type ReactNode, useCallback, useContext, useState } from 'react';
import { ImageLightbox } from '../../images/image-lightbox';
import type { StepImage } from '../../steps/tool-step';

/** Opens a picture of a step in the viewer around it. */
export const OpenImageContext = createContext<((image: StepImage) => void) | undefined>(undefined);

/** Lets the steps inside open their pictures, all in one viewer. */
export function ImageViewerScope({ images, children }: { images: readonly StepImage[]; children: ReactNode }) {
  const [index, setIndex] = useState<number>();
  const newest = useNewest(images);
  // Always the same function: a new one would make every row look again with each word of an answer.
  const open = useCallback(
    (image: StepImage) => {
      const own = newest().indexOf(image);
      setIndex(own >= 0 ? own : newest().findIndex(({ data }) => data === image.data));
    },
    [newest],
  );
  const shown = index === undefined ? [] : images;
  const items = shown.map(({ name, data, mime }, at) => ({
    id: `image-${at}`,
    name: name ?? 'Image',
    image: data,
    mime,
  }));
  return (
    <OpenImageContext value={open}>
      {children}
      {index !== undefined && items[index] && (
        <ImageLightbox items={items} index={index} setIndex={setIndex} close={() => setIndex(undefined)} />
      )}
    </OpenImageContext>
  );
}

export function StepThumbnails({ images }: { images: readonly StepImage[] }) {
  const open = useContext(OpenImageContext);
  return (
    <span className="step-images">
      {images.map((image, at) => (
        <button
          key={at}
          type="button"
          aria-label={`View ${image.name ?? 'image'}`}
          onClick={(event) => {
            // The row around it must not unfold.
            event.preventDefault();
            event.stopPropagation();
            open?.(image);
          }}
        >
          <img src={`data:${image.mime};base64,${image.data}`} alt="" loading="lazy" decoding="async" />
        </button>
      ))}
    </span>
  );
}
