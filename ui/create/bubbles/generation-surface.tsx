import { ImageWaitAnimation } from '@varnok/shell/activity/image-wait';
import { useCallback, useLayoutEffect, useRef } from 'react';
import type { BubbleBody } from './bubble-body';
import { paintBubbleSurface } from './paint-surface';
import { useFade } from './use-fade';
import './generation-surface.css';

interface GenerationSurfaceProps {
  body: BubbleBody;
  aspectRatio: string;
  /** Such as "Creating image". */
  label: string;
  /** False on its way out; `exited` follows. */
  visible: boolean;
  /** Called once it covers what was there before. */
  entered: () => void;
  exited: () => void;
}

/** Mist in the glass while something is being made. It comes and goes softly, over the old picture and the new one. */
export function GenerationSurface({ body, aspectRatio, label, visible, entered, exited }: GenerationSurfaceProps) {
  const mist = useFade(body, { visible, entered, exited });
  const surface = useRef<HTMLCanvasElement>(null);
  const field = useRef<HTMLCanvasElement>(undefined);
  const paint = useCallback(() => {
    if (!surface.current || !field.current) return;
    const options = { zoom: body.painting.zoom, fit: 0, isMarble: true };
    paintBubbleSurface(surface.current, field.current, body.shape, options);
  }, [body]);
  const painted = useCallback(
    (canvas: HTMLCanvasElement) => {
      field.current = canvas;
      paint();
    },
    [paint],
  );
  useLayoutEffect(() => body.follow(paint), [body, paint]);
  return (
    <div ref={mist} className="create-generation-surface">
      <div className="create-generation-source">
        <ImageWaitAnimation aspectRatio={aspectRatio} label={label} onFrame={painted} />
      </div>
      <canvas ref={surface} className="create-photo-surface" aria-hidden="true" />
    </div>
  );
}
