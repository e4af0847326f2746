import { summarizeAgentRenderWarnings } from '../audit/warning-texts';
import { invalidInput } from '../design/checked-arguments';
import { CANVAS_TASKS } from '../design/task-guides';
import { HIDDEN_TARGET, resolveCaptureTarget, withVisibleTarget } from '../design/visual-references';
import { getCanvasVisualReview } from '../design/visual-review';
import { type CanvasTool, canvasIdOf } from './tool';
import { okJson } from './tool-result';
import { numberOf, trimmed } from './write-rules';

const DEFAULT_SCALE = 2;
const MAX_PADDING = 512;

export const capture: CanvasTool = async (server, call, args) => {
  const { projectDir } = call;
  const canvasId = canvasIdOf(args);
  const task = CANVAS_TASKS.find((known) => known === args.task);
  if (args.task !== undefined && !task) throw invalidInput('Unknown capture task.');
  const engine = await server.getEngine(projectDir, canvasId);
  const doc = engine.snapshot();
  const targetId = trimmed(args.target_id) ?? trimmed(args.layer_id) ?? trimmed(args.frame_id);
  const shown = targetId ? withVisibleTarget(doc, targetId) : { doc, wasHidden: false };
  const { page, frame, targetLayer: layer } = targetId ? resolveCaptureTarget(shown.doc, targetId) : {};
  const take = server.captureFrame();
  const padding = Number.isFinite(args.padding)
    ? Math.min(MAX_PADDING, Math.max(0, Math.round(Number(args.padding))))
    : undefined;
  const picture = await take({
    projectDir,
    doc: shown.doc,
    frame,
    targetLayer: layer,
    padding,
    scale: Math.min(3, Math.max(1, numberOf(args.scale) ?? DEFAULT_SCALE)),
  });
  const { revision } = doc;
  const isUnexpected = args.expected_revision !== undefined && args.expected_revision !== revision;
  const stale = engine.revision !== revision || isUnexpected;
  if (!stale && targetId) server.announcements.presence(call, doc, 'inspect', [targetId]);
  const variant = (frame ?? layer)?.variant;
  const isLoose = page?.layers?.some(({ id }) => id === layer?.id);
  const data = {
    canvas_id: canvasId,
    canvas_name: doc.name,
    frame_id: frame?.id ?? null,
    frame_name: (frame ?? layer)?.name ?? null,
    layer_id: layer?.id ?? null,
    layer_name: layer?.name ?? null,
    revision,
    current_revision: engine.revision,
    stale,
    visual_review: getCanvasVisualReview({
      task,
      stale,
      detail: layer !== undefined && !variant && !isLoose,
      variant: variant !== undefined,
      direction: variant?.direction ?? frame?.direction,
    }),
    padding: layer && padding,
    width: picture.width,
    height: picture.height,
    scale: picture.scale,
    warnings: [...(shown.wasHidden ? [HIDDEN_TARGET] : []), ...summarizeAgentRenderWarnings(picture.warnings)],
  };
  return okJson(data, [{ type: 'image', mimeType: 'image/png', data: picture.pngBase64 }]);
};
