import { CanvasError } from '../document/canvas-error';
import { type Fields, isRecord } from '../document/fields';
import { sketches, variants } from '../tools/alternatives';
import type { CanvasToolName } from '../tools/arguments/shared-schemas';
import { isCanvasTool } from '../tools/arguments/shared-schemas';
import { canvasContext, listCanvases } from '../tools/canvas-context';
import { capture } from '../tools/capture';
import { deleteLayers, duplicateFrame, editLayers } from '../tools/change-layers';
import { createFrame } from '../tools/create-frame';
import { createLayer } from '../tools/create-layer';
import { getTree } from '../tools/get-tree';
import { preference } from '../tools/preference';
import { references } from '../tools/references';
import { suggestImprovements } from '../tools/suggestions';
import { team } from '../tools/team';
import type { CanvasTool } from '../tools/tool';
import { type CanvasToolResult, errJson } from '../tools/tool-result';
import { writeSections } from '../tools/write-sections';
import type { CanvasCall } from './calls';
import type { CanvasMcpServer } from './canvas-server';

const TOOLS: Readonly<Record<CanvasToolName, CanvasTool>> = {
  canvas_list: listCanvases,
  canvas_preference: preference,
  canvas_team: team,
  canvas_context: canvasContext,
  canvas_get_tree: getTree,
  canvas_create_frame: createFrame,
  canvas_create_layer: createLayer,
  canvas_write_sections: writeSections,
  canvas_sketches: sketches,
  canvas_variants: variants,
  canvas_edit_layers: editLayers,
  canvas_duplicate_frame: duplicateFrame,
  canvas_delete_layers: deleteLayers,
  canvas_references: references,
  canvas_capture: capture,
  canvas_suggest_improvements: suggestImprovements,
};

/** Runs one call. It never fails: whatever goes wrong is an answer that the agent can act on. */
export async function executeTool(
  server: CanvasMcpServer,
  { tool, ...call }: Omit<CanvasCall, 'tool'> & { tool: unknown },
  args: unknown,
): Promise<CanvasToolResult> {
  if (!isCanvasTool(tool)) return errJson('UNKNOWN_TOOL', `Unknown Canvas tool "${String(tool)}".`);
  if (!isRecord(args)) return errJson('INVALID_INPUT', 'Tool arguments must be a JSON object.');
  try {
    return await TOOLS[tool](server, { ...call, tool }, args);
  } catch (error) {
    const { code, message, details } = failureOf(error);
    if (tool === 'canvas_write_sections') server.announcements.writeSettled({ ...call, tool }, args, code);
    return errJson(code, message, code === 'REVISION_CONFLICT' ? withReread(args, details) : details);
  }
}

function failureOf(error: unknown): Pick<CanvasError, 'code' | 'message' | 'details'> {
  if (error instanceof CanvasError) return error;
  return { code: 'INTERNAL_ERROR', message: error instanceof Error ? error.message : 'Canvas operation failed.' };
}

/**
 * Whoever wrote to an old state has to look at what the write was for, with its texts. A variant names its own, and
 * words of others are named one by one: of a large frame the tree would leave them out.
 */
function withReread({ canvas_id, frame_id: target, patches, sections, ids }: Fields, details: Fields = {}): Fields {
  const namesTexts = isRecord(details.reread) && details.reread.layer_ids !== undefined;
  if (details.target_id !== undefined || namesTexts) return details;
  if (Array.isArray(sections) && sections.length > 0)
    return { ...details, reread: { tool: 'canvas_get_tree', canvas_id, frame_id: target } };
  const targets: unknown = Array.isArray(patches) ? patches.map((patch) => isRecord(patch) && patch.layer_id) : ids;
  if (!Array.isArray(targets)) return details;
  const layer_ids = targets.filter((id) => typeof id === 'string');
  const frame_id = details.scope === 'frame' ? details.frameId : undefined;
  return { ...details, reread: { tool: 'canvas_get_tree', canvas_id, layer_ids, frame_id } };
}
