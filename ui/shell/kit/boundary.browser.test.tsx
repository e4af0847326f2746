/*
 * Checks in a browser that a part which throws is replaced by a message, leaves its neighbour
 * alone and can recover.
 */
import { show } from '@varnok/shell/testing/show';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { Boundary } from './boundary';

test('a part that fails says so and can be tried again, and the rest stays', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  let broken = true;
  const Part = () => {
    if (broken) throw new Error('No drawing');
    return <p>Drawn</p>;
  };
  await show(
    <>
      <Boundary name="This tab">
        <Part />
      </Boundary>
      <p>The rest</p>
    </>,
  );
  await expect.element(page.getByRole('alert')).toHaveTextContent('This tab can’t be shown.');
  await expect.element(page.getByText('The rest')).toBeVisible();
  // Has to change before the click: the button clears the failure, and the part is drawn again
  // right after.
  broken = false;
  await userEvent.click(page.getByRole('button', { name: 'Try again' }));
  await expect.element(page.getByText('Drawn')).toBeVisible();
});
