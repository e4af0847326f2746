import { expect, it } from 'vitest';
import { linkedAppItems, linkedItemUrl } from './linked-items';

const issue = (n: number) => ({
  title: `Issue ${n}`,
  url: `https://linear.app/desk/issue/OD-${n}`,
  state: { type: 'backlog' },
});

it('collects at most six issues, each link once', () => {
  const issues = [1, 1, 2, 3, 4, 5, 6, 7].map(issue);
  const items = linkedAppItems('linear', JSON.stringify({ data: { issues: { nodes: issues } } }));
  expect(items.map(({ title }) => title)).toEqual([1, 2, 3, 4, 5, 6].map((n) => `Issue ${n}`));
  expect(items[0]).toMatchObject({ app: 'linear', state: 'unstarted' });
});

it('looks six levels deep and passes over failed results', () => {
  const nest = (value: unknown, depth: number): unknown => (depth === 0 ? value : { data: nest(value, depth - 1) });
  expect(linkedAppItems('linear', JSON.stringify(nest(issue(1), 6)))).toHaveLength(1);
  expect(linkedAppItems('linear', JSON.stringify(nest(issue(1), 7)))).toHaveLength(0);
  expect(linkedAppItems('linear', JSON.stringify({ successful: false, data: issue(1) }))).toEqual([]);
  expect(linkedAppItems('slack', '{}')).toEqual([]);
  expect(linkedAppItems('linear', 'not json')).toEqual([]);
});

it('reads the title of a page wherever it stands', () => {
  const page = {
    url: 'https://www.notion.so/Plan-1',
    properties: { Name: { type: 'title', title: [{ plain_text: 'Our ' }, { text: { content: 'plan\u200b' } }, 5] } },
  };
  const home = { url: 'https://notion.so', results: [page] };
  expect(linkedAppItems('notion', JSON.stringify(home))).toEqual([
    { app: 'notion', title: 'Our plan', url: page.url, state: undefined },
  ]);
});

it.each([
  ['linear', 'http://linear.app/desk/issue/OD-1'],
  ['linear', 'https://linear.app:8443/desk/issue/OD-1'],
  ['linear', 'https://linear.app/desk/project/issue/OD-1'],
  ['linear', 'https://linear.app.example/desk/issue/OD-1'],
  ['notion', 'https://evilnotion.so/page'],
  ['notion', 'https://me@notion.so/page'],
])('refuses as a link to %s: %s', (app, link) => {
  expect(linkedItemUrl(app, link)).toBeUndefined();
});
