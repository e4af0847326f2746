import {
  type Box,
  type CanvasDocument,
  findLayerInDoc,
  getLayerNumericBounds,
  type LayerPatch,
  stripPageRootPosition,
} from '@varnok/canvas-core/interface';
import { drawAs } from '../stage/layer';
import { type MeasuredLayer, middleOf, placeOfMiddle, tidy } from '../stage/measured-box';
import type { ResizeHandle } from '../stage/overlay';
import { type Point, unionBounds } from '../stage/viewport';
import type { Canvas } from '../state/canvas-state';
import { movableItems } from '../state/tree-queries';
import { tryOut } from '../state/user-edits';
import type { Gesture, PointerInput } from './pointer';
import { LEAST_UNION, resolveResize, scaleInUnion } from './resize-box';
import { previewScaled, restyled, type ScaledItem, scalable, scaledPatches } from './scaling';

/** Makes what is selected larger or smaller as a whole: with its letters, lines and spaces, and all that is in it. */
export function startWholeResize(
  canvas: Canvas,
  handle: ResizeHandle,
  wayOf: (pointer: PointerInput) => Point,
): Gesture | undefined {
  const { store, elements } = canvas;
  const { doc: found, selection } = store.getState();
  const union = unionBounds(selection.flatMap((id) => elements.boxOf(id) ?? []));
  if (!found || !union) return undefined;
  const items = movableItems(found, selection).flatMap((item) => scalable(canvas, item) ?? []);
  // Artboards are sheets: what lies on them keeps its size.
  const artboards = items.filter(({ measured }) => !measured);
  const layers = items.flatMap((item) => (item.measured ? [wholeLayer(item, item.measured)] : []));
  let patches: readonly LayerPatch[] = [];
  return {
    move: (pointer) => {
      const { x: dx, y: dy } = wayOf(pointer);
      const options = { least: LEAST_UNION, shift: true, alt: pointer.alt, positioned: true };
      const next = resolveResize({ handle, box: union, dx, dy, ...options });
      const scale = union.width > union.height ? next.width / union.width : next.height / union.height;
      const to = { ...next, width: union.width * scale, height: union.height * scale };
      const changes = layers.map((patchFor) => patchFor(scale, union, to));
      // Shown is what the document would say, down to where lines break.
      const { doc } = store.getState();
      const tried = doc && tryOut(doc, (engine) => engine.editLayers(changes, { actor: 'user' }));
      if (tried?.ok) drawFrom(canvas, tried.doc, selection);
      previewScaled(canvas, artboards, union, to);
      patches = scale === 1 ? [] : [...scaledPatches(artboards, union, to), ...changes];
    },
    end: () => drawFrom(canvas, store.getState().doc, selection),
    release: () => canvas.applyEdits(patches),
  };
}

/** Draws layers as a document has them. */
function drawFrom({ elements, drawing }: Canvas, doc: CanvasDocument | undefined, ids: readonly string[]) {
  for (const id of ids) {
    const location = doc && findLayerInDoc(doc, id);
    if (!location) continue;
    const { layer, frame, parent } = location;
    drawAs(frame || parent ? layer : stripPageRootPosition(layer), drawing);
    const wrap = elements.wrapOf(id);
    const { x, y } = getLayerNumericBounds(layer);
    if (wrap) Object.assign(wrap.style, { left: `${x}px`, top: `${y}px` });
  }
}

/** Gives the patch of a layer for each scale. */
function wholeLayer({ id, seen, positioned, held, limits }: ScaledItem, measured: MeasuredLayer) {
  const { layer, box, size } = measured;
  // Read now: computed styles follow what is shown meanwhile.
  const around = textSizesFromAround(measured);
  const isSized = layer.kind !== 'icon' && layer.kind !== 'text';
  // Then it is no length of the layer's own, which would scale with it.
  const isShare = (side: 'width' | 'height') =>
    held?.[side] || (isSized && !positioned) || String(layer.style?.[side]).includes('%');

  return (scale: number, from: Box, to: Box): LayerPatch => {
    const times = (length: number) => tidy(length * scale);
    const whole = { width: size.width * scale, height: size.height * scale };
    const place = placeOfMiddle(measured, middleOf(scaleInUnion(seen, from, to)), whole);
    const resize = {
      ...(isShare('width') && { width: times(box.width) }),
      ...(isShare('height') && { height: times(box.height) }),
    };
    return {
      layerId: id,
      scale,
      setTypography: Object.fromEntries(around.map(([field, length]) => [field, `${times(length)}px`])),
      ...(positioned && !held && { move: place }),
      resize,
      ...restyled(limits(resize), held && place),
    };
  };
}

const TEXT_SIZES = { fontSize: 'font-size', lineHeight: 'line-height', letterSpacing: 'letter-spacing' };

/** In pixels, what the words of a layer have from what it lies in. */
function textSizesFromAround({ layer, element }: MeasuredLayer): [field: string, length: number][] {
  if (!element.textContent?.trim()) return [];
  const style = element.computedStyleMap();
  return Object.entries(TEXT_SIZES).flatMap(([field, property]) => {
    const size = style.get(property);
    const isOwn = layer.typography?.[field] !== undefined;
    return !isOwn && size instanceof CSSUnitValue && size.unit === 'px' ? [[field, size.value]] : [];
  });
}
