import { findLayerInDoc } from '@varnok/canvas-core/interface';
import { redrawLayer } from '../stage/layer';
import { measureLayer } from '../stage/measured-box';
import type { Point } from '../stage/viewport';
import type { Canvas } from '../state/canvas-state';
import { isLayerLocked } from '../state/tree-queries';
import type { Gesture, PointerInput } from './pointer';
import { lineGeometry, snapAngle45 } from './resize-box';

/** Drags one end of a line; the other stays. */
export function startLineEnd(canvas: Canvas, start: PointerInput, end: 'p1' | 'p2'): Gesture | undefined {
  const { store, elements, overlay } = canvas;
  const { doc, selection } = store.getState();
  const [id = ''] = selection;
  const location = doc && !isLayerLocked(doc, id) ? findLayerInDoc(doc, id) : null;
  const measured = location && measureLayer(canvas, location);
  if (measured?.layer.kind !== 'shape') return undefined;
  const { box, inside, margin } = measured;
  const line = measured.layer.line ?? { x1: 0, y1: 0.5, x2: 1, y2: 0.5 };
  const at = (x: number, y: number): Point => ({ x: box.x + x * box.width, y: box.y + y * box.height });
  const ends = { p1: at(line.x1, line.y1), p2: at(line.x2, line.y2) };
  const fixed = end === 'p1' ? ends.p2 : ends.p1;
  const inContainer = (point: Point): Point => {
    const { x, y } = inside.inverse().transformPoint(point);
    return { x: x - margin.x, y: y - margin.y };
  };
  let next: ReturnType<typeof lineGeometry> | undefined;
  return {
    move: ({ world, shift }) => {
      if (!next && Math.hypot(world.x - start.world.x, world.y - start.world.y) === 0) return;
      const dragged = snapAngle45(fixed, inContainer(world), shift);
      next = end === 'p1' ? lineGeometry(dragged, fixed) : lineGeometry(fixed, dragged);
      const { x, y, width, height } = next;
      elements.preview(id, { dx: x - box.x, dy: y - box.y, width, height });
      const drawing = elements.layerElement(id)?.querySelector('line');
      for (const [name, share] of Object.entries(next.line)) drawing?.setAttribute(name, String(share * 100));
      elements.forgetBoxes();
      overlay.mark({ line: next.line });
    },
    // Its drawing was changed too, not only its style.
    end: () => redrawLayer(id, canvas.drawing),
    release: () => {
      if (!next) return;
      const { x, y, width, height, line: setLine } = next;
      canvas.applyEdits([{ layerId: id, move: { x, y }, resize: { width, height }, setLine }]);
    },
  };
}
