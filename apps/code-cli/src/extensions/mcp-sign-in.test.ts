import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { serve } from '@varnok/common/testing/serve';
import { expect, test } from 'vitest';
import type { CodeHost } from '../host/code-host';
import { type SignInTarget, signIns } from './mcp-sign-in';

test('who signs out while the access is being renewed stays signed out', async () => {
  const config = await testFolder();
  const target: SignInTarget = {
    directory: '/p',
    place: '/p',
    name: 'members',
    config: { type: 'remote', url: 'https://members.test/mcp' },
  };
  const known = signIns({ paths: { config }, atEnd: () => {} } as unknown as CodeHost);
  const token = await serve(async (_, response) => {
    await known.forget(target);
    response.end(JSON.stringify({ access_token: 'new', refresh_token: 'new' }));
  });
  const entry = { token, client: { id: 'varnok' }, tokens: { access: 'old', refresh: 'old', expires: 1 } };
  const key = JSON.stringify([target.place, target.name, target.config.url]);
  await writeFile(join(config, 'mcp-sign-ins.json'), JSON.stringify({ [key]: entry }));
  expect(await known.token(target)).toBeUndefined();
  expect(await known.has(target)).toBe(false);
});
