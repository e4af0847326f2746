import { expect, test } from 'vitest';
import { markedName, readAttachedFileList, readMarkedName } from './message-texts';

test.each([
  ['- /a (b)/c.zip (1.5 KB)', { path: '/a (b)/c.zip', size: 1536 }],
  ['- C:\\x y.pdf (3 GB)', { path: 'C:\\x y.pdf', size: 3 * 1024 ** 3 }],
  ['- /a (1,5 KB)', undefined],
  ['- /a (5 TB)', undefined],
  ['/a (12 B)', undefined],
])('the line %j of the attached files', (line, file) => {
  expect(readAttachedFileList(line)).toEqual(file ? [file] : []);
});

test('names carry marks, also those of the first version, and nothing else is taken for them', () => {
  const marks = { strokes: [1] };
  expect(readMarkedName(markedName('a:b.png', marks))).toEqual({ name: 'a:b.png', marks });
  expect(readMarkedName('varnok-marks-v1:["a.png",{}]')).toEqual({ name: 'a.png', marks: {} });
  for (const name of [markedName('a.png', undefined), 'varnok-marks-v2:a.png', 'varnok-marks-v3:["a.png",{}]']) {
    expect(readMarkedName(name)).toBeUndefined();
  }
});
