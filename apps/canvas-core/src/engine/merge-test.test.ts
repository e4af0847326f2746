import { expect, test } from 'vitest';
import { findLayerInDoc } from '../document/find-layer';
import { box, documentWith, frame, text } from '../testing/documents';
import { CanvasSessionEngine } from './session-engine';
import type { WriteMeta } from './write-guards';

type Write = (engine: CanvasSessionEngine, meta: WriteMeta) => unknown;

const start = () =>
  new CanvasSessionEngine(
    documentWith([
      frame('home', [
        box('menu', [text('link'), text('old')], { sectionId: 'menu' }),
        box('cards', [box('card1', [text('name1'), text('price1')]), box('card2', [text('price2')]), box('card3')], {
          sectionId: 'cards',
        }),
      ]),
      frame('about', [text('story', { sectionId: 'menu' })]),
    ]),
  );

const all =
  (...writes: readonly Write[]): Write =>
  (engine, meta) => {
    for (const write of writes) write(engine, meta);
  };
const say =
  (...ids: string[]): Write =>
  (engine, meta) =>
    engine.editLayers(
      ids.map((layerId) => ({ layerId, setText: `${layerId} by ${meta.actor}` })),
      meta,
    );
const paint =
  (layerId: string): Write =>
  (engine, meta) =>
    engine.editLayers([{ layerId, setStyle: { fill: meta.actor } }], meta);
const remove =
  (id: string): Write =>
  (engine, meta) =>
    engine.deleteLayers([id], meta);
const move =
  (layerId: string, index: number, parentId?: string | null, frameId?: string): Write =>
  (engine, meta) =>
    engine.editLayers([{ layerId, reorder: { index, parentId, frameId } }], meta);
const add =
  (parentId: string | null, index?: number): Write =>
  (engine, meta) =>
    engine.createLayer({ frameId: 'home', parentId, index, layer: text(`new by ${meta.actor}`) }, meta);
const group =
  (...ids: string[]): Write =>
  (engine, meta) =>
    engine.groupLayers({ ids }, meta);
const ungroup =
  (layerId: string): Write =>
  (engine, meta) =>
    engine.ungroupLayer({ layerId }, meta);
const section =
  (id: string): Write =>
  (engine, meta) =>
    engine.writeSections({ frameId: 'home', sections: [{ id, layers: [text('')] }] }, meta);
const screen: Write = (engine, meta) =>
  engine.writeSections({ frameId: 'home', sections: [{ id: 'all', layers: [text('')] }], replaceAll: true }, meta);
const tokens: Write = (engine, meta) =>
  engine.writeSections({ frameId: 'home', sections: [], tokens: { colors: { ink: meta.actor } } }, meta);
const lock =
  (layerId: string): Write =>
  (engine, meta) =>
    engine.editLayers([{ layerId, locked: true }], meta);
const undo: Write = (engine) => engine.undo();

test.each<[string, Write, { goesWith?: readonly Write[]; meets?: readonly Write[] }]>([
  [
    'rewords a text',
    say('name1'),
    {
      goesWith: [say('price1', 'price2'), paint('name1'), move('card1', 2), remove('card2'), section('menu'), tokens],
      meets: [say('name1'), say('price1', 'name1'), remove('name1'), remove('card1'), section('cards')],
    },
  ],
  [
    'deletes a layer',
    remove('old'),
    {
      goesWith: [
        say('link'),
        remove('link'),
        remove('old'),
        remove('menu'),
        move('card1', 2),
        section('cards'),
        add('menu'),
      ],
      // It would come back.
      meets: [section('menu')],
    },
  ],
  ['deletes a card', remove('card1'), { goesWith: [say('price2')], meets: [move('card3', 0), section('cards')] }],
  [
    'deletes a section',
    remove('menu'),
    { goesWith: [section('cards'), section('new')], meets: [section('menu'), screen] },
  ],
  [
    'adds a layer',
    add('card1'),
    {
      goesWith: [say('name1'), add('card1'), remove('card2'), section('menu'), move('card1', 2)],
      meets: [remove('card1'), section('cards'), move('price1', 0), add('card1', 0)],
    },
  ],
  [
    'puts cards into another order',
    move('card1', 2),
    {
      goesWith: [
        say('name1', 'price2'),
        paint('card1'),
        add('cards'),
        section('menu'),
        move('link', 1),
        remove('card2'),
      ],
      meets: [move('card3', 0), remove('card1'), section('cards')],
    },
  ],
  [
    'saves a text from a card',
    move('price1', 0, 'card2'),
    { goesWith: [say('price1'), remove('card1')], meets: [remove('card2'), section('cards')] },
  ],
  [
    'takes a section away and deletes it there',
    all(move('menu', 0, null, 'about'), remove('menu')),
    { meets: [section('menu')], goesWith: [section('cards'), section('new')] },
  ],
  ['takes a text out of its section', move('link', 0, null), { meets: [section('menu')], goesWith: [remove('menu')] }],
  [
    'takes a section out of its frame and back',
    all(move('menu', 0, null, 'about'), undo),
    { meets: [section('menu')], goesWith: [section('cards'), section('new'), add(null)] },
  ],
  [
    'moves a section of another frame',
    move('story', 0, 'card1', 'home'),
    { goesWith: [section('new'), section('menu')], meets: [screen] },
  ],
  [
    'locks a layer of another frame',
    lock('story'),
    { goesWith: [section('menu'), add('menu'), move('card1', 2), screen] },
  ],
  ['locks a layer', lock('link'), { goesWith: [say('name1')], meets: [section('cards'), add('menu')] }],
  [
    'takes reworded text to another frame',
    all(say('name1'), move('name1', 0, null, 'about')),
    { goesWith: [say('price1'), paint('name1')], meets: [say('name1'), remove('about')] },
  ],
  [
    'groups cards',
    group('card1', 'card2'),
    {
      goesWith: [say('name1', 'price2'), paint('card1'), remove('card2'), section('menu')],
      meets: [move('card1', 2), move('card3', 0), remove('cards'), section('cards')],
    },
  ],
  ['rewords and groups', all(say('name1'), group('card1')), { goesWith: [say('price1')], meets: [say('name1')] }],
  ['dissolves a card', ungroup('card1'), { goesWith: [say('name1')], meets: [move('card2', 0), section('cards')] }],
  ['takes words back', all(say('name1'), undo), { goesWith: [say('price1'), section('menu')], meets: [say('name1')] }],
  ['brings a layer back', all(remove('old'), undo), { goesWith: [say('link')], meets: [say('old'), section('menu')] }],
  ['sets tokens', tokens, { goesWith: [say('name1'), section('menu'), remove('old'), add(null)], meets: [tokens] }],
])('the user %s while an agent draws', (_, change, { goesWith = [], meets = [] }) => {
  const outcomeOf = (write: Write) => {
    const engine = start();
    change(engine, { actor: 'user' });
    try {
      write(engine, { actor: 'agent', agentId: 'one', baseRevision: 0 });
      return 'goes with it';
    } catch (error) {
      return String(error).includes('revision mismatch') ? 'meets it' : error;
    }
  };
  expect(goesWith.map(outcomeOf)).toEqual(goesWith.map(() => 'goes with it'));
  expect(meets.map(outcomeOf)).toEqual(meets.map(() => 'meets it'));
});

test('whoever knows only the new frame of a text doesn’t know what was written there before', () => {
  const engine = start();
  say('name1')(engine, { actor: 'user' });
  move('name1', 0, null, 'about')(engine, { actor: 'user' });
  const scope = { actor: 'agent', agentId: 'one', frameRevisionScope: 'about' } as const;
  expect(() => say('name1')(engine, { ...scope, baseRevision: 0 })).toThrow('revision mismatch');
  expect(() => say('name1')(engine, { ...scope, baseRevision: 1 })).not.toThrow();
  // Nor does an agent that took it there itself.
  say('price1')(engine, { actor: 'user' });
  const late = { actor: 'agent', agentId: 'one', baseRevision: 2 } as const;
  expect(() => move('price1', 0, null, 'about')(engine, late)).toThrow('revision mismatch');
});

test('a refusal names all that others changed since, and nothing else', () => {
  const engine = start();
  const agent: WriteMeta = { actor: 'agent', agentId: 'one', baseRevision: 0 };
  all(say('name1'), undo, remove('old'))(engine, { actor: 'user' });
  all(paint('card2'), tokens)(engine, agent);
  paint('card3')(engine, { actor: 'agent', agentId: 'two' });
  const changedIds = ['name1', 'old', 'card3'];
  expect(() => say('name1')(engine, agent)).toThrow(
    expect.objectContaining({ details: expect.objectContaining({ changedIds }) }),
  );
});

test('an edit of a layer that was deleted meanwhile is left out and said, and the others are made', () => {
  const engine = start();
  remove('card1')(engine, { actor: 'user' });
  const agent: WriteMeta = { actor: 'agent', agentId: 'one', baseRevision: 0 };
  const edit = (...ids: string[]) =>
    engine.editLayers(
      ids.map((layerId) => ({ layerId, setText: '9 €' })),
      agent,
    );
  expect(edit('price1', 'price2')).toMatchObject({
    changedIds: ['price2'],
    data: { updatedIds: ['price2'] },
    warnings: ['"price1" (price1) was deleted meanwhile. Its edit is left out.'],
  });
  expect(findLayerInDoc(engine.snapshot(), 'price2')?.layer).toMatchObject({ content: '9 €' });
  expect(() => edit('price1')).toThrow('"price1" (price1) was deleted meanwhile.');
  expect(() => edit('price2', 'never')).toThrow('Layer "never" not found.');
});
