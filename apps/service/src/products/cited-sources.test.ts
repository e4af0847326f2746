import { expect, test } from 'vitest';
import { cite } from './cited-sources';

const source = (url: string) => ({ url, title: '', highlight: '' });

test.each([
  ['Rent [1](#source-1), cats [2](#source-2)', 'Rent [1](#source-1), cats [2]', ['https://new.example/']],
  [
    '[3](#source-2) [1](https://a.example)',
    '[3] [1](https://a.example/)',
    ['https://new.example/', 'https://a.example/'],
  ],
  ['[1](https://b.example/$$x/)', '[1](https://b.example/$$x)', ['https://new.example/', 'https://b.example/$$x']],
  [
    '[1](https://new.example) [c](https://c.example/)',
    '[1](https://new.example/) [c](https://c.example/)',
    ['https://new.example/'],
  ],
])('“%s” cites what was found now and before', (text, cited, expected) => {
  const sources = [source('https://new.example/')];
  expect(cite(text, sources, [source('https://a.example/'), source('https://b.example/$$x')])).toBe(cited);
  expect(sources.map(({ url }) => url)).toEqual(expected);
});
