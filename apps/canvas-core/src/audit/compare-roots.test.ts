/*
 * Checks how findings before and after a write are told apart, and how many of a kind are named.
 */
import { expect, test } from 'vitest';
import { compareRoots } from './compare-roots';
import type { MeasuredRoot } from './measured-roots';
import type { RenderWarning } from './warning-texts';

const root = (findings: readonly RenderWarning[]): MeasuredRoot => ({
  boxes: new Map(),
  styles: new Map(),
  cutTexts: new Map(),
  findings,
  warnings: [],
});

test('of a fault in a hundred layers the first five are named', () => {
  const finding = (code: RenderWarning['code'], at: number): RenderWarning => ({
    code,
    severity: 'error',
    layerId: `l${at}`,
    message: '',
  });
  const issues = [
    ...Array.from({ length: 100 }, (_, at) => finding('low-contrast', at)),
    ...[1, 2].map((at) => finding('text-clip', at)),
  ];
  // The cap counts for each code by itself: of the hundred low-contrast keys `l0` to `l4` stay,
  // and both text-clip keys do too.
  const named = [...[0, 1, 2, 3, 4].map((at) => `low-contrast:l${at}`), 'text-clip:l1', 'text-clip:l2'];
  expect(compareRoots(root([]), root(issues), issues, [])).toMatchObject({ introduced: named, resolved: [] });
  // The same cap holds for what was resolved.
  expect(compareRoots(root(issues), root([]), [], [])).toMatchObject({ introduced: [], resolved: named });
});
