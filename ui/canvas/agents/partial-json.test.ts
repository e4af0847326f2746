/*
 * Checks the reading of JSON that breaks off anywhere: strings, keys of the outermost object, and
 * whole objects cut out of a longer text.
 */
import { expect, test } from 'vitest';
import {
  findTopLevelValue,
  readClosedString,
  readPartialString,
  scanJsonString,
  sliceJsonObject,
} from './partial-json';

test('a string is read as far as it has arrived, wherever it ends', () => {
  // One letter is turned into a six-character escape, so that the loop below also cuts within it.
  const whole = JSON.stringify('Tisch „12“\n\t"frei" \\ / \u0001 é 👩‍🍳').replace('é', '\\u00e9');
  for (let length = 1; length <= whole.length; length++) {
    const { value, closed } = scanJsonString(whole.slice(0, length), 0);
    expect(closed).toBe(length === whole.length);
    // A half-arrived escape is held back, so the value read is at each length a beginning of the
    // final one.
    expect(JSON.parse(whole).startsWith(value)).toBe(true);
  }
  expect(scanJsonString(`${whole}, more`, 0)).toEqual({ value: JSON.parse(whole), end: whole.length, closed: true });
  // Models write what no parser takes.
  expect(scanJsonString('"a\\qb\\u12x4c"', 0).value).toBe('aqbc');
});

test('keys are found in the outermost object alone', () => {
  const text =
    '{"frame": {"canvas_id": "inner"}, "note": "canvas_id", "list": ["canvas_id"], "canvas_id" : "out\\"er", "x": "ab';
  // The key's name also stands in a nested object, as a value and in a list; only the one at depth
  // 1 with a colon behind it counts.
  expect(readClosedString(text, 'canvas_id')).toBe('out"er');
  expect([readClosedString(text, 'x'), readPartialString(text, 'x')]).toEqual([undefined, 'ab']);
  expect(findTopLevelValue('{"a\\', 'a')).toBe(-1);
  expect(readPartialString('{"canvas_id": 7}', 'canvas_id')).toBeUndefined();
});

test('an object ends with its own brace', () => {
  const object = '{"css": "a { color: red }", "sizing": {"width": "fill"}}';
  // The braces within the CSS string must not be counted, or the object would end too early.
  expect(sliceJsonObject(`[${object}, {`, 1)).toEqual({ text: object, end: object.length + 1, closed: true });
  expect(sliceJsonObject('{"css": "}', 0)).toMatchObject({ closed: false });
});
