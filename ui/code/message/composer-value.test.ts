import { expect, test } from 'vitest';
import { cleanBlock } from './composer-tokens';
import {
  type ComposerValue,
  EMPTY_COMPOSER_VALUE,
  hasTextOutsideBlocks,
  joinValues,
  readStoredValue,
  segmentsToText,
  segmentsToValue,
  sliceComposerValue,
  type TokenBlock,
  trimQuotedValue,
  validateComposerValue,
  valueToSegments,
  withoutBlocks,
  withoutSent,
} from './composer-value';

const skill: TokenBlock = { kind: 'skill', skill: { id: 'testing', name: 'testing' } };
const app: TokenBlock = { kind: 'app', app: { id: 'linear', name: 'Linear' } };
const canvas: TokenBlock = {
  kind: 'canvas',
  canvas: { canvasId: 'cnv_1', layerIds: ['lyr_1'], label: 'Order form', pageId: 'pg_1', sentRevision: 4 },
};

/** Texts and blocks in turn, as they would be typed. */
function written(...pieces: (string | TokenBlock)[]): ComposerValue {
  return segmentsToValue(
    pieces.map((piece) =>
      typeof piece === 'string' ? { kind: 'text', text: piece } : { kind: 'block', block: piece },
    ),
  );
}

test('a value with every kind of block is sound, stored and read back', () => {
  const value = written(
    { kind: 'goal' },
    ' with ',
    { kind: 'computer' },
    app,
    canvas,
    skill,
    { kind: 'file', file: { uri: 'file:///a/b.ts', name: 'b.ts' } },
    { kind: 'attachment-image', id: 'x', name: 'shot.png' },
    { kind: 'attachment-file', file: { path: '/a/c.pdf', name: 'c.pdf', size: 12 } },
  );
  expect(value.text).toBe(
    '/goal with [@Computer](varnok://computer)[@Linear](varnok://app/linear)' +
      '[@Order form](varnok://canvas/cnv_1/lyr_1?page_id=pg_1&sent_revision=4)$testing@b.tsshot.pngc.pdf',
  );
  expect(validateComposerValue(value)).toBe(true);
  expect(readStoredValue(JSON.parse(JSON.stringify(value)))).toEqual(value);
  expect(segmentsToText(valueToSegments(value))).toBe(
    '/goal with @Computer@Linear@Order form$testing@b.tsshot.pngc.pdf',
  );
});

test.each<[string, unknown]>([
  ['no record', null],
  ['a text alone', 'hello'],
  ['a goal behind a space', { text: ' /goal', blocks: [{ kind: 'goal', start: 1, end: 6 }] }],
  ['a text that is not the token', { text: '$other', blocks: [{ ...skill, start: 0, end: 6 }] }],
  [
    'overlapping blocks',
    {
      text: '$testing',
      blocks: [
        { ...skill, start: 0, end: 8 },
        { ...skill, start: 0, end: 8 },
      ],
    },
  ],
  ['an unknown kind', { text: 'x', blocks: [{ kind: 'constructor', start: 0, end: 1 }] }],
  ['an app name with a bracket', written({ kind: 'app', app: { id: 'a', name: 'a]b' } })],
  ['an app name of 101 characters', written({ kind: 'app', app: { id: 'a', name: 'a'.repeat(101) } })],
  ['a page without a revision', written({ kind: 'canvas', canvas: { ...canvas.canvas, sentRevision: undefined } })],
])('not sound: %s', (_, value) => {
  expect(validateComposerValue(value)).toBe(false);
});

test.each<[string, unknown, ComposerValue]>([
  ['an older plain text', 'hello', { text: 'hello', blocks: [] }],
  ['nothing', undefined, EMPTY_COMPOSER_VALUE],
  ['a list', [1], EMPTY_COMPOSER_VALUE],
  [
    'one broken block among good ones',
    { text: '$testing and $testing', blocks: [{ ...skill, start: 0, end: 7 }, { ...skill, start: 13, end: 21 }, null] },
    { text: '$testing and $testing', blocks: [{ ...skill, start: 13, end: 21 }] },
  ],
])('a stored draft keeps its words: %s', (_, stored, value) => {
  expect(readStoredValue(stored)).toEqual(value);
});

test.each<[string, TokenBlock]>([
  ['app', { kind: 'app', app: { id: 'linear', name: `Lin[ear]\n${'x'.repeat(300)}` } }],
  ['app without a usable name', { kind: 'app', app: { id: 'linear', name: '[]' } }],
  [
    'canvas',
    { kind: 'canvas', canvas: { canvasId: 'cnv_1', layerIds: ['a', 'lyr_1'], label: `${'y'.repeat(139)}😀` } },
  ],
  ['skill', { kind: 'skill', skill: { id: 'testing', name: '' } }],
  ['attachment', { kind: 'attachment-image', id: 'x', name: ` a\r\nb ${'z'.repeat(600)}` }],
])('any name enters a draft that can be stored: %s', (_, block) => {
  const cleaned = cleanBlock(block);
  if (!cleaned) throw new Error('The block was refused.');
  const value = written('before ', cleaned, ' after');
  expect(validateComposerValue(value)).toBe(true);
  expect(value.text).toMatch(/^before \S.*\S after$/);
  expect(value.text).not.toMatch(/[\ud800-\udbff](?![\udc00-\udfff])/);
});

test('a block with an unusable id does not enter a draft', () => {
  expect(cleanBlock({ kind: 'app', app: { id: 'Not an id', name: 'App' } })).toBeUndefined();
});

test('a slice keeps the text of a block that it cuts, not the block', () => {
  const value = written('a ', skill, ' b ', skill);
  expect(sliceComposerValue(value, 4)).toEqual({
    text: 'esting b $testing',
    blocks: [{ ...skill, start: 9, end: 17 }],
  });
});

test.each([
  ['  “ ship it ” ', 'ship it'],
  [`"one'`, `"one'`],
  ['“one"', '“one"'],
  ['""', ''],
  ['"', '"'],
  ['‘a’', 'a'],
  ["'Don't stop'", "Don't stop"],
  ['"Pay" must look like "Buy"', '"Pay" must look like "Buy"'],
])('one pair of quotation marks around %s comes off', (text, trimmed) => {
  expect(trimQuotedValue({ text, blocks: [] }).text).toBe(trimmed);
});

test('a file whose name has quotation marks stays attached to a goal', () => {
  const value = written({ kind: 'attachment-file', file: { path: '/p/a', name: '‘a’', size: 1 } });
  expect(trimQuotedValue(value)).toEqual(value);
});

test('a draft goes behind another one with its tokens', () => {
  const joined = joinValues(written({ kind: 'goal' }, ' ship ', skill), written({ kind: 'goal' }, ' and ', app));
  expect(joined).toEqual(written({ kind: 'goal' }, ' ship ', skill, '\n/goal and ', app));
  expect(validateComposerValue(joined)).toBe(true);
  const first = written('kept');
  expect(joinValues(first, EMPTY_COMPOSER_VALUE)).toBe(first);
});

test('a tool that is gone leaves no hole in the text', () => {
  const value = written('ask ', { kind: 'computer' }, ' now ', skill, { kind: 'computer' }, '  x');
  expect(withoutBlocks(value, 'computer')).toEqual(written('ask now ', skill, ' x'));
});

test('only words outside blocks count as text', () => {
  expect(hasTextOutsideBlocks(written({ kind: 'goal' }, '  ', skill, '\n'))).toBe(false);
  expect(hasTextOutsideBlocks(written({ kind: 'goal' }, ' x'))).toBe(true);
});

test.each([
  ['go', 'go', ''],
  ['go and test', 'go', 'and test'],
  ['go\nnext word', 'go', 'next word'],
  ['going', 'go', undefined],
  ['please go', 'go', undefined],
  [' of pictures alone', '', ' of pictures alone'],
])('the draft %j after %j was sent is %j', (draft, sent, left) => {
  expect(withoutSent(written(draft), written(sent))?.text).toBe(left);
});
