import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { afterEach, expect, test, vi } from 'vitest';
import { makePicture } from './picture';

afterEach(() => vi.unstubAllEnvs());

const UNREADABLE = 'The model server sent no picture that can be shown. Try again.';
const link = (response: ServerResponse) => response.end('{"data":[{"url":"/endless"}]}');
const breakOff = (response: ServerResponse) => response.write('{"data":', () => response.destroy());

let megabytes = 0;
function endless(response: ServerResponse) {
  const piece = Buffer.alloc(1024 * 1024, 'x');
  const pieces = new Readable({
    read() {
      megabytes++;
      this.push(piece);
    },
  });
  response.on('close', () => pieces.destroy());
  pieces.pipe(response);
}

test.each([
  ['a picture that never ends', link, UNREADABLE, 100],
  ['an answer that never ends', endless, UNREADABLE, 150],
  ['half an answer', breakOff, 'closed the connection in the middle of its reply.', 1],
])('%s is given up', async (_, answer, expected, most) => {
  megabytes = 0;
  const server = createServer((request, response) => {
    if (request.url === '/endless') endless(response);
    else if (request.url === '/v1/models') response.end('{"data":[]}');
    else answer(response);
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
  await expect(makePicture(request, new AbortController().signal)).rejects.toThrow(expected);
  expect(megabytes).toBeLessThan(most);
  server.close();
  server.closeAllConnections();
});
