import { getPageItems } from '@varnok/canvas-core/interface';
import { Icon } from '@varnok/shell/kit/icon';
import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import { VariantStatus } from './agents/variant-status';
import { followPointer } from './gestures/gestures';
import { ZoomControls } from './panels/zoom-controls';
import { DraftText } from './stage/draft-text';
import { FrameLabels } from './stage/frame-labels';
import { redrawIcons } from './stage/layer';
import { FrameItem, PageLayerItem } from './stage/page-item';
import { followTextEdit } from './stage/text-editing';
import { ToolCursor } from './stage/tool-cursor';
import { type Canvas, type CanvasState, useCanvas, useCanvasState } from './state/canvas-state';
import './stage/overlay.css';
import './canvas-stage.css';

/** The surface on which the designs lie, with what else stands among them. */
export function Stage({ children }: { children: ReactNode }) {
  const canvas = useCanvas();
  const stage = useRef<HTMLElement>(null);
  const world = useRef<HTMLDivElement>(null);
  const marks = useRef<HTMLDivElement>(null);
  const name = useCanvasState(({ doc }) => doc?.name);
  const isEmpty = useCanvasState(({ doc }) =>
    doc?.pages.every(({ frames, layers }) => frames.length + (layers?.length ?? 0) === 0),
  );
  const tool = useCanvasState((state) => state.tool);
  const isLocked = useCanvasState((state) => state.lockedTool === state.tool);
  const isPanning = useCanvasState(({ panning }) => panning);
  const isSpaceHeld = useCanvasState(({ spaceHeld, panning }) => spaceHeld && !panning);

  useLayoutEffect(() => {
    if (!stage.current || !world.current || !marks.current) return undefined;
    const ends = [
      canvas.live.attach(stage.current, world.current),
      canvas.overlay.attach(marks.current),
      followPointer(canvas, stage.current),
      followMarks(canvas),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [canvas]);

  return (
    <section
      ref={stage}
      className="cv-stage"
      aria-label={name}
      // oxlint-disable-next-line no-noninteractive-tabindex -- it takes the keys of the canvas
      tabIndex={0}
      data-tool={tool}
      data-tool-locked={isLocked || undefined}
      data-panning={isPanning || undefined}
      data-space-pan={isSpaceHeld || undefined}
    >
      <div ref={world} className="cv-world">
        <div className="cv-ground" />
        <PageItems />
        <DraftText />
        {children}
      </div>
      <FrameLabels />
      <ToolCursor />
      <div ref={marks} className="cv-stage-overlay" aria-hidden="true" />
      {isEmpty && tool === 'select' && (
        <div className="blank">
          <Icon name="square-dashed" />
          <p>Draw a frame with F, or ask for a screen.</p>
        </div>
      )}
      <Notice />
      <VariantStatus />
      <ZoomControls />
    </section>
  );
}

function PageItems() {
  const canvas = useCanvas();
  const doc = useCanvasState((state) => state.doc);
  const icons = useCanvasState((state) => state.icons);
  const fontCss = useCanvasState((state) => state.fontCss);
  // After the layers were drawn, and before they are painted.
  useLayoutEffect(() => {
    if (doc) canvas.styles.setDocument(doc);
    followTextEdit(canvas, canvas.commitTextEdit);
    canvas.elements.forgetBoxes();
    canvas.overlay.update();
  }, [canvas, doc]);
  useLayoutEffect(() => {
    redrawIcons(canvas.drawing);
  }, [canvas, icons]);
  useEffect(() => {
    const measure = () => {
      canvas.elements.forgetBoxes();
      canvas.overlay.update();
    };
    measure();
    document.fonts.addEventListener('loadingdone', measure);
    return () => document.fonts.removeEventListener('loadingdone', measure);
  }, [canvas, fontCss]);

  return doc?.pages.flatMap(getPageItems).map((item) => {
    if (item.kind === 'frame')
      return item.frame.visible === false ? null : <FrameItem key={item.id} frame={item.frame} />;
    return item.layer.visible === false ? null : <PageLayerItem key={item.id} layer={item.layer} />;
  });
}

const MARKED: readonly (keyof CanvasState)[] = ['selection', 'hoverId', 'editingId', 'altHeld', 'batch', 'previews'];

/** Marks follow what is selected and hovered without anything being rendered. */
function followMarks({ store, elements, overlay }: Canvas): () => void {
  return store.subscribe((state, last) => {
    if (state.selection !== last.selection) {
      for (const id of last.selection) elements.wrapOf(id)?.removeAttribute('data-selected');
      for (const id of state.selection) elements.wrapOf(id)?.setAttribute('data-selected', 'true');
    }
    if (MARKED.some((name) => state[name] !== last[name])) overlay.update();
  });
}

function Notice() {
  const { store } = useCanvas();
  const notice = useCanvasState((state) => state.notice);
  return (
    <div role="status">
      {notice && (
        <div className="cv-notice">
          <p>{notice}</p>
          <button
            type="button"
            className="icon-button cv-notice-close"
            aria-label="Dismiss notice"
            onClick={() => store.setState({ notice: undefined })}
          >
            <Icon name="x" />
          </button>
        </div>
      )}
    </div>
  );
}
