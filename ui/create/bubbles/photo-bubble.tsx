import type { CreateReference } from '@varnok/desktop/shared/service-records';
import { Icon } from '@varnok/shell/kit/icon';
import { useLayoutEffect, useRef } from 'react';
import type { BubbleBody } from './bubble-body';
import { paintBubbleSurface } from './paint-surface';
import { smallPictureUrl, usePicture } from './small-picture';

interface PhotoBubbleProps {
  body: BubbleBody;
  session: string;
  reference: CreateReference;
  open: () => void;
}

/** Units between the outline and what can be pressed: the rim draws out connections. */
const RIM = 6;

/** A picture in its bubble: a round part of it at rest, whole when grown. */
export function PhotoBubble({ body, session, reference, open }: PhotoBubbleProps) {
  const button = useRef<HTMLButtonElement>(null);
  const surface = useRef<HTMLCanvasElement>(null);
  const picture = usePicture(smallPictureUrl(session, reference));

  useLayoutEffect(() => {
    const [face, canvas] = [button.current, surface.current];
    if (!face || !canvas || !picture) return undefined;
    body.setAspect(picture.width / picture.height);
    const paint = () => paintBubbleSurface(canvas, picture, body.shape, { zoom: body.painting.zoom, fit: body.growth });
    const ends = [
      body.paint(paint),
      body.follow(({ halfWidth, halfHeight, cornerRadius }) => {
        const inside = Math.max(0.1, 1 - RIM / Math.min(halfWidth, halfHeight));
        face.style.width = `${2 * halfWidth * inside}px`;
        face.style.height = `${2 * halfHeight * inside}px`;
        face.style.borderRadius = `${cornerRadius * inside}px`;
        if (canvas.style.width) body.painting.now(body.id);
      }),
    ];
    return () => {
      for (const end of ends) end();
      body.setAspect(undefined);
    };
  }, [body, picture]);

  return (
    <button ref={button} type="button" className="create-photo-preview" aria-label="Image actions" onClick={open}>
      <canvas ref={surface} className="create-photo-surface" aria-hidden="true" />
      {picture === false && <Icon name="image" className="create-node-icon" />}
    </button>
  );
}
