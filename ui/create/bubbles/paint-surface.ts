import { type BulgingShape, bubbleOutline, roundedRectBoundaryPoint } from '../scene/bubble-shape';

/** Room around the shape in which its rim fades. */
const MARGIN = 25;

export type Picture = ImageBitmap | HTMLCanvasElement;

export interface SurfaceOptions {
  /** Of the stage: the canvas gets as many pixels as will be seen. */
  zoom: number;
  /** From 0, the picture covers the shape, to 1, all of it is seen. */
  fit: number;
  /** Covering the shape, it lies under a curve of glass. */
  isMarble?: boolean;
}

/** Share by which a marble draws the picture together at its rim. */
const DRAWN_IN = 0.2;
/** In which it does so. Without an overlap, a share of the way to the middle, one would see them. */
const RINGS = 8;
const OVERLAP = 0.015;

/** Paints a picture into a bubble, with a soft rim: it sinks into the glass instead of lying on it. */
export function paintBubbleSurface(
  canvas: HTMLCanvasElement,
  picture: Picture,
  shape: BulgingShape,
  { zoom, fit, isMarble = false }: SurfaceOptions,
): void {
  const { width, height } = picture;
  const { halfWidth, halfHeight } = shape;
  const context = canvas.getContext('2d');
  if (!context || !width || !height || Math.min(halfWidth, halfHeight) <= 0) return;
  const ratio = resize(canvas, (halfWidth + MARGIN) * 2, (halfHeight + MARGIN) * 2, zoom);

  const outline = bubbleOutline(shape);
  const feather = Math.min(14, Math.min(halfWidth, halfHeight) * 0.15);
  const scale = pictureScale(picture, shape, feather, fit);
  const curve = isMarble ? 1 - fit : 0;
  // A bulge needs the picture to reach further out.
  const drawnIn = DRAWN_IN * curve * (1 - Math.min(1, shape.strength / 20));
  const draw = (share: number) => {
    const size = scale * share;
    context.drawImage(picture, (-width * size) / 2, (-height * size) / 2, width * size, height * size);
  };
  // The finest costs twice as much, which can't be seen in rings.
  context.imageSmoothingQuality = drawnIn > 0 ? 'medium' : 'high';
  for (const { ring, share } of drawnIn > 0 ? ringsOf(outline, drawnIn) : [{ ring: outline, share: 1 }]) {
    context.save();
    context.clip(ring, 'evenodd');
    draw(share);
    context.restore();
  }
  if (curve > 0) shade(context, shape, curve);

  context.globalCompositeOperation = 'destination-out';
  context.filter = `blur(${(feather / 4) * ratio}px)`;
  context.strokeStyle = '#000';
  context.lineWidth = feather;
  context.stroke(outline);
  context.filter = 'none';

  context.globalCompositeOperation = 'destination-over';
  context.save();
  context.clip(outline);
  // The glass around it takes on its colours: clearly at the rim of a marble, as a glow around a whole picture.
  if (curve > 0) {
    context.globalAlpha = 0.82 * curve;
    draw(1 - drawnIn);
  }
  if (fit > 0) glow(context, picture, shape, fit);
  context.restore();
  context.globalCompositeOperation = 'source-over';
  if (curve > 0) reflect(context, shape, curve);
}

/** From the rim inward, each ring less drawn together than the one around it: in even steps, most of them at the rim. */
function ringsOf(outline: Path2D, drawnIn: number): { ring: Path2D; share: number }[] {
  const reach = (at: number) => (1 + (1 - at / RINGS) ** 0.2) / 2;
  return Array.from({ length: RINGS + 1 }, (_, at) => {
    const ring = new Path2D();
    ring.addPath(outline, new DOMMatrix().scale(reach(at)));
    if (at < RINGS) ring.addPath(outline, new DOMMatrix().scale(reach(at + 1) - OVERLAP));
    return { ring, share: 1 - drawnIn * (1 - at / RINGS) };
  });
}

const reachOf = ({ halfWidth, halfHeight }: BulgingShape) => Math.max(halfWidth, halfHeight);

/** A marble is lit from the upper right. */
function shade(context: CanvasRenderingContext2D, shape: BulgingShape, curve: number): void {
  const reach = reachOf(shape);
  const light = context.createRadialGradient(reach * 0.22, -reach * 0.3, reach * 0.2, 0, 0, reach * 1.02);
  light.addColorStop(0, `rgb(255 255 255 / ${0.12 * curve})`);
  light.addColorStop(0.5, 'rgb(255 255 255 / 0)');
  light.addColorStop(0.72, 'rgb(0 0 0 / 0)');
  light.addColorStop(1, `rgb(0 0 0 / ${0.22 * curve})`);
  context.globalCompositeOperation = 'source-atop';
  context.fillStyle = light;
  context.fillRect(-reach - MARGIN, -reach - MARGIN, 2 * (reach + MARGIN), 2 * (reach + MARGIN));
}

/** The one reflection, on the glass: the picture lies under it. */
function reflect(context: CanvasRenderingContext2D, shape: BulgingShape, curve: number): void {
  const reach = reachOf(shape);
  const glint = context.createLinearGradient(-reach * 0.58, reach * 0.81, reach * 0.58, -reach * 0.81);
  glint.addColorStop(0, `rgb(255 255 255 / ${0.25 * curve})`);
  glint.addColorStop(0.14, 'rgb(255 255 255 / 0)');
  glint.addColorStop(0.8, 'rgb(255 255 255 / 0)');
  glint.addColorStop(1, `rgb(255 255 255 / ${0.6 * curve})`);
  context.strokeStyle = glint;
  context.lineWidth = 1.6;
  context.stroke(bubbleOutline(shape, 5.5));
}

/** Sizes the canvas for what will be seen of it and puts its origin into the middle. Answers pixels for each unit. */
function resize(canvas: HTMLCanvasElement, width: number, height: number, zoom: number): number {
  const ratio = Math.min(2, devicePixelRatio * zoom);
  const pixelWidth = Math.ceil(width * ratio);
  const pixelHeight = Math.ceil(height * ratio);
  if (canvas.width !== pixelWidth) canvas.width = pixelWidth;
  if (canvas.height !== pixelHeight) canvas.height = pixelHeight;
  canvas.style.width = `${width}px`;
  canvas.style.height = `${height}px`;
  const context = canvas.getContext('2d');
  context?.setTransform(ratio, 0, 0, ratio, 0, 0);
  context?.clearRect(0, 0, width, height);
  context?.translate(width / 2, height / 2);
  return ratio;
}

/** Between the size that covers the shape and the one whose corners touch its inside. */
function pictureScale({ width, height }: Picture, shape: BulgingShape, feather: number, fit: number): number {
  const { halfWidth, halfHeight, cornerRadius } = shape;
  const cover = Math.max(((halfWidth + 20) * 2) / width, ((halfHeight + 20) * 2) / height);
  if (fit === 0) return cover;
  const inset = Math.min(Math.min(halfWidth, halfHeight) * 0.5, 1.5 + feather * 1.5);
  const inner = {
    halfWidth: halfWidth - inset,
    halfHeight: halfHeight - inset,
    cornerRadius: Math.max(0, cornerRadius - inset),
  };
  const whole = (2 / width) * roundedRectBoundaryPoint(inner, Math.atan2(height, width)).x;
  return cover + (whole - cover) * fit;
}

const soft = document.createElement('canvas');
soft.width = 12;
soft.height = 8;

/** The colours of a whole picture in the glass around it. A dozen pixels, enlarged, are soft without a blur. */
function glow(context: CanvasRenderingContext2D, picture: Picture, shape: BulgingShape, fit: number): void {
  const { halfWidth, halfHeight } = shape;
  const colors = soft.getContext('2d');
  if (colors) colors.imageSmoothingQuality = 'high';
  // All bubbles share it, and a picture may be transparent.
  colors?.clearRect(0, 0, soft.width, soft.height);
  colors?.drawImage(picture, 0, 0, soft.width, soft.height);
  context.globalAlpha = 0.5 * fit;
  context.drawImage(soft, -halfWidth * 1.1, -halfHeight * 1.1, halfWidth * 2.2, halfHeight * 2.2);
}
