/*
 * Works out which area a click fills and packs it into a single mark with a bit mask. The work is
 * done on a grid no larger than `MAX_MASK_SIDE`: the source is painted onto it, and the area
 * becomes one byte for each pixel. A zone is filled whole, while the other sources spread from the
 * clicked point over similar pixels. At the end the bytes are packed into bits, and the bounds are
 * given in mark units, independent of the grid.
 */
import { bytesToBase64 } from '@varnok/shell/lib/base64';
import {
  type ImageSize,
  MARK_UNITS,
  MAX_MASK_SIDE,
  type MarkItem,
  type MarkPoint,
  type MarkStyle,
  zonePath,
} from './marks-record';
import { drawImageMarks, newCanvas } from './paint-marks';

interface FloodFill {
  image: HTMLImageElement;
  marks: readonly MarkItem[];
  /** Where the user clicked. */
  point: MarkPoint;
  style: MarkStyle;
  /** How far a channel may differ from the clicked one, 0 to 255. */
  tolerance: number;
  /** What bounds the area: the drawing, the drawing on the picture, or a zone. */
  source: 'drawing' | 'image' | 'selection';
  /**
   * Needed for the source 'selection'; without it there is no fill.
   */
  selection?: MarkItem;
}

/** Nothing when there is no area to fill, or no picture yet. */
export function floodFillMask({
  image,
  marks,
  point,
  style,
  tolerance,
  source,
  selection,
}: FloodFill): MarkItem | undefined {
  const natural = { width: image.naturalWidth, height: image.naturalHeight };
  // An image that has not loaded has a size of 0, which would also make the scale below
  // meaningless.
  if (natural.width === 0 || natural.height === 0) return undefined;
  const size = maskSize(natural);
  const pixels =
    source === 'selection'
      ? selection && zonePixels(selection, size)
      : referencePixels(marks, natural, size, source === 'image' ? image : undefined);
  if (!pixels) return undefined;
  // For a zone neither the clicked point nor the tolerance matters.
  const mask = source === 'selection' ? opaqueArea(pixels) : connectedArea(pixels, seedPixel(point, size), tolerance);
  return fillItem(mask, size, style);
}

function maskSize({ width, height }: ImageSize): ImageSize {
  // A picture twice as wide as the limit is halved; a small one is not enlarged. The minimum of 1
  // keeps a very thin picture from rounding to nothing.
  const scale = Math.min(1, MAX_MASK_SIDE / Math.max(width, height));
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

function zonePixels(zone: MarkItem, { width, height }: ImageSize): ImageData {
  const canvas = newCanvas(width, height, true);
  canvas.scale(width / MARK_UNITS, height / MARK_UNITS);
  // Only the opacity is read later, so the colour does not matter. With 'evenodd' an area enclosed
  // twice stays empty.
  canvas.fill(new Path2D(zonePath(zone)), 'evenodd');
  return canvas.getImageData(0, 0, width, height);
}

/** An eraser removes drawing, never the picture: the drawing is painted apart and then laid over it. */
function referencePixels(
  marks: readonly MarkItem[],
  natural: ImageSize,
  { width, height }: ImageSize,
  image: HTMLImageElement | undefined,
): ImageData {
  const drawing = newCanvas(width, height, true);
  drawing.scale(width / natural.width, height / natural.height);
  drawImageMarks(drawing, marks, natural.width, natural.height);
  if (image) {
    drawing.resetTransform();
    // Puts the picture beneath the drawing already there. The scale is reset first because the
    // copy already has the grid's size.
    drawing.globalCompositeOperation = 'destination-over';
    drawing.drawImage(smallCopy(image, { width, height }), 0, 0);
  }
  return drawing.getImageData(0, 0, width, height);
}

/** Scaling a large photo costs far more than filling, and one picture is filled many times. */
const smallCopies = new WeakMap<HTMLImageElement, OffscreenCanvas>();

function smallCopy(image: HTMLImageElement, { width, height }: ImageSize): OffscreenCanvas {
  // The weak map lets a copy go together with its image.
  const known = smallCopies.get(image);
  if (known) return known;
  const canvas = newCanvas(width, height, true);
  canvas.drawImage(image, 0, 0, width, height);
  smallCopies.set(image, canvas.canvas);
  return canvas.canvas;
}

/**
 * Pixels are numbered row by row: on a grid of 200 by 100, the middle is 50 * 200 + 100 = 10100. A
 * point on the right or bottom edge would land one past the end, hence the limits.
 */
function seedPixel([x, y]: MarkPoint, { width, height }: ImageSize): number {
  const column = Math.min(width - 1, Math.floor((x * width) / MARK_UNITS));
  const row = Math.min(height - 1, Math.floor((y * height) / MARK_UNITS));
  return row * width + column;
}

/** One byte for each pixel. */
function opaqueArea({ data }: ImageData): Uint8Array {
  return Uint8Array.from({ length: data.length / 4 }, (_, at) => ((data[4 * at + 3] ?? 0) >= 128 ? 1 : 0));
}

/** Spreads from the seed to the four neighbours of each pixel that is like the seed. */
function connectedArea(
  { data, width, height }: Pick<ImageData, 'data' | 'width' | 'height'>,
  seed: number,
  tolerance: number,
): Uint8Array {
  const area = new Uint8Array(width * height);
  // A pixel is marked before it is queued and so enters only once; one place for each pixel is
  // enough.
  const queue = new Int32Array(width * height);
  // Pixels are compared with the seed and not with their neighbour, so a soft gradient cannot lead
  // the fill further and further away. With a tolerance of 24, a red of 100 accepts 76 to 124.
  const [red = 0, green = 0, blue = 0, alpha = 0] = data.subarray(4 * seed, 4 * seed + 4);
  const differs = (at: number, than: number) => Math.abs((data[at] ?? 0) - than) > tolerance;
  const isLikeSeed = (pixel: number) => {
    const at = 4 * pixel;
    if (differs(at + 3, alpha)) return false;
    // What is transparent has no colour.
    if (alpha === 0 || data[at + 3] === 0) return true;
    return !differs(at, red) && !differs(at + 1, green) && !differs(at + 2, blue);
  };
  let waiting = 0;
  const visit = (pixel: number) => {
    if (area[pixel] !== 0 || !isLikeSeed(pixel)) return;
    area[pixel] = 1;
    queue[waiting] = pixel;
    waiting += 1;
  };
  visit(seed);
  // `waiting` grows while this runs; the loop ends when no queued pixel is left. A queue avoids
  // the deep recursion a large area would cause.
  for (let next = 0; next < waiting; next += 1) {
    const pixel = queue[next] ?? 0;
    const column = pixel % width;
    // Without the column checks the fill would leak around the sides: on a grid 10 wide, pixel 20
    // starts a row, and 19 is the end of the row above.
    if (column > 0) visit(pixel - 1);
    if (column < width - 1) visit(pixel + 1);
    if (pixel >= width) visit(pixel - width);
    if (pixel < width * (height - 1)) visit(pixel + width);
  }
  return area;
}

function fillItem(area: Uint8Array, { width, height }: ImageSize, style: MarkStyle): MarkItem | undefined {
  const bytes = new Uint8Array(Math.ceil(area.length / 8));
  let left = width;
  let top = height;
  let right = -1;
  let bottom = -1;
  for (let at = 0; at < area.length; at += 1) {
    if (area[at] === 0) continue;
    // Eight pixels share a byte, lowest bit first, and rows follow without padding. Pixel 10 is
    // bit 2 of byte 1.
    bytes[at >> 3] = (bytes[at >> 3] ?? 0) | (1 << (at & 7));
    const column = at % width;
    const row = (at - column) / width;
    left = Math.min(left, column);
    right = Math.max(right, column);
    top = Math.min(top, row);
    bottom = Math.max(bottom, row);
  }
  // `right` is still -1 when no pixel was set.
  if (right < 0) return undefined;
  // The far bounds use the pixel's outer edge, hence the `+ 1` below: pixel 0 on a grid 4 wide
  // reaches from 0 to a quarter of `MARK_UNITS`.
  const units = (pixel: number, side: number) => Math.round((pixel * MARK_UNITS) / side);
  return {
    kind: 'fill',
    points: [
      [units(left, width), units(top, height)],
      [units(right + 1, width), units(bottom + 1, height)],
    ],
    style,
    mask: { width, height, bits: bytesToBase64(bytes) },
  };
}
