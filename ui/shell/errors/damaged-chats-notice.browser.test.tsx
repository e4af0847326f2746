/*
 * Runs the notice in a browser against a replaced `fetch`. Closing one of two notices must remove
 * both, as they share a store, and one shown afterwards must stay hidden although the service
 * still names the same folder.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { show } from '../testing/show';
import { DamagedChatsNotice } from './damaged-chats-notice';

afterEach(() => vi.restoreAllMocks());

test('damaged chats are told of in both products until it is closed in one, and again after new damage', async () => {
  let folder: string | null = null;
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ folder }));
  const notices = page.getByRole('alert');
  await show(<DamagedChatsNotice />);
  expect(notices.elements()).toHaveLength(0);
  // The loop assigns the outer `folder`, which the replaced `fetch` reads at each call, so the
  // second round reports new damage.
  for (folder of ['/service/files.damaged-1', '/service/files.damaged-2']) {
    const both = (
      <>
        <DamagedChatsNotice />
        <DamagedChatsNotice />
      </>
    );
    await show(both);
    await expect.element(notices.first()).toHaveTextContent(`Your chats are damaged. They are kept in ${folder}`);
    await page.getByRole('button', { name: 'Dismiss' }).last().click();
    await expect.element(notices).not.toBeInTheDocument();
    await show(<DamagedChatsNotice />);
    expect(notices.elements()).toHaveLength(0);
  }
});
