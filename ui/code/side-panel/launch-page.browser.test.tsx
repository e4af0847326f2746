import { settled, show } from '@varnok/shell/testing/show';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { holdText } from '../files/unsaved-texts';
import { heldAnswer, stubHost } from '../testing/stub-host';
import { LaunchPage } from './launch-page';

const files = (...paths: string[]) => paths.map((path) => ({ path, uri: `file:///shop/${path}` }));

test.each([
  ['package.json', files('package.json.bak', 'web/Package.json'), 'file:///shop/web/Package.json'],
  ['example.com', files('docs/example.comments.md'), 'example.com'],
  ['example.com', new Error('The folder is gone.'), 'example.com'],
  ['localhost:3000', files('localhost:3000'), 'localhost:3000'],
  ['cart', files('src/cart.ts'), 'file:///shop/src/cart.ts'],
  ['über.md', files('U\u0308ber.md'), 'file:///shop/U\u0308ber.md'],
  // Deleted, with a text in it that couldn't be saved.
  ['gone.md', [], 'file:///shop/notes/gone.md'],
])('Enter right behind “%s” waits for the files of this name', async (typed, found, expected) => {
  const host = stubHost();
  holdText('/shop/notes/gone.md', { text: 'mine', modified: 1 });
  const opened: string[] = [];
  const open = (what: string) => void opened.push(what);
  await show(
    <LaunchPage
      id="tab_1"
      folder="/shop"
      canvasFolder="/shop"
      open={() => {}}
      openURL={open}
      openFile={open}
      background={[]}
      active
      revision=""
    />,
  );
  const field = page.getByRole('searchbox', { name: 'Search files or enter a URL' });
  host.answers['files.find'] = files('c.ts');
  await field.fill('c');
  await expect.element(page.getByText('c.ts')).toBeVisible();
  const late = heldAnswer();
  host.answers['files.find'] = late.answer;
  await field.fill(typed);
  await userEvent.keyboard('{Enter}');
  await settled(() => late.give(found));
  await expect.poll(() => opened).toEqual([expected]);
});

test('a web page of the project can be looked at, and none of the same name elsewhere is offered', async () => {
  stubHost().answers['files.find'] = files('site/index.html', 'index.css');
  // Deleted: it can't be looked at any more.
  holdText('/shop/gone/my-index.html', { text: 'mine', modified: 1 });
  const [openFile, openURL] = [vi.fn(), vi.fn()];
  const places = { id: 'tab_2', folder: '/shop', canvasFolder: '/shop', background: [], active: true, revision: '' };
  await show(<LaunchPage {...places} open={vi.fn()} openURL={openURL} openFile={openFile} />);
  await page.getByRole('searchbox').fill('index.html');
  const pages = page.getByRole('option', { name: 'Open index.html as a page' });
  await expect.element(page.getByRole('option', { name: 'my-index.html' })).toBeVisible();
  expect(page.getByRole('option', { name: 'as a page' }).elements()).toHaveLength(1);
  await userEvent.click(pages);
  expect(openURL.mock.calls).toEqual([['file:///shop/site/index.html']]);
  await userEvent.click(page.getByRole('option', { name: 'index.html' }).first());
  expect(openFile.mock.calls).toEqual([['file:///shop/site/index.html']]);
});
