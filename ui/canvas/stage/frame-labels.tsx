import type { CanvasFrame } from '@varnok/canvas-core/interface';
import { Icon } from '@varnok/shell/kit/icon';
import { type CSSProperties, memo, useCallback, useLayoutEffect, useRef } from 'react';
import { useCanvas, useCanvasState } from '../state/canvas-state';
import { useFrameState } from './page-item';

const STATE_WORDS = { drawing: 'Drawing', queued: 'Queued', failed: 'Failed' };

/**
 * The frames' names, in screen pixels over the world. Inside it they would have
 * to be scaled back with every step of a zoom, and all of it painted anew.
 */
export function FrameLabels() {
  const { live } = useCanvas();
  const doc = useCanvasState((state) => state.doc);
  const place = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const follow = () => {
      const { x, y, zoom } = live.shown;
      const style = place.current?.style;
      if (!style) return;
      style.translate = `${x}px ${y}px`;
      style.setProperty('--zoom', String(zoom));
      if (!live.isGesturing) style.setProperty('--rest-zoom', String(zoom));
    };
    follow();
    return live.subscribe(follow);
  }, [live]);
  return (
    <div ref={place} className="cv-frame-labels">
      {doc?.pages
        .flatMap(({ frames }) => frames)
        .map((frame) => frame.visible !== false && <FrameLabel key={frame.id} frame={frame} />)}
    </div>
  );
}

const FrameLabel = memo(function FrameLabel({ frame }: { frame: CanvasFrame }) {
  const { elements } = useCanvas();
  const { id, name, x, y, width, locked } = frame;
  const state = useFrameState(id);
  const isDrawing = state === 'drawing';
  const isSelected = useCanvasState(({ selection }) => selection.includes(id));
  const register = useCallback(
    (element: HTMLElement | null) => (element ? elements.addLabel(id, element) : undefined),
    [elements, id],
  );
  return (
    <div
      ref={register}
      className="cv-frame-label"
      data-label-of={id}
      data-selected={isSelected || undefined}
      style={{ '--x': x, '--y': y, '--width': width } as CSSProperties}
    >
      <b>{name}</b>
      {(isDrawing || locked) && (
        <span className="cv-frame-lock" data-tooltip={isDrawing ? 'Locked while drawing' : 'Locked'}>
          <Icon name="lock" />
        </span>
      )}
      {state && (
        <span className="cv-frame-state" data-state={state === 'failed' ? 'failed' : undefined}>
          {STATE_WORDS[state]}
        </span>
      )}
    </div>
  );
});
