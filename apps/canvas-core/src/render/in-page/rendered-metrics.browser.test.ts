import { expect, test } from 'vitest';
import { DOM_CAPTURE_AUDIT_SCRIPT } from '../page-scripts';
import type { RenderedElement, RenderedMetrics } from './rendered-metrics';

/** What the script gives for a body, in the way the hidden page gets it: as a text. */
function measure(html: string): RenderedMetrics[] {
  document.documentElement.style.background = document.body.style.background = 'none';
  document.body.innerHTML = html;
  const text = `window.measured = ${DOM_CAPTURE_AUDIT_SCRIPT}`;
  document.head.append(Object.assign(document.createElement('script'), { text }));
  return (window as unknown as { measured: RenderedMetrics[] }).measured;
}
const layer = (id: string, kind: string, style: string, inside = '', tag = 'div') =>
  `<${tag} data-layer-id="${id}" data-layer-name="${id}" data-layer-kind="${kind}" style="margin:0;font-weight:400;${style}">${inside}</${tag}>`;
const only = (html: string): RenderedElement[] => [...(measure(html)[0]?.elements ?? [])];

test('reads stored layers by their names, without those that are not drawn', () => {
  const elements = only(
    `<div data-frame-id="f" style="width:400px;height:300px">${layer(
      'card',
      'frame',
      'padding:8px',
      layer('title', 'text', 'font:700 20px Arial', 'Hello') +
        layer('gone', 'text', 'display:none', 'x') +
        layer('unseen', 'text', 'visibility:hidden', 'x') +
        layer('pale', 'text', 'opacity:0', 'x') +
        '<icon name="lucide:nope"></icon>',
    )}</div>`,
  );
  expect(elements.map(({ layerId, kind, parentId, ancestorIds }) => [layerId, kind, parentId, ancestorIds])).toEqual([
    ['card', 'frame', 'f', []],
    ['title', 'text', 'card', ['card']],
    ['pale', 'text', 'card', ['card']],
    ['lucide:nope', 'icon', 'card', ['card']],
  ]);
  expect(elements[1]).toMatchObject({ fontSizePx: 20, fontWeight: 700, rawText: 'Hello', textLength: 5 });
  expect(elements[3]?.hasSvg).toBe(false);
});

test('a single line is as high as its ink, so that tight headlines neither overlap nor overflow', () => {
  const [tight, hanging, cut, long, wrapped] = only(
    layer('tight', 'text', 'font:40px/0.9 Arial;width:300px;overflow:hidden', 'Hxn') +
      layer('hanging', 'text', 'font:40px/0.8 Arial;width:300px', 'Hyg') +
      layer('cut', 'text', 'font:40px/0.8 Arial;width:300px;overflow:hidden', 'Hyg') +
      layer('long', 'text', 'font:40px/40px Arial;width:60px;height:60px', 'two lines') +
      layer('wrapped', 'text', 'font:40px/0.9 Arial;width:60px', 'two lines'),
  );
  expect(tight?.clientRects?.[0]?.height).toBeLessThan(32);
  expect(wrapped?.clientRects).toHaveLength(2);
  const overflows = [tight, hanging, cut, long, wrapped].map((element) => element?.inkOverflowY);
  expect(overflows).toEqual([false, false, true, true, false]);
});

test.each([
  ['nothing', '', 'rgb(255, 255, 255)'],
  ['a gradient', 'background:linear-gradient(rgba(0,0,0,0), rgb(20,20,20))', 'rgb(20, 20, 20)'],
  ['a pale layer alone', 'background:rgba(0,0,0,0.3)', 'rgba(0, 0, 0, 0.3)'],
  ['hardly a colour', 'background:rgba(0,0,0,0.05)', 'rgb(255, 255, 255)'],
])('the background of text on %s', (_, style, expected) => {
  const [, text] = only(layer('box', 'frame', style, layer('text', 'text', '', 'x')));
  expect(text?.effectiveBgColor).toBe(expected);
});

test('a pale layer on a dark ground is seen as dark', () => {
  const pale = layer('pale', 'frame', 'background:rgba(255,255,255,0.1)', layer('text', 'text', 'color:#fff', 'x'));
  const text = only(layer('dark', 'frame', 'background:#000', pale)).at(-1);
  expect(text?.effectiveBgColor).toBe('rgba(25.50, 25.50, 25.50, 1.000)');
});

test('words that show a gradient have its colour, and what lies behind them for a ground', () => {
  const filled = 'background:linear-gradient(rgb(9,9,9),red);background-clip:text;color:transparent';
  const title = layer('title', 'frame', filled, `a ${layer('word', 'text', '', 'b', 'span')}`);
  const elements = only(layer('card', 'frame', 'background:rgb(250,250,250)', title));
  expect(elements.at(-1)).toMatchObject({ color: 'rgb(9, 9, 9)', effectiveBgColor: 'rgb(250, 250, 250)' });
});

test('outlined letters are read by whichever of their colours stands out', () => {
  const [black, white] = ['color:#fff;-webkit-text-stroke:2px #000', 'color:#000;-webkit-text-stroke:2px #fff'].map(
    (style) => only(layer('box', 'frame', 'background:#fff', layer('text', 'text', style, 'x'))).at(-1)?.color,
  );
  expect([black, white]).toEqual(['rgb(0, 0, 0)', 'rgb(0, 0, 0)']);
});

const over = 'position:absolute;inset:0;';
const hero = (behind: string) =>
  `<div data-frame-id="f" style="width:300px;height:90px;position:relative">${behind}${layer('text', 'text', 'position:relative', 'x')}</div>`;

test.each([
  ['a dark shade', layer('shade', 'shape', `${over}background:rgb(9,9,9)`), 'rgba(9.00, 9.00, 9.00, 1.000)'],
  ['a pale shade', layer('shade', 'shape', `${over}background:rgba(0,0,0,0.5)`), 'rgba(127.50, 127.50, 127.50, 1.000)'],
  ['a picture', layer('picture', 'image', `${over}width:300px;height:90px`, '', 'img'), 'transparent'],
  [
    'a drawn sky',
    `<svg data-layer-id="s" data-layer-kind="path" style="${over}"><rect width="300" height="90" fill="#00f"/></svg>`,
    'rgba(0.00, 0.00, 255.00, 1.000)',
  ],
  [
    'nothing near',
    layer('far', 'shape', 'position:absolute;top:60px;width:9px;height:9px;background:red'),
    'rgb(255, 255, 255)',
  ],
])('a text that lies on %s has that behind it', (_, behind, expected) => {
  expect(only(hero(behind)).at(-1)?.effectiveBgColor).toBe(expected);
});

test('words that are cut off or covered count as none', () => {
  const text = (id: string, style = '') => layer(id, 'text', `font:16px/20px Arial;${style}`, 'Some words');
  const list = layer('list', 'frame', 'height:30px;overflow:auto', text('first') + text('second') + text('third'));
  const hidden = text('for readers', 'position:absolute;width:1px;height:1px;overflow:hidden');
  const dialog = layer(
    'dialog',
    'frame',
    'position:absolute;top:60px;left:0;width:200px;height:40px;background:#fff',
    text('title'),
  );
  const html = `<div data-frame-id="f" style="position:relative;width:300px;height:100px">${list}${hidden}<div style="height:40px"></div>${text('under')}${dialog}</div>`;
  const elements = only(html);
  const seen = elements.filter(({ kind, textLength }) => kind === 'text' && textLength > 0);
  expect(seen.map(({ layerId }) => layerId)).toEqual(['first', 'second', 'title']);
  expect(seen[1]?.clientRects?.[0]?.height).toBeLessThan(11);
  expect(elements.find(({ layerId }) => layerId === 'third')?.shownRect?.height).toBe(0);
});

test('nobody knows what a loose layer lies on, as the stage is dark or light', () => {
  const item = (inside: string) =>
    `<style>body{background:#000!important}</style><div data-capture-root>${inside}</div>`;
  const [text] = only(item(layer('text', 'text', '', 'x')));
  expect(text?.effectiveBgColor).toBe('transparent');
  const [inFrame] = only(item(`<div data-frame-id="f">${layer('text', 'text', '', 'x')}</div>`));
  expect(inFrame?.effectiveBgColor).toBe('rgb(255, 255, 255)');
});

test('tells of fonts that did not come, and not of names that every system stands in for', () => {
  const families = ['Lost', 'emoji', "'Segoe UI Emoji'", 'Arial', "'Lost', serif"];
  const [metrics] = measure(families.map((name, at) => layer(`t${at}`, 'text', `font-family:${name}`, 'x')).join(''));
  expect(metrics?.fonts).toEqual([{ family: 'Lost', weight: 400, loaded: false }]);
});

test('gives a record for each item of a page', () => {
  const item = (inside: string) => `<div data-capture-root style="position:absolute;width:max-content">${inside}</div>`;
  const found = measure(
    item('<div data-frame-id="f" style="width:50px;height:40px"></div>') + item(layer('l', 'text', '', 'x')),
  );
  expect(found.map(({ elements }) => elements.map(({ layerId, parentId }) => [layerId, parentId]))).toEqual([
    [],
    [['l', null]],
  ]);
  expect(found[0]?.frameRect).toMatchObject({ width: 50, height: 40 });
});

test('plain markup is read element by element, drawings as one', () => {
  const elements = only('<section id="s"><p> Hi <b>you</b></p><hr><svg><path d="M0 0"/></svg></section>');
  expect(elements.map(({ kind, layerId, parentId, rawText }) => [kind, layerId, parentId, rawText.trim()])).toEqual([
    ['frame', 'raw_1', 'raw_2', ''],
    ['text', 'raw_3', 'raw_1', 'Hi'],
    ['text', 'raw_4', 'raw_3', 'you'],
    ['shape', 'raw_5', 'raw_1', ''],
    ['path', 'raw_6', 'raw_1', ''],
  ]);
});
