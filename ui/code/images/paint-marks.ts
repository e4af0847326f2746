import { base64ToBytes } from '@varnok/shell/lib/base64';
import { isFreehandKind, type MarkItem, markPointToPixels, markStyle } from './marks-record';

export type MarkCanvas = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;
type Pixel = [x: number, y: number];

/** What a picture for the agent shows where there is neither picture nor mark. */
export const NEUTRAL_FILL = '#e8e8e8';

/** Half the angle of an arrow's head, in radians. */
const BARB = 0.5;

/** A canvas for one picture; fails where the browser has none left to give. */
export function newCanvas(
  width: number,
  height: number,
  willReadFrequently = false,
): OffscreenCanvasRenderingContext2D {
  const canvas = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently });
  if (!canvas) throw new Error('Could not prepare the marked image.');
  return canvas;
}

/** The caller's transform maps the picture's own pixels, `width` by `height`, onto the canvas. */
export function drawImageMarks(canvas: MarkCanvas, items: readonly MarkItem[], width: number, height: number) {
  for (const item of items) drawImageMark(canvas, item, width, height);
}

/** Zones paint nothing. */
export function drawImageMark(canvas: MarkCanvas, item: MarkItem, width: number, height: number) {
  const { kind, pressure } = item;
  if (kind === 'rectangle' || kind === 'lasso') return;
  const { color, width: thickness, opacity, solid, smoothing = 0 } = markStyle(item, width, height);
  canvas.save();
  canvas.globalAlpha = opacity;
  canvas.globalCompositeOperation = kind === 'erase' ? 'destination-out' : 'source-over';
  canvas.lineCap = 'round';
  canvas.lineJoin = 'round';
  canvas.lineWidth = thickness;
  canvas.strokeStyle = color;
  canvas.fillStyle = color;
  if (kind === 'fill') {
    canvas.imageSmoothingEnabled = false;
    canvas.drawImage(fillMaskCanvas(item, color), 0, 0, width, height);
  } else {
    const points = item.points.map((point) => markPointToPixels(point, width, height));
    if (isFreehandKind(kind)) strokePath(canvas, points, thickness, smoothing, pressure);
    else {
      const shape = shapePath(kind, points, thickness);
      // In one go, so that parts that overlap are no darker than the rest.
      if (solid && (kind === 'box' || kind === 'ellipse')) canvas.fill(shape);
      else canvas.stroke(shape);
    }
  }
  canvas.restore();
}

function shapePath(kind: 'line' | 'arrow' | 'box' | 'ellipse', points: readonly Pixel[], thickness: number): Path2D {
  const path = new Path2D();
  const [[x0, y0], [x1, y1]] = points as [Pixel, Pixel];
  const dx = x1 - x0;
  const dy = y1 - y0;
  if (kind === 'box') path.rect(x0, y0, dx, dy);
  else if (kind === 'ellipse') {
    path.ellipse(x0 + dx / 2, y0 + dy / 2, Math.abs(dx) / 2, Math.abs(dy) / 2, 0, 0, 2 * Math.PI);
  } else {
    path.moveTo(x0, y0);
    path.lineTo(x1, y1);
  }
  if (kind === 'arrow') {
    const angle = Math.atan2(dy, dx);
    const length = arrowHeadLength(Math.hypot(dx, dy), thickness);
    path.moveTo(x1 - length * Math.cos(angle - BARB), y1 - length * Math.sin(angle - BARB));
    path.lineTo(x1, y1);
    path.lineTo(x1 - length * Math.cos(angle + BARB), y1 - length * Math.sin(angle + BARB));
  }
  return path;
}

/** A short arrow is not all head. */
export function arrowHeadLength(shaft: number, thickness: number): number {
  return Math.min(0.42 * shaft, Math.max(10, 3.1 * thickness));
}

/** One freehand stroke in the canvas's present colour, opacity and way of compositing. */
function strokePath(
  canvas: MarkCanvas,
  points: readonly Pixel[],
  width: number,
  smoothing: number,
  pressure?: readonly number[],
) {
  const smooth = smoothing > 0 && points.length > 2 ? smoothed(points, smoothing / 2) : points;
  if (pressure || smooth.length === 1) {
    canvas.fill(pressurePath(smooth, (at) => (width * (0.25 + 0.75 * (pressure?.[at] ?? 1))) / 2));
  } else canvas.stroke(evenPath(smooth, smoothing / 2));
}

/** Inner points move this far toward the middle of their neighbours. */
function smoothed(points: readonly Pixel[], share: number): Pixel[] {
  return points.map(([x, y], at): Pixel => {
    const before = points[at - 1];
    const after = points[at + 1];
    if (!before || !after) return [x, y];
    return [x + ((before[0] + after[0]) / 2 - x) * share, y + ((before[1] + after[1]) / 2 - y) * share];
  });
}

function evenPath(points: readonly Pixel[], share: number): Path2D {
  const path = new Path2D();
  points.forEach(([x, y], at) => {
    const next = points[at + 1];
    if (at === 0) path.moveTo(x, y);
    else if (!next || share === 0) path.lineTo(x, y);
    else path.quadraticCurveTo(x, y, x + (next[0] - x) * share, y + (next[1] - y) * share);
  });
  return path;
}

/** A disc around each point, joined to the one before. All turn the same way, so that the whole fills as one shape. */
function pressurePath(points: readonly Pixel[], radiusAt: (at: number) => number): Path2D {
  const path = new Path2D();
  points.forEach(([x, y], at) => {
    const radius = radiusAt(at);
    path.moveTo(x + radius, y);
    path.arc(x, y, radius, 0, 2 * Math.PI);
    const [fromX, fromY] = points[at - 1] ?? [x, y];
    const length = Math.hypot(x - fromX, y - fromY);
    if (length === 0) return;
    const nx = -(y - fromY) / length;
    const ny = (x - fromX) / length;
    const from = radiusAt(at - 1);
    // Filling closes it; closePath would measure the whole path each time.
    path.moveTo(fromX - nx * from, fromY - ny * from);
    path.lineTo(x - nx * radius, y - ny * radius);
    path.lineTo(x + nx * radius, y + ny * radius);
    path.lineTo(fromX + nx * from, fromY + ny * from);
  });
  return path;
}

/** Items are replaced, never changed, so what was drawn for one stays right. */
const fillMaskCache = new WeakMap<MarkItem, OffscreenCanvas>();

/** The filled pixels in full colour, all others transparent. */
function fillMaskCanvas(item: MarkItem, color: string): OffscreenCanvas {
  const known = fillMaskCache.get(item);
  if (known) return known;
  const { width, height, bits } = item.mask ?? { width: 1, height: 1, bits: '' };
  const bytes = base64ToBytes(bits);
  const canvas = newCanvas(width, height);
  const pixels = canvas.createImageData(width, height);
  const [full = 0] = new Uint32Array(Uint8Array.from([1, 3, 5].map(hexPair(color)).concat(255)).buffer);
  const whole = new Uint32Array(pixels.data.buffer);
  for (let at = 0; at < whole.length; at += 1) {
    if (((bytes[at >> 3] ?? 0) & (1 << (at & 7))) !== 0) whole[at] = full;
  }
  canvas.putImageData(pixels, 0, 0);
  fillMaskCache.set(item, canvas.canvas);
  return canvas.canvas;
}

const hexPair = (color: string) => (at: number) => Number.parseInt(color.slice(at, at + 2), 16);

/** Behind what is drawn. */
export function paintNeutralBackdrop(canvas: MarkCanvas) {
  canvas.save();
  canvas.resetTransform();
  canvas.globalAlpha = 1;
  canvas.globalCompositeOperation = 'destination-over';
  canvas.fillStyle = NEUTRAL_FILL;
  canvas.fillRect(0, 0, canvas.canvas.width, canvas.canvas.height);
  canvas.restore();
}
