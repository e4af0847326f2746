import { findLayerInDoc, type IconToPathInput } from '@varnok/canvas-core/interface';
import type { CanvasParts } from '../state/canvas-state';
import { parsePathSvg } from '../vector-path/path-svg';

/** What an icon draws, in its own colour: as a path it has none to take it from. */
export function iconPath({ store, elements }: CanvasParts, layerId: string): IconToPathInput | undefined {
  const { doc } = store.getState();
  const layer = doc && findLayerInDoc(doc, layerId)?.layer;
  const drawing = elements.layerElement(layerId)?.querySelector('svg');
  if (layer?.kind !== 'icon' || !drawing) return undefined;
  const { color = 'currentColor' } = layer;
  const colored = (paint: string | undefined) => (/^currentcolor$/i.test(paint ?? '') ? color : paint);
  const { primitives, fill, stroke, ...path } = parsePathSvg(new XMLSerializer().serializeToString(drawing));
  return {
    ...path,
    layerId,
    fill: colored(fill),
    stroke: colored(stroke),
    primitives: primitives.map((shape) => ({
      ...shape,
      attrs: Object.fromEntries(Object.entries(shape.attrs).map(([name, value]) => [name, colored(value) ?? value])),
    })),
  };
}
