import type { FormField } from '@varnok/desktop/shared/session-records';
import { expect, test } from 'vitest';
import { readAgentForm, readConnectionOffer } from './agent-forms';
import { activeFields, formResult, initialAnswers } from './form-answers';

const size = { key: 'size', title: 'Size', type: 'integer', minimum: 1, maximum: 9 };
const tags = { key: 'tags', type: 'multiselect', maxItems: 2, custom: true, options: [] };
const wrongNumber = { error: 'Enter a valid number for “Size”.' };

test.each<[string, FormField, unknown, string | undefined, unknown]>([
  ['an empty required answer', { ...size, required: true }, undefined, undefined, { error: 'Answer “Size”.' }],
  ['its key when it has no title', { key: 'x', type: 'text', required: true }, '', undefined, { error: 'Answer “x”.' }],
  ['blanks for a number', size, '  ', undefined, { answer: {} }],
  ['blanks for a required number', { ...size, required: true }, '  ', undefined, { error: 'Answer “Size”.' }],
  ['a number as text', size, ' 3 ', undefined, { answer: { size: 3 } }],
  ['a fraction for a whole number', size, '2.5', undefined, wrongNumber],
  ['no number at all', { ...size, type: 'number' }, 'many', undefined, wrongNumber],
  ['a number out of bounds', size, '10', undefined, wrongNumber],
  ['an other answer alone', tags, undefined, ' red ', { answer: { tags: ['red'] } }],
  [
    'an other answer that is one too many',
    tags,
    ['a', 'b'],
    'red',
    { error: 'Choose the required number of options for “tags”.' },
  ],
  ['an other answer in place of a choice', { key: 'x', type: 'text', custom: true }, 'a', 'b', { answer: { x: 'b' } }],
  ['a key that objects know', { key: '__proto__', type: 'text' }, 'a', undefined, { answer: { ['__proto__']: 'a' } }],
])('%s', (_, field, answer, other, result) => {
  const { key } = field;
  expect(formResult([field], new Map([[key, answer]]), new Map(other ? [[key, other]] : []))).toEqual(result);
});

test('hidden fields answer by their default, inactive ones not at all', () => {
  const fields: FormField[] = [
    { key: 'kind', type: 'text', default: 'a' },
    { key: 'secret', type: 'text', default: 's', hidden: true },
    { key: 'more', type: 'text', default: 'm', when: [{ key: 'kind', value: 'a', op: 'ne' }] },
  ];
  const answers = initialAnswers(fields);
  expect(activeFields(fields, answers).map(({ key }) => key)).toEqual(['kind', 'secret']);
  expect(formResult(fields, answers, new Map())).toEqual({ answer: { kind: 'a', secret: 's' } });
});

test('forms are read member by member', () => {
  expect(readAgentForm({ id: 'a', fields: [{ key: 'x', title: 5, options: [{ value: 1 }] }, {}, null] })).toEqual({
    id: 'a',
    title: 'Question',
    fields: [expect.objectContaining({ key: 'x', title: undefined, options: [] })],
  });
  expect(readAgentForm({ id: 'varnok-connection:x', fields: 'none' })).toBeUndefined();
  const connection = { name: 'Docs', target: 'sh run # \u202escod xpn' };
  const metadata = { kind: 'varnok-connection', connection };
  // Nothing hides what the user agrees to run.
  const target = 'sh run # ‹U+202E›scod xpn';
  expect(readConnectionOffer({ id: 'varnok-connection:x', metadata })).toMatchObject({ target, variables: [] });
  expect(readConnectionOffer({ id: 'x', metadata })).toBeUndefined();
});
