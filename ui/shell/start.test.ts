import { expect, test } from 'vitest';
import { failure, folderName } from './bridge';
import { firstRoute } from './first-route';

test.each([
  ['code', '/settings/about', '/code'],
  ['last', null, '/chat'],
  ['last', '/create?s=1&draft=2', '/create?s=1&draft=2'],
  ['last', 'https://example.com/chat', '/chat'],
  [undefined, '/settings/about', '/settings/about'],
])('a page that starts in %s, after %s, shows %s', (start, last, route) => {
  expect(firstRoute(start, last)).toBe(route);
});

test.each([
  [new Error("Error invoking remote method 'code:call': Error: Unknown Code request"), 'Unknown Code request'],
  [new Error("Error invoking remote method 'canvas:open': CanvasError: Gone"), 'Gone'],
  ['No such folder', 'No such folder'],
  [
    new Error("Told: Error invoking remote method 'code:call': Error: x"),
    "Told: Error invoking remote method 'code:call': Error: x",
  ],
])('%s is told as one sentence', (error, text) => {
  expect(failure(error)).toBe(text);
});

test('a path is called by its last part on every system', () => {
  expect(['C:\\work\\site', '/home/a/project', '/home/a/project/', '/'].map(folderName)).toEqual([
    'site',
    'project',
    'project',
    '/',
  ]);
});
