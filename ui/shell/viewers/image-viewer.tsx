/*
 * Shows a picture that can be zoomed, dragged and moved by keys inside a viewport. The natural
 * size is unknown until the image has loaded; until then the tools are disabled and every change
 * is dropped. After that, buttons, wheel, dragging and resizing go through `change`, which hands
 * the last view and the current frame to a function of `image-zoom`. The resulting zoom and
 * offsets end up in the image's CSS transform.
 */
import { useEffect, useRef, useState } from 'react';
import { IconButton } from '../kit/icon-button';
import { useNewest } from '../lib/newest';
import {
  clampImage,
  fitImage,
  type ImageFrame,
  type ImageViewState,
  moveImage,
  pressImageKey,
  type Size,
  START_VIEW,
  turnWheel,
  ZOOM_LIMITS,
  ZOOM_STEP,
  zoomImage,
} from './image-zoom';

interface ImageViewerProps {
  url: string;
  name: string;
  /** The picture could not be loaded. */
  onError: () => void;
}

/** One picture to look at closely. */
export function ImageViewer({ url, name, onError }: ImageViewerProps) {
  const viewport = useRef<HTMLDivElement>(null);
  const [natural, setNatural] = useState<Size>();
  const [view, setView] = useState(START_VIEW);
  // Id of the pointer that drags, or undefined when none does.
  const [dragged, setDragged] = useState<number>();

  // Measures the viewport at each call, so a changed layout counts at once. Undefined until the
  // picture has loaded.
  const frameNow = (): ImageFrame | undefined => {
    const element = viewport.current;
    if (!element || !natural) return undefined;
    return { natural, viewport: { width: element.clientWidth, height: element.clientHeight } };
  };
  // Builds on the last state, not on the rendered one, so two moves of 10 px before a render add
  // up to 20.
  const change = (next: (last: ImageViewState, frame: ImageFrame) => ImageViewState) => {
    const frame = frameNow();
    if (frame) setView((last) => next(last, frame));
  };
  // The listeners below outlive a render, while each render makes a new `change` around its own
  // `natural`. They fetch the newest one at each event and needn't be attached again.
  const newestChange = useNewest(change);

  useEffect(() => {
    const element = viewport.current;
    if (!element || !natural) return;
    // A fitted picture is fitted anew to the changed room; one that was zoomed or moved keeps its
    // zoom and is only brought back within the limits.
    const observer = new ResizeObserver(() =>
      newestChange()((last, frame) => (last.fit ? fitImage(frame) : clampImage(last, frame))),
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [natural, newestChange]);

  // React's own wheel listeners can't keep the page from scrolling.
  useEffect(() => {
    const element = viewport.current;
    const turn = (event: WheelEvent) => {
      // Comes before the checks, so the page doesn't scroll under the pointer while the picture is
      // still loading either.
      event.preventDefault();
      const box = element?.getBoundingClientRect();
      if (!box) return;
      // Zooming counts from the middle of the viewport: with a box at left 100 and 800 wide, a
      // pointer at 700 gives 700 − 100 − 400 = 200.
      const point = { x: event.clientX - box.left - box.width / 2, y: event.clientY - box.top - box.height / 2 };
      newestChange()((last, frame) => turnWheel(last, frame, event, point));
    };
    element?.addEventListener('wheel', turn, { passive: false });
    return () => element?.removeEventListener('wheel', turn);
  }, [newestChange]);

  const isOff = natural === undefined;
  const zoomBy = (factor: number) => change((last, frame) => zoomImage(last, frame, last.zoom * factor));
  return (
    <>
      <div className="viewer-tools" data-tooltip-placement="bottom" role="toolbar" aria-label="Image zoom">
        <IconButton
          label="Zoom out"
          icon="minus"
          disabled={isOff || view.zoom <= ZOOM_LIMITS.least}
          onClick={() => zoomBy(1 / ZOOM_STEP)}
        />
        <button
          type="button"
          className="chip number viewer-zoom"
          aria-label="Actual size"
          data-tooltip="Actual size"
          disabled={isOff}
          onClick={() => change((last, frame) => zoomImage(last, frame, 1))}
        >
          {isOff ? '—' : `${Math.round(view.zoom * 100)}%`}
        </button>
        <IconButton
          label="Zoom in"
          icon="plus"
          disabled={isOff || view.zoom >= ZOOM_LIMITS.most}
          onClick={() => zoomBy(ZOOM_STEP)}
        />
        <IconButton
          label="Show whole image"
          icon="fullscreen"
          pressed={view.fit}
          disabled={isOff}
          onClick={() => change((_, frame) => fitImage(frame))}
        />
      </div>
      <div
        ref={viewport}
        className="viewer-picture"
        tabIndex={0}
        role="region"
        aria-label="Image preview"
        data-dragging={dragged === undefined ? undefined : ''}
        onKeyDown={(event) => {
          const frame = frameNow();
          // Combinations such as Ctrl and plus stay with the browser for its own page zoom.
          if (!frame || event.ctrlKey || event.metaKey || event.altKey) return;
          const next = pressImageKey(view, frame, event.key);
          // Keys that mean nothing here keep their default, so Tab still moves on.
          if (!next) return;
          event.preventDefault();
          setView(next);
        }}
        onPointerDown={(event) => {
          // One pointer drags at a time; a second finger or another mouse button is ignored.
          if (event.button !== 0 || dragged !== undefined || isOff) return;
          event.currentTarget.focus();
          // Capture keeps the moves coming when the pointer leaves the viewport, and losing it, by
          // release or cancellation, ends the drag.
          event.currentTarget.setPointerCapture(event.pointerId);
          setDragged(event.pointerId);
        }}
        onPointerMove={({ pointerId, movementX, movementY }) => {
          if (pointerId !== dragged) return;
          change((last, frame) => moveImage(last, frame, { x: movementX, y: movementY }));
        }}
        onLostPointerCapture={() => setDragged(undefined)}
      >
        <img
          src={url}
          alt={name}
          draggable={false}
          style={{
            visibility: isOff ? 'hidden' : undefined,
            width: natural?.width,
            height: natural?.height,
            transform: `translate(-50%, -50%) translate(${view.x}px, ${view.y}px) scale(${view.zoom})`,
          }}
          onLoad={({ currentTarget }) => {
            // A drawing may come without a size of its own.
            const size = { width: currentTarget.naturalWidth || 300, height: currentTarget.naturalHeight || 300 };
            setNatural(size);
            // `frameNow` would still see the old `natural` in this render, so the frame is put
            // together from the new size.
            const element = viewport.current;
            if (element) {
              setView(
                fitImage({ natural: size, viewport: { width: element.clientWidth, height: element.clientHeight } }),
              );
            }
          }}
          onError={onError}
        />
      </div>
    </>
  );
}
