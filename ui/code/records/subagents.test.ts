import { expect, it } from 'vitest';
import { assignAnimals, subagentActivityLabel } from './subagents';

const now = 100_000;

it.each([
  [undefined, 'Looking up activity'],
  [{ time: { busy: 2000, idle: 3000 }, outcome: 'succeeded' }, 'Completed'],
  [{ time: { idle: 3000 } }, 'Idle'],
  [{ time: { busy: now }, waiting: 'approval' }, 'Waiting for approval'],
  [{ time: { busy: now }, waiting: 'form' }, 'Waiting for your answer'],
  [{ time: { busy: 1, updated: now - 45_000 } }, 'Running'],
  [{ time: { busy: 1, updated: now - 45_001 } }, 'No recent activity'],
])('labels %j as %s', (summary, label) => {
  expect(subagentActivityLabel(summary, now)).toBe(label);
});

it('starts over with the panda after thirty subagents', () => {
  const animals = assignAnimals(Array.from({ length: 31 }, (_, at) => ({ id: `s${at}` })));
  expect([animals.get('s0'), animals.get('s1'), animals.get('s30')]).toEqual(['panda', 'owl', 'panda']);
});
