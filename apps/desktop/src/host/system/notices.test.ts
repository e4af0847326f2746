import { createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { readValues, writeValues } from './bus-format';
import { desktopBus } from './desktop-bus';
import { notices } from './notices';

/** A message of the bus around a body that is written already. */
function message(kind: number, fields: [number, string, unknown][], signature: string, body: Buffer): Buffer {
  const all = [...fields, [8, 'g', signature] as const].map(([code, type, value]) => [
    code,
    { signature: type, value },
  ]);
  const head = writeValues('yyyyuua(yv)', ['l'.charCodeAt(0), kind, 0, 1, body.length, 1, all]);
  return Buffer.concat([head, Buffer.alloc((8 - (head.length % 8)) % 8), body]);
}

/** A desktop that takes every call and answers it with the number 7. */
async function startDesktop() {
  const address = join(tmpdir(), `varnok-bus-${process.pid}`);
  const calls: Buffer[] = [];
  let client: Socket | undefined;
  const server = createServer((socket) => {
    client = socket;
    socket.on('data', (data: Buffer) => {
      if (data.toString().startsWith('\0AUTH')) return socket.write('OK 1234\r\n');
      const call = data.toString('latin1').startsWith('BEGIN') ? data.subarray('BEGIN\r\n'.length) : data;
      if (call.length === 0) return;
      calls.push(call);
      socket.write(message(2, [[5, 'u', call.readUInt32LE(8)]], 'u', writeValues('u', [7])));
    });
  });
  await new Promise<void>((resolve) => server.listen(address, resolve));
  const signal = (member: string, signature: string, body: Buffer) =>
    client?.write(
      message(
        4,
        [
          [2, 's', 'org.freedesktop.Notifications'],
          [3, 's', member],
        ],
        signature,
        body,
      ),
    );
  const close = () => {
    client?.destroy();
    server.close();
  };
  return { address, calls, signal, close };
}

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
