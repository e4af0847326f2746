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

// Work that grows with the square of the file would run into the test's time limit.
test('a long file that repeats itself is looked through in one go', () => {
  expect(closestLines('"type": "tide",\n'.repeat(500_000), '“type”: “tide”,')).toMatchObject({ first: 1 });
});
