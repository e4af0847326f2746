import { expect, test } from 'vitest';
import { makeId } from '../document/ids';
import type { LayerNode } from '../document/types';
import { box, text } from '../testing/documents';
import { keepIds } from './kept-ids';

const words = (content: string, id = makeId('lyr')) => text(id, { name: content, content });
const card = (name: string, children: LayerNode[], id = makeId('lyr')) => box(id, children, { name });

test('a section that is written again has the ids of the layers it had, also of moved and reworded ones', () => {
  const old = box(
    'root',
    [card('Taster', [words('Taster', 'a'), words('45 €', 'b')], 'first'), card('Weekend', [], 'second')],
    {
      sectionId: 'prices',
    },
  );
  const added = card('Evening', [words('Evening')]);
  const written = box(makeId('lyr'), [card('Weekend', []), added, card('Taster', [words('Taster'), words('50 €')])]);
  const { sections, idOf } = keepIds([{ id: 'prices', layers: [written] }], [box('other'), old]);
  const [root] = sections[0]?.layers ?? [];
  expect(root).toMatchObject({
    id: 'root',
    children: [{ id: 'second' }, added, { id: 'first', children: [{ id: 'a' }, { id: 'b', content: '50 €' }] }],
  });
  expect(idOf(written.id)).toBe('root');
});
