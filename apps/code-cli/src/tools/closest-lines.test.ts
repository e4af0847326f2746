import { expect, test } from 'vitest';
import { closestLines } from './closest-lines';

const text = 'function a() {\n\tif (x) {\n\t\treturn “one”;\n\t}\n}\n';

test.each([
  ['  if (x) {\n    return "one";\n  }', { first: 2, lines: ['\tif (x) {', '\t\treturn “one”;', '\t}'] }],
  ['    2  if (x) {', { first: 2, lines: ['\tif (x) {'] }],
  ['while (y) {\n  stop();\n  if (x) {', undefined],
])('finds what was meant by %j', (wanted, expected) => {
  expect(closestLines(text, wanted)).toEqual(expected);
});
