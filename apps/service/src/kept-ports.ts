import { readFile } from 'node:fs/promises';
import { createServer, type RequestListener, type Server } from 'node:http';
import type { Socket } from 'node:net';
import { writeFileAtomically } from '@varnok/common/atomic-file';

/** What is answered at an origin; `server` listens there, unless the starter of this program does. */
export interface Site {
  origin: string;
  listener: RequestListener;
  server?: Server;
}

/**
 * Ports that stay taken when this program ends and starts again: else another program could take one, and
 * would be sent passwords and tokens. The starter keeps them and passes each connection on. It asks for
 * that by saying which it has already, as JSON: where both went on listening, connections would get lost.
 */
const kept: Record<string, string> | undefined =
  process.env.VARNOK_KEPT_PORTS && JSON.parse(process.env.VARNOK_KEPT_PORTS);

/** Where the starter listens for this site already. */
export const keptOrigin = (name: string) => kept?.[name];

/** The port that a file remembers, if there is one to be read. */
export async function notedPort(file: string): Promise<number | undefined> {
  const port = Number(await readFile(file, 'utf8').catch(() => ''));
  return Number.isInteger(port) && port > 0 && port < 65_536 ? port : undefined;
}

/** Where there is no room, this start must not fail for the next one, which only has to look longer. */
export async function notePort(file: string, port: number): Promise<void> {
  await writeFileAtomically(file, String(port)).catch(() => {});
}

export function keepPort(name: string, { origin, listener, server }: Site): void {
  if (!kept || !process.send) return;
  const receiver = createServer(listener);
  process.on('message', (site: unknown, socket: Socket | undefined) => {
    // It may have been closed on the way.
    if (site === name && socket) receiver.emit('connection', socket);
  });
  if (server) process.send({ keep: name, origin }, server, {}, () => server.close());
}
