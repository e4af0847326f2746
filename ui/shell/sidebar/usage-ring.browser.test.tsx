/*
 * Opens the two popovers of the sidebar in a real browser, by pointer and by keyboard, as their
 * opening and closing is the browser's own work.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { show } from '../testing/show';
import { ProductSwitcher } from './product-switcher';
import { UsageRing } from './usage-ring';

test('the usage opens into what is left, within its bounds', async () => {
  // 120 is held to 100, and a time that can't be parsed is shown as it came.
  await show(<UsageRing usage={{ remaining: 120, resetsAt: 'soon' }} />);
  await page.getByRole('button', { name: 'Weekly usage' }).click();
  await expect.element(page.getByRole('dialog', { name: 'Weekly usage' })).toHaveTextContent('100% leftResets soon');
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

test('another product is one choice away; the current one only closes the menu', async () => {
  const navigate = vi.fn();
  await show(<ProductSwitcher product="Chat" navigate={navigate} />);
  const products = page.getByRole('group', { name: 'Varnok products' });
  const choose = async (name: string) => {
    await page.getByRole('button', { name: 'Switch product' }).click();
    await products.getByRole('button', { name }).click();
  };
  await choose('Chat');
  // A closed popover stays mounted but is hidden from a query by role, so this means closed.
  await expect.element(products).not.toBeInTheDocument();
  await choose('Code');
  // From the product that is shown, as in the menu of a wide window.
  await userEvent.keyboard('{Enter}{ArrowDown}{Enter}');
  // The choice of Chat left no call. The product stays Chat throughout, so one step down from its
  // row reaches Create.
  expect(navigate.mock.calls).toEqual([['/code'], ['/create']]);
});
