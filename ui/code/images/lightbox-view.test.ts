import { expect, test } from 'vitest';
import {
  canZoom,
  DEFAULT_LIGHTBOX_VIEW,
  downloadFileName,
  fitZoom,
  type LightboxFrame,
  nextZoomStep,
  panLimit,
  viewportOf,
  zoomTo,
} from './lightbox-view';

const viewport = viewportOf({ width: 1144, height: 884 });
const large: LightboxFrame = { natural: { width: 4000, height: 3000 }, viewport };

test('a picture fits, and the steps of the buttons include that', () => {
  expect(fitZoom(large)).toBe(0.25);
  expect(fitZoom({ natural: { width: 200, height: 100 }, viewport })).toBe(1);
  expect(nextZoomStep(DEFAULT_LIGHTBOX_VIEW, large, 1)).toBe(0.5);
  expect(nextZoomStep(DEFAULT_LIGHTBOX_VIEW, large, -1)).toBe(0.1);
  expect(canZoom({ zoom: 0.1, x: 0, y: 0 }, large, -1)).toBe(false);
  const between: LightboxFrame = { natural: { width: 1000, height: 800 }, viewport: { width: 300, height: 300 } };
  expect(nextZoomStep({ zoom: 0.5, x: 0, y: 0 }, between, -1)).toBe(0.3);
});

test('zooming keeps the point under the pointer, and glides back to the centre on the way out', () => {
  const near = zoomTo(DEFAULT_LIGHTBOX_VIEW, large, 0.5, { x: 100, y: -50 });
  expect(near).toEqual({ zoom: 0.5, x: -100, y: 50 });
  const nearer = zoomTo(near, large, 1, { x: 100, y: -50 });
  // The same point of the picture, measured from its centre.
  expect((100 - nearer.x) / 1).toBeCloseTo((100 - near.x) / 0.5);
  expect(zoomTo(near, large, 0.375, { x: 100, y: -50 })).toEqual({ zoom: 0.375, x: -50, y: 25 });
  expect(zoomTo(near, large, 0.2)).toEqual({ zoom: 0.2, x: 0, y: 0 });
  expect(zoomTo(near, large, 9).zoom).toBe(4);
  // Its edge stays inside the viewport's.
  expect(zoomTo(DEFAULT_LIGHTBOX_VIEW, large, 0.5, { x: 499, y: 0 }).x).toBe(-499);
});

test.each([
  [800, 300],
  [2000, 500],
  [0, 0],
])('a picture %i pixels wide moves %i pixels in a viewport of 1000', (content, limit) => {
  expect(panLimit(content, 1000)).toBe(limit);
});

test.each([
  ['Notepad', 'image/jpeg', 'Notepad.jpg'],
  ['shot.png', 'image/jpeg', 'shot.png'],
  ['a/b:"c"', undefined, 'a b c.png'],
  ['…', 'image/webp', 'image.webp'],
])('%s is saved as %s: %s', (name, mime, file) => {
  expect(downloadFileName(name, mime)).toBe(file);
});
