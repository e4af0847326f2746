import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { readFile, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { saveJson } from '@varnok/common/atomic-file';
import type { CodeHost } from './host/code-host';

/**
 * Tells the updater whether tasks run here, over a loopback address that only
 * this user can find out. The desktop that started the host is its one client.
 */
export async function startBackgroundService(host: CodeHost): Promise<void> {
  const file = join(host.paths.state, 'service.json');
  const password = randomBytes(32).toString('base64url');
  const expected = Buffer.from(`Bearer ${password}`);
  const server = createServer((request, response) => {
    const given = Buffer.from(request.headers.authorization ?? '');
    const known = given.length === expected.length && timingSafeEqual(given, expected);
    const asked = `${request.method} ${request.url}`;
    if (!known) response.writeHead(401).end();
    else if (asked === 'GET /v1/info') {
      const info = { running: host.work.running().length, clients: 1 };
      response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(info));
    } else if (asked === 'POST /v1/stop') {
      // Ends as it does for the system: nothing is cut off, everything is written.
      response.writeHead(200).end(() => process.kill(process.pid, 'SIGTERM'));
    } else response.writeHead(404).end();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  server.unref();
  const address = server.address();
  if (!address || typeof address === 'string') throw new Error('The service has no port.');
  const registration = { control: `http://127.0.0.1:${address.port}`, password };
  await saveJson(file, registration);
  host.atEnd(async () => {
    server.close();
    server.closeAllConnections();
    // Another host may have taken over.
    const current = await readFile(file, 'utf8').catch(() => '');
    if (current.includes(password)) await rm(file, { force: true });
  });
}
