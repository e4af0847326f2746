import type { FileInfo } from '@varnok/desktop/shared/desktop-records';
import { onWindowEvent } from '@varnok/shell/lib/window-events';
import { settled, show } from '@varnok/shell/testing/show';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { FileTab } from './file-tab';
import { MarkdownFileView } from './markdown-view';

test('a picture that changes while the text is shown is loaded anew', async () => {
  const changes = new Map<string, () => void>();
  bridge.files.readText = async () => ({ text: '![Plan](images/plan.png)', modified: 1 });
  bridge.files.watch = (path: string, changed: () => void) => {
    changes.set(path, changed);
    return () => changes.delete(path);
  };
  await show(<MarkdownFileView file="/shop/notes.md" modified={1} active openURL={() => undefined} />);
  const address = () => page.getByRole('img', { name: 'Plan' }).element().getAttribute('src');
  const before = address();
  expect(before).toContain('path=%2Fshop%2Fimages%2Fplan.png');
  await new Promise((resolve) => setTimeout(resolve, 5));
  await settled(() => changes.get('/shop/images/plan.png')?.());
  expect(address()).not.toBe(before);
});

test('a text is read on where one was before a look elsewhere', async () => {
  bridge.files.readText = async () => ({ text: 'Long.\n\n'.repeat(200), modified: 1 });
  const open = () =>
    show(
      <>
        <style>{'.panel-scroll { height: 300px; overflow: auto }'}</style>
        <MarkdownFileView file="/shop/long.md" modified={1} active openURL={() => undefined} />
      </>,
    );
  const scroller = (place: HTMLElement) => place.querySelector('.panel-scroll') as HTMLElement;
  const first = await open();
  scroller(first).scrollTop = 900;
  await new Promise(requestAnimationFrame);
  first.remove();
  expect(scroller(await open()).scrollTop).toBe(900);
});

test('a link to a line of another file leads to that line', async () => {
  bridge.files.readText = async () => ({ text: '[The total](../src/cart.ts#L12)', modified: 1 });
  const opened: unknown[] = [];
  const stop = onWindowEvent('varnok:open-file', (file) => void opened.push(file));
  await show(<MarkdownFileView file="/shop/docs/notes.md" modified={1} active openURL={() => undefined} />);
  await page.getByRole('link', { name: 'The total' }).click();
  stop();
  expect(opened).toEqual([{ path: '/shop/src/cart.ts', line: 12 }]);
});

test('a link to a line of a Markdown file shows that line, which only the editor has', async () => {
  const text = Array.from({ length: 300 }, (_, at) => `Line ${at + 1}`).join('\n');
  const file: FileInfo = {
    path: '/shop/notes.md',
    name: 'notes.md',
    size: text.length,
    modified: 1,
    kind: 'text',
    head: [],
  };
  bridge.files.info = async () => file;
  bridge.files.readText = async () => ({ text, modified: 1 });
  const nothing = () => undefined;
  const others = { id: 'tab_1', ask: nothing, openURL: nothing, openCopy: nothing, notify: nothing, close: nothing };
  await show(<FileTab file={file.path} folder="/shop" active wantedLine={200} {...others} />);
  await expect.element(page.getByRole('textbox', { name: 'notes.md' }).getByText('Line 200')).toBeVisible();
});
