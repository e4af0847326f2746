import { findLayerInDoc, type PathPatch } from '@varnok/canvas-core/interface';
import { lazy, Suspense, useEffect } from 'react';
import { type CanvasState, useCanvas, useCanvasState } from '../state/canvas-state';
import './vector-path.css';

const LazyVectorEditor = lazy(async () => ({ default: (await import('./vector-path-dialog')).VectorPathEditor }));

function pathTarget({ doc, pathTargetId }: CanvasState) {
  const layer = doc && pathTargetId !== undefined ? findLayerInDoc(doc, pathTargetId)?.layer : undefined;
  return layer?.kind === 'path' ? layer : undefined;
}

/** The points of a path layer, over its canvas, while one edits them. */
export function VectorPath({ active }: { active: boolean }) {
  const { store, live, elements, applyEdits, showNotice } = useCanvas();
  const layer = useCanvasState(pathTarget);
  const isGone = useCanvasState(({ pathTargetId }) => pathTargetId !== undefined) && !layer;
  useEffect(() => {
    if (!isGone) return;
    store.setState({ pathTargetId: undefined });
    showNotice('Change reverted: target layer was removed.');
  }, [isGone, store, showNotice]);
  if (!layer) return null;

  const close = () => {
    store.setState({ pathTargetId: undefined });
    live.focusStage();
  };
  const commit = (replacePath: PathPatch, isBeyondBox: boolean) => {
    close();
    // A point may be drawn out of the box, and must not be cut off there.
    applyEdits([{ layerId: layer.id, replacePath, ...(isBeyondBox && { setStyle: { overflow: 'visible' } }) }]);
  };
  const element = elements.layerElement(layer.id);
  return (
    <Suspense
      fallback={
        <div className="cv-path-backdrop">
          <p className="cv-loading">Loading vector editor…</p>
        </div>
      }
    >
      <LazyVectorEditor
        layer={layer}
        color={element && getComputedStyle(element).color}
        active={active}
        onClose={close}
        onCommit={commit}
      />
    </Suspense>
  );
}
