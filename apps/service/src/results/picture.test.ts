import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { afterEach, expect, test, vi } from 'vitest';
import { makePicture } from './picture';

afterEach(() => vi.unstubAllEnvs());

test('a picture that never ends is given up', async () => {
  let sent = 0;
  const piece = Buffer.alloc(1024 * 1024, 'x');
  const server = createServer((request, response) => {
    if (request.url !== '/endless') return response.end('{"data":[{"url":"/endless"}]}');
    const endless = new Readable({
      read() {
        sent++;
        this.push(piece);
      },
    });
    response.on('close', () => endless.destroy());
    endless.pipe(response);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  vi.stubEnv('VARNOK_MODEL_URL', `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  const settings = {
    model: 'ambrel',
    aspectRatio: '1:1',
    resolution: '1K',
    quality: 'low',
    transparent: false,
  } as const;
  const request = { prompt: 'A harbour', settings, references: [] };
  await expect(makePicture(request, new AbortController().signal)).rejects.toThrow(
    'The model server sent no picture that can be shown. Try again.',
  );
  expect(sent).toBeLessThan(100);
  server.close();
  server.closeAllConnections();
});
