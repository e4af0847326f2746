/*
 * Checks that icons are collected from frames and loose layers without repeats.
 */
import { expect, test } from 'vitest';
import { box, documentWith, frame, icon } from '../testing/documents';
import { extractDocumentIcons } from './document-icons';

test('names each icon once, hidden ones too', () => {
  const inFrame = box('b', [icon('i1', { iconName: 'Search ' }), icon('i2', { iconName: 'search', visible: false })]);
  const doc = documentWith(
    [frame('f', [inFrame])],
    [icon('i3', { visible: false }), icon('i4', { catalog: 'varnok', iconName: 'search' })],
  );
  // "Search " and "search" fall together after trimming and lowercasing; the same name in another
  // catalog stays separate. The unnamed icon yields "star".
  expect(extractDocumentIcons(doc)).toEqual([
    { catalog: 'lucide', iconName: 'search' },
    { catalog: 'lucide', iconName: 'star' },
    { catalog: 'varnok', iconName: 'search' },
  ]);
});
