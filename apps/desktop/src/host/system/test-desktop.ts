import { createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { writeValues } from './bus-format';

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
export async function startDesktop() {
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
