import '@varnok/shell/testing/set-up';
import { settled } from '@varnok/shell/testing/show';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { heldAnswer, stubHost } from '../testing/stub-host';
import { SideQuestionTab } from './side-question-tab';

test('ideas for an earlier turn that come late leave those for the latest one', async () => {
  const host = stubHost();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const showTurn = async (suggestionTurn: string) => {
    const held = heldAnswer();
    host.answers['session.aside'] = held.answer;
    const side = { items: [], session: 'a', suggestionTurn, ask: () => undefined };
    await settled(() => root.render(<SideQuestionTab folder="/shop" side={side} active />));
    return held;
  };
  const [early, latest] = [await showTurn('msg_1'), await showTurn('msg_2')];
  await settled(() => latest.give('["Is the cart tested?"]'));
  await settled(() => early.give('["What is a cart?"]'));
  await expect.element(page.getByRole('button', { name: 'Is the cart tested?' })).toBeVisible();
  await settled(() => root.unmount());
});

test('half a question waits for its user, and for no other session', async () => {
  stubHost();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const showFor = (session: string) => {
    const side = { items: [], session, suggestionTurn: undefined, ask: () => undefined };
    return settled(() => root.render(<SideQuestionTab key={session} folder="/shop" side={side} active />));
  };
  const field = page.getByRole('textbox', { name: 'Side question' });
  await showFor('a');
  await userEvent.fill(field, 'Is the');
  await showFor('b');
  await expect.element(field).toHaveValue('');
  await showFor('a');
  await expect.element(field).toHaveValue('Is the');
  await settled(() => root.unmount());
});
