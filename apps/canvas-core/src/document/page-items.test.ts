import { expect, test } from 'vitest';
import { documentWith, frame, text } from '../testing/documents';
import { countCanvasItems, getPageItems } from './page-items';

test('a stale page order neither hides nor repeats an item', () => {
  const [page] = documentWith([frame('f1'), frame('f2')], [text('l1'), text('l2')]).pages;
  if (!page) throw new Error('No page');
  const idsIn = (order?: string[]) => getPageItems({ ...page, order }).map((item) => item.id);
  expect(idsIn()).toEqual(['f1', 'f2', 'l1', 'l2']);
  expect(idsIn(['l2', 'gone', 'f2', 'l2'])).toEqual(['l2', 'f2', 'f1', 'l1']);
  expect(countCanvasItems(documentWith([frame('f1', [text('in')])], [text('l1')]))).toEqual({
    frameCount: 1,
    layerCount: 1,
    total: 2,
  });
});
