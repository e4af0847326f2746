import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { show } from '../testing/show';
import { SheetViewer } from './sheet-viewer';

test('the selected cell can be copied', async () => {
  const url = URL.createObjectURL(new Blob(['Item,Price\nChair,49.5']));
  await show(<SheetViewer url={url} />);
  await page.getByRole('gridcell', { name: 'A2: Chair' }).click();
  await userEvent.keyboard('{ArrowRight}');
  await expect.element(page.getByText('B2 · 49.5')).toBeVisible();
  const copied = new Promise((resolve) => {
    window.addEventListener('copy', (event) => resolve(event.clipboardData?.getData('text/plain')), { once: true });
  });
  await userEvent.keyboard('{Control>}c{/Control}');
  expect(await copied).toBe('49.5');
});
