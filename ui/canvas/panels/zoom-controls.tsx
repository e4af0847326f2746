import { Icon } from '@varnok/shell/kit/icon';
import { useLayoutEffect, useRef } from 'react';
import { useCanvas } from '../state/canvas-state';
import './zoom-controls.css';

const STEP = 1.2;

export function ZoomControls() {
  const { live, zoomBy, fitView } = useCanvas();
  const figure = useRef<HTMLButtonElement>(null);
  // Written by hand: it changes with every step of the wheel.
  useLayoutEffect(() => {
    const write = () => {
      const text = `${Math.round(live.current.zoom * 100)}%`;
      if (figure.current && figure.current.textContent !== text) figure.current.textContent = text;
    };
    write();
    return live.subscribe(write);
  }, [live]);
  return (
    <fieldset className="cv-zoom-float" aria-label="Zoom controls">
      <button type="button" className="icon-button" aria-label="Zoom out" onClick={() => zoomBy(1 / STEP)}>
        <Icon name="minus" size={14} />
      </button>
      <button
        ref={figure}
        type="button"
        className="chip cv-zoom-btn"
        aria-label="Fit canvas"
        data-tooltip="Fit all (Shift+1)"
        onClick={() => fitView()}
      />
      <button type="button" className="icon-button" aria-label="Zoom in" onClick={() => zoomBy(STEP)}>
        <Icon name="plus" size={14} />
      </button>
    </fieldset>
  );
}
