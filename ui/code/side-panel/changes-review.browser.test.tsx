import '@varnok/shell/testing/set-up';
import { settled } from '@varnok/shell/testing/show';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { stubHost } from '../testing/stub-host';
import { ChangesReview } from './changes-review';

const CHANGES = {
  session: 'a',
  first: 'msg_1',
  latest: 'msg_2',
  hasTurn: () => true,
  revision: '',
  result: { value: [] },
  undo: () => undefined,
  redo: undefined,
};

test('what a session has changed is compared anew once it is looked at again, not after every step', async () => {
  const host = stubHost();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const showAt = (step: string, active: boolean) => {
    const changes = { ...CHANGES, revision: step, result: undefined };
    return settled(() => root.render(<ChangesReview id="tab_1" folder="/shop" changes={changes} active={active} />));
  };
  await showAt('1', true);
  await page.getByRole('button', { name: 'Session' }).click();
  await expect.element(page.getByText('No changes in this session yet.')).toBeVisible();
  await showAt('2', false);
  await showAt('3', false);
  expect(host.asked('session.diff')).toHaveLength(1);
  await showAt('3', true);
  expect(host.asked('session.diff')).toHaveLength(2);
  await settled(() => root.unmount());
});

test('a review goes on to the next turn or offers no undo, which would take back another one than it shows', async () => {
  stubHost();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const showFirst = (since: string) => {
    const tab = { id: 'tab_2', folder: '/shop', turn: 'msg_1', since, active: true };
    return settled(() => root.render(<ChangesReview {...tab} changes={CHANGES} />));
  };
  const undo = page.getByRole('button', { name: 'Undo last task' });
  await showFirst('msg_2');
  await expect.element(undo).toBeDisabled();
  await showFirst('msg_1');
  await expect.element(page.getByText('No changes in this turn yet.')).toBeVisible();
  await expect.element(undo).toBeEnabled();
  await settled(() => root.unmount());
});

test('the latest changes are compared anew with each look, since the user may have written on among them', async () => {
  const host = stubHost();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const diffOf = (text: string) => ({ file: 'a.md', patch: `@@ -1 +1 @@\n-a\n+${text}\n`, additions: 1, deletions: 1 });
  const changes = { ...CHANGES, session: 'b', latest: 'msg_1', result: { value: [diffOf('the')] } };
  const show = (active: boolean) =>
    settled(() => root.render(<ChangesReview id="tab_3" folder="/book" changes={changes} active={active} />));
  for (const text of ['the easy', 'the easy way']) {
    host.answers['session.diff'] = [diffOf(text)];
    await show(true);
    await expect.element(page.getByText(text, { exact: true })).toBeVisible();
    // It is prose, however short its lines are.
    await expect.element(page.getByRole('list')).toHaveAttribute('data-wrapped');
    await show(false);
  }
  await settled(() => root.unmount());
});
