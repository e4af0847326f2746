import { expect, test } from 'vitest';
import { emptyTokens } from '../document/new-document';
import { type DirectionInput, resolveDesignDirection } from './direction';
import { CanvasStyleRegistry } from './styles';

const withDoc = { hasDesignDoc: true, designDocPath: 'DESIGN.md', cssFiles: [], tokens: emptyTokens(), rawVarCount: 0 };
const colors = (bg: string) => ({ ...emptyTokens(), colors: { bg } });

test.each<[DirectionInput, string, string | null, string, readonly string[]]>([
  [{}, 'agent', null, 'agent chooses', []],
  [{ promptDirection: '  ' }, 'agent', null, 'agent chooses', []],
  [{ canvasActiveStyle: ' Swiss-Grid' }, 'canvas-style', 'swiss-grid', 'style "Swiss Grid"', ['canvas-style']],
  [{ canvasActiveStyle: 'neon' }, 'canvas-style', 'neon', 'style "neon"', []],
  [{ canvasActiveStyle: 'warm-craft', repo: withDoc }, 'repo', 'warm-craft', '(DESIGN.md) and 0 CSS', ['canvas-style']],
  [{ repo: withDoc, promptDirection: 'Loud' }, 'prompt', null, 'user prompt', []],
  [{ promptStyleId: 'quiet-luxury' }, 'prompt', 'quiet-luxury', 'user prompt', ['prompt-style']],
])('%j is decided by the %s', (input, source, styleId, note, tokenSources) => {
  const direction = resolveDesignDirection(input);
  expect(direction).toMatchObject({ source, styleId, tokenSources });
  expect(direction.notes.join()).toContain(note);
});

test('the project’s colours win over the canvas’s, and these over its style’s', () => {
  const canvas = { canvasActiveStyle: 'swiss-grid', canvasTokens: colors('#111') };
  expect(resolveDesignDirection(canvas).tokens.colors).toMatchObject({ bg: '#111', accent: '#d9381e' });
  const repo = { ...withDoc, tokens: colors('#222') };
  expect(resolveDesignDirection({ ...canvas, repo }).tokens.colors.bg).toBe('#222');
});

test('a registered style takes the place of one with its id, and nobody changes it from outside', () => {
  const registry = new CanvasStyleRegistry();
  const own = {
    id: ' Editorial-Paper ',
    name: 'Ours',
    summary: '',
    tokens: { colors: { bg: '#fff' } },
    principles: [],
  };
  registry.register(own);
  own.tokens.colors.bg = 'changed';
  expect(registry.list().map(({ name }) => name)).toEqual([
    'Varnok Graphite',
    'Ours',
    'Swiss Grid',
    'Warm Craft',
    'Technical Mono',
    'Quiet Luxury',
  ]);
  expect(registry.get('editorial-paper')?.tokens.colors).toEqual({ bg: '#fff' });
  expect(() => registry.register({ ...own, id: ' ' })).toThrow('Style id cannot be empty.');
});
