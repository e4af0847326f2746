/*
 * Follows icons from the catalogue files and a local icon service to finished SVG, and checks the
 * filter for drawings from outside. Most cases write small catalogues into a test folder and give
 * each run its own cache folder. The last test builds the real resources instead and reads icons
 * and fonts back from them.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test } from 'vitest';
import type { IconRef } from '../document/types';
import { startAssetService } from '../testing/asset-service';
import { iconCatalogPath, listAvailableCanvasIcons } from './icon-catalogues';
import { safeDrawing, wrapSvg } from './icon-drawing';
import { ensureCanvasIcons } from './icon-loader';

const lucide = (iconName: string): IconRef => ({ catalog: 'lucide', iconName });
const varnok = (iconName: string): IconRef => ({ catalog: 'varnok', iconName });

/**
 * Writes both catalogues in the forms the parser must cope with: bare and quoted names, a wrapped
 * drawing with a component attribute, and `broken`, which spans two lines and must be passed over.
 */
async function resources(): Promise<string> {
  const repoRoot = await testFolder();
  const catalogues = {
    varnok: `export const icons = {\n  star: <path d="own"/>,\n  "two": <><g strokeWidth="3"/></>,\n  broken: <path\n    d="x"/>,\n}`,
    lucide: `"star": <path d="set"/>,\n"arrow-up": <path d="up"/>,\n`,
  };
  for (const [catalog, text] of Object.entries(catalogues)) {
    const path = iconCatalogPath(repoRoot, catalog as 'varnok');
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, text);
  }
  return repoRoot;
}

test('icons come from the two catalogues, the others in one request that is never repeated', async () => {
  const repoRoot = await resources();
  const codeHome = await testFolder();
  // Carries what the wrapper sets anyway, and a class; neither may be left in the drawing.
  const body = '<g fill="none" stroke="currentColor" stroke-width="2"><path class="x" d="M1 1"/></g>';
  // The path alone would be fine, but one element that is no shape rules out the whole icon.
  const evil = '<path d="M0 0"/><image href="https://example.org/x"/>';
  const service = await startAssetService('VARNOK_ICONS_URL', (_url, response) => {
    const icons = { new: { body }, evil: { body: evil } };
    // `old` has no drawing of its own and must take that of `new`.
    response.end(JSON.stringify({ icons, aliases: { old: { parent: 'new' } } }));
  });
  const long = 'x'.repeat(5000);
  // Covers a name to be cleaned, one that both catalogues have, one that only the other has, a
  // repeat, and "!", which is empty once cleaned.
  const icons = [
    varnok('Star '),
    lucide('star'),
    varnok('arrow-up'),
    varnok('new'),
    lucide('old'),
    lucide('old'),
    lucide('!'),
  ];
  const result = await ensureCanvasIcons([...icons, lucide('evil'), lucide(long)], { repoRoot, codeHome });
  const drawing = '<g><path d="M1 1"/></g>';
  // A loaded drawing is given under both catalogues, whichever was asked for; `star` shows that a
  // catalogue's own drawing goes first.
  expect(result.svgInnerMap).toEqual({
    'varnok:star': '<path d="own"/>',
    'lucide:star': '<path d="set"/>',
    'varnok:arrow-up': '<path d="up"/>',
    ...Object.fromEntries(['lucide:new', 'varnok:new', 'lucide:old', 'varnok:old'].map((key) => [key, drawing])),
  });
  const notFound = (name: string) => `Icon "lucide:${name}" was not found in the Lucide catalog.`;
  // "!" gives no warning, unlike the refused drawing and the overlong name.
  expect([...result.warnings].sort()).toEqual([notFound('evil'), notFound(long)]);
  expect(result.resolveIconSvg('varnok', ' OLD', 20)).toBe(wrapSvg(drawing, 20));
  expect(result.resolveIconSvg('lucide', 'evil', 20)).toBeUndefined();
  // The refused drawing leaves no file behind.
  expect(await readdir(join(codeHome, 'canvas/icons/lucide'))).toEqual(['new.svg', 'old.svg']);

  // `new` has been stored and `evil` has just failed, so neither may cause a request.
  await ensureCanvasIcons([lucide('new'), lucide('evil')], { repoRoot, codeHome });
  // Still the one request of the first call: `old` is in it once, and the overlong name was not
  // sent.
  expect(service.requests).toEqual(['/lucide.json?icons=new%2Cold%2Cevil']);
  expect(await listAvailableCanvasIcons(repoRoot)).toEqual({ varnok: ['star', 'two'], lucide: ['arrow-up', 'star'] });
});

// An answer that isn't the expected JSON counts as offline, even with status 200.
test.each([
  ['is out of order', 503, '', 'could not be downloaded (HTTP 503).'],
  ['answers with a web page', 200, '<html>', 'could not be downloaded while offline.'],
])('an icon service that %s only gives a warning', async (_, status, text, warning) => {
  await startAssetService('VARNOK_ICONS_URL', (_url, response) => response.writeHead(status).end(text));
  const options = { repoRoot: await resources(), codeHome: await testFolder() };
  const { warnings } = await ensureCanvasIcons([lucide('star'), varnok('new')], options);
  // `star` is in the catalogue and stays without a warning. The missing icon was asked of `varnok`
  // but is reported under `lucide`, where the service was searched.
  expect(warnings).toEqual([`Icon "lucide:new" ${warning}`]);
});

// Unfit attributes are dropped one by one and quotes are made double, but a foreign element, bare
// text or unbalanced tags void the whole drawing.
test.each([
  ['<path d="M0 0" onload="x()" fill="url(#a)" stroke-width=\'3\'></path>', '<path d="M0 0" stroke-width="3"></path>'],
  ['<script>x()</script>', undefined],
  ['<g><path d="M0 0"/>', undefined],
  ['</g><path d="M0 0"/><g>', undefined],
  ['text', undefined],
  ['', undefined],
])('of the drawing %s there is left %s', (markup, drawing) => {
  expect(safeDrawing(markup)).toBe(drawing);
});

test('the application brings every icon and base font in the forms that are read here', async () => {
  // Imported here, so that the other tests don't need the build script.
  const { makeCanvasResources } = await import('../../../../scripts/canvas-resources.js');
  const repoRoot = await testFolder();
  await makeCanvasResources(repoRoot);
  const { svgInnerMap } = await ensureCanvasIcons([lucide('home'), varnok('mountain-flag')], { repoRoot });
  expect(Object.values(svgInnerMap)).toHaveLength(2);
  // The filter must give each drawing back unchanged, so the resources already have the form that
  // it writes.
  for (const drawing of Object.values(svgInnerMap)) expect(safeDrawing(drawing)).toBe(drawing);
  const { BASE_CANVAS_FONTS } = await import('./font-tables');
  const { loadFonts } = await import('./font-loader');
  const families = BASE_CANVAS_FONTS.map(({ family }) => family);
  const { results, rules } = await loadFonts(families, { repoRoot });
  // `cached` shows that each family was found in a folder, with no download.
  expect(results.map(({ status }) => status)).toEqual(families.map(() => 'cached'));
  // A file that is missing or no font would give no rule and make the counts differ.
  expect(rules.length).toBe(results.flatMap(({ faces }) => faces).length);
  expect(await readFile(join(repoRoot, 'canvas/fonts/manrope/LICENSE'), 'utf8')).toContain('Open Font License');
});
