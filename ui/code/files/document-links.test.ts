import { expect, test } from 'vitest';
import { isWebLink, linkedFile } from './document-links';

test.each([
  ['C:\\p\\docs\\a.md', '../img/x.png', 'C:\\p\\img\\x.png'],
  ['C:\\p\\docs\\a.md', 'b%20c.md#top', 'C:\\p\\docs\\b c.md'],
  ['/p/docs/a.md', '/etc/x', '/etc/x'],
  ['/a.md', 'b.md?raw=1', '/b.md'],
  ['/p/a.md', '100%.md', '/p/100%.md'],
  ['/p/a.md', '//elsewhere/share/x', undefined],
  ['/p/a.md', 'javascript:alert(1)', undefined],
])('in %s, %s leads to %s', (document, link, path) => {
  expect(linkedFile(document, link)).toBe(path);
});

test('web and mail addresses are not files', () => {
  expect(['HTTPS://x', 'mailto:a@b.c', 'a.md', 'file:///a'].map(isWebLink)).toEqual([true, true, false, false]);
});
