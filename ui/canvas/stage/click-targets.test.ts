import { box, documentWith, frame, text } from '@varnok/canvas-core/testing/documents';
import { expect, test } from 'vitest';
import { drillDownTarget, parentSelectionTarget, resolveClickTarget } from './click-targets';

/** A page-sized wrapper around two cards, as agents write it. */
const card = (id: string) => box(id, [text(`${id}-title`), box(`${id}-row`, [text(`${id}-price`)])]);
const wrapper = (more = {}) => box('wrap', [card('a'), card('b'), text('shut', { locked: true })], more);
const filling = { style: { width: '100%', height: 290 } };
const doc = documentWith([frame('f', [wrapper(filling)])], [box('loose', [text('in')])]);

test.each([
  ['the outermost group below the wrapper', 'a-price', [], false, 'a'],
  ['what is selected already', 'a-title', ['a'], false, 'a'],
  ['a sibling of what is selected', 'b-title', ['a'], false, 'b'],
  ['one level deeper beside a selected layer', 'a-price', ['a-title'], false, 'a-row'],
  ['the layer itself with Ctrl', 'a-price', [], true, 'a-price'],
  ['nothing that is locked', 'shut', [], false, undefined],
  ['a frame', 'f', [], false, 'f'],
  ['a loose group', 'in', [], false, 'loose'],
] as const)('a click selects %s', (_name, id, selection, direct, target) => {
  expect(resolveClickTarget(doc, id, selection, direct)).toBe(target);
});

test('a wrapper with a neighbour, or too small, is a group like others', () => {
  const beside = documentWith([frame('f', [wrapper(filling), text('c')])]);
  const small = documentWith([frame('f', [wrapper({ style: { width: '100%', height: 200 } })])]);
  for (const other of [beside, small]) expect(resolveClickTarget(other, 'a', [], false)).toBe('wrap');
});

test('double-clicks go down and Escape climbs up, one level each', () => {
  expect(drillDownTarget(doc, 'a', 'a-price')).toBe('a-row');
  expect(drillDownTarget(doc, 'a-row', 'a-price')).toBe('a-price');
  expect(drillDownTarget(doc, 'b', 'a-price')).toBe('a-price');
  expect(drillDownTarget(doc, 'a', 'shut')).toBeUndefined();
  expect(['a-price', 'a-row', 'a', 'wrap', 'in', 'loose'].map((id) => parentSelectionTarget(doc, id))).toEqual([
    'a-row',
    'a',
    'f',
    'f',
    'loose',
    undefined,
  ]);
});
