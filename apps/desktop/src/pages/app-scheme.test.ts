/*
 * Checks which option answers an address, and who is refused. The options return texts that name
 * themselves or repeat their argument, so the body of an answer shows the way a request took.
 */
import { expect, test } from 'vitest';
import { createAppHandler } from './app-scheme';

const appOrigin = 'https://app.varnok.localhost';
const answer = (name: string) => async () => new Response(name, { headers: { 'content-type': 'image/svg+xml' } });
const handle = createAppHandler({
  appOrigin,
  api: answer('api'),
  // Repeating the path shows that it arrives decoded: %2Fa%20b.txt becomes "/a b.txt".
  localFile: async (_, path) => new Response(`local ${path}`),
  codeBackground: async (_, id) => new Response(`background ${id}`),
  appLogo: answer('logo'),
  video: answer('video'),
  interfaceFile: async (path) => new Response(`page ${path}`),
});

// The last two come close to other routes: the webp is not among the videos, and /apis lacks the
// slash that /api/ asks for.
test.each([
  ['/api/quota', 'api'],
  ['/local-file?path=%2Fa%20b.txt', 'local /a b.txt'],
  ['/code-background?id=1', 'background 1'],
  ['/code-app-logo?id=x', 'logo'],
  ['/sign-in/silhouette.mp4', 'video'],
  ['/code-backgrounds/moonlit-ocean.mp4', 'video'],
  ['/code-backgrounds/coast.webp', 'page /code-backgrounds/coast.webp'],
  ['/apis', 'page /apis'],
])('%s', async (path, text) => {
  expect(await (await handle(new Request(appOrigin + path))).text()).toBe(text);
});

// Browsers send the text "null" for a page without an origin of its own; it counts as foreign. The
// last case has no Origin at all, so the fetch metadata alone must decide.
test.each<Record<string, string>>([
  { origin: 'http://127.0.0.1:4000' },
  { origin: 'null' },
  { 'sec-fetch-site': 'cross-site' },
])('content of the user is refused to %o', async (headers) => {
  for (const path of ['/api/quota', '/local-file?path=/a', '/code-background?id=1', '/code-app-logo?id=x']) {
    expect((await handle(new Request(appOrigin + path, { headers }))).status).toBe(403);
  }
  // The interface itself holds nothing of the user and is given to the same strangers.
  expect((await handle(new Request(`${appOrigin}/chat`, { headers }))).status).toBe(200);
});

test('a picture opened as a page runs no scripts', async () => {
  const headers = { origin: appOrigin, 'sec-fetch-site': 'same-origin' };
  const picture = await handle(new Request(`${appOrigin}/local-file?path=/a.svg`, { headers }));
  expect(picture.headers.get('content-security-policy')).toMatch(/^sandbox; default-src 'none'/);
});

test('another host', async () => {
  // A sibling host is another origin, and is turned away before the path is looked at.
  expect((await handle(new Request('https://other.varnok.localhost/chat'))).status).toBe(404);
});
