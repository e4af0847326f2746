import { expect, test } from 'vitest';
import { displayUrl } from '../workspace/web-addresses';
import { readIdeas } from './question-ideas';

const long = `${'x'.repeat(110)}?`;
test.each([
  ['```json\n["Why so?", "How else?"]\n```', ['Why so?', 'How else?']],
  ['["One?", "One?", " Two？ ", "Three?"]', ['One?', 'Two？']],
  [JSON.stringify(['No question', 'Two\nlines?', long, 3, 'Fine?']), ['Fine?']],
  ['{"questions": ["Why?"]}', []],
])('questions in the answer %j', (answer, questions) => {
  expect(readIdeas(answer)).toEqual(questions);
});

test('addresses are shown without what goes without saying', () => {
  expect(['https://example.com/', 'https://a.b/c/', 'HTTP://X/'].map(displayUrl)).toEqual([
    'example.com',
    'a.b/c',
    'HTTP://X',
  ]);
});
