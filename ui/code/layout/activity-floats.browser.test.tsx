import '@varnok/shell/testing/set-up';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { GoalPill } from '../composer/goal-pill';
import { ActivityFloats } from './activity-floats';
import { agentDuration } from './agent-list';

let root: Root;

beforeEach(() => {
  const place = document.createElement('div');
  place.style.cssText = 'position: fixed; right: 20px; bottom: 20px';
  document.body.append(place);
  root = createRoot(place);
});
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
});

test('progress, changes and subagents open in place, and a failed stop can be tried again', async () => {
  const openChanges = vi.fn();
  const busy = Date.now() - 5000;
  bridge.code.call = async () => {
    throw new Error('Too late.');
  };
  root.render(
    <ActivityFloats
      directory="/work"
      session="ses"
      plan={[
        { content: 'Look', status: 'completed' },
        { content: 'Change', status: 'cancelled' },
      ]}
      changes={[{ file: 'src/cart.ts', patch: '', additions: 2, deletions: 1 }]}
      agents={[{ child: { id: 'c', title: ' ', time: { busy, updated: busy } }, animal: 'owl', title: 'Compare' }]}
      openChanges={openChanges}
      openAgent={vi.fn()}
    />,
  );
  const plan = page.getByRole('button', { name: 'Progress, 1 of 2 complete' });
  await userEvent.click(plan);
  await expect.element(page.getByRole('region', { name: 'Progress' })).toHaveTextContent(/LookDone.*ChangeCancelled/);
  await userEvent.keyboard('{Escape}');
  await expect.element(plan).toHaveFocus();

  await userEvent.click(page.getByRole('button', { name: '1 file changed, 2 additions, 1 deletions' }));
  await userEvent.click(page.getByRole('button', { name: 'cart.ts' }));
  expect(openChanges).toHaveBeenCalledWith('src/cart.ts');

  await userEvent.click(page.getByRole('button', { name: 'Subagents, 1 total, 1 active' }));
  await expect.element(page.getByRole('button', { name: /^Compare, Running, \d/ })).toBeVisible();
  const stop = page.getByRole('button', { name: 'Stop Compare' });
  await userEvent.click(stop);
  await expect.element(page.getByRole('alert')).toHaveTextContent('Too late.');
  await expect.element(stop).toBeEnabled();
});

test.each([
  [{ created: 0, busy: 1000, idle: 0 }, '4s'],
  [{ created: 0, busy: 1000, idle: 126_000 }, '2m 5s'],
  [{}, undefined],
])('time of work from %o', (time, text) => {
  expect(agentDuration({ id: 'c', title: '', time }, 5900)).toBe(text);
});

test('a goal can be paused and cleared, and gives the keyboard back when it or its queue is gone', async () => {
  const changeGoal = vi.fn();
  const settled = vi.fn();
  const goal = { objective: 'Ship [@Linear](varnok://app/linear)', status: 'paused', reason: 'Out of budget' } as const;
  const write = vi.fn();
  const queue = [
    { id: 'q', text: 'next' },
    { id: 'r', text: 'last' },
  ];
  const pill = (closing: boolean, waiting = queue) => (
    <GoalPill
      goal={goal}
      enter={false}
      closing={closing}
      settled={settled}
      changeGoal={changeGoal}
      canChange={!closing}
      queue={waiting}
      remove={vi.fn()}
      write={write}
    />
  );
  root.render(pill(false));
  await expect.element(page.getByRole('group', { name: 'Goal' })).toHaveTextContent('Ship @LinearPaused');
  await userEvent.click(page.getByRole('button', { name: 'Resume goal' }));
  expect(changeGoal).toHaveBeenCalledWith('resume');
  await userEvent.click(page.getByRole('button', { name: 'Queued messages, 2' }));
  const heading = page.getByRole('heading', { name: 'Queued' });
  await expect.element(heading).toHaveFocus();
  await userEvent.click(page.getByRole('button', { name: 'Remove queued message' }).first());
  root.render(pill(false, queue.slice(1)));
  await expect.element(heading).toHaveFocus();
  expect(write).not.toHaveBeenCalled();
  root.render(pill(false, []));
  await expect.poll(() => write.mock.calls.length).toBe(1);

  await userEvent.click(page.getByRole('button', { name: 'Clear goal' }));
  root.render(pill(true, []));
  await expect.poll(() => settled.mock.calls.length).toBe(1);
  expect(write).toHaveBeenCalledTimes(2);
});
