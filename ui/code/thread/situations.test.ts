import { expect, it } from 'vitest';
import { workingSituation } from './situations';

it.each([
  ['Writing command…', 'running'],
  ['Writing a response…', 'responding'],
  ['Writing notes.md…', 'editing'],
  ['Waiting for approval…', 'waiting'],
  ['Waiting for Find other forms…', 'delegating'],
  ['Code connection interrupted…', 'retrying'],
  ['Reading canvas…', 'reading'],
  ['reading', 'working'],
  ['Working…', 'working'],
])('moves for "%s" as for %s', (status, situation) => {
  expect(workingSituation(status)).toBe(situation);
});
