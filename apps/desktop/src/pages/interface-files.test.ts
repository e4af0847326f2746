/*
 * Checks the function from createInterfaceFiles on a real folder: the page it completes, the links
 * for a product, the caching of files and the paths it turns down. Each call of serve writes a new
 * folder, so no test sees the files of another.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test } from 'vitest';
import { createInterfaceFiles } from './interface-files';

/**
 * Holds the three places that get completed: the html tag, the sources of pictures and those of
 * frames.
 */
const page = `<html lang="en"><head><meta content="img-src 'self'; frame-src 'none'"></head>`;

async function serve() {
  const base = await testFolder();
  const root = join(base, 'page');
  await mkdir(join(root, 'assets'), { recursive: true });
  // Lies beside the root and not in it, so a path that climbs out by one folder would find it.
  await writeFile(join(base, 'secret.txt'), 'secret');
  await writeFile(join(root, 'index.html'), page);
  await writeFile(join(root, 'products.json'), '{"/code":["assets/code.js","assets/code.css"]}');
  await writeFile(join(root, 'assets', 'main-a1B2_c-4.js'), 'run()');
  return createInterfaceFiles({
    root,
    // An undefined value leaves its attribute out. The last one would close the attribute and open
    // a script if not escaped, and its $& would insert the matched text if used as a replacement
    // pattern.
    attributes: () => ({ 'data-start': 'code', 'data-varnok-theme': undefined, 'data-x': '"><script>$&' }),
    frames: 'http://127.0.0.1:4000',
    pictures: 'https://logos.example',
  });
}

test('every route gives the page, completed', async () => {
  const answer = await (await serve())('/settings/general');
  expect(answer.headers.get('content-type')).toBe('text/html; charset=utf-8');
  expect(await answer.text()).toBe(
    '<html lang="en" data-start="code" data-x="&quot;>&lt;script>$&amp;">' +
      `<head><meta content="img-src https://logos.example 'self'; frame-src http://127.0.0.1:4000"></head>`,
  );
});

test('the page names what its product loads first, by its address or as the first one', async () => {
  const files = await serve();
  // The pattern stops before the closing quote, so the expected texts have none either. Without a
  // link match gives null, as for /settings, which products.json doesn't list.
  const links = async (address: string) => (await (await files(address)).text()).match(/href="[^"]*/g);
  const code = ['href="/assets/code.js', 'href="/assets/code.css'];
  expect([await links('/code'), await links('/'), await links('/settings')]).toEqual([code, code, null]);
});

test('only files whose name tells their content are kept by the browser', async () => {
  const files = await serve();
  const script = await files('/assets/main-a1B2_c-4.js');
  expect(script.headers.get('content-type')).toBe('text/javascript; charset=utf-8');
  expect(script.headers.get('cache-control')).toContain('immutable');
  expect((await files('/index.html')).headers.get('cache-control')).toBe('no-store');
});

// The paths go in as plain strings, because a URL would already resolve %2e%2e by itself. The
// first three climb out with encoded dots or slashes; the fourth can't be decoded, and the last
// holds a null character, which no file name may contain.
test.each([
  '/%2e%2e/secret.txt',
  '/..%2fsecret.txt',
  '/assets/%2e%2e%2f%2e%2e%2fsecret.txt',
  '/%E0%A4%A.js',
  '/%00.js',
])('%s gives nothing', async (path) => {
  const answer = await (await serve())(path);
  expect(answer.status).toBe(404);
  expect(await answer.text()).toBe('');
});
