import { writeFile } from 'node:fs/promises';
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { afterEach, expect, test } from 'vitest';
import { createCodeService } from './code-service';

const servers: Server[] = [];
afterEach(() => {
  for (const server of servers.splice(0)) {
    server.close();
    server.closeAllConnections();
  }
});

/** A registered service that answers so; `control` may name another address. */
async function setUp(answer: RequestListener, control?: string) {
  const server = createServer(answer);
  servers.push(server);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  const state = await testFolder();
  const registration = { control: control?.replace('PORT', String(port)) ?? `http://127.0.0.1:${port}`, password: 'p' };
  await writeFile(join(state, 'service.json'), JSON.stringify(registration));
  const log: string[] = [];
  return { service: createCodeService(state), log, server, tell: (line: string) => void log.push(line) };
}

const info = (running: number, clients: number) => JSON.stringify({ running, clients });

test('an idle service is stopped, and gone when the update begins', async () => {
  const asked: string[] = [];
  const { service, log, tell, server } = await setUp((request, response) => {
    asked.push(`${request.method} ${request.url} ${request.headers.authorization}`);
    response.end(info(0, 0));
    if (request.method === 'POST') server.close(() => {});
    response.on('finish', () => request.method === 'POST' && setTimeout(() => server.closeAllConnections(), 50));
  });
  // On a computer under load it may be too slow to answer, and is asked again.
  await expect.poll(() => service.releaseCodeService(tell)).toBe(true);
  expect(log.filter((line) => !/does not answer|did not stop/.test(line))).toEqual([]);
  expect([...new Set(asked)]).toEqual(['GET /v1/info Bearer p', 'POST /v1/stop Bearer p']);
  expect(await service.codeServiceBusy(0)).toBe(false);
});

test.each([
  [info(1, 1), true, 'update waits: Code service in use (1 running, 1 clients)'],
  [info(0, 1), false, 'update waits: Code service in use (0 running, 1 clients)'],
  [info(0, 2), true, 'update waits: Code service in use (0 running, 2 clients)'],
])('a service that tells %s', async (text, busy, line) => {
  const { service, log, tell } = await setUp((_, response) => response.end(text));
  await expect.poll(() => service.codeServiceBusy(1)).toBe(busy);
  await expect.poll(async () => [await service.releaseCodeService(tell), log.at(-1)]).toEqual([false, line]);
});

test('a service that takes too long counts as in use', async () => {
  const { service, log, tell } = await setUp(() => {});
  expect(await service.codeServiceBusy(1)).toBe(true);
  expect(await service.releaseCodeService(tell)).toBe(false);
  expect(log).toEqual(['update waits: Code service does not answer']);
});

test.each([
  'http://127.0.0.1:PORT@evil.example/',
  'http://127.0.0.1.evil.example:80/',
  'http://localhost:PORT',
  'nonsense',
])('nothing is sent to %s', async (control) => {
  let asked = 0;
  const { service, tell } = await setUp((_, response) => {
    asked++;
    response.end(info(1, 1));
  }, control);
  expect([await service.codeServiceBusy(0), await service.releaseCodeService(tell), asked]).toEqual([false, true, 0]);
});

test('without a registration nothing stands in the way', async () => {
  const service = createCodeService('/nowhere');
  expect([await service.codeServiceBusy(0), await service.releaseCodeService(() => {})]).toEqual([false, true]);
});
