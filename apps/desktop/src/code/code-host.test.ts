import { afterEach, expect, test, vi } from 'vitest';
import { CodeHost } from './code-host';
import { createCodeHosts } from './code-hosts';

const FRAME = `
const say = (value) => console.log(JSON.stringify(value));
let on = () => {};
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => on(JSON.parse(line)));
`;
/** A Code host that runs `script` with a function `say` and a listener `on` for each request. */
const command = (script: string) => ({ command: process.execPath, args: ['-e', FRAME + script], env: process.env });

const hosts: CodeHost[] = [];
function startHost(script: string) {
  const events: [string, unknown][] = [];
  const onExit = vi.fn();
  const host = new CodeHost(command(script), (...event) => events.push(event), onExit);
  hosts.push(host);
  return { host, events, onExit };
}
afterEach(async () => {
  await Promise.all(hosts.splice(0).map((host) => host.close()));
});

test('requests wait for the host, go out in order and are answered in any', async () => {
  const { host, events } = startHost(`
    const seen = [];
    on = (request) => {
      if (seen.push(request) < 5) return;
      say({ id: '1', result: 'a text for a number' });
      say({ id: 5, result: seen });
      say({ id: 3 });
      say({ id: 2, result: 'ignored', error: 'This folder is gone.' });
      say({ id: 4, error: { toString: 'no function' } });
      say({ id: 1, error: null });
    };
    setTimeout(() => {
      console.log('Loading models… {"event":');
      say({ event: 'ready' });
      say({ event: 'ready' });
      say({ event: 'conversationUnread', data: ['ses_1'] });
    }, 50);`);
  const methods = ['host.info', 'vcs.branch', 'session.new', 'files.find', 'models.catalog'];
  const calls = methods.map((method) => host.call(method));
  expect(await Promise.allSettled(calls)).toMatchObject([
    { status: 'rejected' },
    { reason: { message: 'This folder is gone.' } },
    { status: 'fulfilled', value: undefined },
    { reason: { message: '{"toString":"no function"}' } },
    { value: [{ id: 1, method: 'host.info', params: {} }, { id: 2 }, { id: 3 }, { id: 4 }, { id: 5 }] },
  ]);
  expect(events).toEqual([['conversationUnread', ['ses_1']]]);
});

test('what goes wrong in the host reaches our error output, without secrets', async () => {
  const told = vi.spyOn(console, 'error').mockReturnValue();
  vi.stubEnv('SHOP_TOKEN', 'tok-12345');
  const { host } = startHost(`
    process.stderr.write('No tools from https://ada:pw1@shop.example/mcp?sign=abc: tok-');
    setTimeout(() => { process.stderr.write('12345 is old'); process.exit(1); }, 100);`);
  await expect(host.call('host.info')).rejects.toThrow('is old');
  expect(told.mock.calls).toEqual([['No tools from https://shop.example/mcp?… [key] is old']]);
  vi.unstubAllEnvs();
  told.mockRestore();
});

test.each([
  ['says why', `console.error('starting'); console.error('Node is too old.\\n'); process.exit(1);`, 'Node is too old.'],
  ['says nothing', 'process.exit(0);', 'Varnok Code stopped'],
])('a host that dies at the start and %s', async (_, script, message) => {
  const { host, onExit } = startHost(script);
  await expect(host.call('host.info')).rejects.toThrow(message);
  await expect(host.call('host.info')).rejects.toThrow(message);
  expect(onExit.mock.calls).toEqual([[false]]);
});

test('the next request starts a new host, and everyone hears that the old one stopped', async () => {
  const told: unknown[][] = [];
  const note =
    (who: string) =>
    (...values: unknown[]) =>
      void told.push([who, ...values]);
  const codeHosts = createCodeHosts({
    command: () =>
      command(`
        say({ event: 'ready' });
        on = ({ id, method }) => {
          if (method === 'session.send') process.exit(3);
          say({ event: 'view', data: { id } });
          say({ event: 'browser.command', data: 1 });
          say({ event: 'canvas.interrupted', data: { directory: '/p' } });
          say({ event: 'canvas.interrupted', data: { directory: '/p', sessionID: 's' } });
          say({ event: 'canvas.tool.delta', data: 2 });
          say({ id, result: id });
        };`),
    canvas: { interrupt: note('interrupt'), resetAttachments: note('canvas reset') },
    computer: { event: note('computer'), stop: note('computer stop') },
    browser: { browserEvent: note('browser'), resetAttachments: note('browser reset') },
    notifier: { event: note('notifier') },
    toWindow: note('window'),
  });
  expect(codeHosts.current).toBeUndefined();
  expect(await codeHosts.call('host.info')).toBe(1);
  expect(told.splice(0)).toEqual([
    ['computer', 'view', { id: 1 }],
    ['notifier', 'view', { id: 1 }],
    ['window', 'code:event', 'view', { id: 1 }],
    ['browser', 'browser.command', 1],
    ['interrupt', '/p', 's'],
    ['window', 'canvas:toolDelta', 2],
  ]);
  const lost = (['session.send', 'session.new'] as const).map((method) => codeHosts.passOn(method, {}));
  expect(await Promise.allSettled(lost)).toMatchObject([{ status: 'rejected' }, { status: 'rejected' }]);
  expect(told).toEqual([
    ['computer stop'],
    ['canvas reset'],
    ['browser reset'],
    ['notifier', 'stopped', null],
    ['window', 'code:event', 'stopped', null],
  ]);
  expect(await codeHosts.call('host.info')).toBe(1);
  await codeHosts.close();
  await expect(codeHosts.call('host.info')).rejects.toThrow('Varnok is closing.');
  expect(codeHosts.current).toBeUndefined();
});

test('an event reaches the page as it was read, parsed once', async () => {
  const parse = vi.spyOn(JSON, 'parse');
  const { events } = startHost(`
    say({ event: 'ready' });
    for (let i = 0; i < 100; i++) say({ event: 'view', data: { text: 'x'.repeat(10000) } });`);
  await expect.poll(() => events).toHaveLength(100);
  expect(parse).toHaveBeenCalledTimes(101);
  parse.mockRestore();
});
