import { useEffect, useRef } from 'react';
import { useNewest } from '../lib/newest';
import { prefersReducedMotion, useReducedMotion } from '../lib/use-reduced-motion';
import { paintWaitingField } from './waiting-field';
import './image-wait.css';

interface ImageWaitProps {
  /** Such as "16:9". */
  aspectRatio: string;
  /** What is being done, such as "Creating image". */
  label: string;
  /** Called with the canvas after each frame it got. */
  onFrame?: (canvas: HTMLCanvasElement) => void;
}

const FRAME_MS = 32;
/** However long the page was busy, the field goes on where it was. */
const LONGEST_STEP_MS = 50;
const UNREADABLE_GREY = 56;

/** A softly moving field in the shape of the picture or video that is being made. */
export function ImageWaitAnimation({ aspectRatio, label, onFrame }: ImageWaitProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const still = useReducedMotion();
  const newest = useNewest(onFrame);

  useEffect(() => {
    const field = canvas.current;
    return field ? animate(field, () => newest()?.(field)) : undefined;
  }, [newest]);

  return (
    <div className="chat-image-wait" role="status" aria-label={label}>
      <div className="chat-image-activity" style={{ aspectRatio: aspectRatio.replace(':', ' / ') }}>
        <canvas ref={canvas} width={96} height={120} aria-hidden="true" />
      </div>
      {still && <p aria-hidden="true">{label}…</p>}
    </div>
  );
}

/** Moves while it can be seen and may move; every change of that, and of the colours, is drawn at once. */
function animate(canvas: HTMLCanvasElement, painted: () => void): () => void {
  let time = 0;
  let last: number | undefined;
  let drawn = 0;
  let frame = 0;
  let isOnScreen = false;

  const paint = () => {
    const grey = Number.parseInt(getComputedStyle(canvas).color.replace(/^\D+/, ''), 10);
    paintWaitingField(canvas, time, Number.isNaN(grey) ? UNREADABLE_GREY : grey);
    painted();
  };
  const step = (now: number) => {
    time += Math.min(LONGEST_STEP_MS, now - (last ?? now));
    last = now;
    if (now - drawn >= FRAME_MS) {
      drawn = now;
      paint();
    }
    frame = requestAnimationFrame(step);
  };
  const restart = () => {
    cancelAnimationFrame(frame);
    last = undefined;
    paint();
    if (isOnScreen && !document.hidden && !prefersReducedMotion()) frame = requestAnimationFrame(step);
  };

  const sight = new IntersectionObserver(([entry]) => {
    isOnScreen = entry?.isIntersecting === true;
    restart();
  });
  sight.observe(canvas);
  const themed = canvas.closest('.varnok-theme');
  const themes = new MutationObserver(restart);
  if (themed) themes.observe(themed, { attributeFilter: ['data-theme'] });
  const queries = ['(prefers-reduced-motion: reduce)', '(prefers-color-scheme: light)'].map((query) =>
    matchMedia(query),
  );
  for (const query of queries) query.addEventListener('change', restart);
  document.addEventListener('visibilitychange', restart);
  restart();

  return () => {
    cancelAnimationFrame(frame);
    sight.disconnect();
    themes.disconnect();
    for (const query of queries) query.removeEventListener('change', restart);
    document.removeEventListener('visibilitychange', restart);
  };
}
