import type { CanvasDocument } from '@varnok/canvas-core/interface';
import { box, frame, shape } from '@varnok/canvas-core/testing/documents';
import { expect, test } from 'vitest';
import { dropPlacement } from './tree-drop';
import { indexTree, shownEntries } from './tree-order';

const doc = {
  pages: [
    {
      id: 'page_1',
      name: 'Page 1',
      frames: [
        frame('back', [box('card', [shape('a'), shape('b'), shape('c')]), shape('d', { locked: true })]),
        frame('front', [box('list', [], { visible: false })]),
      ],
      layers: [box('loose', [shape('e')])],
    },
  ],
} as unknown as CanvasDocument;
const entries = indexTree(doc);

test('the tree begins with the frontmost, and folded containers hide what is in them', () => {
  expect([...entries.keys()]).toEqual(['loose', 'e', 'front', 'list', 'back', 'd', 'card', 'c', 'b', 'a']);
  const shown = shownEntries(entries, new Set(['card', 'front']));
  expect(shown.map(({ id, depth }) => `${depth}${id}`)).toEqual(['0loose', '1e', '0front', '0back', '1d', '1card']);
  expect(entries.get('e')).toMatchObject({ frameId: null, siblings: 1 });
});

test.each([
  // Its own list, counted without the dragged one
  ['a onto the upper half of c', 'a', 'c', 0.1, 'above card 2'],
  ['a onto the upper half of b', 'a', 'b', 0.4, 'above card 1'],
  ['a onto the lower half of b, where it is', 'a', 'b', 0.9, undefined],
  ['c onto the upper half of b, where it is', 'c', 'b', 0.1, undefined],
  // Elsewhere
  ['a into the middle of a container', 'a', 'loose', 0.5, 'inside loose 1'],
  ['a beside a container', 'a', 'loose', 0.1, 'above page 3'],
  ['e into an artboard', 'e', 'front', 0.75, 'inside front 1'],
  // Artboards lie on the page only
  ['an artboard onto the middle of another', 'front', 'back', 0.5, 'below page 0'],
  ['an artboard beside a layer in another', 'front', 'card', 0.1, undefined],
  // Nonsense
  ['a container into itself', 'card', 'card', 0.5, undefined],
  ['a container beside what it holds', 'card', 'b', 0.1, undefined],
  ['a locked layer', 'd', 'card', 0.5, undefined],
  ['a layer into a hidden container', 'a', 'list', 0.5, undefined],
])('%s', (_name, dragged, target, share, expected) => {
  const [from, to] = [entries.get(dragged), entries.get(target)];
  const drop = from && to && dropPlacement(from, to, share);
  expect(drop && `${drop.placement} ${drop.parent?.id ?? 'page'} ${drop.index}`).toBe(expected);
});
