import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { settled, show } from '../testing/show';
import { SideControls } from './side-controls';

test('the product menu outlives a composer that takes the focus, and closes by Escape, Tab and a press elsewhere', async () => {
  await show(
    <>
      <SideControls product="Chat" hidden={false} toggle={() => {}} switchProduct={() => {}} />
      <textarea aria-label="Composer" style={{ marginTop: 300 }} />
      <button type="button">Send</button>
    </>,
  );
  const composer = page.getByRole('textbox', { name: 'Composer' });
  const menu = page.getByRole('menu');
  const leave = [() => userEvent.keyboard('{Escape}'), () => userEvent.keyboard('{Tab}'), () => composer.click()];
  for (const close of leave) {
    await page.getByRole('button', { name: 'Chat', exact: true }).click();
    await settled(() => (composer.element() as HTMLElement).focus());
    await expect.element(menu).toBeVisible();
    await close();
    await expect.element(menu).not.toBeInTheDocument();
  }
});
