import { findItemInDoc, getLayerNumericBounds, isFrameLocation, type LayerPatch } from '@varnok/canvas-core/interface';
import { buildMovePatch, isSizedByContainer, NO_SIDES } from '../gestures/reparent';
import { measureLayer } from '../stage/measured-box';
import type { CanvasParts } from '../state/canvas-state';
import { isInFlow, isLayerLocked, isPositioned, movableItems } from '../state/tree-queries';

const WAYS: Readonly<Record<string, readonly [dx: number, dy: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};
const SHIFTED_STEP = 10;

/** What an arrow key does to the selected items: a single layer in a row changes its place there, others move. */
export function nudge(parts: CanvasParts, key: string, shift: boolean): LayerPatch[] {
  const { doc, selection } = parts.store.getState();
  const way = WAYS[key];
  if (!doc || !way) return [];
  const [dx, dy] = way.map((side) => side * (shift ? SHIFTED_STEP : 1)) as [number, number];
  const [first] = selection;
  const only = first !== undefined && selection.length === 1 ? findItemInDoc(doc, first) : null;
  if (only && !isFrameLocation(only) && !isPositioned(only)) {
    const { layer, index, list } = only;
    // Past others in the flow: under the ground of its card it would vanish.
    const isBack = way[0] + way[1] < 0;
    const to = isBack
      ? list.slice(0, index).findLastIndex(isInFlow)
      : list.findIndex((one, at) => at > index && isInFlow(one));
    return to < 0 || isLayerLocked(doc, layer.id) ? [] : [{ layerId: layer.id, reorder: { index: to } }];
  }
  return movableItems(doc, selection).flatMap((item): LayerPatch[] => {
    if (isFrameLocation(item)) {
      const { id, x, y } = item.frame;
      return [{ layerId: id, move: { x: Math.round(x + dx), y: Math.round(y + dy) } }];
    }
    if (!isPositioned(item)) return [];
    const { id, style } = item.layer;
    const written =
      typeof style?.x === 'number' && typeof style.y === 'number' ? { x: style.x, y: style.y } : undefined;
    const measured = written && !isSizedByContainer(item.layer) ? undefined : measureLayer(parts, item);
    const { x, y } = written ?? measured?.box ?? getLayerNumericBounds(item.layer);
    const to = { x: Math.round(x + dx), y: Math.round(y + dy) };
    if (!item.frame && !item.parent) return [{ layerId: id, move: to }];
    return [measured ? buildMovePatch(measured, to) : { layerId: id, setStyle: { ...to, ...NO_SIDES } }];
  });
}
