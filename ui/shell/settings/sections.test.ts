/*
 * Checks which settings sections a search leaves, by the labels of their items.
 */
import { expect, test } from 'vitest';
import { searchSections, settingsSections } from './sections';

const found = (search: string) =>
  searchSections(settingsSections, search).flatMap(({ items }) => items.map(({ label }) => label));

// 'yolo' finds Code, so a search looks at more than labels; ' Theme ' shows that outer spaces
// don't count.
test.each([
  ['yolo', ['Code']],
  [' Theme ', ['General', 'Appearance']],
  ['mcp', ['MCP servers']],
  ['nonsense', []],
])('a search for "%s" leaves %j', (search, labels) => {
  expect(found(search)).toEqual(labels);
});

test('a blank search leaves every group as it is', () => {
  expect(searchSections(settingsSections, ' ')).toEqual(settingsSections);
});
