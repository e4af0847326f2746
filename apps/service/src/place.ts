import { createHmac, randomBytes } from 'node:crypto';
import { link, readFile, rm } from 'node:fs/promises';
import { createServer, type RequestListener, type Server } from 'node:http';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { writeFileAtomically } from '@varnok/common/atomic-file';
import { notedPort, notePort, type Site } from './kept-ports';

const HOST = '127.0.0.1';
/** Below the ports that systems hand out to outgoing connections. */
const FIRST_PORT = 20_000;
const PORTS = 12_000;
/** With a question that only programs of this user can answer: passwords and tokens are sent to this address. */
const WHO = '/folder?';
const ASK_LIMIT_MS = 500;
const RETRY_MS = 500;
/** How often a taken port may stay silent: its service may be ending, or be busy. */
const PATIENCE = 6;

/**
 * Takes the loopback port that belongs to the folder, unless it is `kept` already, and opens the service there.
 * The port is the same on every start, so a service that comes back is found again, and since only
 * one process can have it, no two services write to one folder. While another one has it, `taken` is
 * told where that is, and this one waits.
 */
export async function takePlace(
  folder: string,
  open: (origin: string) => Promise<RequestListener>,
  taken: (origin: string) => void,
  kept?: string,
): Promise<Site> {
  const key = await keyOf(folder);
  const sign = (text: string) => createHmac('sha256', key).update(text).digest('hex');
  let opened: Promise<RequestListener> | undefined;
  const listener: RequestListener = (request, response) => {
    if (request.url?.startsWith(WHO)) response.end(sign(request.url));
    else void opened?.then((answer) => answer(request, response));
  };
  if (kept) {
    opened = open(kept);
    await opened;
    return { origin: kept, listener };
  }
  const noted = join(folder, 'port');
  const last = await notedPort(noted);
  let port = last ?? FIRST_PORT + (Number.parseInt(sign('port').slice(0, 8), 16) % PORTS);
  let told = false;
  let silences = 0;
  for (;;) {
    const origin = `http://${HOST}:${port}`;
    const server = createServer(listener);
    if (await listen(server, port)) {
      opened = open(origin);
      await opened;
      if (port !== last) await notePort(noted, port);
      return { origin, listener, server };
    }
    const question = WHO + randomBytes(16).toString('hex');
    const holder = await ask(origin + question);
    if (holder === sign(question)) {
      if (!told) taken(origin);
      told = true;
      silences = 0;
    } else if (holder !== undefined || ++silences === PATIENCE) {
      port = FIRST_PORT + ((port + 1 - FIRST_PORT) % PORTS);
      silences = 0;
      continue;
    }
    await wait(RETRY_MS);
  }
}

function listen(server: Server, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    server.once('error', () => resolve(false));
    server.listen(port, HOST, () => resolve(true));
  });
}

const KEY_BYTES = 32;
const KEY = /^[\da-f]{64}$/;

/** Made at the first start; of several programs that start together the first one's counts. */
async function keyOf(folder: string): Promise<string> {
  const file = join(folder, 'key');
  const known = await readFile(file, 'utf8').catch(() => undefined);
  if (known && KEY.test(known)) return known;
  // Every program could answer with the key of an empty file.
  if (known !== undefined) await rm(file);
  const made = `${file}.${process.pid}`;
  await writeFileAtomically(made, randomBytes(KEY_BYTES).toString('hex'));
  await link(made, file).catch(() => {});
  await rm(made);
  return readFile(file, 'utf8');
}

async function ask(address: string): Promise<string | undefined> {
  try {
    const response = await fetch(address, { signal: AbortSignal.timeout(ASK_LIMIT_MS) });
    return await response.text();
  } catch {
    return undefined;
  }
}
