import { CanvasError } from '../document/canvas-error';
import { frozenCopy } from '../document/fields';
import { findLayerInDoc } from '../document/find-layer';
import { pageOrder } from '../document/page-items';
import { isPageRoot } from '../document/revise';
import type { LayerNode, PathPrimitive } from '../document/types';
import { readPrimitives } from '../markup/safe-markup';
import type { Draft, Plan } from './draft';

export interface IconToPathInput {
  readonly layerId: string;
  /** What the icon draws, read from its svg. */
  readonly primitives: readonly PathPrimitive[];
  readonly viewBox?: string;
  readonly stroke?: string;
  readonly strokeWidth?: string;
  readonly fill?: string;
}

/** Puts an editable path in an icon's place; it keeps the icon's id, so references to the layer still hold. */
export function planIconToPath(draft: Draft, input: IconToPathInput): Plan<{ layer: LayerNode }> {
  const location = findLayerInDoc(draft.doc, input.layerId);
  if (!location) throw new CanvasError('NOT_FOUND', `Layer "${input.layerId}" not found.`);
  const icon = location.layer;
  if (icon.kind !== 'icon') throw new CanvasError('INVALID_INPUT', `Layer "${input.layerId}" is not an icon layer.`);
  const layer: LayerNode = frozenCopy({
    id: icon.id,
    name: icon.name,
    kind: 'path',
    tag: 'svg',
    sectionId: icon.sectionId,
    visible: icon.visible,
    locked: icon.locked,
    viewBox: input.viewBox || '0 0 24 24',
    primitives: readPrimitives(input.primitives),
    stroke: input.stroke ?? icon.color ?? 'currentColor',
    strokeWidth: input.strokeWidth ?? (icon.strokeWidth === undefined ? '2' : String(icon.strokeWidth)),
    fill: input.fill ?? 'none',
    style: { width: `${icon.size}px`, height: `${icon.size}px`, ...icon.style },
    effects: icon.effects,
  });
  const order = isPageRoot(location) ? pageOrder(location.page).indexOf(icon.id) : undefined;
  draft.removeLayer(location);
  draft.addLayer(location, layer, location.index, order);
  return { changedIds: [layer.id], data: { layer } };
}
