import type { CreateNode, CreateReference, CreateRun } from '@varnok/desktop/shared/service-records';
import { expect, test } from 'vitest';
import { isFinished } from './generations';
import { resultOf } from './graph-records';
import { imageSettingsOf } from './settings';

const settings = imageSettingsOf({});
const photo: CreateReference = { kind: 'generated', id: 'photo' };
const runs: CreateRun[] = [
  { key: 'first', status: 'completed', result: photo },
  { key: 'again', status: 'failed', error: 'Refused.' },
];
const attachment: CreateReference = { kind: 'attachment', id: 'own' };
const madeOf = { key: 'first', prompt: 'Calm\n\nSea', settings, refs: [photo], madeWith: settings };
const failed = { ...madeOf, key: 'again', before: madeOf };
const wild = imageSettingsOf({ settings: { quality: 'high' } });

test.each<[string, boolean, Partial<CreateNode>, string?]>([
  ['made of other pictures than flow into it now', true, madeOf],
  ['whose words have changed', false, madeOf, 'A wilder sea'],
  ['whose settings have changed', false, { ...madeOf, settings: wild }],
  ['without words by now, which nothing could replace', true, { ...madeOf, prompt: 'Gone', settings: wild }, ''],
  ['of an older version, which told nothing', true, { key: 'first' }],
  ['that was attached', true, { attachment }],
  ['that an attached one became', false, { ...madeOf, attachment }, 'A wilder sea'],
  ['that a failed try was to replace', true, failed],
  ['that a failed try with other words was to replace', false, { ...failed, prompt: 'Land' }, 'Land'],
])('a picture %s is used as it is: %s', (_, isUsed, made, words = 'Sea') => {
  const node: CreateNode = { id: 'node', x: 0, y: 0, kind: 'image', ...made };
  const text = (id: string, prompt: string): CreateNode => ({ id, x: 0, y: 0, kind: 'instruction', prompt });
  const nodes = [node, text('sea', words), text('calm', words && 'Calm'), { ...node, id: 'fox', key: 'again' }];
  // Two texts may lead to each other.
  const edges = ['fox node', 'calm sea', 'sea calm', 'sea node'].map((edge) => {
    const [from = '', to = ''] = edge.split(' ');
    return { from, to };
  });
  const session = { runs, graph: { nodes, edges } };
  expect(resultOf(session, node)).toBeDefined();
  expect(isFinished(session, node)).toBe(isUsed);
});
