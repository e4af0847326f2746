import type {
  CopyItem,
  CreateFrameInput,
  CreateLayerInput,
  Drops,
  IconToPathInput,
  LayerNode,
  LayerPatch,
} from '@varnok/canvas-core/interface';
import { SVG_PRIMITIVE_TAGS } from '@varnok/canvas-core/markup/svg-shapes';
import { isNewFrame, isNewLayer } from '@varnok/canvas-core/storage/document-file';
import * as v from 'valibot';

/*
 * What the page sends of the user's edits, as the engine takes it. A damaged
 * clipboard or a page of another version must not get into a document.
 */

const finite = v.pipe(v.number(), v.finite());
const text = v.optional(v.string());
const flag = v.optional(v.boolean());
const idOrNull = v.optional(v.nullable(v.string()));
const fields = v.record(v.string(), v.unknown());
const optionalFields = v.optional(fields);
const layer = v.custom<LayerNode>(isNewLayer);
const length = v.optional(v.union([finite, v.string()]));
const primitives = v.array(
  v.object({
    tag: v.picklist(SVG_PRIMITIVE_TAGS),
    d: text,
    attrs: v.optional(v.record(v.string(), v.string()), {}),
  }),
);

const patchFields = {
  rename: text,
  visible: flag,
  locked: flag,
  setStyle: optionalFields,
  setLayout: optionalFields,
  setEffects: optionalFields,
  setTypography: optionalFields,
  setText: text,
  setIcon: v.optional(
    v.object({
      size: length,
      color: idOrNull,
      strokeWidth: v.optional(v.nullable(finite)),
      iconName: text,
      catalog: v.optional(v.picklist(['lucide', 'varnok'])),
    }),
  ),
  setLine: v.optional(v.object({ x1: finite, y1: finite, x2: finite, y2: finite })),
  replacePath: v.optional(
    v.object({ viewBox: text, primitives: v.optional(primitives), stroke: text, strokeWidth: text, fill: text }),
  ),
  move: v.optional(v.object({ x: v.optional(finite), y: v.optional(finite) })),
  resize: v.optional(v.object({ width: length, height: length })),
  scale: v.optional(v.pipe(finite, v.gtValue(0))),
  reorder: v.optional(v.object({ index: finite, frameId: idOrNull, parentId: idOrNull })),
  direction: text,
};
const patch: v.GenericSchema<unknown, LayerPatch> = v.object({ layerId: v.string(), ...patchFields });

const frameInput: v.GenericSchema<unknown, CreateFrameInput> = v.object({
  pageId: text,
  id: text,
  name: v.string(),
  x: finite,
  y: finite,
  width: finite,
  height: finite,
  background: text,
  direction: text,
  layout: optionalFields,
  style: optionalFields,
  children: v.optional(v.array(layer)),
});
const layerInput: v.GenericSchema<unknown, CreateLayerInput> = v.object({
  pageId: idOrNull,
  frameId: idOrNull,
  parentId: idOrNull,
  index: v.optional(finite),
  layer,
});
const iconInput: v.GenericSchema<unknown, IconToPathInput> = v.object({
  layerId: v.string(),
  primitives,
  viewBox: text,
  stroke: text,
  strokeWidth: text,
  fill: text,
});
const copyItem: v.GenericSchema<unknown, CopyItem> = v.variant('kind', [
  v.object({ kind: v.literal('frame'), frame: v.custom<Extract<CopyItem, { kind: 'frame' }>['frame']>(isNewFrame) }),
  v.object({
    kind: v.literal('layer'),
    frameId: v.optional(v.nullable(v.string()), null),
    parentId: v.optional(v.nullable(v.string()), null),
    layer,
  }),
]);
const box = v.object({ x: finite, y: finite, width: finite, height: finite });

export const readFrameInput = reader(frameInput, 'frame');
export const readLayerInput = reader(layerInput, 'layer');
export const readIconInput = reader(iconInput, 'path');
export const readPatches = reader(v.array(patch), 'change');
export const readCopyItems = reader(v.array(copyItem), 'clipboard');
export const readDrops = reader<Drops | undefined>(
  v.optional(v.record(v.string(), v.object({ ensureRelativeId: text, patch: v.object(patchFields) }))),
  'drop',
);
export const readOffset = reader(v.optional(v.object({ x: v.optional(finite), y: v.optional(finite) })), 'offset');
export const readBounds = reader(
  v.optional(v.record(v.string(), v.object({ ...box.entries, seen: v.optional(box), isLine: flag }))),
  'bounds',
);
export const readSelection = reader(
  v.object({
    canvasId: v.nullable(v.string()),
    activeCanvasId: idOrNull,
    selectedIds: v.array(v.string()),
  }),
  'selection',
);

function reader<Output>(schema: v.GenericSchema<unknown, Output>, subject: string): (value: unknown) => Output {
  return (value) => {
    const { success, output } = v.safeParse(schema, value);
    if (!success) throw new Error(`Invalid canvas ${subject}`);
    return output;
  };
}
