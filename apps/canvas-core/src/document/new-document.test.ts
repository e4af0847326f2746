import { expect, test } from 'vitest';
import { createCanvasDocument, mergeCanvasTokens } from './new-document';
import { hasCanvasContent } from './page-items';

test('a new document has one empty page and keeps nothing empty', () => {
  const doc = createCanvasDocument('  ', { activeStyle: '' });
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

test('tokens are merged by name', () => {
  const before = mergeCanvasTokens({}, { colors: { a: '1', b: '2' } });
  expect(mergeCanvasTokens(before, { colors: { b: '3' }, fonts: { c: '4' } })).toMatchObject({
    colors: { a: '1', b: '3' },
    fonts: { c: '4' },
  });
  const odd = JSON.parse(
    '{"colors": {"brand": {"500": "red"}}, "fonts": "Inter", "spacing": {"md": 16}, "radii": null}',
  );
  expect(mergeCanvasTokens(before, odd)).toEqual({ ...before, spacing: { md: '16' } });
});
