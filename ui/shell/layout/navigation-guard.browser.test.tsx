import { beforeAll, beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { settled, show } from '../testing/show';
import { clientRouter, currentRoute, installRouter, useRoute } from './client-router';
import { DiscardDialog, useNavigationGuard } from './navigation-guard';

function Page() {
  const guard = useNavigationGuard(useRoute(), clientRouter.replace);
  const leave = async () => {
    if (await guard.confirm()) clientRouter.push('/settings/about');
  };
  return (
    <>
      <p>Shown: {guard.route}</p>
      <button type="button" onClick={() => guard.setDirty(true)}>
        Edit
      </button>
      <button type="button" onClick={() => void leave()}>
        Leave
      </button>
      <DiscardDialog guard={guard} />
    </>
  );
}

const button = (name: string) => page.getByRole('button', { name });
const shown = (route: string) => expect.element(page.getByText(`Shown: ${route}`, { exact: true })).toBeVisible();

beforeAll(installRouter);
beforeEach(async () => {
  clientRouter.push('/settings/general');
  clientRouter.push('/settings/instructions');
  await show(<Page />);
});

test('a page with unsaved changes is left only after a question', async () => {
  await button('Edit').click();
  await button('Leave').click();
  await expect.element(button('Keep editing')).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await shown('/settings/instructions');
  expect(page.getByRole('dialog').query()).toBeNull();

  await button('Leave').click();
  await button('Discard changes').click();
  await shown('/settings/about');
  await button('Leave').click();
  expect(page.getByRole('dialog').query()).toBeNull();
});

test('when the shell moves the address, the page stays until the user has decided', async () => {
  await button('Edit').click();
  await settled(() => clientRouter.push('/code'));
  await shown('/settings/instructions');
  await button('Keep editing').click();
  expect(currentRoute()).toBe('/settings/instructions');

  await settled(() => clientRouter.push('/code'));
  await button('Discard changes').click();
  await shown('/code');
});

test('going back in the history asks too', async () => {
  await button('Edit').click();
  clientRouter.back();
  await button('Keep editing').click();
  await shown('/settings/instructions');
  expect(currentRoute()).toBe('/settings/instructions');
});
