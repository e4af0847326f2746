import { afterEach, expect, test } from 'vitest';
import { findFrameInDoc } from '../document/find-layer';
import type { FieldMap, LayerNode } from '../document/types';
import { CANVAS_BASE_RESET_CSS } from '../markup/document-css';
import { serializeFrameToHtmlCss } from '../markup/layer-html';
import { box, documentWith, frame, text } from '../testing/documents';
import { CanvasSessionEngine } from './session-engine';

afterEach(() => document.body.replaceChildren());

const card = (id: string, style: FieldMap, layout?: FieldMap) => box(id, [text(`words of ${id}`)], { style, layout });
const padded = { padding: '24px' };
const line = { stroke: { width: 1, color: '#000', align: 'center' } };

test.each<[string, FieldMap, (id: string) => LayerNode]>([
  ['in a row', { gap: '24px' }, (id) => card(id, { flex: '1 1 0%' }, padded)],
  ['in a column', { direction: 'column', gap: '8px 90px' }, (id) => card(id, { flex: '1 1 0%' }, padded)],
  [
    'with borders and margins',
    { columnGap: 10 },
    (id) => card(id, { flex: '1', margin: '0 6px', ...line }, { paddingLeft: 30 }),
  ],
  ['that begin as wide as their words', { gap: '24px' }, (id) => card(id, { flexGrow: '1' }, padded)],
  ['that begin at a part of the row', { gap: '24px' }, (id) => card(id, { flex: '1 1 20%' }, padded)],
  ['that begin at a width', { gap: '24px' }, (id) => card(id, { flex: '1 1 80px' }, padded)],
  [
    'one of which doesn’t grow',
    { gap: '24px' },
    (id) => card(id, id === 'a' ? { width: '60px', flexShrink: 0 } : { flex: '1 1 0%' }, id === 'a' ? {} : padded),
  ],
  [
    'that share the room between them',
    { justify: 'space-between' },
    (id) => card(id, { width: '90px', margin: '0 6px' }),
  ],
  [
    'that one pushes away',
    { direction: 'column', gap: '9px' },
    (id) => card(id, id === 'a' ? { marginTop: 'auto' } : {}),
  ],
  [
    'one of which pushes the next',
    { gap: '9px' },
    (id) => card(id, { width: '90px', margin: id === 'b' ? '0 0 0 auto' : 0 }),
  ],
])('cards %s are as large in a group as before, and where they were', (_, layout, make) => {
  const ids = ['a', 'b', 'c', 'd'];
  const style = { width: '900px', height: '600px' };
  const row = box('row', ids.map(make), { layout: { display: 'flex', ...layout }, style });
  const engine = new CanvasSessionEngine(documentWith([frame('frm', [row], { width: 900, height: 600 })]));
  const measure = () => {
    const doc = engine.snapshot();
    const drawn = findFrameInDoc(doc, 'frm')?.frame;
    if (!drawn) throw new Error('The frame is gone.');
    const { html, css } = serializeFrameToHtmlCss(doc, drawn);
    const host = document.body.appendChild(document.createElement('div'));
    const root = host.attachShadow({ mode: 'open' });
    root.innerHTML = `<style>${CANVAS_BASE_RESET_CSS}${css}</style>${html}`;
    const boxes = ids.map((id) => root.querySelector(`[data-layer-id="${id}"]`)?.getBoundingClientRect());
    host.remove();
    return boxes.map((each) => each && [each.x, each.y, each.width, each.height].map(Math.round));
  };
  const before = measure();
  const bounds = Object.fromEntries(
    ids.map((id, at) => {
      const [x = 0, y = 0, width = 0, height = 0] = before[at] ?? [];
      return [id, { x, y, width, height }];
    }),
  );
  engine.groupLayers({ ids: ['a', 'b'], bounds }, { actor: 'user' });
  expect(measure()).toEqual(before);
});
