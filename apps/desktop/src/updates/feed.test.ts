import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { fetchBytes } from './feed';

test('feeds come over https, or from this computer', async () => {
  const server = createServer((request, response) => {
    response.writeHead(request.url === '/stable/a.json' ? 200 : 404).end('{}');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}/stable`;
  expect(Buffer.from(await fetchBytes(base, 'a.json')).toString()).toBe('{}');
  await expect(fetchBytes(base, 'b.json')).rejects.toThrow('Update download failed (404)');
  await expect(fetchBytes('http://releases.example/', 'a.json')).rejects.toThrow('Updates require HTTPS');
  server.close();
});
