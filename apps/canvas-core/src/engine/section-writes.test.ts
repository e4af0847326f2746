import { expect, test } from 'vitest';
import { findFrameInDoc } from '../document/find-layer';
import { box, documentWith, frame, orderOf, text } from '../testing/documents';
import { CanvasSessionEngine } from './session-engine';

const agent = { actor: 'agent', agentId: 'one' } as const;
const from = (sectionId: string) => text(`${sectionId}1`, { sectionId });
const start = () =>
  new CanvasSessionEngine(
    documentWith(
      [
        frame('frm_a', [from('a'), from('b'), box('own', [text('a2', { sectionId: 'a' })]), from('c')], {
          background: 'url(x)',
        }),
      ],
      [text('p1', { sectionId: 's' }), text('p2'), text('p3', { sectionId: 's' })],
    ),
  );
const children = (engine: CanvasSessionEngine) =>
  findFrameInDoc(engine.snapshot(), 'frm_a')?.frame.children.map((layer) => layer.id);

test('a rewritten section keeps its ids and its place', () => {
  const engine = start();
  const sections = [
    { id: 'a', layers: [text('a1'), text('n1')], warnings: ['w1'] },
    { id: 'd', layers: [], warnings: ['w2'] },
  ];
  const { changedIds, warnings, data } = engine.writeSections({ frameId: 'frm_a', sections }, agent);
  expect(children(engine)).toEqual(['a1', 'n1', 'b1', 'own', 'c1']);
  expect([changedIds, warnings, data.layerIds]).toEqual([
    ['a1', 'n1'],
    ['w1', 'w2'],
    ['a1', 'n1'],
  ]);
  expect(findFrameInDoc(engine.snapshot(), 'frm_a')?.frame).toMatchObject({
    revision: 1,
    children: [{ sectionId: 'a' }, { sectionId: 'a' }, {}, { children: [{ id: 'a2' }] }, {}],
  });
  engine.writeSections({ frameId: 'frm_a', sections: [{ id: 'a', layers: [] }] }, agent);
  expect(children(engine)).toEqual(['b1', 'own', 'c1']);
  engine.writeSections({ frameId: 'frm_a', sections: [{ id: 'a', layers: [text('a1')] }], replaceAll: true }, agent);
  expect(children(engine)).toEqual(['a1']);
});

test('words that the user typed are quoted when a section written again lacks them', () => {
  const engine = start();
  const write = (...contents: string[]) => {
    const layers = contents.map((content, at) => ({ ...text(`t${at}`), content }));
    return engine.writeSections({ frameId: 'frm_a', sections: [{ id: 'c', layers }] }, agent).warnings;
  };
  const rates = 'Rates from 1 May, '.repeat(9).trim();
  // From before the history began: nobody knows who wrote it.
  expect(write('Opening hours', 'Prices')).toEqual(['Replaced an earlier text “c1”']);
  engine.editLayers([{ layerId: 't0', setText: 'Open from nine' }], { actor: 'user' });
  expect(write('Hours: Open  from nine', 'Rates')).toEqual([]);
  engine.editLayers([{ layerId: 't1', setText: rates }], { actor: 'user' });
  expect(write('Hours', '9')).toEqual([`Replaced the user's text “${rates}”`]);
  engine.editLayers([{ layerId: 't1', setText: '8' }], { actor: 'user' });
  expect(write('Open until 18:00')).toEqual(["Replaced the user's text “8”"]);
});

test('frame changes, tokens and layers are one step', () => {
  const engine = start();
  const input = {
    frameId: 'frm_a',
    sections: [{ id: 'd', layers: [text('d1')] }],
    frameChanges: { name: 'Home', width: 0, background: 'red' },
    tokens: { fonts: { body: 'Inter' } },
  };
  expect(engine.writeSections(input, agent).changedIds).toEqual(['frm_a', 'tokens', 'd1']);
  const { frame: written } = findFrameInDoc(engine.snapshot(), 'frm_a') ?? {};
  expect(written).toMatchObject({ name: 'Home', width: 400, background: 'url(x)', style: { fill: 'red' } });
  engine.undo();
  expect(engine.canUndo).toBe(false);
  expect(engine.snapshot().tokens.fonts).toEqual({});
});

test('undo puts loose layers back into a page order that differs from their list', () => {
  const engine = start();
  engine.editLayers([{ layerId: 'p3', reorder: { index: 0 } }], agent);
  const before = orderOf(engine);
  engine.writeSections({ sections: [{ id: 's', layers: [text('new')] }] }, agent);
  expect(orderOf(engine)).toEqual(['frm_a', 'new', 'p2']);
  engine.undo();
  expect(orderOf(engine)).toEqual(before);
});

test('a retry replays, although compiling again gave other layers', () => {
  const engine = start();
  const write = (id: string) =>
    engine.writeSections(
      { sections: [{ id: 'x', layers: [text(id)] }], idempotencyKeyInput: { html: '<p>' } },
      { ...agent, requestId: 'r' },
    );
  expect([write('n1').data.layerIds, write('n2').data.layerIds]).toEqual([['n1'], ['n1']]);
});

test('a target has to be there', () => {
  const sections = [{ id: 'x', layers: [] }];
  const write = (input: object) => () => start().writeSections({ sections, ...input }, agent);
  expect(write({ frameId: 'gone' })).toThrow('Frame "gone" not found.');
  expect(write({ pageId: 'gone' })).toThrow('Page "gone" not found.');
  expect(write({ frameChanges: { name: 'x' } })).toThrow('Frame changes require a frame.');
});
