import { serve } from '@varnok/common/testing/serve';
import { afterEach, expect, test, vi } from 'vitest';
import type { ToolCall } from './tool';
import { fetchPage } from './web-pages';

afterEach(() => void vi.restoreAllMocks());

const read = (url: string, allow = async () => {}) =>
  fetchPage.run({ url }, { allow, signal: new AbortController().signal } as unknown as ToolCall);

test('a page that names its encoding only itself is readable', async () => {
  // One windows-1251 byte for each of the six letters; read as UTF-8 they would not give the word.
  const words = Buffer.from([0xcf, 0xf0, 0xe8, 0xe2, 0xe5, 0xf2]);
  const url = await serve((_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' });
    response.end(Buffer.concat([Buffer.from('<head><meta charset="windows-1251"><p>'), words]));
  });
  expect(await read(url)).toEqual({ content: 'Привет' });
});

test('the time in which the user thinks about another site is not taken from that site', async () => {
  const limits: AbortController[] = [];
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => {
    const limit = new AbortController();
    limits.push(limit);
    return limit.signal;
  });
  const target = await serve((_, response) => response.writeHead(200, { 'content-type': 'text/plain' }).end('Here'));
  const url = await serve((_, response) => response.writeHead(302, { location: target }).end());
  const allow = async () => {
    // The first `allow` comes before any request, so there is nothing to abort. The second comes
    // at the redirect, when the first request's limit exists; the next request passes because it
    // gets a new one.
    for (const limit of limits) limit.abort(new DOMException('Too late', 'TimeoutError'));
  };
  expect(await read(url, allow)).toEqual({ content: 'Here' });
});
