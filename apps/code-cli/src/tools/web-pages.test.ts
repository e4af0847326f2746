import { once } from 'node:events';
import { createServer } from 'node:http';
import { expect, test } from 'vitest';
import type { ToolCall } from './tool';
import { fetchPage } from './web-pages';

test('a page that names its encoding only itself is readable', async () => {
  const words = Buffer.from([0xcf, 0xf0, 0xe8, 0xe2, 0xe5, 0xf2]);
  const server = createServer((_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' });
    response.end(Buffer.concat([Buffer.from('<head><meta charset="windows-1251"><p>'), words]));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  const port = address && typeof address !== 'string' ? address.port : 0;
  const call = { allow: async () => {}, signal: new AbortController().signal } as unknown as ToolCall;
  try {
    expect(await fetchPage.run({ url: `http://127.0.0.1:${port}/` }, call)).toEqual({ content: 'Привет' });
  } finally {
    server.close();
    server.closeAllConnections();
  }
});
