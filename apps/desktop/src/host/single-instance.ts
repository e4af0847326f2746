import { createHash, randomBytes } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

const RETRY_MS = 50;
/** The holder may still be starting. */
const PATIENCE_MS = 5000;
const ACCEPTED = 'ok';

export interface Lock {
  release(): void;
}

/**
 * Makes this the only instance of a user-data folder. Otherwise the one that is hands
 * `argv` to its own `arrived`, and there is no lock. One that is ending answers false
 * there, and its place is waited for.
 *
 * The lock is a socket name, which the system frees when its holder dies. Any local user
 * can connect to such a name, so arguments count only together with a key that lies in
 * the folder.
 */
export async function takeLock(
  folder: string,
  argv: readonly string[],
  arrived: (argv: readonly string[]) => boolean,
): Promise<Lock | undefined> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const keyFile = join(folder, 'instance-key');
  const limit = Date.now() + PATIENCE_MS;
  do {
    const key = randomBytes(16).toString('hex');
    const server = await listen(folder, (socket) => receive(socket, key, arrived));
    if (server) {
      writeFileSync(keyFile, key, { mode: 0o600 });
      return { release: () => void server.close() };
    }
    const holder = await readFile(keyFile, 'utf8').catch(() => '');
    if (await handOver(folder, { key: holder, argv })) return undefined;
    await delay(RETRY_MS);
  } while (Date.now() < limit);
  return undefined;
}

function socketName(folder: string): string {
  const hash = createHash('sha256').update(folder).digest('hex').slice(0, 16);
  const name = `varnok-${process.getuid?.() ?? 'user'}-${hash}`;
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  // Without abstract names a file has to do.
  return process.platform === 'linux' ? `\0${name}` : `/tmp/${name}`;
}

/** Nothing when another process has the name. */
async function listen(folder: string, connected: (socket: Socket) => void): Promise<Server | undefined> {
  const name = socketName(folder);
  if (name.startsWith('/') && !(await reachable(name))) await rm(name, { force: true });
  const server = createServer(connected);
  return await new Promise((resolve, reject) => {
    server.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(undefined);
      else reject(error);
    });
    server.listen(name, () => resolve(server));
  });
}

function reachable(name: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(name, () => resolve(true)).on('error', () => resolve(false));
    socket.unref().end();
  });
}

function receive(socket: Socket, key: string, arrived: (argv: readonly string[]) => boolean): void {
  let text = '';
  socket.setEncoding('utf8');
  socket.on('error', () => socket.destroy());
  socket.on('data', (part: string) => {
    text += part;
    // No command line is longer than this.
    if (text.length > 4_000_000) socket.destroy();
    if (!text.endsWith('\n')) return;
    const argv = readHandOver(text, key);
    socket.end(argv && arrived(argv) ? ACCEPTED : '');
  });
}

/** The arguments of another start, when it knows the key. */
export function readHandOver(text: string, key: string): string[] | undefined {
  try {
    const value: unknown = JSON.parse(text);
    if (typeof value !== 'object' || value === null || !('key' in value) || value.key !== key) return undefined;
    if (!('argv' in value) || !Array.isArray(value.argv)) return undefined;
    return value.argv.map(String);
  } catch {
    return undefined;
  }
}

function handOver(folder: string, message: { key: string; argv: readonly string[] }): Promise<boolean> {
  return new Promise((resolve) => {
    let answer = '';
    const socket = connect(socketName(folder), () => socket.write(`${JSON.stringify(message)}\n`));
    socket.setTimeout(PATIENCE_MS, () => socket.destroy());
    socket.on('data', (part) => (answer += part.toString()));
    socket.on('error', () => resolve(false));
    socket.on('close', () => resolve(answer === ACCEPTED));
  });
}
