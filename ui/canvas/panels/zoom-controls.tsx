import { Icon } from '@varnok/shell/kit/icon';
import { useId, useLayoutEffect, useRef } from 'react';
import { useCanvas } from '../state/canvas-state';
import './zoom-controls.css';

const STEP = 1.2;
/** Milliseconds between two figures while one zooms. A changed text makes the browser paint the whole world again. */
const FIGURE_PACE = 200;

export function ZoomControls() {
  const { live, zoomBy, fitView } = useCanvas();
  const figure = useRef<HTMLSpanElement>(null);
  const id = useId();
  useLayoutEffect(() => {
    let written = 0;
    const write = () => {
      const text = `${Math.round(live.current.zoom * 100)}%`;
      const isSoon = live.isGesturing && performance.now() - written < FIGURE_PACE;
      if (!figure.current || figure.current.textContent === text || isSoon) return;
      written = performance.now();
      figure.current.textContent = text;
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
        type="button"
        className="chip cv-zoom-btn"
        aria-label="Fit canvas"
        aria-describedby={id}
        data-tooltip="Fit all (Shift+1)"
        onClick={() => fitView()}
      >
        <span ref={figure} id={id} className="cv-zoom-figure" />
      </button>
      <button type="button" className="icon-button" aria-label="Zoom in" onClick={() => zoomBy(STEP)}>
        <Icon name="plus" size={14} />
      </button>
    </fieldset>
  );
}
