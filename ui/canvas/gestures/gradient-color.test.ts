import { expect, test } from 'vitest';
import { type GradientKind, gradientPosition } from './gradient-color';

test.each([
  ['linear', '', 50, 0, 0],
  ['linear', 'to right', 75, 10, 0.75],
  ['linear', '90deg', 25, 10, 0.25],
  ['linear', 'to bottom right', 100, 50, 1],
  ['radial', 'circle closest-side at center', 50, 50, 1],
  ['radial', 'circle 20px at left top', 10, 0, 0.5],
  ['radial', 'farthest-side at bottom', 50, 0, 1],
  ['conic', 'from 90deg at center', 50, 50, 0.25],
] as const)('where a point lies: %s-gradient(%s)', (kind: GradientKind, spec, x, y, t) => {
  expect(gradientPosition(kind, spec, x, y, 100, 50).t).toBeCloseTo(t, 5);
});
