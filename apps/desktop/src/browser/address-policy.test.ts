import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { allowedURL } from './address-policy';

test('web sites without a password, and files of the project wherever links lead', async () => {
  const root = await mkdtemp(join(tmpdir(), 'varnok-policy-'));
  onTestFinished(() => rm(root, { recursive: true }));
  const folder = join(root, 'site');
  for (const name of ['site', 'site-2']) await mkdir(join(root, name));
  await writeFile(join(folder, 'index.html'), '');
  await writeFile(join(root, 'secret'), '');
  await symlink(join(root, 'secret'), join(folder, 'out'));
  await symlink(folder, join(root, 'link'));
  const file = (path: string) => pathToFileURL(join(root, path)).href;
  const urls: Record<string, boolean> = {
    'about:blank': true,
    'http://localhost:3000/': true,
    'https://me:word@example.com/': false,
    'https://me@example.com/': false,
    'javascript:alert(1)': false,
    'data:text/html,x': false,
    nonsense: false,
    [file('site')]: true,
    [file('site/index.html')]: true,
    [file('site/missing.html')]: true,
    [file('site/out')]: false,
    [file('site-2')]: false,
    [file('secret')]: false,
    'file://server/site/index.html': false,
  };
  for (const [url, allowed] of Object.entries(urls)) expect([url, allowedURL(url, folder)]).toEqual([url, allowed]);
  expect(allowedURL(file('link/index.html'), join(root, 'link'))).toBe(true);
});
