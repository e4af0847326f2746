import { show } from '@varnok/shell/testing/show';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { expect, test, vi } from 'vitest';
import { FileTab } from './file-tab';

test('a recording that is still being written is loaded anew when it is whole', async () => {
  const path = '/shop/a.mp3';
  let modified = 1;
  let changed = () => {};
  bridge.files.info = async () => ({ path, name: 'a.mp3', size: 1, modified, kind: 'binary', head: [] });
  bridge.files.watch = (_file, listener) => {
    changed = listener;
    return () => undefined;
  };
  const nothing = vi.fn();
  const others = { ask: nothing, openURL: nothing, openCopy: nothing, notify: nothing };
  const place = await show(<FileTab id="tab_1" file={path} folder="/shop" active {...others} />);
  const shown = () => Number(/modified=(\d+)/.exec(place.querySelector('audio')?.src ?? '')?.[1]);
  await expect.poll(shown).toBe(1);
  const write = () => {
    modified = Date.now();
  };
  write();
  const writing = setInterval(write, 10);
  changed();
  await new Promise((resolve) => setTimeout(resolve, 400));
  expect(shown()).toBe(1);
  clearInterval(writing);
  await expect.poll(shown).toBe(modified);
});
