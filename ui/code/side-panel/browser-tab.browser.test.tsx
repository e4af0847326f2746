import type { PickedElement } from '@varnok/desktop/shared/desktop-records';
import { settled } from '@varnok/shell/testing/show';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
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

test('a comment that was begun waits for whoever comments on the page again, after a restart too', async () => {
  const element = { selector: 'h1', tag: 'h1', text: '', width: 9, height: 9, image: null };
  const field = page.getByRole('textbox', { name: 'Comment' });
  const comment = vi.fn();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const pickIn = async (id: string, url: string) => {
    Object.assign(bridge.browser, { pick: async () => ({ ...element, url }) });
    const tab = { id, kind: 'browser', url } as const;
    await settled(() => root.render(<BrowserTab key={id} tab={tab} folder="/shop" active comment={comment} />));
    await page.getByRole('button', { name: 'Comment on the page' }).click();
    await expect.element(field).toHaveFocus();
  };
  await pickIn('tab_3', 'http://localhost/menu');
  await userEvent.keyboard('Larger');
  sessionStorage.clear();
  await pickIn('tab_4', 'http://localhost/');
  await expect.element(field).toHaveValue('');
  await pickIn('tab_5', 'http://localhost/menu#soups');
  await userEvent.keyboard(', please{Enter}');
  expect(comment.mock.lastCall?.[0]).toMatchObject({ comment: 'Larger, please' });
  await pickIn('tab_6', 'http://localhost/menu');
  await expect.element(field).toHaveValue('');
  await settled(() => root.unmount());
});

test.each(['/shop/a b.html', '/shop/style.css'])(
  'a page of the project is loaded anew when %s changes',
  async (file) => {
    const action = vi.fn(async () => undefined);
    const changed = new Map<string, () => void>();
    const watch = (path: string, listener: () => void) => {
      changed.set(path, listener);
      return () => void changed.delete(path);
    };
    Object.assign(bridge.browser, { action });
    Object.assign(bridge.files, { watch });
    const show = async () => {
      const root = createRoot(document.body.appendChild(document.createElement('div')));
      await settled(() => root.render(<BrowserTab tab={tab} folder="/shop" active comment={() => undefined} />));
      return root;
    };
    const url = 'file:///shop/a%20b.html#top';
    const state = {
      id: 'tab_2',
      url,
      title: '',
      loading: false,
      back: false,
      forward: false,
      files: ['file:///shop/style.css?2'],
    };
    const tab = { id: 'tab_2', kind: 'browser', url, state } as const;
    const root = await show();
    changed.get(file)?.();
    await expect.poll(() => action.mock.calls).toContainEqual(['tab_2', 'reload']);
    action.mockClear();
    let pick = (_element: undefined) => {};
    Object.assign(bridge.browser, { pick: () => new Promise<undefined>((resolve) => (pick = resolve)) });
    await page.getByRole('button', { name: 'Comment on the page' }).click();
    changed.get(file)?.();
    await new Promise((resolve) => setTimeout(resolve, 200));
    // It would forget that something is being chosen there.
    expect(action.mock.calls).not.toContainEqual(['tab_2', 'reload']);
    pick(undefined);
    await expect.poll(() => action.mock.calls).toContainEqual(['tab_2', 'reload']);
    await settled(() => root.unmount());
    expect(changed.size).toBe(0);
    action.mockClear();
    // While another product is shown.
    const modified = Date.now() + 1;
    Object.assign(bridge.files, { info: async (path: string) => ({ modified: path === file ? modified : 0 }) });
    const next = await show();
    await expect.poll(() => action.mock.calls, { timeout: 5000 }).toContainEqual(['tab_2', 'reload']);
    await settled(() => next.unmount());
  },
);
