import type { CreateNode, CreateReference, CreateRun, CreateSession } from '@varnok/desktop/shared/service-records';
import { expect, test } from 'vitest';
import { beginGeneration, showVersion, unchangedResult } from './generations';
import { resultOf } from './graph-records';
import { imageSettingsOf } from './settings';

const settings = imageSettingsOf({});
const photo = { kind: 'generated', id: 'photo' } as const;
const runs: CreateRun[] = [
  { key: 'first', status: 'completed', result: photo },
  { key: 'again', status: 'failed', error: 'Refused.' },
];

test.each([
  ['Sea', photo],
  ['A wilder sea', undefined],
  // Nothing could be made.
  ['', photo],
])('after a failed try the picture stays, and is made anew only for other words: %s', (asked, kept) => {
  const before = { key: 'first', prompt: 'Sea', settings, refs: [], madeWith: settings };
  // Also one that was made of a picture attached to the bubble.
  const own: CreateNode = { id: 'node', x: 0, y: 0, kind: 'image', attachment: { kind: 'attachment', id: 'own' } };
  const node: CreateNode = { ...own, ...before, key: 'again', prompt: asked, before };
  const session = { runs, graph: { nodes: [node], edges: [] } };
  expect(resultOf(session, node)).toBe(photo);
  expect(unchangedResult(session, node, { prompt: asked, settings, refs: [] })).toBe(kept);
});

const fox: CreateNode = { id: 'fox', x: 0, y: 0, kind: 'image' };
const made = (key: string): CreateReference => ({ kind: 'generated', id: `${key}.png` });
const attached: CreateReference = { kind: 'attachment', id: 'own' };
type Open = Pick<CreateSession, 'runs' | 'graph'>;
/** The session with another picture of the fox. */
const make = ({ runs: earlier, graph }: Open, key: string, prompt: string): Open => ({
  runs: [...earlier, { key, status: 'completed', result: made(key) }],
  graph: {
    ...graph,
    nodes: graph.nodes.map((node) =>
      beginGeneration({ runs: earlier, graph }, node, key, { prompt, settings, refs: [] }),
    ),
  },
});
const show = ({ runs: all, graph }: Open, version: CreateReference, attachment?: CreateReference): Open => ({
  runs: all,
  graph: { ...graph, nodes: graph.nodes.map((node) => showVersion({ runs: all }, node, version, attachment)) },
});

test.each<[string, (session: Open) => Open, boolean]>([
  ['was made again', (session) => make(make(session, 'b', 'Fox'), 'c', 'Fox'), true],
  ['is another version', (session) => show(session, attached, attached), true],
  ['has other words', (session) => make(make(session, 'b', 'Red fox'), 'c', 'Red fox'), false],
  ['is an attached one', (session) => make(show(session, attached, attached), 'b', 'Fox'), false],
])('what a picture grew into stays or not when that %s', (_, change, isKept) => {
  const session = change(make({ runs: [], graph: { nodes: [fox], edges: [] } }, 'a', 'Fox'));
  const [source = fox] = session.graph.nodes;
  const now = resultOf(session, source);
  const owl: CreateNode = { ...fox, id: 'owl', key: 'owl', prompt: 'Owl', refs: [made('a')], madeWith: settings };
  const all = { ...session, runs: [...session.runs, { key: 'owl', status: 'completed', result: photo } as const] };
  const wanted = { prompt: 'Owl', settings, refs: now ? [now] : [] };
  expect(unchangedResult(all, owl, wanted)).toBe(isKept ? photo : undefined);
});
