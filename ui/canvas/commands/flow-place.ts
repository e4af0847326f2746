import { type Box, type CanvasFrame, findLayerInDoc, type LayerNode } from '@varnok/canvas-core/interface';
import { flowAxis, flowInsertion } from '../gestures/flow-insertion';
import { isFullBleedWrapper } from '../stage/click-targets';
import { hasGround } from '../stage/measured-box';
import { unionBounds } from '../stage/viewport';
import type { CanvasParts } from '../state/canvas-state';
import { ancestorLayerIds, isInFlow, isLayerLocked } from '../state/tree-queries';

/** Where copies are lined up with what is there. */
interface FlowPlace {
  /** Null for the frame itself. */
  readonly parentId: string | null;
  readonly container: Element;
  /** The child that they follow, or the container's own id for its beginning. */
  readonly afterId: string;
}

/** A layer that is to join a flow, with the box that it had in its own frame. */
export interface Joining {
  readonly layer: LayerNode;
  readonly box: Box;
}

/** A frame, or a container in it. */
type Holder = Pick<CanvasFrame, 'id' | 'children'>;

/**
 * Beside the chosen layer, if that stands in a flow; or else in the frame's own, by where the layers lay in theirs.
 * Nothing if the frame has none.
 */
export function placeInFlow(
  canvas: CanvasParts,
  frame: CanvasFrame,
  chosenId: string,
  joining: readonly Joining[],
): FlowPlace | undefined {
  const { doc } = canvas.store.getState();
  const page = pageIn(canvas, frame);
  const placeIn = (holder: Holder, afterId: string): FlowPlace | undefined => {
    const container = flowOf(canvas, holder)?.container;
    return container && { parentId: holder.id === frame.id ? null : holder.id, container, afterId };
  };
  const wrappers = doc ? ancestorLayerIds(doc, page.id) : [];
  let beside = doc && findLayerInDoc(doc, chosenId);
  while (doc && beside && isInFlow(beside.layer) && !wrappers.includes(beside.layer.id)) {
    const { layer, parent } = beside;
    const holder = parent?.layer ?? frame;
    const fits = holder.id === page.id || !joining.some((one) => isTooLarge(canvas, one, layer, holder));
    if (fits && !isLayerLocked(doc, holder.id)) return placeIn(holder, layer.id);
    beside = parent;
  }
  const index = indexIn(canvas, frame, page, joining);
  return index === undefined ? undefined : placeIn(page, page.children[index - 1]?.id ?? page.id);
}

/** How a container lines up what is in it. */
function flowOf({ elements }: CanvasParts, { id, children }: Holder) {
  const container = elements.frameContent(id) ?? elements.layerElement(id);
  if (!container) return undefined;
  const items = children.flatMap((child, index) => {
    const rect = isInFlow(child) ? elements.stageRectOf(child.id) : undefined;
    return rect ? [{ index, rect }] : [];
  });
  const style = getComputedStyle(container);
  return { container, style, items, ...flowAxis(style, items) };
}

/** A card isn't put among the words of another one, nor a section into a row of cards: they go beside these. */
function isTooLarge(canvas: CanvasParts, { layer, box }: Joining, beside: LayerNode, holder: Holder): boolean {
  const room = canvas.elements.boxOf(holder.id);
  if (layer.kind !== 'frame' || !room) return false;
  if (beside.kind === 'frame') return box.width > room.width * 0.95 && flowOf(canvas, holder)?.axis !== 'column';
  return Math.min(box.width, room.width) * Math.min(box.height, room.height) > (room.width * room.height) / 2;
}

/** Where layers go among a container's children; nothing if it lines up none. */
function indexIn(
  canvas: CanvasParts,
  frame: CanvasFrame,
  holder: Holder,
  joining: readonly Joining[],
): number | undefined {
  const flow = flowOf(canvas, holder);
  const box = unionBounds(joining.map((one) => one.box));
  if (!flow || !box || (flow.items.length === 0 && !/flex|grid/.test(flow.style.display))) return undefined;
  const { elements } = canvas;
  const { left, top, width } = elements.toStageRect({ ...box, x: frame.x + box.x, y: frame.y + box.y });
  // By where they begin: what is large would else come after what has moved up into its place.
  const pointer = { x: flow.reversed ? left + width - 1 : left + 1, y: top + 1 };
  return flowInsertion({ ...flow, pointer, container: elements.toStageRect(frame) }).index;
}

/** What holds a frame's sections: the frame itself, or the one container that agents often put around them. */
function pageIn(canvas: CanvasParts, frame: CanvasFrame): Holder {
  let page: Holder = frame;
  for (;;) {
    const [only, ...others] = page.children.filter(isInFlow);
    if (only?.kind !== 'frame' || only.locked || others.length > 0) return page;
    if (!isFullBleedWrapper({ frame, layer: only, list: page.children }) && !holdsSections(canvas, frame, only)) {
      return page;
    }
    page = only;
  }
}

/** There are words in a section, or columns. A card one sees by its ground, which doesn't reach from edge to edge. */
function holdsSections(canvas: CanvasParts, frame: CanvasFrame, holder: Holder): boolean {
  const flow = flowOf(canvas, holder);
  const parts = holder.children.filter(isInFlow);
  if (!flow || flow.axis !== 'column' || parts.length === 0 || parts.some(({ kind }) => kind !== 'frame')) return false;
  const isWide = (canvas.elements.boxOf(holder.id)?.width ?? 0) > frame.width - 1;
  return !hasGround(flow.style) || (isWide && parts.length > 1);
}
