import type { SessionGoal } from '@varnok/desktop/shared/code-records';
import { expect, test } from 'vitest';
import { type GoalDisplay, nextGoalDisplay } from './goal-display';

const goal: SessionGoal = { objective: 'Ship it', status: 'active' };
const start: GoalDisplay = { session: undefined, latest: undefined, shown: undefined, enter: false, closing: false };

function after(...answers: [session: string, goal: SessionGoal | null | undefined][]) {
  const { shown, enter, closing } = answers.reduce((last, [id, latest]) => nextGoalDisplay(last, id, latest), start);
  return { shown, enter, closing };
}

test.each<[string, [string, SessionGoal | null | undefined][], Omit<GoalDisplay, 'session' | 'latest'>]>([
  ['one that was there stands still', [['a', goal]], { shown: goal, enter: false, closing: false }],
  [
    'one that is set arrives',
    [
      ['a', null],
      ['a', goal],
      ['a', { ...goal }],
    ],
    { shown: goal, enter: true, closing: false },
  ],
  [
    'a missing answer changes nothing',
    [
      ['a', goal],
      ['a', undefined],
    ],
    { shown: goal, enter: false, closing: false },
  ],
  [
    'one that is cleared fades out',
    [
      ['a', goal],
      ['a', null],
    ],
    { shown: goal, enter: false, closing: true },
  ],
  [
    'another session has its own',
    [
      ['a', goal],
      ['b', null],
    ],
    { shown: undefined, enter: false, closing: false },
  ],
])('%s', (_, answers, display) => {
  expect(after(...answers)).toEqual(display);
});
