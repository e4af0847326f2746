import { invalidInput } from '../design/checked-arguments';
import { readScope } from '../design/contract-checks';
import { prepareAgentLayer } from '../design/layer-names';
import { findFrameInDoc } from '../document/find-layer';
import { PICTURE_WARNING } from '../document/picture-warning';
import type { LayerNode } from '../document/types';
import { normalizeRawLayer, readSizing } from './arguments/layers';
import { checkCss, cssOfLayer } from './checked-css';
import { confirmWrite } from './confirm-write';
import type { CanvasTool } from './tool';
import { okJson } from './tool-result';
import { canvasOfWrite, findFreeX, numberOf, pageOfWrite, trimmed, writeMeta } from './write-rules';

export const createLayer: CanvasTool = async (server, call, args) => {
  if (typeof args.layer !== 'object' || args.layer === null) throw invalidInput('layer object is required.');
  const frameId = trimmed(args.frame_id) ?? null;
  const parentId = trimmed(args.parent_id) ?? null;
  const isPageRoot = !frameId && !parentId;
  const given = freelyPlaced(withoutMargins(normalizeRawLayer(args.layer)), isPageRoot);
  let layer = prepareAgentLayer(given, isPageRoot, readSizing(args.sizing));
  await checkCss(server, cssOfLayer(given));
  const engine = await canvasOfWrite(server, call, args, { takesActive: true, fallbackName: layer.name });
  let before = engine.snapshot();
  const pageId = pageOfWrite(before, args, frameId).id;
  if (isPageRoot) {
    const { style } = layer;
    const place = await findFreeX(server, call, engine, pageId, numberOf(style?.x));
    before = place.doc;
    layer = { ...layer, style: { ...style, x: place.x, y: style?.y ?? 0 } };
  }
  const meta = writeMeta(call, args, readScope('target', args.frame_revision_scope, frameId));
  const scoped = meta.frameRevisionScope ? findFrameInDoc(before, meta.frameRevisionScope)?.frame : undefined;
  call.signal?.throwIfAborted();
  const result = engine.createLayer(
    { pageId, frameId, parentId, layer, index: numberOf(args.index) },
    {
      ...meta,
      baseRevision: meta.baseRevision ?? (scoped ?? before).revision,
      creationIntent: { ...args, page_id: pageId },
    },
  );
  const compileWarnings = holdsPicture(layer) ? [PICTURE_WARNING] : [];
  const { doc, fields } = await confirmWrite(server, call, engine, { before, result, compileWarnings });
  const created = result.data.layer;
  return okJson({
    canvas_id: doc.id,
    canvas_name: doc.name,
    frame_id: frameId,
    layer_id: created.id,
    layer_name: created.name,
    ...fields,
    layer: created,
    replayed: result.replayed,
  });
};

function holdsPicture(layer: LayerNode): boolean {
  return layer.kind === 'image' || (layer.kind === 'frame' && layer.children.some(holdsPicture));
}

/** A place means that the layer lies freely there, and that its container counts it from its own corner. */
function freelyPlaced(layer: LayerNode, isPageRoot: boolean): LayerNode {
  const { style = {} } = layer;
  const named = layer.kind === 'frame' ? layer.children.map((child) => freelyPlaced(child, false)) : [];
  const holdsPlaced = named.some((child) => child.style?.position === 'absolute');
  const isPlaced = !isPageRoot && [style.x, style.y, style.left, style.top].some((side) => side !== undefined);
  const position = style.position ?? (isPlaced ? 'absolute' : holdsPlaced ? 'relative' : undefined);
  const placed = position === undefined ? layer : { ...layer, style: { ...style, position } };
  return placed.kind === 'frame' ? { ...placed, children: named } : placed;
}

/** Texts are paragraphs and headings, which a browser moves away from where they were put. */
function withoutMargins(layer: LayerNode): LayerNode {
  if (layer.kind === 'frame') return { ...layer, children: layer.children.map(withoutMargins) };
  const { style = {} } = layer;
  if (layer.kind !== 'text' || Object.keys(style).some((field) => field.startsWith('margin'))) return layer;
  return { ...layer, style: { ...style, margin: '0' } };
}
