/*
 * Runs the OAuth questions over real HTTP against a small local server, so that status codes,
 * redirects and loosely typed JSON pass through the actual request code. The table test gives
 * askForTokens one answer per row. The other test lets findAuthority believe it talks to a remote
 * https server, while a stubbed fetch sends those requests to the local one.
 */
import { serve } from '@varnok/common/testing/serve';
import { expect, test, vi } from 'vitest';
import { askForTokens, findAuthority } from './oauth';

test.each<[string, number, object, object | string | undefined]>([
  ['nothing where it has nothing', 200, { refresh_token: null, expires_in: null }, { access: 'a' }],
  ['numbers as texts', 200, { expires_in: '3600' }, { access: 'a', expires: expect.any(Number) }],
  ['a refusal', 400, {}, undefined],
  ['that it is busy', 429, {}, 'Try again later'],
])('a sign-in service that answers with %s', async (_, status, answer, expected) => {
  // Even the refusals carry a valid access_token, so the 400 row gives undefined because of its
  // status alone.
  const place = await serve((__, response) => {
    response.writeHead(status).end(JSON.stringify({ access_token: 'a', ...answer }));
  });
  const tokens = askForTokens(`${place}/token`, { id: 'varnok' }, {});
  if (typeof expected === 'string') await expect(tokens).rejects.toThrow(expected);
  else expect(await tokens).toEqual(expected);
});

test('a server elsewhere can’t lead questions on to programs of this computer', async () => {
  const asked: (string | undefined)[] = [];
  // The first address leads to this computer and must be dropped; the second stays on the same
  // server and must be followed, or the endpoints expected below are never found.
  const places: Record<string, string> = {
    '/.well-known/oauth-protected-resource': 'http://here/program',
    '/.well-known/oauth-authorization-server': '/moved',
  };
  const here = await serve(({ url = '' }, response) => {
    asked.push(url);
    const location = places[url];
    const answer = { authorization_endpoint: 'https://a.test/in', token_endpoint: 'https://a.test/token' };
    if (location) response.writeHead(302, { location: location.replace('http://here', here) }).end();
    else response.writeHead(url === '/moved' ? 200 : 404).end(JSON.stringify(answer));
  });
  const send = fetch;
  vi.stubGlobal('fetch', (to: string, init: RequestInit) => send(to.replace('https://elsewhere.test', here), init));
  try {
    expect(await findAuthority('https://elsewhere.test', '')).toEqual({
      authorize: 'https://a.test/in',
      token: 'https://a.test/token',
    });
    expect(asked).not.toContain('/program');
  } finally {
    vi.unstubAllGlobals();
  }
});
