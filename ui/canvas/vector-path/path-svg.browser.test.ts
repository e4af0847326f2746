import type { PathPrimitive } from '@varnok/canvas-core/interface';
import { expect, test } from 'vitest';
import { parsePathSvg, serializePathSvg } from './path-svg';

test('a path comes back from its SVG text as it was', () => {
  const primitives: PathPrimitive[] = [
    { tag: 'path', d: 'M0 0 & "x"', attrs: { fill: 'url("#a")', 'stroke-linecap': 'round' } },
    { tag: 'circle', attrs: { r: '4' } },
  ];
  const path = { viewBox: '0 0 48 32', primitives, stroke: 'red' };
  const text = serializePathSvg(path);
  expect(text).toContain('viewBox="0 0 48 32" width="48" height="32" fill="none" stroke="red">');
  expect(text).toContain('<path id="prim_0" d="M0 0 &amp; &quot;x&quot;" fill=');
  expect(parsePathSvg(text)).toEqual({ ...path, fill: 'none' });
  expect(serializePathSvg({ viewBox: '0 0 9', fill: '' })).toContain('width="24" height="24" fill=""');
});

test('shapes take along what their groups say, and definitions draw nothing', () => {
  const { primitives, viewBox, fill } = parsePathSvg(
    `<svg xmlns="http://www.w3.org/2000/svg" viewbox="0 0 9 9" stroke-linecap="round">
      <defs><path d="M9 9"/></defs><clipPath id="c"><rect width="9"/></clipPath><title>Leaf</title>
      <g transform="translate(2 3)" fill="red" opacity="0.5"><text>A</text>
        <path d="M0 0" transform="scale(2)" opacity="0.5"/><polygon points="0 0" style="fill: blue"/>
      </g>
    </svg>`,
  );
  expect({ viewBox, fill }).toEqual({ viewBox: '0 0 9 9', fill: undefined });
  const round = { 'stroke-linecap': 'round' };
  expect(primitives).toEqual([
    { tag: 'path', d: 'M0 0', attrs: { ...round, fill: 'red', opacity: '0.25', transform: 'translate(2 3) scale(2)' } },
    { tag: 'polygon', attrs: { ...round, points: '0 0', fill: 'blue', opacity: '0.5', transform: 'translate(2 3)' } },
  ]);
});

test.each(['', 'no markup', '<p>text</p>', '<svg><path></svg>'])('"%s" has no root', (text) => {
  expect(() => parsePathSvg(text)).toThrow('Edited SVG does not contain a valid <svg> root.');
});
