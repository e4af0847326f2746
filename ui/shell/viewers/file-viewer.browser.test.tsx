import type { FileRecord, FileReference } from '@varnok/desktop/shared/service-records';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { makePdf } from '../testing/make-pdf';
import { show } from '../testing/show';
import { FileViewer } from './file-viewer';

type Answer = () => Response | Promise<Response>;
const json =
  (value: unknown, status = 200) =>
  () =>
    Response.json(value, { status });

/** Answers of the service, by method and the path behind the file's id. Of several the last one stays. */
let answers: Record<string, Answer[]>;
let asked: string[];
beforeEach(() => {
  asked = [];
  const fetched = window.fetch.bind(window);
  vi.spyOn(window, 'fetch').mockImplementation(async (address, init) => {
    const { pathname } = new URL(address instanceof Request ? address.url : String(address), location.href);
    if (!pathname.startsWith('/api/')) return fetched(address, init);
    const [, id = '', part = ''] = /^\/api\/chat\/files\/([^/]+)\/?(.*)$/.exec(pathname) ?? [];
    const name = `${init?.method ?? 'GET'} ${part || id}`;
    asked.push(name);
    const queue = answers[name] ?? [];
    const answer = queue.length > 1 ? queue.shift() : queue[0];
    return answer?.() ?? Response.json({}, { status: 404 });
  });
});
afterEach(() => void vi.restoreAllMocks());

const closed = vi.fn();
const selected = vi.fn();
const reference: FileReference = { id: 'a', kind: 'file' };

async function open(record: Partial<FileRecord>, more: Record<string, Answer[]> = {}, docked = false) {
  closed.mockClear();
  answers = { 'GET a': [json({ id: 'a', name: 'menu', mime: '', kind: '', ...record })], ...more };
  return show(
    <>
      <button type="button">Behind</button>
      <FileViewer
        conversation="c"
        reference={reference}
        docked={docked}
        canDock
        onDock={() => undefined}
        onSelect={selected}
        onClose={closed}
        onMetadata={() => undefined}
      />
      <div id="file-viewer-composer" className="viewer-composer" style={{ position: 'fixed', zIndex: 99, bottom: 0 }}>
        <button type="button">Send</button>
      </div>
    </>,
  );
}
const button = (name: string) => page.getByRole('button', { name, exact: true });

test('Tab stays in the panel and the composer before it, Escape closes', async () => {
  await open({ kind: 'zip', name: 'a.zip' });
  await expect.element(page.getByText('Preview is unavailable for this format.')).toBeVisible();
  await expect.element(button('Close viewer')).toHaveFocus();
  await userEvent.keyboard('{Tab}');
  await expect.element(button('Send')).toHaveFocus();
  await userEvent.keyboard('{Tab}');
  await expect.element(page.getByRole('link', { name: 'Download file' })).toHaveFocus();
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  await expect.element(button('Send')).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  expect(closed).toHaveBeenCalledTimes(1);
});

test('versions are told by the service, and a failure can be tried again', async () => {
  const history = ['a', 'b'].map((id) => ({ id, kind: 'txt', reference: { id, kind: 'file' } }));
  await open(
    {},
    { 'GET a': [json({ error: 'It was deleted.' }, 404), json({ id: 'a', name: 'x', mime: 'text/plain', history })] },
  );
  await expect.element(page.getByRole('alert')).toHaveTextContent('It was deleted.');
  answers['GET content'] = [() => new Response('words')];
  await button('Try again').click();
  await expect.element(page.getByText('words')).toBeVisible();
  await expect.element(button('Version 1')).toHaveAttribute('aria-current', 'true');
  await button('Version 2').click();
  expect(selected).toHaveBeenCalledWith({ id: 'b', kind: 'file' });
});

test('of many versions the shown one is in sight, and the wheel leads to the others', async () => {
  await page.viewport(900, 400);
  const history = [...'bcdefghijklmnopqrstuvwxyza'].map((id) => ({ id, kind: 'md', reference: { id, kind: 'file' } }));
  let answer = (_: Response) => {};
  const content = new Promise<Response>((resolve) => (answer = resolve));
  await open({ mime: 'text/markdown', kind: 'md', history }, { 'GET content': [() => content] });
  await expect.element(button('Version 26')).toBeInViewport({ ratio: 0.9 });
  // The tools of the file come with its text, and take their room.
  answer(new Response('# Menu'));
  await expect.element(button('Preview')).toBeVisible();
  await expect.element(button('Version 26')).toBeInViewport({ ratio: 0.9 });
  const strip = page.getByRole('navigation', { name: 'File versions' });
  strip.element().dispatchEvent(new WheelEvent('wheel', { deltaY: -5000, bubbles: true }));
  await expect.element(button('Version 1')).toBeInViewport({ ratio: 0.9 });
});

test('a document shows once it is converted, and says when it can’t be', async () => {
  const pdf = () => new Response(makePdf([{ lines: ['Hello'] }, { lines: ['World'] }]));
  await open(
    { kind: 'pptx', name: 'deck.pptx' },
    {
      'POST preview': [json({ state: 'queued' })],
      'GET status': [json({ state: 'processing' }), json({ state: 'ready' })],
      'GET render': [pdf],
    },
  );
  await expect.element(page.getByText('Preparing document preview…')).toBeVisible();
  await expect.element(page.getByRole('img', { name: 'Page 1' })).toBeVisible();
  await expect.element(page.getByText(/layout may differ from the original · static slides/)).toBeVisible();
  await button('Next slide').click();
  await expect.element(page.getByRole('textbox', { name: 'Slide number' })).toHaveValue('2');
  await button('Find in document').click();
  await userEvent.keyboard('hello');
  await expect.element(page.getByText('1 matching slide')).toBeVisible();
  await expect.element(page.getByRole('textbox', { name: 'Slide number' })).toHaveValue('1');
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Find in document')).toHaveFocus();
  await button('Find in document').click();
  await page.getByRole('region', { name: 'Slide preview' }).click();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('search')).not.toBeInTheDocument();
  expect(closed).not.toHaveBeenCalled();

  await open({ kind: 'docx' }, { 'POST preview': [json({ state: 'failed' })] });
  await expect.element(page.getByRole('alert')).toHaveTextContent('The file is unavailable.');
});

test('Escape closes a menu or dialog that lies beside a file, and not the file', async () => {
  await open({}, {}, true);
  const behind = button('Behind').element();
  for (const above of ['<div popover="auto">Menu</div>', '<dialog>Sources</dialog>']) {
    behind.insertAdjacentHTML('afterend', above);
    const element = behind.nextElementSibling;
    if (element instanceof HTMLDialogElement) element.showModal();
    else if (element instanceof HTMLElement) element.showPopover();
    await userEvent.keyboard('{Escape}');
    await expect.poll(() => element?.checkVisibility()).toBe(false);
    element?.remove();
    expect(closed).not.toHaveBeenCalled();
  }
});

test('Escape that drops a word of an input method closes neither search nor file', async () => {
  const pdf = () => new Response(makePdf([{ lines: ['Soup'] }]));
  await open({ kind: 'pptx' }, { 'POST preview': [json({ state: 'ready' })], 'GET render': [pdf] }, true);
  await button('Find in document').click();
  for (const place of [page.getByRole('searchbox'), button('Behind')]) {
    const dropped = new KeyboardEvent('keydown', { key: 'Escape', isComposing: true, bubbles: true, cancelable: true });
    place.element().dispatchEvent(dropped);
  }
  await expect.element(page.getByRole('search')).toBeVisible();
  expect(closed).not.toHaveBeenCalled();
});

test.each([
  ['beside the conversation', true],
  ['over it', false],
])('to select all %s means the text of the file that was clicked', async (_, docked) => {
  const content = { 'GET content': [() => new Response('Dear Ms Keller')] };
  await open({ kind: 'md', mime: 'text/markdown' }, content, docked);
  await page.getByText('Dear Ms Keller').click();
  await userEvent.keyboard('{Control>}a{/Control}');
  expect(String(getSelection())).toBe('Dear Ms Keller');
});

test('Markdown shows without what its author could misuse', async () => {
  await open(
    { kind: 'md', mime: 'text/markdown' },
    {
      'GET content': [
        () =>
          new Response(
            '# Today\n\n[a link](https://x.example) ![p](https://x.example/p.png) <b>raw</b>\n\n40 m [2](https://x.example)',
          ),
      ],
    },
  );
  await expect.element(page.getByRole('heading', { name: 'Today' })).toBeVisible();
  await expect.element(page.getByText('[External image omitted]')).toBeVisible();
  await expect.element(page.getByText('40 m [2]')).toBeVisible();
  expect(document.querySelector('.source-view :is(a, img)')).toBeNull();
  await button('Source').click();
  await expect.element(page.getByText('# Today')).toBeVisible();
});
