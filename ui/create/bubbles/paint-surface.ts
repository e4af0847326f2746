import { type BulgingShape, bubbleOutline, roundedRectBoundaryPoint } from './bubble-shape';

/** Room around the shape in which its rim fades. */
const MARGIN = 25;

export type Picture = ImageBitmap | HTMLCanvasElement;

export interface SurfaceOptions {
  /** Of the stage: the canvas gets as many pixels as will be seen. */
  zoom: number;
  /** From 0, the picture covers the shape, to 1, all of it is seen. */
  fit: number;
}

/** Paints a picture into a bubble, with a soft rim: it sinks into the glass instead of lying on it. */
export function paintBubbleSurface(
  canvas: HTMLCanvasElement,
  picture: Picture,
  shape: BulgingShape,
  { zoom, fit }: SurfaceOptions,
): void {
  const { width, height } = picture;
  const { halfWidth, halfHeight } = shape;
  const context = canvas.getContext('2d');
  if (!context || !width || !height || Math.min(halfWidth, halfHeight) <= 0) return;
  const ratio = resize(canvas, (halfWidth + MARGIN) * 2, (halfHeight + MARGIN) * 2, zoom);

  const outline = bubbleOutline(shape);
  const feather = Math.min(14, Math.min(halfWidth, halfHeight) * 0.15);
  const scale = pictureScale(picture, shape, feather, fit);
  context.imageSmoothingQuality = 'high';
  context.save();
  context.clip(outline);
  context.drawImage(picture, (-width * scale) / 2, (-height * scale) / 2, width * scale, height * scale);
  context.restore();

  context.globalCompositeOperation = 'destination-out';
  context.filter = `blur(${(feather / 4) * ratio}px)`;
  context.strokeStyle = '#000';
  context.lineWidth = feather;
  context.stroke(outline);
  context.filter = 'none';

  if (fit > 0) {
    context.globalCompositeOperation = 'destination-over';
    context.save();
    context.clip(outline);
    glow(context, picture, shape, fit);
    context.restore();
  }
  context.globalCompositeOperation = 'source-over';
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
