import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { press, questionText } from './support/interface-page';
import { type Answer, call, type ModelServer, say, startModelServer } from './support/model-server';
import { startService, type TestService } from './support/service';
import { startWindowsApplication, type WindowsApplication } from './support/windows-application';

let service: TestService;
let model: ModelServer;
let opened: WindowsApplication | undefined;

beforeAll(async () => {
  [service, model] = await Promise.all([startService(), startModelServer()]);
});
afterEach(async () => {
  await opened?.close();
  opened = undefined;
});
afterAll(async () => {
  model.close();
  await service.close();
});

/** Opens Code with a conversation without a project. */
async function openCode(): Promise<WindowsApplication> {
  const started = await startWindowsApplication(service, model.env);
  await started.page.evaluate(() => history.pushState(null, '', '/code'));
  return started;
}
async function write(text: string): Promise<void> {
  const { page } = opened ?? expect.fail('Nothing runs');
  await page.getByRole('textbox', { name: 'Message Varnok Code' }).click();
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
}
/** Calls a tool of Computer, whose names differ from task to task. */
const use =
  (tool: string, input: Parameters<typeof call>[1]): Answer =>
  (response, request) =>
    call(request.tools.find((name) => name.endsWith(`_${tool}`)) ?? tool, input)(response, request);
/** Ids and texts as the model reads them. */
const idOf = (results: unknown[], app: string) =>
  new RegExp(`"id":"([^"]+)","app":"${app}"`).exec(JSON.stringify(results).replaceAll('\\', ''))?.[1];

test('an agent enters what it was asked to into a window that the user has allowed', async () => {
  model.about('Enter 12.50', [
    use('list_apps', {}),
    use('switch_app', (results) => ({ window: idOf(results, 'Cashbook') })),
    use('observe', { screenshot: true }),
    use('type', { element: 2, text: '12.50' }),
    use('type', { element: 3, text: '0000' }),
    say('It is entered.'),
  ]);
  opened = await openCode();
  await write('Enter 12.50');
  const { page, windows, desktop } = opened;
  expect(await questionText(page)).toContain('Let Varnok use Cashbook?');
  await press(page, 'Allow for this task');
  await page.getByText('It is entered.').waitFor();
  const { windows: open } = await desktop.read();
  expect(open[0]).toMatchObject({ app: 'Cashbook', fields: [{}, { value: '12.50' }, { value: '1234' }] });
  expect(windows.overlays('Varnok Computer indicator')).toEqual([]);
  expect(windows.press('Escape')).toBe(false);
});

test('a picture of the window in front comes into the next message by hotkey, with what stands in it', async () => {
  model.about('How much is left', [say('120.50')]);
  opened = await openCode();
  const { page, desktop } = opened;
  await page.getByRole('textbox', { name: 'Message Varnok Code' }).waitFor();
  await desktop.change((open) => {
    open.windows.push(...open.windows.splice(0, 1));
    open.presses += 1;
  });
  await page.getByRole('button', { name: 'View appshot of Cashbook' }).waitFor();
  await write('How much is left?');
  await page.getByText('120.50').waitFor();
  const asked = model.requests.map(({ body }) => body).find((body) => body.includes('How much is left')) ?? '';
  expect(asked).toContain('Balance 120.50');
  expect(asked).toContain((await desktop.read()).image);
});
