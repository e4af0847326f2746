import type { CreateNode, CreateRun } from '@varnok/desktop/shared/service-records';
import { expect, test } from 'vitest';
import { unchangedResult } from './generations';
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
])('after a failed try the picture stays, and is made anew only for other words: %s', (asked, kept) => {
  const before = { key: 'first', prompt: 'Sea', settings, refs: [], madeWith: settings };
  // Also one that was made of a picture attached to the bubble.
  const own: CreateNode = { id: 'node', x: 0, y: 0, kind: 'image', attachment: { kind: 'attachment', id: 'own' } };
  const node: CreateNode = { ...own, ...before, key: 'again', prompt: asked, before };
  expect(resultOf({ runs }, node)).toBe(photo);
  expect(unchangedResult({ runs }, node, { prompt: asked, settings, refs: [] })).toBe(kept);
});
