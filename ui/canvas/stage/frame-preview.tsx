import {
  CANVAS_BASE_RESET_CSS,
  type CanvasFrame,
  frameCssDeclarations,
  inlineStyle,
} from '@varnok/canvas-core/interface';
import { useLayoutEffect, useRef } from 'react';
import { type FramePreviewState, useCanvas, useCanvasState } from '../state/canvas-state';
import { buildShadowFrameMarkup } from './preview-markup';
import './frame-preview.css';

/** What an agent has finished of a frame, over what was there before, and how far it is. */
export function FramePreview({ frame, preview }: { frame: CanvasFrame; preview: FramePreviewState }) {
  const { live } = useCanvas();
  const { length: count } = preview.sections;
  return (
    <>
      {preview.writes.some(({ hasBegun }) => hasBegun) && <Provisional frame={frame} preview={preview} />}
      <div ref={live.keepSize} className="cv-drawing-bar">
        <span className="spinner" />
        {count === 0 ? 'Drawing…' : `Drawing ${count} ${count === 1 ? 'section' : 'sections'}`}
      </div>
    </>
  );
}

function Provisional({ frame, preview: { sections } }: { frame: CanvasFrame; preview: FramePreviewState }) {
  const { styles, drawing } = useCanvas();
  const host = useRef<HTMLDivElement>(null);
  // Drawings that the shell fetched meanwhile.
  const icons = useCanvasState((state) => state.icons);
  useLayoutEffect(() => {
    if (!host.current) return;
    const root = host.current.shadowRoot ?? host.current.attachShadow({ mode: 'open' });
    root.innerHTML = buildShadowFrameMarkup({
      frameId: frame.id,
      width: frame.width,
      height: frame.height,
      frameInlineStyle: inlineStyle(frameCssDeclarations(frame)),
      baseResetCss: CANVAS_BASE_RESET_CSS,
      tokenCss: styles.documentCss,
      sections,
      resolveIconSvg: drawing.resolveIconSvg,
    });
  }, [frame, sections, icons, styles, drawing]);
  return <div ref={host} className="cv-provisional-stratum" tabIndex={-1} data-provisional="true" />;
}
