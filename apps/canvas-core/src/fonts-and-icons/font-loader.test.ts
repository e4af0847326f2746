import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test, vi } from 'vitest';
import { startAssetService } from '../testing/asset-service';
import { ensureFontFamily, ensureFontsCss, loadFonts } from './font-loader';
import { inferWeightAndStyle } from './project-fonts';

const FONT = Buffer.from('wOF2 and more');
const NO_ONE = 'http://127.0.0.1:9';

const face = (url: string, { weight = '400', subset = 'latin' } = {}) => `/* ${subset} */ @font-face {
  font-family: 'X'; font-style: normal; font-weight: ${weight};
  src: url(${url}) format('woff2'); unicode-range: U+0000-00FF, U+0131; }`;

const metadata = (...families: { family: string; license?: string }[]) =>
  `)]}'\n${JSON.stringify({ familyMetadataList: families })}`;

test('the project’s own fonts come first, then those of the application; nobody is asked', async () => {
  const projectDir = await testFolder();
  const repoRoot = await testFolder();
  vi.stubEnv('VARNOK_FONTS_URL', NO_ONE);
  await mkdir(join(projectDir, 'public/fonts'), { recursive: true });
  for (const file of ['Inter-SemiBoldItalic.ttf', 'Inter-SemiBoldItalic.woff2', 'Inter_Variable.otf', 'notes.txt']) {
    await writeFile(join(projectDir, 'public/fonts', file), file.startsWith('Inter_') ? 'a web page' : FONT);
  }
  for (const slug of ['inter', 'plus-jakarta-sans']) {
    const folder = join(repoRoot, 'canvas/fonts', slug);
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, 'a.woff2'), FONT);
    const faces = [{ weight: '200 800', style: 'normal', file: 'a.woff2', format: 'woff2' }];
    await writeFile(join(folder, 'manifest.json'), JSON.stringify({ license: 'SIL OFL 1.1', faces }));
  }
  const names = [' Inter', 'inter', '', 'Plus Jakarta Sans', '字', 'Segoe UI Emoji'];
  const { css, results, warnings } = await ensureFontsCss(names, { projectDir, repoRoot });
  expect(results.map(({ family, status }) => [family, status])).toEqual([
    ['Inter', 'repo'],
    ['Plus Jakarta Sans', 'cached'],
    ['字', 'not_found'],
    ['Segoe UI Emoji', 'not_found'],
  ]);
  expect(results[0]?.faces).toMatchObject([{ weight: 600, style: 'italic', format: 'woff2' }, { weight: '100 900' }]);
  expect(css.match(/font-family: .*|font-weight: .*/g)).toEqual([
    'font-family: "Inter";',
    'font-weight: 600;',
    'font-family: "Plus Jakarta Sans";',
    'font-weight: 200 800;',
  ]);
  expect(css).toContain(`url("data:font/woff2;base64,${FONT.toString('base64')}") format("woff2")`);
  expect(warnings).toEqual(['Font "Inter" has a file that is no font: Inter_Variable.otf.']);
});

test.each([
  ['inter-extralight', 200, 'normal'],
  ['Inter-SemiBoldItalic', 600, 'italic'],
  ['inter-900', 900, 'normal'],
  ['Inter', '100 900', 'normal'],
])('a file named %s has the weight %s, %s', (name, weight, style) => {
  expect(inferWeightAndStyle(name)).toEqual({ weight, style });
});

test('a family is downloaded once, and a lost file once more', async () => {
  const codeHome = await testFolder();
  const service = await startAssetService('VARNOK_FONTS_URL', (url, response) => {
    const elsewhere = face(`${NO_ONE}/stolen.woff2`, { weight: '900' });
    const faces = ['a', 'b'].map((file, index) => face(`${service.origin}/${file}`, { weight: index ? '700' : '400' }));
    if (url.pathname === '/metadata/fonts') response.end(metadata({ family: 'inter', license: 'ofl' }));
    else if (url.pathname === '/css2' && url.search.includes('ital')) response.writeHead(400).end();
    else if (url.pathname === '/css2') response.end([...faces, elsewhere, face('/c', { subset: 'greek' })].join('\n'));
    else response.end(FONT);
  });
  const [first, second] = await Promise.all(['Inter', 'Inter'].map((name) => ensureFontFamily(name, { codeHome })));
  expect(first).toMatchObject({ status: 'loaded', license: 'ofl', faces: [{ weight: '400' }, { weight: '700' }] });
  expect(second).toEqual(first);
  // The files are asked for at once, and arrive in any order.
  expect([...service.requests.slice(0, 3), ...service.requests.slice(3).sort()]).toEqual([
    '/metadata/fonts',
    '/css2?family=Inter:ital,wght@0,400;0,500;0,600;0,700;1,400&display=block',
    '/css2?family=Inter:wght@400;500;600;700&display=block',
    '/a',
    '/b',
  ]);
  const folder = join(codeHome, 'canvas/fonts/inter');
  expect(await readdir(folder)).toEqual([
    'inter-normal-400-latin.woff2',
    'inter-normal-700-latin.woff2',
    'manifest.json',
  ]);
  expect(await ensureFontFamily('Inter', { codeHome })).toMatchObject({ status: 'cached', license: 'ofl' });

  await rm(join(folder, 'inter-normal-700-latin.woff2'));
  service.requests.length = 0;
  expect(await ensureFontFamily('Inter', { codeHome })).toMatchObject({ status: 'loaded', faces: [{}, {}] });
  expect(service.requests.at(-1)).toBe('/b');
  expect(service.requests).not.toContain('/a');
  expect(await readFile(join(folder, 'inter-normal-700-latin.woff2'))).toEqual(FONT);
});

type Answer = (url: URL, response: ServerResponse, origin: string) => void;
const css =
  (status: number, text = ''): Answer =>
  (_url, response) =>
    response.writeHead(status).end(text);

test.each<[string, Answer, string, string]>([
  ['has no such family', css(400), 'not_found', 'Font "X Y" was not found in Google Fonts.'],
  ['is out of order', css(500), 'offline', 'Font "X Y" could not be downloaded (HTTP 500); using fallback.'],
  ['answers with a web page', css(200, '<html>'), 'not_found', 'Font "X Y" returned no downloadable font files.'],
  [
    'gives web pages for files',
    (url, response, origin) => response.end(url.pathname === '/css2' ? face(`${origin}/a`) : '<html>'),
    'offline',
    'Font "X Y" binaries could not be downloaded; using fallback.',
  ],
  [
    'stops halfway',
    (_url, response) => {
      response.writeHead(200, { 'content-length': 100 }).write('@font');
      setTimeout(() => response.destroy(), 20);
    },
    'offline',
    'Font "X Y" could not be downloaded while offline; using fallback until connection returns.',
  ],
])('a service that %s is not asked again at once', async (_, answer, status, warning) => {
  const codeHome = await testFolder();
  const service = await startAssetService('VARNOK_FONTS_URL', (url, response) => {
    if (url.pathname === '/metadata/fonts') response.end(metadata({ family: 'Another' }));
    else answer(url, response, service.origin);
  });
  const result = await ensureFontFamily('X Y', { codeHome });
  expect(result).toMatchObject({ status, warning, faces: [] });
  const asked = service.requests.length;
  expect(await ensureFontFamily('X Y', { codeHome })).toEqual(result);
  expect(service.requests).toHaveLength(asked);
  expect(await readdir(codeHome)).toEqual([]);
});

test('a font that may not be embedded stays where it is', async () => {
  const codeHome = await testFolder();
  const service = await startAssetService('VARNOK_FONTS_URL', (_url, response) =>
    response.end(metadata({ family: 'X', license: 'Commercial' })),
  );
  const { warnings } = await loadFonts(['X'], { codeHome });
  expect(warnings).toEqual([
    'Font "X" has license "Commercial", which is not in the approved free license list (SIL OFL 1.1, Apache 2.0, UFL).',
  ]);
  expect(service.requests).toEqual(['/metadata/fonts']);
});

test('nobody waits longer than asked for a slow service; the next one has its font', async () => {
  const codeHome = await testFolder();
  let answer = () => {};
  const service = await startAssetService('VARNOK_FONTS_URL', (url, response) => {
    if (url.pathname === '/css2') answer = () => response.end(face(`${service.origin}/a`));
    else response.end(url.pathname === '/a' ? FONT : '{}');
  });
  const { rules, warnings } = await loadFonts(['X'], { codeHome, patienceMs: 50 });
  expect([rules, warnings.length]).toEqual([[], 1]);
  await expect.poll(() => service.requests.length).toBe(2);
  answer();
  await expect.poll(async () => (await loadFonts(['X'], { codeHome, patienceMs: 50 })).rules.length).toBe(1);
});

test('with an empty address of the service nobody is asked', async () => {
  vi.stubEnv('VARNOK_FONTS_URL', '');
  const send = vi.fn<typeof fetch>();
  expect(await ensureFontFamily('X', { codeHome: await testFolder(), fetch: send })).toMatchObject({
    status: 'offline',
  });
  expect(send).not.toHaveBeenCalled();
  vi.unstubAllEnvs();
});
