/*
 * Exercises the document helpers together: creation, ids, pixel values, estimated boxes, page
 * order, field paths, tokens and lookup by id. The cases are mostly edge input, such as blank
 * names, stale orders and repeated ids, and fix what each helper falls back to.
 */
import { expect, test } from 'vitest';
import { box, documentWith, frame, icon, shape, text } from '../testing/documents';
import { getNestedField, setNestedField } from './fields';
import { findFrameInDoc, findLayerInDoc } from './find-layer';
import { isValidCanvasId, makeId } from './ids';
import { getLayerNumericBounds, parsePx } from './layer-box';
import { createCanvasDocument, mergeCanvasTokens } from './new-document';
import { countCanvasItems, getPageItems, hasCanvasContent } from './page-items';
import { keepDocument } from './versions';

test('a new document has one empty page and keeps nothing empty', () => {
  const doc = createCanvasDocument('  ', { activeStyle: '' });
  // Strict equality also fails on members that are present but undefined, so the empty style must
  // be left out altogether. The blank name gives way to the default.
  expect(doc).toStrictEqual({
    schema: 1,
    id: expect.stringMatching(/^cnv_[0-9a-f]{12}$/),
    name: 'Untitled canvas',
    revision: 0,
    createdAt: expect.stringMatching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/),
    updatedAt: doc.createdAt,
    tokens: { colors: {}, fonts: {}, spacing: {}, radii: {}, shadows: {} },
    pages: [{ id: expect.stringMatching(/^pg_/), name: 'Page 1', frames: [] }],
  });
  expect(hasCanvasContent(doc)).toBe(false);
});

// After the prefix 48 characters pass and 49 fail. Capitals in the prefix, dots, slashes and a
// trailing line break are refused.
test.each([
  [makeId('lyr'), true],
  [`abcd_${'x'.repeat(48)}`, true],
  [`abcd_${'x'.repeat(49)}`, false],
  ['CNV_123456', false],
  ['cnv_12.34', false],
  ['cnv_../x', false],
  ['cnv_1234\n', false],
])('%s is an id: %s', (id, valid) => {
  expect(isValidCanvasId(id)).toBe(valid);
});

// Accepts finite numbers and plain decimals with an optional px in either case; other notations
// give null, even "1e3".
test.each<[unknown, number | null]>([
  [12, 12],
  [Number.POSITIVE_INFINITY, null],
  [' 24px ', 24],
  ['-3.5', -3.5],
  ['40PX', 40],
  ...['+4', '.5', '5.', '1e3', '2em', '50%', 'auto', '', null, {}].map((value): [unknown, null] => [value, null]),
])('parsePx(%j) is %j', (value, pixels) => {
  expect(parsePx(value)).toBe(pixels);
});

// Two lines are 46 high, twice the 23 of one. An icon ignores its style width and takes 20 for
// size 0; for shapes `x` beats `left`, and a height of 0 becomes 1.
test.each([
  [text('', { content: 'Hello', typography: { fontSize: 20 } }), { x: 0, y: 0, width: 62, height: 28 }],
  [text('', { content: '' }), { x: 0, y: 0, width: 24, height: 23 }],
  [text('', { content: 'a\nb', style: { width: '90px' } }), { x: 0, y: 0, width: 90, height: 46 }],
  [icon('', { size: 0, style: { width: '90px', top: '4px' } }), { x: 0, y: 4, width: 20, height: 20 }],
  [shape('', { style: { x: 3, left: '9px', height: '0' } }), { x: 3, y: 0, width: 160, height: 1 }],
])('the box of %o is estimated', (layer, bounds) => {
  expect(getLayerNumericBounds(layer)).toEqual(bounds);
});

test('a stale page order neither hides nor repeats an item', () => {
  const [page] = documentWith([frame('f1'), frame('f2')], [text('l1'), text('l2')]).pages;
  if (!page) throw new Error('No page');
  const idsIn = (order?: string[]) => getPageItems({ ...page, order }).map((item) => item.id);
  expect(idsIn()).toEqual(['f1', 'f2', 'l1', 'l2']);
  // Unknown and repeated ids are skipped, and items missing from the order follow in their default
  // sequence: l2 and f2 first, then f1 and l1.
  expect(idsIn(['l2', 'gone', 'f2', 'l2'])).toEqual(['l2', 'f2', 'f1', 'l1']);
  // The text inside the frame is not counted, so one frame and one loose layer make 2.
  expect(countCanvasItems(documentWith([frame('f1', [text('in')])], [text('l1')]))).toEqual({
    frameCount: 1,
    layerCount: 1,
    total: 2,
  });
});

test('fields are read and written by path, through own members only', () => {
  const layer = text('a', { style: { fill: 'red' } });
  expect(setNestedField(layer, 'typography.color', undefined)).toEqual(layer);
  expect(setNestedField(layer, 'style.fill', undefined)).toEqual({ ...layer, style: {} });
  expect(setNestedField(layer, 'typography.color', 'blue')).toEqual({ ...layer, typography: { color: 'blue' } });
  expect(getNestedField(layer, 'constructor.name')).toBeUndefined();
  // The path must not reach the prototype that plain objects share.
  setNestedField(layer, '__proto__.polluted', true);
  expect({}).not.toHaveProperty('polluted');
});

test('tokens are merged by name', () => {
  const before = mergeCanvasTokens({}, { colors: { a: '1', b: '2' } });
  // Within a group a new value replaces only its own name: b becomes 3 while a stays.
  expect(mergeCanvasTokens(before, { colors: { b: '3' }, fonts: { c: '4' } })).toMatchObject({
    colors: { a: '1', b: '3' },
    fonts: { c: '4' },
  });
});

test('of two records with one id in a stored file the first is found', () => {
  const doc = keepDocument(
    documentWith([frame('f', [text('x', { name: 'second' })])], [box('b', [text('x', { name: 'first' })])]),
  );
  // The record in the loose box wins over the one in the frame.
  expect(findLayerInDoc(doc, 'x')?.layer.name).toBe('first');
  expect(findFrameInDoc(doc, 'x')).toBeNull();
});
