import {
  type CanvasFrame,
  frameCssDeclarations,
  getLayerNumericBounds,
  inlineStyle,
  type LayerNode,
  stripPageRootPosition,
} from '@varnok/canvas-core/interface';
import { Icon } from '@varnok/shell/kit/icon';
import { memo, useLayoutEffect, useRef } from 'react';
import { type Canvas, useCanvas, useCanvasState } from '../state/canvas-state';
import { FramePreview } from './frame-preview';
import { drawLayers, forget } from './layer';

type FrameState = 'drawing' | 'queued' | 'failed' | undefined;

/** What agents do with a frame, if anything. */
export function useFrameState(id: string): FrameState {
  return useCanvasState(({ previews, batch }) => {
    const status = batch?.items.find(({ frameId }) => frameId === id)?.status;
    if (previews.has(id) || status === 'drawing') return 'drawing';
    return status === 'queued' || status === 'failed' ? status : undefined;
  });
}

/** An artboard with its name. Its layers stand in a shadow root, so that their styles and the page's never meet. */
export const FrameItem = memo(function FrameItem({ frame }: { frame: CanvasFrame }) {
  const canvas = useCanvas();
  const state = useFrameState(frame.id);
  const error = useCanvasState(({ batch }) => batch?.items.find(({ frameId }) => frameId === frame.id)?.error);
  const preview = useCanvasState(({ previews }) => previews.get(frame.id));
  const isDrawing = state === 'drawing';
  const isEmpty = state === 'queued' || state === 'failed';
  const wrap = useRef<HTMLDivElement>(null);
  const { id, x, y, width, height } = frame;
  usePlace(canvas, wrap, id, `left: ${x}px; top: ${y}px; width: ${width}px; height: ${height}px`);
  // What is being drawn has no marks.
  useLayoutEffect(() => {
    canvas.elements.forgetBoxes();
    canvas.overlay.update();
  }, [canvas, isDrawing]);

  return (
    <div ref={wrap} className="cv-frame-wrap" data-frame-id={id} data-drawing={isDrawing || undefined}>
      <div className="cv-artboard cv-frame-scope" data-state={state}>
        {isEmpty ? (
          <div ref={canvas.live.keepSizeAtRest} className={state === 'failed' ? 'cv-failed-body' : 'cv-queued-ghost'}>
            {state === 'failed' ? (
              <div>
                <p className="cv-failed-msg">{error ?? 'Generation failed'}</p>
                <button
                  type="button"
                  className="button low cv-retry-btn"
                  onClick={() => void canvas.runVariantAction('retry', id)}
                >
                  <Icon name="rotate-ccw" size={12} />
                  Retry
                </button>
              </div>
            ) : (
              <span>Waiting in queue</span>
            )}
          </div>
        ) : (
          <FrameContent frame={frame} />
        )}
        {preview && <FramePreview frame={frame} preview={preview} />}
      </div>
      <div ref={canvas.live.keepSizeAtRest} className="cv-frame-edge" />
    </div>
  );
});

/** Designs hold real buttons and links; the Tab key passes over all that such a host holds. */
const UNREACHABLE = -1;

/** Sized by the frame around it, which is what grows while the frame is resized. */
const SIZES = new Set(['width', 'height']);

function FrameContent({ frame }: { frame: CanvasFrame }) {
  const { elements, styles, drawing } = useCanvas();
  const host = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLElement>(null);
  const { id } = frame;
  useLayoutEffect(() => {
    // By the element: refs of what lies around are set later than this runs.
    const wrap = host.current?.closest<HTMLElement>('.cv-frame-wrap');
    if (!host.current || !wrap) return undefined;
    const element = document.createElement('div');
    element.className = 'cv-artboard-content';
    element.dataset.frameId = id;
    styles.open(host.current, 'artboard').replaceChildren(element);
    content.current = element;
    const remove = elements.addFrame(id, { wrap, content: element });
    return () => {
      for (const child of element.children) forget(child, drawing);
      remove();
    };
  }, [id, elements, styles, drawing]);
  useLayoutEffect(() => {
    const element = content.current;
    if (!element) return;
    element.dataset.frameName = frame.name;
    element.style.cssText = inlineStyle(frameCssDeclarations(frame).filter(([property]) => !SIZES.has(property)));
    drawLayers(element, frame.children, drawing);
  }, [frame, drawing]);
  return <div ref={host} className="cv-artboard-shadow-host" tabIndex={UNREACHABLE} />;
}

/**
 * Designs are always light. What is written on the page's own ground has a colour for each appearance, also in a group
 * that shows this ground.
 */
function followsAppearance(layer: LayerNode): boolean {
  if (layer.kind === 'frame') return !layer.style?.fill && layer.children.some(followsAppearance);
  return String(layer.typography?.color).startsWith('light-dark(');
}

/** A layer that lies on the page itself. */
export const PageLayerItem = memo(function PageLayerItem({ layer }: { layer: LayerNode }) {
  const canvas = useCanvas();
  const { elements, styles, drawing } = canvas;
  const wrap = useRef<HTMLDivElement>(null);
  const host = useRef<HTMLDivElement>(null);
  const { id } = layer;
  const { x, y } = getLayerNumericBounds(layer);
  usePlace(canvas, wrap, id, `left: ${x}px; top: ${y}px`);
  useLayoutEffect(() => {
    if (!wrap.current) return undefined;
    const remove = elements.addPageLayer(id, wrap.current);
    const root = host.current && styles.open(host.current, 'layer');
    return () => {
      for (const child of root?.children ?? []) forget(child, drawing);
      remove();
    };
  }, [id, elements, styles, drawing]);
  useLayoutEffect(() => {
    const root = host.current?.shadowRoot;
    // The place is that of the element around it.
    if (root) drawLayers(root, [stripPageRootPosition(layer)], drawing);
  }, [layer, drawing]);

  return (
    <div ref={wrap} className="cv-page-layer-wrap" data-page-layer-id={id}>
      {layer.kind === 'frame' && layer.children.length > 0 && <PageLayerLabel id={id} name={layer.name} />}
      <div
        ref={host}
        className="cv-artboard-shadow-host"
        tabIndex={UNREACHABLE}
        style={{ colorScheme: followsAppearance(layer) ? 'inherit' : undefined }}
      />
    </div>
  );
});

/** Names a loose container while one has to do with it. */
function PageLayerLabel({ id, name }: { id: string; name: string }) {
  const { live } = useCanvas();
  const isShown = useCanvasState(({ selection, hoverId }) => hoverId === id || selection.includes(id));
  if (!isShown) return null;
  return (
    <div ref={live.keepSize} className="cv-page-frame-label">
      {name}
    </div>
  );
}

/** Written here and not by React, so that a drag may move the element and give it back. */
function usePlace(canvas: Canvas, wrap: React.RefObject<HTMLDivElement | null>, id: string, place: string) {
  const { elements, store } = canvas;
  useLayoutEffect(() => {
    if (!wrap.current) return;
    wrap.current.style.cssText = place;
    elements.styled(wrap.current);
  }, [place, wrap, elements]);
  useLayoutEffect(() => {
    if (store.getState().selection.includes(id)) wrap.current?.setAttribute('data-selected', 'true');
  }, [id, wrap, store]);
}
