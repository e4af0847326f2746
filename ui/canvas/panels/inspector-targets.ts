import {
  type CanvasFrame,
  findItemInDoc,
  isFrameLocation,
  type LayerLocation,
  type LayerNode,
} from '@varnok/canvas-core/interface';
import { boxInContainer } from '../stage/measured-box';
import type { Point } from '../stage/viewport';
import type { CanvasParts } from '../state/canvas-state';
import { isLayerLocked } from '../state/tree-queries';

/**
 * A selected item as the style panel sees it. What has to be asked of the drawn
 * page is asked for each value that is shown: thousands may be selected.
 */
export interface InspectorTarget {
  readonly id: string;
  readonly node: CanvasFrame | LayerNode;
  /** Absent for an artboard. */
  readonly layer: LayerNode | undefined;
  readonly frame: CanvasFrame | undefined;
  readonly locked: boolean;
  /** Lies on the page itself, where everything is free. */
  readonly isRoot: boolean;
  /** The drawn element; nothing for what is hidden, or being drawn by an agent. */
  readonly element: HTMLElement | SVGElement | undefined;
  readonly css: CSSStyleDeclaration | undefined;
  /** In its container, in world units. */
  readonly place: Point;
  /** The container layer that would have to become the layer's anchor first. */
  readonly unanchoredParent: string | undefined;
}

/** The selected items in their order. */
export function inspectorTargets(parts: CanvasParts): InspectorTarget[] {
  const { doc, selection } = parts.store.getState();
  return selection.flatMap((id) => {
    const item = doc && findItemInDoc(doc, id);
    if (!doc || !item) return [];
    const { elements } = parts;
    const [frame, location] = isFrameLocation(item) ? [item.frame] : [undefined, item];
    const parentId = location?.parent?.layer.id;
    const target: InspectorTarget = {
      id,
      node: frame ?? (location as NonNullable<typeof location>).layer,
      layer: location?.layer,
      frame,
      locked: isLayerLocked(doc, id),
      isRoot: !location || (!location.frame && !location.parent),
      get element() {
        return elements.elementOf(id);
      },
      get css() {
        const { element } = target;
        return element && getComputedStyle(element);
      },
      get place() {
        return frame ?? placeOf(parts, location as NonNullable<typeof location>);
      },
      get unanchoredParent() {
        const element = parentId === undefined ? undefined : elements.layerElement(parentId);
        return element && getComputedStyle(element).position === 'static' ? parentId : undefined;
      },
    };
    return [target];
  });
}

function placeOf(parts: CanvasParts, location: LayerLocation): Point {
  const { x, y } = location.layer.style ?? {};
  if (typeof x === 'number' && typeof y === 'number') return { x, y };
  const measured = boxInContainer(parts, location);
  return {
    x: typeof x === 'number' ? x : Math.round(measured.x),
    y: typeof y === 'number' ? y : Math.round(measured.y),
  };
}

export const MIXED = 'Mixed';

/** What all of them have in common. Ends at the second value that differs. */
export function commonValue(
  targets: readonly InspectorTarget[],
  read: (target: InspectorTarget) => string | number,
): string {
  let common: string | undefined;
  for (const target of targets) {
    const text = String(read(target));
    if (common !== undefined && text !== common) return MIXED;
    common = text;
  }
  return common ?? '';
}
