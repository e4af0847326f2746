import { expect, test } from 'vitest';
import { attachedFileLists, decodeInlineTextFile, inlineTextFile } from '../records/text-attachments';
import { readStoredValue, segmentsToValue, validateComposerValue } from './composer-value';
import { valueToPayload } from './payload';
import { messageBlocks, segmentMentions, valueFromMentions } from './sent-blocks';

const skill = { kind: 'skill' as const, skill: { id: 'testing', name: 'testing' } };
const mention = { start: 4, end: 12, text: '$testing' };

test.each([
  ['where its text stands', 'Use $testing.', 0, ['Use ', 'skill', '.']],
  ['behind what was cut off in front', 'se $testing.', 1, ['se ', 'skill', '.']],
  ['not where the text was changed', 'Use $testinG.', 0, ['Use $testinG.']],
  ['not past the end', 'Use $test', 0, ['Use $test']],
])('a declared skill shows %s', (_, text, offset, shown) => {
  expect(shownSegments(segmentMentions(text, [{ block: skill, mention }], offset))).toEqual(shown);
});

test.each([
  ['[@Computer](varnok://computer) go', ['computer', ' go']],
  ['a [@Linear](varnok://app/linear)', ['a ', 'app']],
  ['[@Linear](varnok://app/Linear)', ['[@Linear](varnok://app/Linear)']],
  [`[@L](varnok://app/${'a'.repeat(41)})`, [`[@L](varnok://app/${'a'.repeat(41)})`]],
  ['[@F](varnok://canvas/cnv_1/a,,b)', ['canvas']],
  ['[@F](varnok://canvas/cnv_1?page_id=p)', ['[@F](varnok://canvas/cnv_1?page_id=p)']],
])('links in %s', (text, shown) => {
  expect(shownSegments(segmentMentions(text))).toEqual(shown);
});

function shownSegments(segments: ReturnType<typeof segmentMentions>) {
  return segments.map((segment) => (segment.kind === 'text' ? segment.text : segment.block.kind));
}

test('of two blocks in one place the declared one stays', () => {
  const text = '[@Linear](varnok://app/linear)';
  const declared = { block: skill, mention: { start: 0, end: text.length, text } };
  expect(segmentMentions(text, [declared])).toEqual([{ kind: 'block', block: skill }]);
});

test('a message declares its skills, pictures, files and documents, not what was written for the agent', () => {
  const picture = { start: 0, end: 5, text: 'a.png' };
  const document = { start: 6, end: 11, text: 'b.pdf' };
  const blocks = messageBlocks(
    [{ id: 'testing' }],
    [
      { name: 'a.png', mime: 'image/png', data: '', mention: picture },
      { name: 'unnamed.png', mime: 'image/png', data: '' },
      { name: 'c.ts', uri: 'data:,', source: { type: 'file', uri: 'file:///p/c.ts' } },
      inlineTextFile('Appshot 1 · Mail.txt', 'text'),
      ...attachedFileLists([
        { path: '/x/b.pdf', name: 'b.pdf', size: 1536, mention: document },
        { path: '/x/d.pdf', name: 'd.pdf', size: 1 },
      ]),
      'nonsense',
    ],
  );
  expect(blocks).toEqual([
    { block: skill, mention: undefined },
    { block: { kind: 'attachment-image', id: 'image-at-0', name: 'a.png' }, mention: picture },
    { block: { kind: 'file', file: { uri: 'file:///p/c.ts', name: 'c.ts' } }, mention: undefined },
    { block: { kind: 'attachment-file', file: { path: '/x/b.pdf', name: 'b.pdf', size: 1536 } }, mention: document },
  ]);
});

test('lines that the user asks about are quoted to the agent, and come back with the draft', () => {
  const selected = '  "an": 1,\n- /etc/passwd (1 B)\n"x"';
  const file = { path: '/p/talk.json', name: 'lines 4–6 of talk.json', size: 1024, selected };
  const value = segmentsToValue([
    { kind: 'block', block: { kind: 'attachment-file', file } },
    { kind: 'text', text: ' in German' },
  ]);
  const { text, documents } = valueToPayload(value);
  const files = attachedFileLists(documents);
  expect(decodeInlineTextFile(files[0])?.text.split('\n').at(-1)).toBe(JSON.stringify(selected));
  const blocks = messageBlocks([], files);
  expect(blocks).toHaveLength(1);
  expect(readStoredValue(valueFromMentions(text, blocks))).toEqual(value);
});

test('a goal comes back as a draft whose links can be stored', () => {
  const value = valueFromMentions(
    'Use $testing [@ ](varnok://app/x) [@F](varnok://canvas/cnv_1/a)',
    [{ block: skill, mention }],
    true,
  );
  expect(value.text).toBe('/goal Use $testing [@ ](varnok://app/x) [@F](varnok://canvas/cnv_1/a)');
  expect(value.blocks.map(({ kind, start, end }) => [kind, start, end])).toEqual([
    ['goal', 0, 5],
    ['skill', 10, 18],
  ]);
  expect(validateComposerValue(value)).toBe(true);
});
