import { invalidInput } from '../design/checked-arguments';
import { readScope } from '../design/contract-checks';
import { pageGeometry } from '../design/page-placement';
import { checkVariantEdit } from '../design/variant-targets';
import { isRecord } from '../document/fields';
import { findFrameInDoc, findItemInDoc, isFrameLocation } from '../document/find-layer';
import type { Box, CanvasDocument } from '../document/types';
import type { CanvasMcpServer } from '../mcp/canvas-server';
import { checkOperations } from './arguments/layer-operations';
import { resolveTargetNames } from './arguments/layer-tree';
import { mapRawPatch } from './arguments/patches';
import { checkCss, cssOfPatch } from './checked-css';
import { confirmWrite } from './confirm-write';
import { placedOnPage } from './onto-page';
import { type CanvasTool, canvasIdOf } from './tool';
import { okJson } from './tool-result';
import { numberOf, textArgument, trimmed, writeMeta } from './write-rules';

export const editLayers: CanvasTool = async (server, call, args) => {
  const missing = 'canvas_id and patches[] are required.';
  const canvas_id = canvasIdOf(args, missing);
  if (!Array.isArray(args.patches)) throw invalidInput(missing);
  const engine = await server.getEngine(call.projectDir, canvas_id);
  const start = engine.snapshot();
  const mapped = args.patches.map((patch) =>
    mapRawPatch(patch, (id) => {
      const item = findItemInDoc(start, id);
      if (!item) return undefined;
      checkOperations(isFrameLocation(item) ? item.frame : item.layer, isRecord(patch) ? patch : {});
      return isFrameLocation(item) ? { kind: 'frame', style: item.frame.style, isScreen: true } : item.layer;
    }),
  );
  const scope = readScope('target', args.frame_revision_scope);
  const meta = writeMeta(call, args, scope, server.sights.known(engine, call, scope.frameRevisionScope));
  await checkCss(server, mapped.flatMap(cssOfPatch));
  const before = engine.snapshot();
  checkVariantEdit(before, args, mapped);
  const patches = await placedOnPage(server, call, engine, before, mapped);
  call.signal?.throwIfAborted();
  // A repeated call is the same request, wherever its layers would be placed now.
  const result = engine.editLayers(patches, { ...meta, creationIntent: { patches: args.patches } });
  const { doc, fields } = await confirmWrite(server, call, engine, { before, result });
  const { updatedIds } = result.data;
  return okJson({
    canvas_id,
    canvas_name: doc.name,
    ...fields,
    frame_revision: result.frameRevision,
    updated_ids: updatedIds,
    target_names: resolveTargetNames(doc, updatedIds),
    replayed: result.replayed,
  });
};

export const duplicateFrame: CanvasTool = async (server, call, args) => {
  const missing = 'canvas_id and frame_id are required.';
  const canvas_id = canvasIdOf(args, missing);
  const { frame_id: frameId } = args;
  if (typeof frameId !== 'string') throw invalidInput(missing);
  const engine = await server.getEngine(call.projectDir, canvas_id);
  const before = engine.snapshot();
  const [offsetX, offsetY] = [numberOf(args.offset_x), numberOf(args.offset_y)];
  const isPlaced = offsetX !== undefined || offsetY !== undefined;
  const measured = isPlaced ? undefined : await looseBoxes(server, call.projectDir, before, frameId);
  const copy = { frameId, name: textArgument(args.name), offsetX, offsetY, measured };
  call.signal?.throwIfAborted();
  const result = engine.duplicateFrame(copy, writeMeta(call, args));
  const { fields } = await confirmWrite(server, call, engine, { before, result });
  const { frame } = result.data;
  return okJson({ canvas_id, frame_id: frame.id, ...fields, frame, replayed: result.replayed });
};

async function looseBoxes(
  server: CanvasMcpServer,
  projectDir: string,
  doc: CanvasDocument,
  frameId: string,
): Promise<ReadonlyMap<string, Box> | undefined> {
  const page = findFrameInDoc(doc, frameId)?.page;
  if (!page?.layers?.length) return undefined;
  const geometry = await pageGeometry(server.runtime, projectDir, doc, page);
  return new Map(
    page.layers.flatMap((layer): [string, Box][] => {
      const { x, y, width, height } = geometry.box(layer);
      return width === null || height === null ? [] : [[layer.id, { x, y, width, height }]];
    }),
  );
}

export const deleteLayers: CanvasTool = async (server, call, args) => {
  const missing = 'canvas_id and ids[] are required.';
  const canvas_id = canvasIdOf(args, missing);
  if (!Array.isArray(args.ids)) throw invalidInput(missing);
  const ids = args.ids.filter((id): id is string => trimmed(id) !== undefined);
  if (ids.length === 0) throw invalidInput('ids must contain at least one ID.');
  const engine = await server.getEngine(call.projectDir, canvas_id);
  const scope = readScope('target', args.frame_revision_scope);
  const meta = writeMeta(call, args, scope, server.sights.known(engine, call, scope.frameRevisionScope));
  const before = engine.snapshot();
  call.signal?.throwIfAborted();
  const result = engine.deleteLayers(ids, meta);
  const { fields } = await confirmWrite(server, call, engine, { before, result });
  return okJson({
    canvas_id,
    canvas_name: before.name,
    ...fields,
    deleted_ids: result.data.deletedIds,
    deleted_names: resolveTargetNames(before, ids),
    replayed: result.replayed,
  });
};
