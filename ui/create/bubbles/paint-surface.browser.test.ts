/*
 * Paints bubbles on real canvases and reads back their pixels, and tests points against the
 * outline. It covers the glow around a whole picture, the coverage of a marble and the rounding of
 * wide corners.
 */
import { expect, test } from 'vitest';
import { bubbleBodyMetrics, bubbleOutline } from '../scene/bubble-shape';
import { paintBubbleSurface } from './paint-surface';

/**
 * Without a bulge, the shape is symmetrical and the expected positions can be computed from its
 * half sizes.
 */
const still = { angle: 0, strength: 0 };

function pictureOf(colour: string): HTMLCanvasElement {
  const picture = Object.assign(document.createElement('canvas'), { width: 60, height: 40 });
  const context = picture.getContext('2d');
  if (context) context.fillStyle = colour;
  context?.fillRect(0, 0, 60, 40);
  return picture;
}

test('a transparent picture glows in no other’s colours', () => {
  const shape = { ...bubbleBodyMetrics(1, 1.5), ...still };
  const painted = (colour: string) => {
    const canvas = document.createElement('canvas');
    paintBubbleSurface(canvas, pictureOf(colour), shape, { zoom: 1, fit: 1 });
    return canvas
      .getContext('2d')
      ?.getImageData(0, 0, canvas.width, canvas.height)
      .data.some((value) => value > 0);
  };
  // The order matters: crimson goes first, so that any colour left in the small canvas the glow
  // shares would show up in the transparent one.
  expect([painted('crimson'), painted('transparent')]).toEqual([true, false]);
});

test('a marble shows its picture up to the rim', () => {
  const shape = { ...bubbleBodyMetrics(0, 1.5), ...still };
  const canvas = document.createElement('canvas');
  paintBubbleSurface(canvas, pictureOf('crimson'), shape, { zoom: 1, fit: 0, isMarble: true });
  // Three units inside the left rim, at mid height. Units become pixels by devicePixelRatio, as
  // the zoom is 1.
  const left = canvas.width / 2 - (shape.halfWidth - 3) * devicePixelRatio;
  const [red = 0, green = 0, , alpha = 0] =
    canvas.getContext('2d')?.getImageData(left, canvas.height / 2, 1, 1).data ?? [];
  // Crimson is 220 red and 20 green, so the difference of 200 has room for shading; grey or white
  // glass would give almost none.
  expect(red - green).toBeGreaterThan(100);
  expect(alpha).toBeGreaterThan(200);
});

test('the corners of a panorama are round', () => {
  const shape = { ...bubbleBodyMetrics(1, 21 / 9), ...still };
  const outline = bubbleOutline(shape, 0);
  const context = document.createElement('canvas').getContext('2d');
  const { halfWidth, halfHeight, cornerRadius: radius } = shape;
  // Measures from the centre of the lower right corner's arc, so reach is a distance to compare
  // with the radius.
  const isInside = (angle: number, reach: number) =>
    context?.isPointInPath(
      outline,
      halfWidth - radius + reach * Math.cos(angle),
      halfHeight - radius + reach * Math.sin(angle),
    );
  // Sweeps the quarter circle just short of both ends. At each angle the edge must lie within 0.3
  // units of the true radius.
  for (let angle = 0.05; angle < 1.55; angle += 0.05) {
    expect([isInside(angle, radius - 0.3), isInside(angle, radius + 0.3)]).toEqual([true, false]);
  }
});
