import { type Box, findLayerInDoc, getPageItems, type LayerNode } from '@varnok/canvas-core/interface';
import { box, documentWith, frame, text } from '@varnok/canvas-core/testing/documents';
import { expect, test } from 'vitest';
import { DraggedLayers, type Look } from './dragged-layers';
import { dropPlace } from './drop-place';

const looks = new Map<string, Look>();
const PLAIN = { display: 'plain', isStack: true, hasGround: false, cutsOff: false, lines: 9 } as const;
const ROW = { display: 'row', isStack: false } as const;
const CARD = { hasGround: true } as const;

/** A layer as it would be drawn at a place of its artboard; without children it is a text. */
function drawn(id: string, place: string, look: Partial<Look> = {}, children?: readonly LayerNode[]): LayerNode {
  const [x = 0, y = 0, width = 0, height = 0] = place.split(' ').map(Number);
  const shown: Box = { x, y, width, height };
  looks.set(id, { ...PLAIN, ...look, box: shown });
  return children ? box(id, children) : text(id);
}
const free = (layer: LayerNode): LayerNode => ({ ...layer, style: { position: 'absolute' } });

const shop = [
  drawn('news', '0 0 400 300', CARD, [
    drawn('title', '20 20 360 30'),
    drawn('cards', '20 60 360 140', ROW, [
      drawn('bread', '20 60 170 140', { ...CARD, display: 'column' }, [
        drawn('bread-words', '30 70 150 60'),
        drawn('foot', '30 140 150 50', ROW, [
          drawn('price', '30 150 30 20'),
          drawn('buy', '120 140 60 50', { ...ROW, ...CARD, lines: 1 }, [drawn('buy-words', '130 150 40 20')]),
        ]),
      ]),
      drawn('cake', '210 60 170 140', { ...CARD, display: 'column' }, [drawn('cake-words', '220 70 150 60')]),
    ]),
    drawn('field', '20 220 360 30', { ...CARD, lines: 1 }, [drawn('hint', '30 225 100 20')]),
    drawn('links', '20 260 360 30', ROW, [drawn('link', '20 260 60 30')]),
  ]),
  drawn('photo', '0 300 400 100', CARD, [free(drawn('seal', '40 270 50 50'))]),
  free(drawn('note', '30 90 40 20')),
  free(drawn('tile', '20 500 40 20', {}, [])),
  drawn('tiles', '20 440 360 40', ROW, [drawn('first', '20 440 60 40')]),
];
drawn('page', '0 0 400 600');

test.each<[what: string, to: string, expected: string, direct?: boolean]>([
  ['title', 'bread-words', 'between bread'],
  ['title', 'bread-words', 'between bread', true],
  ['title', 'foot', 'between bread'],
  ['title', 'buy', 'between bread'],
  ['title', 'field', 'between news'],
  ['title', 'links', 'between news'],
  ['hint', 'cake-words', 'between cake'],
  ['buy-words', 'cake-words', 'between cake'],
  ['link', 'buy', 'between foot'],
  ['cake-words', 'foot', 'between bread'],
  ['price', 'links', 'between links'],
  ['bread', 'links', 'between news'],
  ['bread', 'cake', 'between cards'],
  ['seal', 'seal', 'stay'],
  ['note', 'price', 'stay'],
  ['note', 'cake-words', 'between cake'],
  ['tile', 'tiles', 'between tiles'],
])('%s over %s: %s', (what, to, expected, direct = false) => {
  const doc = documentWith([frame('page', shop)]);
  const [page] = doc.pages;
  const source = findLayerInDoc(doc, what);
  const look = (id: string) => looks.get(id);
  if (!page || !source) throw new Error(`There is no ${what}`);
  const middle = (id: string) => {
    const { x, y, width, height } = look(id)?.box ?? expect.fail(id);
    return { x: x + width / 2, y: y + height / 2 };
  };
  const scene = { items: getPageItems(page), look, blocked: new Set<string>(), zoom: 1 };
  const dragged = new DraggedLayers([source], look);
  const place = dropPlace(scene, dragged, middle(to), { direct, isCopy: false, start: middle(what) });
  expect('into' in place ? `${place.kind} ${place.into.id}` : place.kind).toBe(expected);
});
