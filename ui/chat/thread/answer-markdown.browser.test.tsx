import { settled, show } from '@varnok/shell/testing/show';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { AnswerMarkdown } from './answer-markdown';

const sources = ['https://one.example/', 'https://two.example/'];

test.each([
  ['a number for a source', 'Yes [1](#source-1) [2](https://two.example/) .', sources, 'Yes[1][2].'],
  [
    'the words of a link to a source, and its number',
    'In the [Seehof **Plön**](https://two.example/) , [2004](#source-1) [[1]](#source-1)',
    sources,
    'In the Seehof Plön[2], 2004[1][1]',
  ],
  [
    'words for what is no source',
    '[three](#source-3) [zero](#source-01) [else](https://x.example/)',
    sources,
    'three zero else',
  ],
  [
    'links to the web alone',
    '[a](https://x.example/) [b](javascript:alert(1)) [c](file:///etc) [d](/x)',
    [],
    '<a> b c d',
  ],
  [
    'markup as it is written, and no pictures',
    'a <b>bold</b> ![A cat](https://x.example/cat.png) ![](x.png)',
    [],
    'a <b>bold</b> [Image: A cat] [Image]',
  ],
  [
    'every word in angle brackets',
    'Run git clone <url> <dir>, not List<String>.\n\n<div>\n  A sentence\n</div>',
    [],
    'Run git clone <url> <dir>, not List<String>.<div>\n  A sentence\n</div>',
  ],
])('an answer has %s', async (_, text, from, expected) => {
  const place = await show(<AnswerMarkdown text={text} sources={from} onSource={() => {}} />);
  for (const cited of place.querySelectorAll('button')) cited.replaceWith(`[${cited.dataset.sourceNumber}]`);
  for (const link of place.querySelectorAll('a')) link.replaceWith(`<${link.textContent}>`);
  expect(place.textContent).toBe(expected);
  expect(place.querySelector('img, b')).toBeNull();
});

test('a citation opens its source', async () => {
  const open = vi.fn();
  const place = await show(<AnswerMarkdown text="So [2](#source-2)" sources={sources} onSource={open} />);
  place.querySelector<HTMLElement>('[aria-label="View source 2"]')?.click();
  expect(open).toHaveBeenCalledWith(1);
});

test('only words that were added fade in, and each once', async () => {
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  const draw = (text: string, streaming: boolean) =>
    settled(() => root.render(<AnswerMarkdown text={text} streaming={streaming} />));
  const fading = () => Array.from(place.querySelectorAll('.chat-stream-word'), (word) => word.textContent);

  await draw('One two', true);
  expect(fading()).toEqual([]);
  await draw('One two three\n\n- four', true);
  expect(fading()).toEqual(['three', 'four']);
  const three = place.querySelector('.chat-stream-word');
  await draw('One two three\n\n- four `code word` five', true);
  expect(fading()).toEqual(['three', 'four', 'five']);
  expect(place.querySelector('.chat-stream-word')).toBe(three);
  await draw('Another text', true);
  await draw('Another text that is whole', false);
  expect(place.textContent).toBe('Another text that is whole');
  expect(fading()).not.toContain('whole');
  await settled(() => root.unmount());
  place.remove();
});
