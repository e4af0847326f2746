/*
 * Shows an animation on a canvas, and on an optional second one, by registering them and posting
 * messages about what to draw. One effect starts the drawing, reports style changes and stops it
 * on cleanup; the other posts a new situation in between. They share the started ref, which holds
 * the id and the situation last sent.
 */
import { postToWorkingDots, registerWorkingCanvas } from '@varnok/shell/activity/working-dots';
import type { DotStyle } from '@varnok/shell/activity/working-dots-worker';
import { type RefObject, useEffect, useRef } from 'react';
import { workingSituation } from './situations';
import './working-shape.css';

interface WorkingShapeProps {
  /** The status text, by which it moves. */
  state: string;
  /** Side in pixels. */
  size?: number;
  /** A second canvas that shows the same. */
  mirror?: RefObject<HTMLCanvasElement | null>;
}

/** Two dots whose movement tells what the agent does. */
export function WorkingShape({ state, size = 24, mirror }: WorkingShapeProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const situation = workingSituation(state);
  const started = useRef<{ id: number; situation: string }>(undefined);
  // Refreshed on each render so that the starting effect reads the newest situation without
  // depending on it. As a dependency it would stop and restart the animation at each change.
  const current = useRef(situation);
  current.current = situation;

  useEffect(() => {
    const element = canvas.current;
    if (!element) return;
    const id = registerWorkingCanvas(element);
    const second = mirror?.current ? registerWorkingCanvas(mirror.current) : undefined;
    const start = current.current;
    postToWorkingDots({ type: 'start', id, mirror: second, size, situation: start, ...styleOf(element) });
    started.current = { id, situation: start };
    const stopWatching = watchStyle(element, () => postToWorkingDots({ type: 'style', id, ...styleOf(element) }));
    return () => {
      stopWatching();
      started.current = undefined;
      postToWorkingDots({ type: 'stop', id });
    };
  }, [size, mirror]);

  useEffect(() => {
    // On mount this runs right after the starting effect, which has already sent the same
    // situation, so nothing is posted twice.
    if (!started.current || started.current.situation === situation) return;
    started.current.situation = situation;
    postToWorkingDots({ type: 'situation', id: started.current.id, situation });
  }, [situation]);

  return (
    <canvas
      ref={canvas}
      className="working-shape"
      style={{ width: size, height: size }}
      data-state={state}
      data-situation={situation}
      aria-hidden="true"
    />
  );
}

const REDUCED = '(prefers-reduced-motion: reduce)';

/**
 * A snapshot: the computed colour does not follow the theme by itself, so it is read again for
 * each message.
 */
function styleOf(element: Element): DotStyle {
  return {
    ratio: window.devicePixelRatio || 1,
    color: getComputedStyle(element).color,
    reduced: matchMedia(REDUCED).matches,
  };
}

/** Tells of every change of theme, pixel density and reduced motion. */
function watchStyle(element: Element, changed: () => void): () => void {
  const end = new AbortController();
  const { signal } = end;
  const themes = new MutationObserver(changed);
  const area = element.closest('[data-theme]');
  if (area) themes.observe(area, { attributeFilter: ['data-theme'] });
  // A MutationObserver takes no signal, so it is disconnected by hand when the one controller that
  // ends all listeners aborts.
  signal.addEventListener('abort', () => themes.disconnect());
  for (const query of [REDUCED, '(prefers-color-scheme: dark)']) {
    matchMedia(query).addEventListener('change', changed, { signal });
  }
  // A query fits one density only, so each change needs a new one.
  const watchDensity = () => {
    // At a ratio of 2 this asks for 2dppx. Moving to a screen with ratio 1 ends the match and
    // fires once, after which the next query asks for 1dppx.
    const query = matchMedia(`(resolution: ${window.devicePixelRatio}dppx)`);
    query.addEventListener(
      'change',
      () => {
        changed();
        watchDensity();
      },
      { signal, once: true },
    );
  };
  watchDensity();
  return () => end.abort();
}
