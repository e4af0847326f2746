import { useReducedMotion } from '@varnok/shell/lib/use-reduced-motion';
import { type CSSProperties, useEffect, useRef, useState } from 'react';
import './scrolling-name.css';

/** Pixels between the end of a name and its next beginning. */
const GAP = 24;
/** Pixels a second. */
const SPEED = 24;

/** A file name that goes by when its place is too small for it. */
export function ScrollingFileName({ name }: { name: string }) {
  const box = useRef<HTMLSpanElement>(null);
  const isStill = useReducedMotion();
  /** Pixels until it begins again; 0 when it fits. */
  const [distance, setDistance] = useState(0);

  useEffect(() => {
    const element = box.current;
    const first = element?.firstElementChild;
    if (!element || !first || isStill) return setDistance(0);
    const measure = () => {
      const width = first.scrollWidth;
      const room = element.clientWidth;
      setDistance(room > 0 && width > room ? width + GAP : 0);
    };
    measure();
    const resized = new ResizeObserver(measure);
    resized.observe(element);
    document.fonts.addEventListener('loadingdone', measure);
    return () => {
      resized.disconnect();
      document.fonts.removeEventListener('loadingdone', measure);
    };
    // oxlint-disable-next-line react/exhaustive-deps -- another name has another width
  }, [name, isStill]);

  const motion = { '--distance': `${distance}px`, '--time': `${distance / SPEED}s` } as CSSProperties;
  return (
    <span ref={box} className="scrolling-name" data-scrolls={distance > 0 ? '' : undefined} style={motion}>
      <span dir="auto">{name}</span>
      {distance > 0 && (
        <span dir="auto" aria-hidden="true">
          {name}
        </span>
      )}
    </span>
  );
}
