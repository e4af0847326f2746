import type { FileInfo } from '@varnok/desktop/shared/desktop-records';
import { show } from '@varnok/shell/testing/show';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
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
  const others = { ask: nothing, openURL: nothing, openCopy: nothing, notify: nothing, close: nothing };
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

test('the agent learns which lines are selected', async () => {
  const info: FileInfo = { path: '/shop/a.log', name: 'a.log', size: 15, modified: 1, kind: 'text', head: [] };
  const readText = async () => ({ text: 'one\ntwo\nthree\nfour\n', modified: 1 });
  Object.assign(bridge.files, { info: async () => info, readText });
  const [ask, nothing] = [vi.fn(), vi.fn()];
  const others = { ask, openURL: nothing, openCopy: nothing, notify: nothing, close: nothing };
  await show(<FileTab id="tab_2" file={info.path} folder="/shop" active {...others} />);
  await expect.element(page.getByRole('textbox', { name: 'a.log' })).toHaveFocus();
  const selections = [
    ['{Shift>}{ArrowRight}{/Shift}', { name: 'a.log' }],
    ['{ArrowDown}{Home}{Shift>}{End}{/Shift}', { name: 'line 2 of a.log', selected: 'two' }],
    [
      '{ArrowDown}{Home}{Shift>}{ArrowDown}{ArrowDown}{/Shift}',
      { name: 'lines 2–3 of a.log', selected: 'two\nthree\n' },
    ],
    // Not saved yet.
    ['0{Home}{Shift>}{End}{/Shift}', { name: 'line 1 of a.log', selected: '0one' }],
  ] as const;
  for (const [keys, asked] of selections) {
    await userEvent.click(page.getByRole('textbox', { name: 'a.log' }), { position: { x: 1, y: 10 } });
    await userEvent.keyboard(`{Control>}{Home}{/Control}${keys}`);
    await userEvent.click(page.getByRole('button', { name: 'Ask Varnok' }));
    expect(ask).toHaveBeenLastCalledWith({ ...info, ...asked });
  }
});

test('the agent gets what is marked in the preview of a text', async () => {
  const info: FileInfo = { path: '/shop/a.md', name: 'a.md', size: 15, modified: 1, kind: 'text', head: [] };
  Object.assign(bridge.files, {
    info: async () => info,
    readText: async () => ({ text: 'one\n\n*two* three', modified: 1 }),
  });
  const [ask, nothing] = [vi.fn(), vi.fn()];
  const others = { ask, openURL: nothing, openCopy: nothing, notify: nothing, close: nothing };
  await show(<FileTab id="tab_3" file={info.path} folder="/shop" active {...others} />);
  await userEvent.tripleClick(page.getByText('three'));
  await userEvent.click(page.getByRole('button', { name: 'Ask Varnok' }));
  expect(ask).toHaveBeenLastCalledWith({ ...info, name: 'part of a.md', selected: 'two three' });
});

test('a file that is deleted while it is shown is missed, and edited once it is back', async () => {
  const info: FileInfo = { path: '/shop/b.md', name: 'b.md', size: 3, modified: 1, kind: 'text', head: [] };
  let isThere = true;
  const ifThere = async <T,>(value: T) => {
    if (!isThere) throw new Error("ENOENT: no such file or directory, stat '/shop/b.md'");
    return value;
  };
  const watches = new Set<() => void>();
  Object.assign(bridge.files, {
    info: () => ifThere(info),
    readText: () => ifThere({ text: 'one', modified: 1 }),
    watch: (_file: string, changed: () => void) => {
      watches.add(changed);
      return () => watches.delete(changed);
    },
  });
  const become = (there: boolean) => {
    isThere = there;
    for (const changed of watches) changed();
  };
  const nothing = vi.fn();
  const others = { ask: nothing, openURL: nothing, openCopy: nothing, notify: nothing, close: nothing };
  await show(<FileTab id="tab_4" file={info.path} folder="/shop" active {...others} />);
  const alert = page.getByRole('alert');
  become(false);
  await expect.element(alert).toHaveTextContent('This file was deleted or moved.');
  await expect.element(page.getByText('one')).toBeVisible();
  await userEvent.click(page.getByRole('radio', { name: 'Edit' }));
  await expect.element(alert).toHaveTextContent('There is no such file.');
  become(true);
  await expect.element(page.getByRole('textbox', { name: 'b.md' })).toHaveTextContent('one');
  const told = vi.fn();
  const changes = new MutationObserver(() => {
    if (alert.query()) told();
  });
  changes.observe(document.body, { childList: true, subtree: true });
  await userEvent.click(page.getByRole('radio', { name: 'Preview' }));
  await expect.element(page.getByRole('article')).toHaveTextContent('one');
  changes.disconnect();
  expect(told).not.toHaveBeenCalled();
});
