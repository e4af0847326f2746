import { type BulgingShape, bubbleOutline, roundedRectBoundaryPoint } from './bubble-shape';

/** Room around the shape in which its rim fades. */
const MARGIN = 25;
/** Rings in which a picture is drawn together toward the rim. */
const RINGS = 16;
const DRAWN_TOGETHER = 0.2;

export type Picture = ImageBitmap | HTMLCanvasElement;

export interface SurfaceOptions {
  /** Of the stage: the canvas gets as many pixels as will be seen. */
  zoom: number;
  /** From 0, the picture covers the shape, to 1, all of it is seen. */
  fit: number;
  /** It lies under the curve of the glass; texts don't. */
  isMarble: boolean;
}

/**
 * Paints a picture into a bubble. At rest it lies under the curve of the glass: drawn together
 * toward the rim, lit from the upper right. Grown it is flat and whole, as it was made.
 */
export function paintBubbleSurface(
  canvas: HTMLCanvasElement,
  picture: Picture,
  shape: BulgingShape,
  { zoom, fit, isMarble }: SurfaceOptions,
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
  context.imageSmoothingQuality = curve > 0.01 ? 'low' : 'high';
  // A bulge needs the picture to reach further out.
  const together = DRAWN_TOGETHER * curve * (1 - Math.min(1, shape.strength / 20));
  // Drawn many times, a picture is made small once.
  const source = curve > 0.01 ? reduced(picture, scale * ratio) : picture;
  const draw = (size: number) =>
    context.drawImage(source, (-width * size) / 2, (-height * size) / 2, width * size, height * size);

  const rings = curve > 0.01 ? RINGS : 1;
  for (let ring = 0; ring < rings; ring += 1) {
    // From the rim inward, each ring less drawn together than the one around it.
    const edge = 1 - ring / rings;
    const inside = 0.5 + edge / 2;
    context.save();
    context.scale(inside, inside);
    context.clip(outline);
    context.scale(1 / inside, 1 / inside);
    draw(scale * (1 - together * edge ** 5));
    context.restore();
  }
  if (curve > 0.01) shade(context, shape, curve);

  // A soft rim, so that the picture sinks into the glass instead of lying on it.
  context.globalCompositeOperation = 'destination-out';
  context.filter = `blur(${(feather / 4) * ratio}px)`;
  context.strokeStyle = '#000';
  context.lineWidth = feather;
  context.stroke(outline);
  context.filter = 'none';

  if (isMarble) {
    context.globalCompositeOperation = 'destination-over';
    context.save();
    context.clip(outline);
    context.globalAlpha = 0.82 * curve;
    if (curve > 0.01) draw(scale * (1 - together));
    if (fit > 0) glow(context, picture, shape, fit);
    context.restore();
  }
  context.globalCompositeOperation = 'source-over';
  if (curve > 0.01) reflect(context, shape, curve, ratio);
}

const small = document.createElement('canvas');

function reduced(picture: Picture, scale: number): Picture {
  if (scale >= 1) return picture;
  // Setting the size also clears it.
  small.width = Math.ceil(picture.width * scale);
  small.height = Math.ceil(picture.height * scale);
  const context = small.getContext('2d');
  if (context) context.imageSmoothingQuality = 'high';
  context?.drawImage(picture, 0, 0, small.width, small.height);
  return small;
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

function shade(context: CanvasRenderingContext2D, { halfWidth, halfHeight }: BulgingShape, curve: number): void {
  const reach = Math.max(halfWidth, halfHeight);
  const light = context.createRadialGradient(reach * 0.22, -reach * 0.3, reach * 0.2, 0, 0, reach * 1.02);
  light.addColorStop(0, `rgb(255 255 255 / ${0.12 * curve})`);
  light.addColorStop(0.5, 'rgb(255 255 255 / 0)');
  light.addColorStop(0.72, 'rgb(0 0 0 / 0)');
  light.addColorStop(1, `rgb(0 0 0 / ${0.22 * curve})`);
  context.globalCompositeOperation = 'source-atop';
  context.fillStyle = light;
  context.fillRect(-halfWidth - MARGIN, -halfHeight - MARGIN, (halfWidth + MARGIN) * 2, (halfHeight + MARGIN) * 2);
}

const soft = document.createElement('canvas');
soft.width = 12;
soft.height = 8;

/** The colours of a whole picture in the glass around it. A dozen pixels, enlarged, are soft without a blur. */
function glow(context: CanvasRenderingContext2D, picture: Picture, shape: BulgingShape, fit: number): void {
  const { halfWidth, halfHeight } = shape;
  const colors = soft.getContext('2d');
  if (colors) colors.imageSmoothingQuality = 'high';
  colors?.drawImage(picture, 0, 0, soft.width, soft.height);
  context.globalAlpha = 0.5 * fit;
  context.drawImage(soft, -halfWidth * 1.1, -halfHeight * 1.1, halfWidth * 2.2, halfHeight * 2.2);
}

/** Lies on the glass, the picture under it. */
function reflect(context: CanvasRenderingContext2D, shape: BulgingShape, curve: number, ratio: number): void {
  const reach = Math.max(shape.halfWidth, shape.halfHeight);
  const glint = context.createLinearGradient(-reach * 0.58, reach * 0.81, reach * 0.58, -reach * 0.81);
  glint.addColorStop(0, `rgb(255 255 255 / ${0.25 * curve})`);
  glint.addColorStop(0.14, 'rgb(255 255 255 / 0)');
  glint.addColorStop(0.8, 'rgb(255 255 255 / 0)');
  glint.addColorStop(1, `rgb(255 255 255 / ${0.85 * curve})`);
  context.strokeStyle = glint;
  context.lineWidth = 1.6;
  context.filter = `blur(${0.5 * ratio}px)`;
  context.stroke(bubbleOutline(shape, 5.5));
  context.filter = 'none';
}
