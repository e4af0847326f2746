/*
 * Exercises the path of a request from both ends without a real window. `openBridge` runs the
 * built script against a fake client and returns the resulting object, the request mock and the
 * listeners, so a test can act as page and as host. The other tests call `registerIpc` and
 * `canvasChannels` directly and look at what reaches the handler or the command.
 */
import { expect, test, vi } from 'vitest';
import type { Sender } from '../host/application-host';
import type { VarnokDesktop } from '../shared/bridge';
import bridgeScript from './bridge-script.ts?script';
import { type CanvasCommands, canvasChannels } from './canvas-channels';
import { registerIpc } from './register';

/** The object that the page finds, with the requests it makes. */
function openBridge() {
  const page: { varnokDesktop?: VarnokDesktop } = {};
  // Two channels get a real answer because the script uses it: the `doc` of an opened canvas, and
  // the number of a file watch.
  const request = vi.fn(async (channel: string, ..._values: unknown[]): Promise<unknown> => {
    if (channel === 'canvas:open') return { doc: 'document', canUndo: true };
    return channel === 'files:watch' ? 7 : undefined;
  });
  // Holds one listener a channel, so a later subscription to the same channel replaces the earlier
  // one.
  const listeners = new Map<string, (...values: unknown[]) => void>();
  const client = {
    platform: 'linux',
    request,
    on: (channel: string, listener: (...values: unknown[]) => void) => {
      listeners.set(channel, listener);
      return () => listeners.delete(channel);
    },
    // Always rejects, which is what leads `pathOf` to its empty string.
    pathOf: () => Promise.reject(new Error('no path')),
  };
  // The script reads `bridgeClient` and `window` as free names; as parameters they are bound to
  // the fakes, so the global object stays untouched.
  new Function('bridgeClient', 'window', bridgeScript)(client, page);
  if (!page.varnokDesktop) throw new Error('nothing was placed');
  return { desktop: page.varnokDesktop, request, listeners };
}

test('the page finds one fixed object', async () => {
  const { desktop, request } = openBridge();
  // Counts requests and events together, so this number changes with every member added to or
  // taken from the group.
  expect(Object.keys(desktop.canvas)).toHaveLength(36);
  // `Object.assign` throws on a frozen target in any mode, where a plain assignment could fail
  // silently.
  expect(() => Object.assign(desktop.code, { call: 1 })).toThrow();
  await desktop.code.pickSkill();
  expect(request).toHaveBeenCalledWith('code:pickSkill', 'folder');
  expect(await desktop.canvas.open('/a', 'cnv_1')).toBe('document');
  expect(await desktop.files.pathOf(new File([], 'a'))).toBe('');
});

test('a file watch hears its own file in any letter case, and ends once', async () => {
  const { desktop, request, listeners } = openBridge();
  const changed = vi.fn();
  const stop = desktop.files.watch('C:\\work\\a.txt', changed);
  listeners.get('files:changed')?.('C:\\Work\\A.txt');
  // A different file on the same channel, which must not call `changed`.
  listeners.get('files:changed')?.('C:\\Work\\B.txt');
  expect(changed).toHaveBeenCalledTimes(1);
  stop();
  stop();
  // The unwatch is sent only after the promise of the number has settled, hence the polling.
  await expect.poll(() => request).toHaveBeenCalledWith('files:unwatch', 7);
  // One watch and one unwatch, although `stop` was called twice.
  expect(request).toHaveBeenCalledTimes(2);

  request.mockRejectedValueOnce(new Error('refused'));
  desktop.files.watch('/b', changed)();
  // Leaves time for an unwatch to show up; the count of 3 proves that the refused watch sent none.
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(request).toHaveBeenCalledTimes(3);
});

const appOrigin = 'https://app.varnok.localhost';

// The second row begins with the origin but goes on with more host name, so only the slash that
// `isTrusted` adds to the prefix tells it apart.
test.each([
  [`${appOrigin}/chat`, true],
  ['https://app.varnok.localhost.example.com/', false],
  ['http://127.0.0.1:4000/', false],
  [undefined, false],
])('a request from %s is served: %s', (url, served) => {
  const handlers = new Map<string, (sender: Sender, ...values: unknown[]) => unknown>();
  const ready = vi.fn();
  registerIpc({ appOrigin, handle: (channel, handler) => void handlers.set(channel, handler) }, { 'app:ready': ready });
  const ask = () => handlers.get('app:ready')?.({ url } as Sender, 1);
  if (served) ask();
  else expect(ask).toThrow('Untrusted sender');
  // The handler gets the values without the sender, so the only argument is 1.
  expect(ready.mock.calls).toEqual(served ? [[1]] : []);
});

test('canvas requests: what is sent, and what the canvases get', () => {
  const seen: unknown[] = [];
  // Answers any method name with a recorder, so each command call is kept as its name followed by
  // its arguments.
  const commands = new Proxy({} as CanvasCommands, {
    get:
      (_, name) =>
      (...values: unknown[]) =>
        seen.push([name, ...values]),
  });
  const channels = canvasChannels({
    allowedFolder: (folder): folder is string => folder === '/open',
    attach: async () => {},
    commands,
  });
  void channels['canvas:create']('/open', 5);
  // Three conversions at once: the missing id becomes '', the number 2 becomes '2', and the text
  // '3' is no revision.
  void channels['canvas:deleteLayers']('/open', undefined, ['lyr_1', 2], '3');
  // Only the first of three entries has an icon name; its unknown catalog becomes 'lucide'.
  void channels['canvas:ensureIcons']([{ iconName: 'x', catalog: 'other' }, { catalog: 'varnok' }, null]);
  void channels['canvas:setSelection']('/open');
  expect(seen).toEqual([
    ['create', '/open', 'Untitled canvas', undefined],
    ['deleteLayers', '/open', '', ['lyr_1', '2'], undefined],
    ['ensureIcons', [{ catalog: 'lucide', iconName: 'x' }]],
    ['setSelection', '/open', { canvasId: null, selectedIds: [] }],
  ]);
  expect(() => channels['canvas:list']('/closed')).toThrow('Open this folder in Varnok Code first');
  // The folder is closed as well, yet the clipboard error wins, since that check runs first. The
  // next case shows the same order for the variant action.
  expect(() => channels['canvas:pasteLayers']('/closed', 'cnv', [])).toThrow('Invalid canvas clipboard');
  expect(() => channels['canvas:controlVariants']('/closed', 'a', 'b', 'start')).toThrow('Invalid variant action');
  expect(() => channels['canvas:captureReference']('/open', 'a', ['../x'])).toThrow('Invalid canvas selection');
});
