import {
  type Box,
  type FrameLocation,
  findLayerInDoc,
  isFrameLocation,
  type LayerLocation,
  type LayerNode,
  type LayerPatch,
} from '@varnok/canvas-core/interface';
import {
  isFilled,
  type MeasuredLayer,
  measureLayer,
  middleOf,
  placeOfMiddle,
  seenInContainer,
} from '../stage/measured-box';
import type { Point } from '../stage/viewport';
import type { CanvasParts } from '../state/canvas-state';
import { isPositioned } from '../state/tree-queries';
import { isFluidSize, NO_SIDES, withoutSides } from './reparent';
import { LEAST_FRAME, LEAST_LAYER, scaleInUnion } from './resize-box';
import { type Freed, limitsOf } from './size-limits';

export interface ScaledItem {
  readonly id: string;
  readonly positioned: boolean;
  /** As it is seen on the page, or in the group that is scaled. */
  readonly seen: Box;
  /** In its container, or on the page. */
  readonly box: Box;
  /** Absent for frames. */
  readonly measured: MeasuredLayer | undefined;
  readonly held?: HeldSize;
  readonly limits: ReturnType<typeof limitsOf>;
  /** Of a group. */
  readonly contents: readonly ScaledItem[];
  /** It lies on a ground, which gets another size without it as long as it has room there. */
  readonly isOnPanel?: boolean;
}

/** Nothing for what isn't drawn. */
export function scalable(canvas: CanvasParts, item: FrameLocation | LayerLocation): ScaledItem | undefined {
  if (isFrameLocation(item)) {
    const { frame } = item;
    if (!canvas.elements.boxOf(frame.id)) return undefined;
    const limits = limitsOf(undefined);
    return { id: frame.id, positioned: true, seen: frame, box: frame, measured: undefined, limits, contents: [] };
  }
  const { id } = item.layer;
  const [measured, seen] = [measureLayer(canvas, item), canvas.elements.boxOf(id)];
  if (!measured || !seen) return undefined;
  const positioned = isPositioned(item);
  const held = positioned ? heldSize(measured) : undefined;
  const limits = limitsOf(item.layer.kind === 'icon' ? undefined : measured.element);
  return { id, positioned, seen, box: measured.box, measured, held, limits, contents: groupContents(canvas, measured) };
}

/** What may scale with a layer: all that is free to, if it is placed in there. */
export function groupContents(canvas: CanvasParts, { layer, element, box }: MeasuredLayer): readonly ScaledItem[] {
  const { doc } = canvas.store.getState();
  if (!doc || layer.kind !== 'frame' || !layer.children.every(isPlaced)) return [];
  if (box.width * box.height === 0) return [];
  const isOnPanel = isFilled(getComputedStyle(element));
  return layer.children.flatMap((child) => {
    const location = child.locked ? null : findLayerInDoc(doc, child.id);
    const item = location && scalable(canvas, location);
    // What hangs on the right side of a panel follows that by itself.
    if (!item?.measured || (isOnPanel && item.held)) return [];
    // The group may be turned, or scaled itself: its contents keep to its own sides.
    const measured = { ...item.measured, inside: new DOMMatrix() };
    return { ...item, seen: seenInContainer(item.measured), measured, isOnPanel };
  });
}

const isPlaced = ({ style }: LayerNode) => style?.position === 'absolute';

/** Of a group, for what lies in it. */
export const sizeAlone = ({ width, height }: Pick<Box, 'width' | 'height'>): Box => ({ x: 0, y: 0, width, height });

/** Shows items as they will be once the box around them is another one. */
export function previewScaled(canvas: CanvasParts, items: readonly ScaledItem[], from: Box, to: Box) {
  for (const item of items) {
    const scaled = scaledItem(item, from, to);
    if (!scaled) continue;
    const icon = item.measured?.layer.kind === 'icon' ? iconSize(scaled) : undefined;
    const size = icon ? { width: icon, height: icon } : changedSides(item.box, scaled, item.held);
    const place = item.held && item.box;
    const [dx, dy] = [scaled.x - item.box.x, scaled.y - item.box.y];
    canvas.elements.preview(item.id, { dx, dy, ...size, place, freed: item.limits(size) });
    previewScaled(canvas, item.contents, sizeAlone(item.box), sizeAlone(scaled));
  }
}

export function scaledPatches(items: readonly ScaledItem[], from: Box, to: Box): LayerPatch[] {
  return items.flatMap((item) => {
    const scaled = scaledItem(item, from, to);
    if (!scaled) return [];
    const { x, y } = scaled;
    const resize = changedSides(item.box, scaled, item.held);
    const patch = {
      layerId: item.id,
      ...(!item.held && item.positioned && { move: { x, y } }),
      ...restyled(item.limits(resize), item.held && scaled),
    };
    if (item.measured?.layer.kind === 'icon') return [{ ...patch, setIcon: { size: iconSize(scaled) } }];
    return [{ ...patch, resize }, ...scaledPatches(item.contents, sizeAlone(item.box), sizeAlone(scaled))];
  });
}

/** An item's new box in its container, after the box around all items has changed. Nothing if it stays as it is. */
function scaledItem(item: ScaledItem, around: Box, next: Box): Box | undefined {
  const { seen, box, measured, positioned, isOnPanel } = item;
  const [from, to] = isOnPanel ? [seen, keptOnPanel(seen, around.width, next.width)] : [around, next];
  if (from === to) return undefined;
  const least = measured ? LEAST_LAYER : LEAST_FRAME;
  const { x, y } = scaleInUnion(seen, from, to);
  // A text stays as high as its lines make it, and one that never wraps as wide as its words.
  const text = measured?.layer.kind === 'text' ? measured.layer : undefined;
  const keepsHeight = text && isFluidSize(text.style?.height);
  const keepsLine =
    text && /^(?:pre|nowrap)$/.test(String(text.typography?.whiteSpace)) && isFluidSize(text.style?.width);
  const across = keepsLine ? 1 : to.width / from.width;
  const down = keepsHeight ? 1 : to.height / from.height;
  const scaled = { x, y, width: seen.width * across, height: seen.height * down };
  // Words that keep their width would stand out at the right.
  const end = to.x + to.width + Math.max(0, seen.x + seen.width - from.x - from.width);
  scaled.x = Math.min(x, Math.max(to.x, end - scaled.width));
  const { width, height } = measured?.size ?? seen;
  const place = measured
    ? placeOfMiddle(measured, middleOf(scaled), { width: width * across, height: height * down })
    : scaled;
  return {
    x: positioned ? Math.round(place.x) : box.x,
    y: positioned ? Math.round(place.y) : box.y,
    width: Math.max(Math.min(least, box.width), Math.round(box.width * across)),
    height: Math.max(Math.min(least, box.height), Math.round(box.height * down)),
  };
}

/** Where something lies once its panel is narrower: where it did, until the right side reaches it and moves it in. */
function keptOnPanel(box: Box, from: number, to: number): Box {
  const end = Math.min(box.x + box.width, from);
  if (end <= to) return box;
  // What is nearly as wide as the panel gets narrower instead.
  const room = Math.max(0, box.x - (from - end));
  const x = box.x - Math.min(end - to, room);
  return { ...box, x, width: box.width - Math.max(0, end - to - room) };
}

/** Which lengths a layer has only between the sides that hold it; nothing for one that isn't held by its right or lower side. */
export function heldSize({ layer, element }: MeasuredLayer): HeldSize | undefined {
  const { right, bottom, inset } = layer.style ?? {};
  if ([right, bottom, inset].every((side) => side === undefined)) return undefined;
  const { width, height } = withoutSides(layer, getComputedStyle(element));
  return { width: width !== undefined, height: height !== undefined };
}

export interface HeldSize {
  readonly width: boolean;
  readonly height: boolean;
}

export function changedSides(from: Box, { width, height }: Box, held?: HeldSize) {
  const isOther = (now: number, was: number) => now !== was && now !== Math.round(was);
  return {
    ...((held?.width || isOther(width, from.width)) && { width }),
    ...((held?.height || isOther(height, from.height)) && { height }),
  };
}

export const iconSize = ({ width, height }: Pick<Box, 'width' | 'height'>) =>
  Math.max(LEAST_LAYER, Math.round((width + height) / 2));

/** Takes away what would overrule a new size, and sides that held the layer in place of coordinates. */
export function restyled(freed: Freed, place: Point | undefined): Pick<LayerPatch, 'setStyle'> {
  const setStyle = { ...freed, ...(place && { ...NO_SIDES, x: place.x, y: place.y }) };
  return Object.keys(setStyle).length > 0 ? { setStyle } : {};
}

/** What a typed size of a layer does to all that scales with it. */
export function contentsResized(canvas: CanvasParts, id: string, size: Partial<Pick<Box, 'width' | 'height'>>) {
  const { doc } = canvas.store.getState();
  const location = doc && findLayerInDoc(doc, id);
  const measured = location && measureLayer(canvas, location);
  if (!measured) return [];
  const from = sizeAlone(measured.box);
  return scaledPatches(groupContents(canvas, measured), from, { ...from, ...size });
}
