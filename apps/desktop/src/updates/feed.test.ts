import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { fetchBytes } from './feed';

test('feeds come over https, or from this computer', async () => {
  const server = createServer((request, response) => {
    response.writeHead(request.url === '/stable/b.json' ? 404 : 200);
    if (request.url !== '/stable/endless.json') return response.end('{}');
    const timer = setInterval(() => response.write('x'.repeat(1000)), 1);
    response.on('close', () => clearInterval(timer));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}/stable`;
  expect(Buffer.from(await fetchBytes(base, 'a.json', 100)).toString()).toBe('{}');
  expect((await fetchBytes(base, 'endless.json', 100)).length).toBeGreaterThan(100);
  await expect(fetchBytes(base, 'b.json', 100)).rejects.toThrow('Update download failed (404)');
  await expect(fetchBytes('http://releases.example/', 'a.json', 100)).rejects.toThrow('Updates require HTTPS');
  server.close();
});
