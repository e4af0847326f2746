import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { readValues, writeValues } from './bus-format';
import { desktopBus } from './desktop-bus';
import { notices } from './notices';
import { startDesktop } from './test-desktop';

test('a click reaches its notice, whatever else comes over the bus', async () => {
  const desktop = await startDesktop();
  const click = vi.fn();
  notices(desktopBus(desktop.address))({ title: 'Fix\0 it', body: 'a < b', silent: true }, click);
  await expect.poll(() => desktop.calls).toHaveLength(3);
  const body = desktop.calls.at(-1) ?? Buffer.alloc(0);
  const length = body.readUInt32LE(4);
  expect(readValues('susss', Buffer.from(body.subarray(-length)))).toEqual(['Varnok', 0, '', 'Fix it', 'a &lt; b']);

  desktop.signal('ActionInvoked', 'd', Buffer.alloc(8));
  desktop.signal('ActionInvoked', 'us', writeValues('us', [6, 'default']));
  const press = () => desktop.signal('ActionInvoked', 'us', writeValues('us', [7, 'default']));
  await expect.poll(() => (press(), click)).toHaveBeenCalledOnce();
  desktop.close();
});

test('a bus that hangs up at once fails the call', async () => {
  const address = join(tmpdir(), `varnok-full-bus-${process.pid}`);
  const server = createServer((socket) => socket.resume().end());
  await new Promise<void>((resolve) => server.listen(address, resolve));
  const call = { service: 'a.b', path: '/a', interface: 'a.b', member: 'Show', signature: '', values: [] };
  await expect(desktopBus(address).call(call)).rejects.toThrow();
  server.close();
});
