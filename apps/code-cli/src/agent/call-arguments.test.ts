import { expect, test } from 'vitest';
import { readArguments } from './call-arguments';

const properties = {
  path: { type: 'string' },
  limit: { type: 'integer' },
  all: { type: 'boolean' },
  todos: { type: 'array' },
  patches: {
    type: 'array',
    items: { type: 'object', properties: { style: { type: 'object' }, depth: { type: 'integer' } } },
  },
};

test.each<[string, object]>([
  ['', {}],
  ['null', {}],
  ['{"path":"a\n\tb","limit":2}', { path: 'a\n\tb', limit: 2 }],
  ['"{\\"path\\":\\"a\\"}"', { path: 'a' }],
  ['{"limit":"12","all":"true","todos":"[1]","path":"7"}', { limit: 12, all: true, todos: [1], path: '7' }],
  ['{"limit":"many","path":"a","all":null,"more":null}', { limit: 'many', path: 'a', more: null }],
  [
    '{"patches":["{}",{"style":"{\\"fill\\":null}","depth":"3"}]}',
    { patches: [{}, { style: { fill: null }, depth: 3 }] },
  ],
])('reads %j', (json, expected) => {
  expect(readArguments(json, { properties })).toEqual(expected);
});

test.each([
  ['{"path":"a"', false, /no valid JSON.* after: \{"path":"a"$/],
  ['{"path":"a" "limit":1}', false, /after: \{"path":"a"$/],
  ['{"path":"a', true, /cut off/],
  ['', true, /cut off/],
  ['[1]', false, /JSON object/],
])('says what is wrong with %j', (json, isCutOff, words) => {
  expect(() => readArguments(json, { properties }, isCutOff)).toThrow(words);
});
