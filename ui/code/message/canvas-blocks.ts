import type { CanvasReference } from '@varnok/canvas-core/interface';
import type { CanvasSelection } from '@varnok/shell/lib/window-events';
import { type CanvasMention, GROUPED_LAYERS, isLayerId, linkText, MAX_CANVAS_LABEL } from './composer-tokens';
import { type ComposerSegment, type ComposerValue, segmentsToValue, valueToSegments } from './composer-value';

interface CanvasBlock {
  kind: 'canvas';
  canvas: CanvasMention;
}

/** A few layers are named one by one, many as a group, none means the whole canvas. */
export function canvasSelectionBlocks({ canvasId, canvasName: name, ids, labels }: CanvasSelection): CanvasBlock[] {
  const canvasName = linkText(name, MAX_CANVAS_LABEL) || 'Canvas';
  const layers = ids.flatMap((id, at) => (isLayerId(id) ? [{ id, label: labels[at] ?? '' }] : []));
  const block = (layerIds: string[], label: string, grouped?: true): CanvasBlock => ({
    kind: 'canvas',
    canvas: { canvasId, canvasName, layerIds, label, ...(grouped && { grouped }) },
  });

  if (layers.length === 0) return [block([], canvasName)];
  if (layers.length < GROUPED_LAYERS) {
    return layers.map(({ id, label }) => block([id], linkText(label, MAX_CANVAS_LABEL) || id));
  }
  const count = ` › ${layers.length} layers`;
  const label = linkText(canvasName, MAX_CANVAS_LABEL - count.length) + count;
  return [
    block(
      layers.map(({ id }) => id),
      label,
      true,
    ),
  ];
}

/** Asks the shell which page and revision a canvas shows now, and which layers are selected. */
type CaptureCanvas = (canvasId: string, layerIds?: string[]) => Promise<CanvasReference>;

interface ShownCanvas {
  /** In front of the side panel. */
  canvasId: string | undefined;
  /** It lies over the workspace. */
  isExpanded: boolean;
}

/**
 * Pins every canvas of a message to what it shows at this moment. Without any, an expanded
 * canvas is added, since the words likely mean it, and one beside the conversation when
 * something is selected there: "this" would mean whatever is selected when the agent looks.
 */
export async function injectCanvasBlocks(
  value: ComposerValue,
  { canvasId, isExpanded }: ShownCanvas,
  capture: CaptureCanvas,
): Promise<ComposerValue> {
  const segments = valueToSegments(value);
  if (!value.blocks.some(({ kind }) => kind === 'canvas')) {
    if (!canvasId) return value;
    const reference = await capture(canvasId).catch((problem: unknown) => {
      // Most words beside a canvas are about something else, and go out without it.
      if (isExpanded) throw problem;
    });
    if (!reference || (!isExpanded && reference.layerIds.length === 0)) return value;
    const canvas: CanvasMention = { ...reference, label: 'Canvas' };
    return segmentsToValue([
      ...segments,
      { kind: 'text', text: ' ' },
      { kind: 'block', block: { kind: 'canvas', canvas } },
    ]);
  }
  return segmentsToValue(
    await Promise.all(
      segments.map(async (segment): Promise<ComposerSegment> => {
        if (segment.kind === 'text' || segment.block.kind !== 'canvas') return segment;
        const { canvas } = segment.block;
        const reference = await capture(canvas.canvasId, canvas.layerIds.length > 0 ? canvas.layerIds : undefined);
        return { kind: 'block', block: { kind: 'canvas', canvas: { ...canvas, ...reference } } };
      }),
    ),
  );
}
