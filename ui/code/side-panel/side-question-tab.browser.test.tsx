import '@varnok/shell/testing/set-up';
import { settled } from '@varnok/shell/testing/show';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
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
