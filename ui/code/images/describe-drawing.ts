import { isZoneMark, type MarkItem, markPointToPixels, markStyle } from './marks-record';
import { drawImageMark, newCanvas } from './paint-marks';

const MAX_LINES = 30;
/** Pixels of the longer side at which is looked for what can be seen of a mark. */
const TEST_SIDE = 256;

interface SeenItem {
  item: MarkItem;
  /** Partly covered or erased. */
  partial: boolean;
}

/** A drawing in words for the agent, without what no longer shows. */
export function describeDrawing(items: readonly MarkItem[], width: number, height: number): string[] {
  const shapes: string[] = [];
  const strokes = new Map<string, number>();
  for (const { item, partial } of seenItems(
    items.filter((each) => !isZoneMark(each)),
    width,
    height,
  )) {
    const { color, opacity, width: thickness } = markStyle(item, width, height);
    const look = `${color.toUpperCase()}, ${Math.round(opacity * 100)}% opacity`;
    const size = `${Number(thickness.toFixed(2))} px`;
    if (item.kind === 'ink') {
      const pen = item.pressure ? ' nominal, pressure-sensitive' : '';
      const stroke = `${look}, ${size}${pen}${partial ? ', partially obscured or erased' : ''}`;
      strokes.set(stroke, (strokes.get(stroke) ?? 0) + 1);
      continue;
    }
    const name = `${item.kind === 'box' ? 'rectangle' : item.kind}${partial ? ' (partially obscured or erased)' : ''}`;
    const surface = isFilled(item) ? 'filled' : `${size} stroke`;
    shapes.push(`${name}: ${look}, ${surface}, ${geometry(item, partial, width, height)}.`);
  }
  const lines = [...shapes, ...Array.from(strokes, ([stroke, count]) => `Brush (${count}): ${stroke}.`)];
  if (lines.length <= MAX_LINES) return lines;
  return [...lines.slice(0, MAX_LINES), 'Additional drawing details are visible in the layer.'];
}

function isFilled({ kind, style }: MarkItem): boolean {
  return kind === 'fill' || ((kind === 'box' || kind === 'ellipse') && style?.solid === true);
}

function geometry({ kind, points }: MarkItem, partial: boolean, width: number, height: number): string {
  const [from, to] = points.map((point) => `(${markPointToPixels(point, width, height).map(Math.round).join(', ')})`);
  return kind === 'arrow' && !partial ? `tail ${from}, tip ${to}` : `source geometry ${from} to ${to}`;
}

/** From the topmost down: each mark is painted alone, then what lies over it is taken away. */
function seenItems(items: readonly MarkItem[], width: number, height: number): SeenItem[] {
  const scale = Math.min(1, TEST_SIDE / Math.max(width, height));
  const small = { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
  const [test, cover] = [0, 1].map(() => {
    const canvas = newCanvas(small.width, small.height, true);
    canvas.scale(small.width / width, small.height / height);
    return canvas;
  }) as [OffscreenCanvasRenderingContext2D, OffscreenCanvasRenderingContext2D];
  const alphas = () => test.getImageData(0, 0, small.width, small.height).data.filter((_, at) => at % 4 === 3);

  const seen: SeenItem[] = [];
  for (const item of items.toReversed()) {
    if (item.kind !== 'erase') {
      test.clearRect(0, 0, width, height);
      drawImageMark(test, item, width, height);
      const whole = alphas();
      test.save();
      test.resetTransform();
      test.globalCompositeOperation = 'destination-out';
      test.drawImage(cover.canvas, 0, 0);
      test.restore();
      const left = alphas();
      const isTooSmall = whole.every((alpha) => alpha === 0);
      if (isTooSmall || left.some((alpha) => alpha > 0)) {
        seen.push({ item, partial: whole.some((alpha, at) => alpha - (left[at] ?? 0) > 1) });
      }
    }
    // An eraser hides what lies under it as ink would.
    drawImageMark(cover, item.kind === 'erase' ? { ...item, kind: 'ink' } : item, width, height);
  }
  return seen.toReversed();
}
