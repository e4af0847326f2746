import { useEffect, useRef, useState } from 'react';

interface ImageFileViewProps {
  url: string;
  name: string;
  zoom: number;
}

interface Size {
  width: number;
  height: number;
}

/** Room beside the picture, and above and below it with its size. */
const BESIDE = 32;
const ABOVE_AND_BELOW = 36;

/** The whole picture, never larger than it is. */
export function fitPicture(box: Size | undefined, natural: Size): number {
  if (!box || box.width <= 0) return 1;
  return Math.min(1, box.width / natural.width, Math.max(1, box.height) / natural.height);
}

export function ImageFileView({ url, name, zoom }: ImageFileViewProps) {
  const view = useRef<HTMLDivElement>(null);
  const [box, setBox] = useState<Size>();
  const [natural, setNatural] = useState<Size>();
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    const element = view.current;
    if (!element) return;
    const observer = new ResizeObserver(() => {
      // Out of sight it has no size, and keeps the last one.
      if (element.clientWidth === 0) return;
      setBox({ width: element.clientWidth - BESIDE, height: element.clientHeight - ABOVE_AND_BELOW });
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  useEffect(() => setFailed(false), [url]);

  const scale = natural ? fitPicture(box, natural) * zoom : 1;
  return (
    <div ref={view} className="file-picture" tabIndex={0} role="region" aria-label={name}>
      {hasFailed ? (
        <p className="file-note" role="alert">
          This image could not be shown. Open it with another app.
        </p>
      ) : (
        <figure>
          <img
            src={url}
            alt={name}
            draggable={false}
            style={
              natural ? { width: natural.width * scale, height: natural.height * scale } : { visibility: 'hidden' }
            }
            onLoad={({ currentTarget }) => {
              // A drawing may come without a size of its own.
              const { naturalWidth, naturalHeight } = currentTarget;
              setNatural({ width: naturalWidth || 300, height: naturalHeight || 300 });
            }}
            onError={() => setFailed(true)}
          />
          {natural && (
            <figcaption className="number">
              {natural.width} × {natural.height}
            </figcaption>
          )}
        </figure>
      )}
    </div>
  );
}
