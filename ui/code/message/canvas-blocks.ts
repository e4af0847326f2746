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

/**
 * Pins every canvas of a message to what it shows at this moment. Without any,
 * the canvas open beside the conversation is added, since the words likely mean it.
 */
export async function injectCanvasBlocks(
  value: ComposerValue,
  canvasAtSend: string | undefined,
  capture: CaptureCanvas,
): Promise<ComposerValue> {
  const segments = valueToSegments(value);
  if (!value.blocks.some(({ kind }) => kind === 'canvas')) {
    if (!canvasAtSend) return value;
    const reference = await capture(canvasAtSend);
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
