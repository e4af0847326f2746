import { expect, test } from 'vitest';
import { COMPOSER_CLIPBOARD_TYPE, readComposerClipboard, writeComposerClipboard } from './clipboard';
import { type ComposerSegment, segmentsToValue } from './composer-value';

function clipboard() {
  const data = new Map<string, string>();
  return {
    data,
    setData: (type: string, text: string) => void data.set(type, text),
    getData: (type: string) => data.get(type) ?? '',
  };
}

const skill: ComposerSegment = { kind: 'block', block: { kind: 'skill', skill: { id: 'testing', name: 'testing' } } };
const image: ComposerSegment = { kind: 'block', block: { kind: 'attachment-image', id: 'x', name: 'shot.png' } };

test('tokens travel, attachments become their names', () => {
  const board = clipboard();
  writeComposerClipboard(board, segmentsToValue([image, { kind: 'text', text: ' with ' }, skill]));
  expect(board.getData('text/plain')).toBe('shot.png with testing');
  expect(readComposerClipboard(board)).toEqual(segmentsToValue([{ kind: 'text', text: 'shot.png with ' }, skill]));
});

test('an attached file travels within this window alone', () => {
  const attached = { path: '/p/a.json', name: 'line 4 of a.json', size: 1, selected: '"an": 1' };
  const value = segmentsToValue([{ kind: 'block', block: { kind: 'attachment-file', file: attached } }]);
  const board = clipboard();
  writeComposerClipboard(board, value);
  expect(readComposerClipboard(board)).toEqual(value);
  expect([...board.data.values()].join()).not.toContain('/p/');
  writeComposerClipboard(clipboard(), segmentsToValue([skill]));
  expect(readComposerClipboard(board)).toEqual({ text: 'line 4 of a.json', blocks: [] });
});

test('plain text is copied as plain text alone', () => {
  const board = clipboard();
  writeComposerClipboard(board, segmentsToValue([{ kind: 'text', text: 'a ' }, image]));
  expect([...board.data]).toEqual([['text/plain', 'a shot.png']]);
});

test.each([
  ['no JSON', '{'],
  ['an unsound value', '{"text":"a","blocks":[{"kind":"goal","start":0,"end":1}]}'],
  ['an attachment', JSON.stringify(segmentsToValue([image]))],
])('a foreign clipboard with %s counts as none', (_, text) => {
  const board = clipboard();
  board.setData(COMPOSER_CLIPBOARD_TYPE, text);
  expect(readComposerClipboard(board)).toBeUndefined();
});
