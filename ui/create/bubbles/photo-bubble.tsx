/*
 * Shows the result of an image bubble as a button with a canvas, or with an icon when the picture
 * can't be had. usePicture delivers the bitmap, and the layout effect hands a paint function to
 * the body, which supplies shape, growth and zoom at the time of painting. settled tells the
 * parent that there is something final to see.
 */
import type { CreateReference } from '@varnok/desktop/shared/service-records';
import { Icon } from '@varnok/shell/kit/icon';
import { useLayoutEffect, useRef } from 'react';
import { type BubbleBody, RIM } from './bubble-body';
import { paintBubbleSurface } from './paint-surface';
import { smallPictureUrl, usePicture } from './small-picture';
import { useControl } from './use-control';
import './photo-bubble.css';

interface PhotoBubbleProps {
  body: BubbleBody;
  session: string;
  reference: CreateReference;
  open: () => void;
  /** Called when the picture is painted, or can't be had. */
  settled: (reference: CreateReference) => void;
}

/** A picture in its bubble: a round part of it at rest, whole when grown. */
export function PhotoBubble({ body, session, reference, open, settled }: PhotoBubbleProps) {
  const button = useControl(body);
  const surface = useRef<HTMLCanvasElement>(null);
  const picture = usePicture(smallPictureUrl(session, reference));

  useLayoutEffect(() => (button.current ? body.fit(button.current, RIM) : undefined), [body, button]);
  useLayoutEffect(() => {
    const canvas = surface.current;
    // False means failed, undefined means still loading; in the second case nothing is reported
    // yet.
    if (picture === false) settled(reference);
    if (!canvas || !picture) return undefined;
    // The body learns the proportions before the first paint, since its shape depends on them.
    body.setAspect(picture.width / picture.height);
    const paint = () => {
      paintBubbleSurface(canvas, picture, body.shape, { zoom: body.painting.zoom, fit: body.growth, isMarble: true });
      // Runs after each paint, not just the first, so the parent has to bear repeated calls.
      settled(reference);
    };
    // The canvas gets its style width in the first paint. Until then, changes of the body don't
    // ask for another one.
    const ends = [body.paint(paint), body.follow(() => canvas.style.width && body.painting.now(body.id))];
    return () => {
      for (const end of ends) end();
      // Takes the proportions back, so that they don't outlive the picture they came from.
      body.setAspect(undefined);
    };
  }, [body, picture, reference, settled]);

  return (
    <button ref={button} type="button" className="create-photo-preview" aria-label="Image actions" onClick={open}>
      <canvas ref={surface} className="create-photo-surface" aria-hidden="true" hidden={picture === false} />
      {picture === false && <Icon name="image" className="create-node-icon" />}
    </button>
  );
}
