import { readdir, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test, vi } from 'vitest';
import { createAppLogoCache } from './logo-cache';
import { fetchAppLogo, isAppLogoImage } from './logo-image';

const origin = 'https://logos.test';
const svg = '<svg xmlns="http://www.w3.org/2000/svg"><path d="M0 0"/></svg>';
const png = Buffer.concat([Buffer.from([137, 80, 78, 71, 13, 10, 26, 10, 0, 0, 0, 13]), Buffer.from('IHDR....')]);
const answer = (body: BodyInit, type = 'image/svg+xml', headers = {}) =>
  new Response(body, { headers: { 'content-type': type, ...headers } });

test.each([
  ['image/png', png, true],
  ['image/png', Buffer.from([255, 216, 255, 224]), false],
  ['image/webp', Buffer.from('RIFF....WEBPVP8 '), true],
  ['image/avif', Buffer.from('....ftypmif1....avif'), true],
  ['image/gif', Buffer.from('GIF88a'), false],
  ['text/html', Buffer.from('<svg></svg>'), false],
  ['image/svg+xml', Buffer.from(`\n<?xml version="1.0"?>\n<!-- a > b -->\n${svg}`), true],
  ['image/svg+xml', Buffer.from('alert(1)'), false],
  ['image/svg+xml', Buffer.from('<html><svg></svg></html>'), false],
  ['image/svg+xml', Buffer.from('<svgfoo/>'), false],
  ['image/svg+xml', Buffer.from('<svg><path></svg>'), false],
  ['image/svg+xml', Buffer.from(`<?xml version="1.0"?>\n<!doctype svg [<!ENTITY a "b">]>\n${svg}`), false],
  ['image/svg+xml', Buffer.alloc(0), false],
])('%s %s', (type, bytes, valid) => {
  expect(isAppLogoImage(type, bytes)).toBe(valid);
});

test.each([
  'https://logos.test.evil.example/api/linear',
  'https://logos.test@evil.example/api/linear',
  'http://logos.test/api/linear',
  'https://logos.test/api/linear/../../admin',
  'https://logos.test/api/linear?size=1',
  undefined,
])('nothing is fetched from %s', async (source) => {
  const fetch = vi.fn();
  expect(await fetchAppLogo(source, { origin, fetch })).toBeUndefined();
  expect(await fetchAppLogo('https://logos.test/api/linear', { fetch })).toBeUndefined();
  expect(fetch).not.toHaveBeenCalled();
});

test('an endless logo is given up', async () => {
  let sent = 0;
  const body = new ReadableStream({
    pull(controller) {
      sent++;
      controller.enqueue(new Uint8Array(50_000));
    },
  });
  const fetch = async () => answer(body, 'image/png');
  expect(await fetchAppLogo(`${origin}/api/a`, { origin, fetch })).toBeUndefined();
  expect(sent).toBeLessThan(10);
});

test('the cache keeps what it has when the service fails or sends a script', async () => {
  const root = join(await testFolder(), 'code-app-logos');
  const fetch = vi.fn(async () => answer(svg, 'image/svg+xml; charset=utf-8'));
  const source = `${origin}/api/linear`;
  const cache = createAppLogoCache(root, { origin, fetch });
  const shared = await Promise.all([cache.refresh('linear', source), cache.refresh('linear', source)]);
  expect([shared, await cache.refresh('linear', source)]).toEqual([['updated', 'updated'], 'unchanged']);
  expect(fetch).toHaveBeenCalledOnce();

  fetch.mockResolvedValueOnce(answer('fetch("/api/")'));
  expect(await cache.refresh('linear', `${origin}/api/other`)).toBe(false);
  fetch.mockRejectedValueOnce(new Error('offline'));
  expect(await cache.refresh('linear', `${origin}/api/other`)).toBe(false);
  expect(await cache.refresh('../linear', source)).toBe(false);

  const restarted = createAppLogoCache(root, { origin, fetch });
  expect(restarted.knownIDs()).toEqual(['linear']);
  const served = await restarted.serve(new Request('https://app.test/'), 'linear');
  expect([await served.text(), served.headers.get('content-type')]).toEqual([svg, 'image/svg+xml']);
  expect(served.headers.get('content-security-policy')).toMatch(/^sandbox;/);
  const refused = [
    restarted.serve(new Request('https://app.test/'), '../linear'),
    restarted.serve(new Request('https://app.test/', { method: 'POST' }), 'linear'),
  ];
  expect((await Promise.all(refused)).map(({ status }) => status)).toEqual([404, 404]);
});

test('of more than 128 logos the oldest goes', async () => {
  const root = await testFolder();
  for (let i = 0; i < 128; i++) {
    const file = join(root, `app-${i}.json`);
    await writeFile(file, '{}');
    await utimes(file, 1000 + ((i + 5) % 128), 1000 + ((i + 5) % 128));
  }
  const cache = createAppLogoCache(root, { origin, fetch: async () => answer(svg) });
  expect(await cache.refresh('new', `${origin}/api/new`)).toBe('updated');
  expect(cache.knownIDs()).toHaveLength(128);
  const left = await readdir(root);
  expect([left.includes('new.json'), left.includes('app-123.json'), left.length]).toEqual([true, false, 128]);
});
