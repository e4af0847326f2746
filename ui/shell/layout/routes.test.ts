import { expect, test } from 'vitest';
import { isAppRoute, normalizeChatRoute, settingsSectionOf } from './routes';

const id = '0B5A3C1E-7f42-4d0a-9c1b-2f6e8d7a9b10';

test.each([
  ['/chat', '/chat'],
  ['/chat?', '/chat'],
  [`/chat?c=${id}`, `/chat?c=${id}`],
  ['/chat?c=', null],
  ['/chat?c=not-an-id', null],
  [`/chat?c=${id}&x=1`, null],
  ['/chat#top', null],
  ['/chats', null],
  ['', null],
  [null, null],
])('the chat route %s is kept as %s', (route, kept) => {
  expect(normalizeChatRoute(route)).toBe(kept);
});

test.each([
  ['/settings/mcp', 'mcp'],
  ['/settings/security', 'account'],
  ['/settings/connections', 'mcp'],
  ['/settings/about/', null],
  ['/settings/About', null],
  ['/settings', null],
  ['/settings/constructor', null],
])('%s shows the settings page %s', (path, section) => {
  expect(settingsSectionOf(path)).toBe(section);
});

test('only whole paths are app routes', () => {
  expect(['/code', '/create', '/settings/profile'].every(isAppRoute)).toBe(true);
  expect(['/codex', '/', '/code/', '/settings/'].some(isAppRoute)).toBe(false);
});
