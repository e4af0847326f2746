import type { Page } from 'playwright';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { makePdf } from '../ui/shell/testing/make-pdf';
import { APP_ORIGIN, type Application, startApplication } from './support/application';
import { call, type ModelServer, say, startModelServer } from './support/model-server';
import { startService, type TestService } from './support/service';

let model: ModelServer;
let service: TestService;
let application: Application;
let page: Page;
beforeAll(async () => {
  model = await startModelServer();
  for (const [name, value] of Object.entries(model.env)) vi.stubEnv(name, value);
  service = await startService();
  application = await startApplication({ service });
  page = application.page;
});
/** Each test begins in a new chat, without what the one before has left there. */
beforeEach(async () => {
  model.answers.length = 0;
  model.requests.length = 0;
  await page.goto(`${APP_ORIGIN}/chat`);
  await press('New chat');
  await page.getByRole('heading', { name: 'What would you like to explore?' }).waitFor();
  await editor().fill('');
  const attached = page.getByRole('button', { name: /^Remove/ });
  while ((await attached.count()) > 0) await attached.first().click();
});
afterAll(async () => {
  await application.close();
  await service.close();
  model.close();
  vi.unstubAllEnvs();
});

const editor = () => page.getByRole('textbox', { name: 'Message', exact: true });
const written = async () => (await editor().innerText()).trim();
const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
const attach = (...files: { name: string; mimeType: string; buffer: Buffer }[]) =>
  page.getByLabel('Attach files').setInputFiles(files);
async function write(text: string) {
  await editor().click();
  await page.keyboard.insertText(text);
}

/** A picture of one pixel. */
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

const offer = {
  name: 'offer.pdf',
  mimeType: 'application/pdf',
  buffer: Buffer.from(makePdf([{ lines: ['An oven'] }, { lines: ['Guarantee for 36 months'] }])),
};

test('a document is read beside the chat, with a draft of its own', async () => {
  const history = page.getByRole('navigation', { name: 'Chat history' }).getByRole('button');
  const before = await history.allInnerTexts();
  await attach(offer);
  await page.getByRole('button', { name: 'Open offer.pdf' }).waitFor();
  await write('Is it cheap?');

  // A new chat has no address for its files yet; nothing of it is in the history before its first message.
  await press('Open offer.pdf');
  await page.getByRole('img', { name: 'Page 1' }).waitFor();
  await expect.poll(written).toBe('');
  // Whoever writes at once, or after a look at a detail, isn't on "Close viewer" any more.
  await page.keyboard.type('How long is ');
  await page.getByRole('region', { name: 'PDF preview' }).click();
  await page.keyboard.type('the guarantee?');
  await expect.poll(written).toBe('How long is the guarantee?');
  await press('Show chat');
  await page.reload();
  await page.getByRole('dialog', { name: 'File viewer' }).waitFor();
  await expect.poll(written).toBe('How long is the guarantee?');
  await press('Close viewer');
  await expect.poll(written).toBe('Is it cheap?');
  expect(await history.allInnerTexts()).toEqual(before);

  await press('Open offer.pdf');
  model.answers.push(say('36 months.'), say('Guarantee'));
  await editor().press('Enter');
  await page.getByText('36 months.').waitFor();
  expect(JSON.stringify(model.requests[0]?.messages)).toContain('Guarantee for 36 months');
  await page.getByRole('dialog', { name: 'File viewer' }).waitFor({ state: 'detached' });
  // What was sent about the file leaves the other draft, whose words stay.
  await expect.poll(written).toBe('Is it cheap?');
  await expect.poll(() => page.getByRole('group', { name: 'Attached files' }).count()).toBe(0);
});

test('a table that the answer wrote is opened, changed, and had in both versions', async () => {
  const table = (price: string) => call('write_file', { name: 'prices.csv', content: `Dish,Price\nSoup,${price}\n` });
  model.answers.push(table('8.00'), say('Here it is.'), say('Prices'));
  await write('A price list as CSV, please');
  await editor().press('Enter');
  await page.getByText('Here it is.').waitFor();
  await page.getByRole('button', { name: /prices\.csv/ }).click();
  await page.getByText('8.00').waitFor();

  model.answers.push(table('9.50'), say('Changed.'));
  await write('The soup is 9.50');
  await editor().press('Enter');
  await page.getByText('Changed.').waitFor();
  await page
    .getByRole('button', { name: /prices\.csv/ })
    .last()
    .click();
  await page.getByText('9.50', { exact: false }).last().waitFor();
  await press('Version 1');
  await page.getByText('8.00').waitFor();
  await press('Version 2');
  await expect.poll(() => page.getByRole('dialog', { name: 'File viewer' }).innerText()).toContain('9.50');
});

test('a file beside the chat stays with every question, and its next version takes along what is being written', async () => {
  const table = (price: string) => call('write_file', { name: 'prices.csv', content: `Dish,Price\nSoup,${price}\n` });
  const viewer = page.getByRole('dialog', { name: 'File viewer' });
  model.answers.push(table('8.00'), say('Here it is.'), say('Prices'));
  await write('A price list as CSV, please');
  await editor().press('Enter');
  await page.getByRole('button', { name: /prices\.csv/ }).click();
  await press('Show chat');
  await viewer.getByText('8.00').waitFor();

  model.answers.push(say('One.'));
  await write('How many dishes?');
  await editor().press('Enter');
  await page.getByText('One.', { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Send' }).waitFor();
  let go = () => {};
  const isWritten = new Promise<void>((resolve) => (go = resolve));
  model.answers.push(async (...asked) => {
    await isWritten;
    return table('9.50')(...asked);
  }, say('Changed.'));
  await page.keyboard.type('The soup is 9.50');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Stop' }).waitFor();
  await page.keyboard.type('And now ');
  go();
  await viewer.getByText('9.50').waitFor();
  await page.getByRole('button', { name: 'Send' }).waitFor();
  await page.keyboard.type('tea');
  await expect.poll(written).toBe('And now tea');
  // Whoever comes back finds it where it was, not over the conversation.
  await page.reload();
  await viewer.getByText('9.50').waitFor();
  await expect.poll(written).toBe('And now tea');
  // The name of the file that it is about
  expect(await page.locator('.dock').getByRole('button', { name: 'prices.csv' }).count()).toBe(1);
  expect(JSON.stringify(model.requests.at(-1)?.messages)).toContain('Soup,8.00');
});

test('what one types after Stop, Escape, the choice of files or of a chat arrives', async () => {
  // The keyboard comes by itself, but no letter follows a click within the same frame.
  const type = async (text: string) => {
    await page.locator('.composer-editor[contenteditable="true"]:focus').waitFor();
    await page.keyboard.type(text);
  };
  await write('One');
  await page.keyboard.press('Escape');
  await type(' two');
  await press('Temporary');
  await page.getByRole('heading', { name: 'Temporary chat' }).waitFor();
  await type(' three');
  await press('Temporary');
  await page.getByRole('heading', { name: 'What would you like to explore?' }).waitFor();
  await type(' four');
  await expect.poll(written).toBe('One two three four');
  model.answers.push(() => new Promise(() => {}));
  await page.keyboard.press('Enter');
  await press('Stop');
  await page.getByRole('button', { name: 'Send' }).waitFor();
  await type('Rather five');
  await expect.poll(written).toBe('Rather five');
  await page.getByRole('button', { name: 'New chat' }).press('Enter');
  await page.getByRole('heading', { name: 'What would you like to explore?' }).waitFor();
  await type('Six');
  // Nothing is chosen.
  const chooser = page.waitForEvent('filechooser');
  await press('Open add menu');
  await page.keyboard.press('Enter');
  await chooser;
  await type(' files');
  await expect.poll(written).toBe('Six files');
  // Files on their way to this chat hold nobody up.
  await page.route('**/api/chat/images', () => {}, { times: 1 });
  await drop([{ name: 'late.png' }]);
  await page.getByRole('status', { name: 'Uploading late.png' }).waitFor();
  await page.getByRole('button', { name: 'One two three four', exact: true }).press('Enter');
  await type(' or seven');
  await expect.poll(written).toBe('Rather five or seven');
});

/** Made in the page, which gets large files from here far too slowly. One drop for each list. */
const drop = (...drops: { name: string; size?: number }[][]) =>
  page.evaluate(
    ([lists, dot]) => {
      const picture = Uint8Array.from(atob(dot), (letter) => letter.charCodeAt(0));
      for (const files of lists) {
        const dataTransfer = new DataTransfer();
        for (const { name, size } of files) {
          dataTransfer.items.add(new File([size === undefined ? picture : new Uint8Array(size)], name));
        }
        document.querySelector('form')?.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true }));
      }
    },
    [drops, DOT] as const,
  );

test('files that can’t be taken say why, and leave the others alone', async () => {
  const alert = () => page.getByRole('alert').innerText();
  await editor().waitFor();
  await drop(Array.from({ length: 5 }, (_, at) => ({ name: `${at}.png` })));
  await expect.poll(alert).toBe('Attach up to four files per message.');
  await drop([{ name: 'photo.jpg', size: 5 * 1024 ** 2 + 1 }, { name: 'Küche\n/ مطبخ.png' }]);
  await expect.poll(alert).toBe('photo.jpg can’t be attached. Images must be no larger than 5 MiB.');
  await page.getByRole('button', { name: /^Open Küche . مطبخ/ }).waitFor();
  await drop([{ name: 'text.PDF', size: 10 }]);
  await expect
    .poll(alert)
    .toBe(
      'text.PDF can’t be attached. Use a PNG, JPEG or WebP image, or a PDF, DOCX, XLSX, PPTX, MD, CSV or TXT document.',
    );
  // Then the next one has no place to go to either.
  service.refuse('POST /api/chat/images', 410, { error: 'This temporary chat has ended.' });
  await drop([{ name: 'late.png' }, { name: 'later.png' }]);
  await expect.poll(alert).toBe('This temporary chat has ended.');
  // What comes while others are on their way waits for them.
  await drop([{ name: 'one.png' }], [{ name: 'two.png' }]);
  await page.getByText('+1 file').click();
  await page.getByRole('button', { name: 'Open two.png' }).waitFor();
  service.refuse('POST /api/chat/images', 500);
  await drop([{ name: 'lost.png' }]);
  await expect.poll(alert).toBe('The file could not be uploaded.');
  expect(await page.getByRole('button', { name: /^Remove/ }).count()).toBe(3);
});
