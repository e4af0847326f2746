import type { PickedElement } from '@varnok/desktop/shared/desktop-records';
import { settled } from '@varnok/shell/testing/show';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { BrowserTab } from './browser-tab';

test('an element is no longer asked for once the user has left the page', async () => {
  const pick = vi.fn(() => new Promise<PickedElement | null>(() => undefined));
  const cancelPick = vi.fn(async () => undefined);
  Object.assign(bridge.browser, { pick, cancelPick });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const tab = { id: 'tab_1', kind: 'browser', url: 'http://localhost/' } as const;
  await settled(() => root.render(<BrowserTab tab={tab} folder="/shop" active comment={() => undefined} />));
  const button = page.getByRole('button', { name: 'Comment on the page' });
  await button.click();
  await expect.element(button).toHaveAttribute('aria-pressed', 'true');
  expect(pick).toHaveBeenCalledOnce();
  expect(cancelPick).not.toHaveBeenCalled();
  await settled(() => root.render(null));
  expect(cancelPick).toHaveBeenCalledWith('tab_1');
  await settled(() => root.unmount());
});
