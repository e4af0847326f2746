import { documentWith, frame, shape } from '@varnok/canvas-core/testing/documents';
import { expect, test } from 'vitest';
import {
  clampZoom,
  contentBounds,
  fitViewportToBounds,
  isSignificantZoomChange,
  selectionBounds,
  viewportTransform,
  zoomAtPoint,
} from './viewport';

test('zooming stays within its limits and keeps the point under the pointer', () => {
  expect([0.05, 12, Number.NaN, Infinity].map(clampZoom)).toEqual([0.1, 8, 1, 1]);
  expect(zoomAtPoint({ x: 10, y: 20, zoom: 1 }, 2, 110, 120)).toEqual({ x: -90, y: -80, zoom: 2 });
  expect(zoomAtPoint({ x: 0, y: 0, zoom: 4 }, 100, 40, 0)).toEqual({ x: -40, y: 0, zoom: 8 });
  expect([isSignificantZoomChange(1, 1.6), isSignificantZoomChange(1, 1.59), isSignificantZoomChange(0, 1)]).toEqual([
    true,
    false,
    true,
  ]);
});

test('the world stands on whole pixels at rest', () => {
  const view = { x: 10.4, y: -2.5, zoom: 1.5 };
  expect(viewportTransform(view, false)).toBe('translate(10px, -2px) scale(1.5)');
  expect(viewportTransform(view, true)).toBe('translate3d(10.4px, -2.5px, 0) scale(1.5)');
});

test.each([
  ['a wide box', { x: 0, y: 0, width: 1000, height: 500 }, [800, 600], { x: 48, y: 124, zoom: 0.704 }],
  ['a tiny box is not blown up', { x: 0, y: 0, width: 10, height: 10 }, [1000, 1000], { x: 493, y: 493, zoom: 1.5 }],
  ['nothing', undefined, [1000, 700], { x: 150, y: 105, zoom: 1 }],
  ['a stage of 90 px', { x: 0, y: 0, width: 400, height: 400 }, [90, 90], { x: 25, y: 25, zoom: 0.1 }],
] as const)('fits %s', (_name, box, [width, height], view) => {
  expect(fitViewportToBounds(box, width, height)).toEqual(view);
});

test('what is hidden or endlessly far has no bounds, and layers count from their frame', () => {
  const inner = shape('s', { style: { x: 10, y: 20, width: '30px', height: '40px' } });
  const others = [frame('g', [], { x: 9000, visible: false }), frame('slip', [], { x: 1e9 })];
  const doc = documentWith([frame('f', [inner], { x: 100, y: 100 }), ...others]);
  expect(contentBounds(doc)).toEqual({ x: 100, y: 100, width: 400, height: 300 });
  expect(selectionBounds(doc, ['s'])).toEqual({ x: 110, y: 120, width: 30, height: 40 });
  expect(selectionBounds(doc, ['g', 'gone'])).toEqual(contentBounds(doc));
});
