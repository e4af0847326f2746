import { once } from 'node:events';
import { createServer } from 'node:http';
import { expect, test } from 'vitest';
import { askForTokens } from './oauth';

test.each<[string, number, object, object | string | undefined]>([
  ['nothing where it has nothing', 200, { refresh_token: null, expires_in: null }, { access: 'a' }],
  ['numbers as texts', 200, { expires_in: '3600' }, { access: 'a', expires: expect.any(Number) }],
  ['a refusal', 400, {}, undefined],
  ['that it is busy', 429, {}, 'Try again later'],
])('a sign-in service that answers with %s', async (_, status, answer, expected) => {
  const server = createServer((__, response) => {
    response.writeHead(status).end(JSON.stringify({ access_token: 'a', ...answer }));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  const port = address && typeof address !== 'string' ? address.port : 0;
  const tokens = askForTokens(`http://127.0.0.1:${port}/token`, { id: 'varnok' }, {});
  try {
    if (typeof expected === 'string') await expect(tokens).rejects.toThrow(expected);
    else expect(await tokens).toEqual(expected);
  } finally {
    server.close();
    server.closeAllConnections();
  }
});
