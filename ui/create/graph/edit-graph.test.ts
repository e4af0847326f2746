import type { CreateGraph, CreateNode } from '@varnok/desktop/shared/service-records';
import { expect, test } from 'vitest';
import { bendEdge, changeNode, connect, disconnect, leadAllWords, putNodes, removeNodes } from './edit-graph';
import { readGraph } from './graph-records';
import { putBack } from './put-back';

const node = (id: string, more: Partial<CreateNode> = {}): CreateNode => ({ id, x: 0, y: 0, kind: 'image', ...more });
const made = node('made', { key: 'paid' });
const ownPicture = (id: string) => node('made', { attachment: { kind: 'attachment', id } });
const before: CreateGraph = {
  nodes: [node('first'), made, node('last')],
  edges: [
    { from: 'made', to: 'last' },
    { from: 'first', to: 'last' },
  ],
};
const remove = (graph: CreateGraph) => removeNodes(graph, new Set(['made']));
const attach = (graph: CreateGraph) => putNodes(graph, [ownPicture('own')]);
/** As "id:picture", then the connections in their order. */
const told = ({ nodes, edges }: CreateGraph) => [
  nodes.map(({ id, key, attachment }) => `${id}:${key ?? attachment?.id ?? ''}`).join(' '),
  edges.map(({ from, to }) => `${from}>${to}`).join(' '),
];

test.each<[string, (graph: CreateGraph) => CreateGraph, (graph: CreateGraph) => CreateGraph, string[]]>([
  [
    'a deleted picture with its connections, at their old places',
    remove,
    (graph) => connect({ ...graph, nodes: [...graph.nodes, node('new')] }, { from: 'new', to: 'last' }),
    ['first: last: new: made:paid', 'made>last first>last new>last'],
  ],
  [
    'no connection to what is gone by now',
    remove,
    (graph) => removeNodes(graph, new Set(['last'])),
    ['first: made:paid', ''],
  ],
  [
    'a connection',
    (graph) => disconnect(graph, { from: 'made', to: 'last' }),
    (graph) => graph,
    ['first: made:paid last:', 'made>last first>last'],
  ],
  [
    'a picture for which another one was attached, where its bubble is by now',
    attach,
    (graph) => changeNode(graph, 'made', (each) => ({ ...each, x: 70 })),
    ['first: made:paid last:', 'made>last first>last'],
  ],
  [
    'the same after another canvas was open',
    attach,
    structuredClone,
    ['first: made:paid last:', 'made>last first>last'],
  ],
])('undo puts back %s', (_, lose, goOn, expected) => {
  const after = lose(before);
  expect(told(putBack(goOn(after), before, after))).toEqual(expected);
});

const there = { x: 70, y: 0 };
const drawn = { from: 'first', to: 'made' };
const bend = { first: there, second: there };
test.each<[string, (graph: CreateGraph) => CreateGraph, (graph: CreateGraph) => CreateGraph]>([
  [
    'a move',
    (graph) => changeNode(graph, 'made', (each) => ({ ...each, ...there })),
    (graph) => changeNode(graph, 'made', (each) => ({ ...each, x: 90 })),
  ],
  [
    'the choice of another version',
    (graph) => changeNode(graph, 'made', (each) => ({ ...each, key: 'older' })),
    (graph) => changeNode(graph, 'made', (each) => ({ ...each, key: 'newer' })),
  ],
  [
    'a new picture with all that it was made with',
    (graph) => changeNode(graph, 'made', (each) => ({ ...each, key: 'new', prompt: 'Sea', before: { key: 'paid' } })),
    (graph) => changeNode(graph, 'made', (each) => ({ ...each, key: 'newer', prompt: 'Sea' })),
  ],
  [
    'a new bubble',
    (graph) => putNodes(graph, [node('new')]),
    (graph) => changeNode(graph, 'new', (each) => ({ ...each, key: 'new' })),
  ],
  ['a new connection', (graph) => connect(graph, drawn), (graph) => disconnect(graph, drawn)],
  [
    'the bend of a connection',
    (graph) => bendEdge(graph, { from: 'made', to: 'last' }, bend),
    (graph) => bendEdge(graph, { from: 'made', to: 'last' }, { ...bend, first: { x: 0, y: 9 } }),
  ],
])('undo takes %s back and redo makes it again, unless it has been changed again', (_, change, goOn) => {
  const after = change(before);
  // Another canvas was open meanwhile.
  const back = putBack(structuredClone(after), before, after);
  expect(back).toEqual(before);
  expect(putBack(back, after, before)).toEqual(after);
  const later = goOn(after);
  expect(putBack(later, before, after)).toBe(later);
});

const text = node('text', { kind: 'instruction' });
const other = node('other', { kind: 'instruction' });
test.each<[string, string[], string, string]>([
  ['an instruction out of an empty picture', [], 'first>text', 'text>first'],
  ['an instruction out of one that has another', ['other>first'], 'first>text', 'other>first first>text'],
  ['an instruction out of a finished picture', [], 'made>text', 'made>text'],
  ['a connection back', ['made>text'], 'text>made', 'text>made'],
  ['a connection back between finished pictures', ['made>last'], 'last>made', 'made>last last>made'],
])('%s leads to where something can be made', (_, known, drawn, expected) => {
  const edge = (ends: string) => {
    const [from = '', to = ''] = ends.split('>');
    return { from, to };
  };
  const asset = ({ id }: CreateNode) => (/made|last/.test(id) ? { kind: 'generated' as const, id } : undefined);
  const graph = { nodes: [...before.nodes, text, other], edges: known.map(edge) };
  expect(told(connect(graph, edge(drawn), asset))[1]).toBe(expected);
  // A bubble that was drawn out first and becomes an instruction then.
  const added = { ...graph, edges: [...graph.edges, edge(drawn)] };
  if (drawn.endsWith('text')) expect(told(leadAllWords(added, 'text', asset))[1]).toBe(expected);
});

test('nothing is connected to a bubble that has gone', () => {
  expect(connect(before, { from: 'gone', to: 'last' })).toBe(before);
  expect(connect(before, { from: 'first', to: 'made' }).edges).toHaveLength(3);
  // Older sessions may hold such a connection.
  const stored = { ...before, edges: [{ from: 'gone', to: 'last' }, ...before.edges] };
  expect(readGraph(stored)).toEqual(before);
});
