import { expect, test } from 'vitest';
import { EMPTY_COMPOSER_VALUE, segmentsToValue, type TokenBlock } from './composer-value';
import { valueToPayload } from './payload';

function written(...pieces: (string | TokenBlock)[]) {
  return segmentsToValue(
    pieces.map((piece) =>
      typeof piece === 'string' ? { kind: 'text', text: piece } : { kind: 'block', block: piece },
    ),
  );
}

test('an empty value is an empty message', () => {
  expect(valueToPayload(EMPTY_COMPOSER_VALUE)).toEqual({
    kind: 'message',
    text: '',
    skills: [],
    files: [],
    imageMentions: {},
    documents: [],
    computer: false,
  });
});

test('the objective of a goal loses its quotation marks, and mentions follow it', () => {
  const skill: TokenBlock = { kind: 'skill', skill: { id: 't', name: 'testing', path: '/s' } };
  expect(valueToPayload(written({ kind: 'goal' }, ' “Ship with ', skill, '”'))).toMatchObject({
    kind: 'goal',
    text: 'Ship with $testing',
    skills: [{ id: 't', name: 'testing', path: '/s', mention: { start: 10, end: 18, text: '$testing' } }],
  });
});

test('every mention holds its token in the trimmed text', () => {
  const { text, skills, files, imageMentions, documents, ...rest } = valueToPayload(
    written(
      '\n  See ',
      { kind: 'attachment-image', id: 'pic', name: 'a.png' },
      ' ',
      { kind: 'file', file: { uri: 'file:///p/b.ts', name: 'b.ts' } },
      ' ',
      { kind: 'attachment-file', file: { path: '/c.pdf', name: 'c.pdf', size: 3 } },
      { kind: 'app', app: { id: 'linear', name: 'Linear' } },
      { kind: 'app', app: { id: 'linear', name: 'Linear' } },
      { kind: 'computer' },
      '  ',
    ),
  );
  const mentions = [...skills, ...files, ...documents].map(({ mention }) => mention);
  for (const mention of [...mentions, imageMentions.pic]) {
    expect(text.slice(mention?.start, mention?.end)).toBe(mention?.text);
  }
  expect(text.startsWith('See a.png @b.ts c.pdf')).toBe(true);
  expect(rest).toEqual({ kind: 'message', computer: true, apps: ['linear'] });
});
