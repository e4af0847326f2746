import type { AppRecord } from '@varnok/desktop/shared/code-records';
import { expect, test } from 'vitest';
import { commandOptions, commandSections, mentionSections, skillSections } from './mention-rows';
import { type CommandTarget, slashCommands, typedCommand } from './slash-commands';

const canvases = {
  active: { canvasId: 'cnv_3', name: 'Kitchen board' },
  listed: ['Order form', 'Menu', 'Kitchen board', 'Icons'].map((name, at) => ({ canvasId: `cnv_${at + 1}`, name })),
};
const apps = ['Linear', 'Notion'].map((name): AppRecord => ({ id: name.toLowerCase(), name, status: 'connected' }));
const sources = {
  search: '',
  folder: '/work/Shop/',
  openFiles: ['/work/shop/src/a b.ts', '/work/shopping/x.ts', '/etc/hosts'],
  matches: [],
  canvases,
  apps,
  mentionedApps: new Set(['notion']),
  computer: true,
};

function shown(change: Partial<typeof sources>) {
  return mentionSections({ ...sources, ...change }).map(({ title, hint, options }) => [
    title,
    ...(hint ? [hint] : []),
    ...options.map(({ label }) => label),
  ]);
}

test('"@" alone offers a little of everything, the open canvas first', () => {
  expect(shown({})).toEqual([
    ['Tools', 'Computer'],
    ['Canvas', 'New canvas', 'Kitchen board', 'Order form', 'Menu'],
    ['Apps', 'Linear'],
    ['Open files', 'src/a b.ts'],
  ]);
  const [file] = mentionSections(sources).at(-1)?.options ?? [];
  expect(file?.key).toBe('file:///work/shop/src/a%20b.ts');
  expect(shown({ openFiles: [] }).at(-1)).toEqual(['Files', 'Type to search files']);
});

test.each<[string, unknown[]]>([
  ['canvas', [['Canvas', 'New canvas', 'Kitchen board', 'Order form', 'Menu', 'Icons']]],
  [
    'me',
    [
      ['Canvas', 'Menu'],
      ['Files', 'src/menu.ts'],
    ],
  ],
  [
    'new c',
    [
      ['Canvas', 'New canvas'],
      ['Files', 'src/menu.ts'],
    ],
  ],
  [
    'lin',
    [
      ['Apps', 'Linear'],
      ['Files', 'src/menu.ts'],
    ],
  ],
])('"@%s"', (search, sections) => {
  expect(shown({ search, matches: [{ path: 'src/menu.ts', uri: 'file:///m' }] as never })).toEqual(sections);
});

test('at most twelve skills are offered, none while the list is missing', () => {
  const skills = Array.from({ length: 20 }, (_, at) => ({ id: `s${at}`, name: `skill-${at}`, path: `/${at}` }));
  expect(skillSections('skill', skills as never)[0]?.options).toHaveLength(12);
  expect(skillSections('', 'error')).toEqual([]);
});

test('the keys go through commands in their order, the eye by group', () => {
  const target = { setGoal: () => {} } as unknown as CommandTarget;
  const commands = slashCommands(target);
  const options = commandOptions('', commands);
  expect(options.map(({ label }) => label).slice(3)).toEqual([
    '/compact',
    '/btw',
    '/review',
    '/init',
    '/diff',
    '/goal',
  ]);
  expect(commandSections(options)[0]?.options.at(-1)?.label).toBe('/goal');
  expect(
    commandSections(commandOptions('re', commands)).map(({ title, options: rows }) => [title, rows.length]),
  ).toEqual([
    ['Task', 2],
    ['Ask', 1],
  ]);
  expect(typedCommand(' /COMPACT now\nplease ', commands)).toMatchObject({
    command: { name: '/compact' },
    argument: 'now\nplease',
  });
  expect(typedCommand('/goal ship', commands)).toBeUndefined();
  expect(typedCommand('/compacted', commands)).toBeUndefined();
});
