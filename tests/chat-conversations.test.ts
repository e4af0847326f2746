import type { Page } from 'playwright';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { APP_ORIGIN, type Application, type ApplicationOptions, startApplication } from './support/application';
import { chatsOf, message } from './support/chats';
import { call, type ModelServer, say, startModelServer, stream } from './support/model-server';
import { startService, type TestService } from './support/service';

let model: ModelServer;
let service: TestService;
let running: Application | undefined;
beforeEach(async () => {
  model = await startModelServer();
  for (const [name, value] of Object.entries(model.env)) vi.stubEnv(name, value);
  const found = { url: 'https://tides.example/today', title: 'Tides today', highlight: 'High water at noon.' };
  service = await startService({ engines: { search: async () => [found] } });
});
afterEach(async () => {
  await running?.close();
  await service.close();
  model.close();
  vi.unstubAllEnvs();
});

async function open(options: ApplicationOptions = {}): Promise<Page> {
  running = await startApplication({ service, ...options });
  await running.page.goto(`${APP_ORIGIN}/chat`);
  return running.page;
}
const composer = (page: Page) => page.getByRole('textbox', { name: 'Message', exact: true });
const typed = (page: Page) => composer(page).innerText();
const focused = (page: Page) => page.evaluate(() => document.activeElement?.ariaLabel);
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
const see = (page: Page, text: string) => page.getByText(text, { exact: true }).waitFor();
async function write(page: Page, text: string) {
  await composer(page).click();
  await page.keyboard.insertText(text);
}
async function ask(page: Page, text: string) {
  await write(page, text);
  await press(page, 'Send');
}
const slowly = (text: string) =>
  stream(
    text.split(/(?= )/).map((content) => ({ content })),
    'stop',
    { pieceMs: 60 },
  );

test('an answer grows, is stopped and had again; both versions and their sources stay', async () => {
  const page = await open();
  // The title may be asked for before or after the next answer.
  model.about('<message>', [say('Tides')]);
  model.answers.push(slowly(`Let me count: ${'one '.repeat(500)}`));
  await ask(page, 'When is high water?');
  await page.getByText(/^Let me count: one one/).waitFor();
  await press(page, 'Stop');
  model.answers.push(call('search_web', { query: 'tides' }), say('At noon [1](#source-1).'));
  await press(page, 'Retry response');
  await see(page, '2/2');
  await press(page, 'View source 1');
  await page.getByRole('dialog', { name: 'Sources' }).getByText('High water at noon.').waitFor();
  // A blank alone would press the button that closes it.
  await page.keyboard.type('So late?');
  await expect.poll(() => typed(page)).toBe('So late?');

  await press(page, 'Previous response');
  await page.getByText(/^Let me count: one one/).waitFor();
  await page.reload();
  await see(page, '1/2');
  await press(page, 'Next response');
  await page.getByText('At noon').waitFor();
  // The button that was pressed has nowhere to go any more.
  await expect.poll(() => focused(page)).toBe('Previous response');
});

test('whoever opens a chat goes on writing behind what stands there', async () => {
  const page = await open();
  await write(page, 'Half a');
  await page.reload();
  await expect.poll(() => focused(page)).toBe('Message');
  await page.keyboard.insertText(' message');
  await expect.poll(() => typed(page)).toBe('Half a message');
  await page.evaluate(() => history.pushState(null, '', '/create'));
  await page.getByText('Right-click anywhere').waitFor();
  await page.evaluate(() => history.back());
  await expect.poll(() => focused(page)).toBe('Message');
});

test('what is sent while the service is away arrives once, and a broken answer keeps its words', async () => {
  const page = await open();
  model.answers.push(say('Hello.'), say('Greetings'));
  await ask(page, 'Hi');
  // Until it has its title the conversation is followed, and would tell what arrived.
  await page.getByRole('button', { name: 'Greetings', exact: true }).waitFor();
  await service.goAway();
  await ask(page, 'Are you there?');
  await see(page, 'Delivery not confirmed. Reconnect or retry this same send.');
  await page.keyboard.insertText('Say so,');
  await page.reload();
  await expect.poll(() => typed(page)).toBe('Are you there?');
  await service.comeBack();
  // Read later, the conversation would tell what arrived.
  await see(page, 'Hello.');
  await expect.poll(() => focused(page)).toBe('Follow-up');
  await page.keyboard.insertText(' please');
  // It is carried out, but nobody hears of it.
  service.loseAnswer('POST /api/chat/conversations');
  model.answers.push(slowly(`I am. ${'Still '.repeat(500)}`));
  await press(page, 'Retry same send');
  await see(page, 'Could not reach Varnok. Check your connection.');
  await press(page, 'Retry same send');
  await page.getByText(/^I am\. Still/).waitFor();
  await service.goAway();
  await see(page, 'Connection interrupted. Reconnecting to the saved response…');
  await service.comeBack();
  await see(page, 'The response was interrupted. Try again.');
  await page.getByText(/^I am\. Still/).waitFor();
  expect(await page.getByText('Are you there?', { exact: true }).count()).toBe(1);
  expect(await typed(page)).toBe('Say so, please');
});

test('a refused message comes back into the composer', async () => {
  const page = await open();
  service.refuse('POST /api/chat/conversations', 413, { error: 'This message is too large.' });
  await ask(page, 'Everything I know');
  await see(page, 'This message is too large.');
  await expect.poll(() => typed(page)).toBe('Everything I know');
  model.answers.push(say('That was quick.'));
  await press(page, 'Send');
  await see(page, 'That was quick.');
});

test('a temporary chat and half a title outlive a look at Code, and it is kept only when it is saved', async () => {
  const page = await open();
  const start = async (text: string, answer: string, title: string) => {
    await press(page, 'Temporary');
    await page.getByRole('heading', { name: 'Temporary chat' }).waitFor();
    model.answers.push(say(answer), say(title));
    await ask(page, text);
    await see(page, answer);
  };
  await start('A secret', 'Nobody hears of it.', 'First secret');
  const switchProduct = async (from: string, to: string) => {
    await press(page, from);
    await page.getByRole('menu', { name: 'Varnok products' }).getByText(to).click();
  };
  await switchProduct('Chat', 'Code');
  await page.getByRole('heading', { name: 'What do you want to build?' }).waitFor();
  await switchProduct('Code', 'Chat');
  await see(page, 'Nobody hears of it.');
  await press(page, 'Save chat');
  const history = page.getByRole('navigation', { name: 'Chat history' });
  await history.getByText('First secret').waitFor();
  await press(page, 'Rename');
  await page.keyboard.insertText('Old');
  await switchProduct('Chat', 'Code');
  await switchProduct('Code', 'Chat');
  await page.locator('input:focus').waitFor();
  await page.keyboard.insertText(' secret');
  await page.keyboard.press('Enter');
  await history.getByText('Old secret').waitFor();

  await press(page, 'New chat');
  await start('Another secret', 'Gone soon.', 'Second secret');
  await press(page, 'New chat');
  await page.goBack();
  await see(page, 'This temporary chat has ended.');
  expect(await history.getByText(/secret$/).count()).toBe(1);
});

test('half a message is there tomorrow, each in its chat', async () => {
  const chats = chatsOf(service);
  const chat = await chats.create();
  model.answers.push(say('Sure.'), say('Shopping'));
  await chats.send(chat, message('Help me shop'));
  await expect.poll(async () => (await chats.snapshot(chat)).conversation.title).toBe('Shopping');

  let page = await open();
  await write(page, 'A new thought');
  await page.getByRole('button', { name: 'Shopping', exact: true }).click();
  await see(page, 'Sure.');
  await write(page, 'Bread, and');
  await running?.close({ keep: true });

  page = await open({ folder: running?.folder });
  await expect.poll(() => typed(page)).toBe('A new thought');
  await page.getByRole('button', { name: 'Shopping', exact: true }).click();
  await expect.poll(() => typed(page)).toBe('Bread, and');
});
