import { copyFile, mkdir, mkdtemp, readlink, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createCanvasDocument } from '@varnok/canvas-core/document/new-document';
import type { CanvasDocument, CanvasFrame, LayerNode } from '@varnok/canvas-core/document/types';
import type { RenderedMetrics } from '@varnok/canvas-core/render/in-page/rendered-metrics';
import { addFonts, renderDocument } from '@varnok/canvas-core/render/page-document';
import type { CanvasRuntime, RenderRequest } from '@varnok/canvas-core/render/render-records';
import { createOffscreenCanvasRuntime, renderPage } from '@varnok/desktop/canvas/offscreen-pages';
import type { HiddenPage } from '@varnok/desktop/host/application-host';
import { type HeadlessBrowser, headlessBrowser } from '@varnok/desktop/host/views/headless-browser';
import { openHiddenPage } from '@varnok/desktop/host/views/hidden-page';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { makeCanvasResources } from '../scripts/canvas-resources.js';
import { chromiumPath } from '../scripts/chromium.js';

let folder: string;
let browser: HeadlessBrowser;
let runtime: CanvasRuntime;

beforeAll(async () => {
  vi.stubEnv('VARNOK_FONTS_URL', '');
  vi.stubEnv('VARNOK_ICONS_URL', '');
  folder = await mkdtemp(join(tmpdir(), 'varnok-render-'));
  await makeCanvasResources(join(folder, 'resources'));
  browser = headlessBrowser({ program: chromiumPath(), profile: join(folder, 'profile'), idleMs: 100 });
  // A machine under load needs longer than anybody would wait.
  runtime = runtimeWith({ limitMs: 60_000 });
});
afterAll(async () => {
  await runtime.close();
  await browser.end();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  vi.unstubAllEnvs();
});

function runtimeWith(more: { idleMs?: number; limitMs?: number } = {}, open = () => openHiddenPage(browser)) {
  const made = createOffscreenCanvasRuntime(open, { repoRoot: join(folder, 'resources'), codeHome: folder, ...more });
  onTestFinishedIfRunning(() => made.close());
  return made;
}
function onTestFinishedIfRunning(end: () => Promise<void>): void {
  try {
    onTestFinished(end);
  } catch {
    // Made for all tests.
  }
}

const FRAME = {
  id: 'frm_test',
  name: 'Frame',
  x: 40,
  y: 30,
  width: 300,
  height: 200,
  background: '#ffffff',
  revision: 0,
};
const frame = (children: readonly LayerNode[] = [], more: Partial<CanvasFrame> = {}): CanvasFrame => ({
  ...FRAME,
  ...more,
  children,
});
function docWith(frames: readonly CanvasFrame[], layers: readonly LayerNode[] = []): CanvasDocument {
  const doc = createCanvasDocument('Test');
  return { ...doc, pages: doc.pages.map((page) => ({ ...page, frames, layers })) };
}
const request = (doc: CanvasDocument, more: Partial<RenderRequest> = {}): RenderRequest => ({
  projectDir: folder,
  doc,
  ...more,
});

async function compiled(html: string, css?: string, target: CanvasFrame | undefined = frame()) {
  const { sections, ...others } = await runtime.compileSections({
    projectDir: folder,
    doc: docWith([]),
    frame: target,
    sections: [{ id: 'sec_test', html, css }],
  });
  return { layers: sections[0]?.layers ?? [], ...others };
}
/** Width and height of a PNG. */
function sizeOf(base64: string): number[] {
  const png = Buffer.from(base64, 'base64');
  return [png.readUInt32BE(16), png.readUInt32BE(20)];
}

async function firstPixel(base64: string): Promise<number[]> {
  const corner = sharp(Buffer.from(base64, 'base64')).extract({ left: 0, top: 0, width: 1, height: 1 });
  return [...(await corner.removeAlpha().raw().toBuffer())];
}

test('a written screen becomes layers, and those a picture with its findings', async () => {
  const { layers, renderWarnings } = await compiled(
    `<div class="card"><icon name="lucide:star" size="20" /><h2>Title</h2><p style="font-family: 'Menlo'">Pale</p></div>`,
    '.card { display: flex; font-family: Manrope } p { color: #eee } h2 { font-family: "Nobody has it" }',
  );
  expect(layers).toMatchObject([
    { kind: 'frame', children: [{ kind: 'icon' }, { content: 'Title' }, { content: 'Pale' }] },
  ]);
  expect(renderWarnings).toEqual([expect.stringContaining('"Nobody has it" could not be downloaded while offline')]);
  const whole = frame(layers);
  const onMetrics = vi.fn<(metrics: RenderedMetrics) => void>();
  const picture = await runtime.captureFrame(request(docWith([whole]), { frame: whole, scale: 1.5, onMetrics }));
  expect(picture).toMatchObject({ width: 300, height: 200, scale: 1.5 });
  expect(sizeOf(picture.pngBase64)).toEqual([450, 300]);
  expect(picture.warnings.filter((text) => text.startsWith('[low-contrast]'))).toHaveLength(1);
  expect(await runtime.auditFrame(request(docWith([whole]), { frame: whole }))).toEqual(picture.warnings);
  expect(onMetrics.mock.calls.map(([metrics]) => metrics.elements.length)).toEqual([4]);
});

test('CSS that the browser would pass over is told', async () => {
  const known = [
    ['color', 'var(--cv-color-ink) !important'],
    ['border', '1px solid red'],
    ['--own', 'x'],
  ] as const;
  const unknown = [
    ['colour', 'red'],
    ['width', 'wide'],
  ] as const;
  expect(await runtime.unknownCss([...known, ...unknown])).toEqual(unknown);
});

test('an overview, a single layer and the boxes of loose layers', async () => {
  const loose: LayerNode = {
    id: 'lyr_loose',
    name: 'a',
    kind: 'shape',
    shape: 'rect',
    style: { x: 400, y: 20, width: '80px', height: '40px' },
  };
  const inner: LayerNode = {
    id: 'lyr_inner',
    name: 'b',
    kind: 'shape',
    shape: 'rect',
    style: { width: '30px', height: '20px' },
  };
  const doc = docWith([frame([inner]), frame([], { id: 'frm_hidden', x: 5000, visible: false })], [loose]);
  expect(await runtime.measureRoots(request(doc))).toEqual({ lyr_loose: { x: 400, y: 20, width: 80, height: 40 } });
  const overview = await runtime.captureFrame(request(doc));
  expect(overview).toMatchObject({ width: 480 + 48, height: 230 + 48 });
  // Dark drawings stay dark when agents see them on a light ground.
  expect(await firstPixel(overview.pngBase64)).toEqual([232, 232, 232]);
  expect(await runtime.captureFrame(request(doc, { targetLayer: inner }))).toMatchObject({ width: 62, height: 52 });
  const close = await runtime.captureFrame(request(doc, { targetLayer: inner, padding: 0, scale: 2 }));
  expect(sizeOf(close.pngBase64)).toEqual([60, 40]);
  const missing = runtime.captureFrame(request(docWith([]), { targetLayer: inner }));
  await expect(missing).rejects.toThrow('Missing Canvas capture target');
});

test('a picture never gets larger than models take it', async () => {
  const doc = docWith([frame([], { width: 20_000, height: 3_000 })]);
  const { pngBase64, scale } = await runtime.captureFrame(request(doc, { scale: 2 }));
  expect(Math.max(...sizeOf(pngBase64))).toBeLessThanOrEqual(8_000);
  expect(scale).toBeLessThan(0.41);
});

test('a font of the project is used', async () => {
  const mono = join(folder, 'resources/canvas/fonts/ibm-plex-mono/ibm-plex-mono-latin-400-normal.woff2');
  await mkdir(join(folder, 'fonts'));
  await copyFile(mono, join(folder, 'fonts/Ours-Regular.woff2'));
  const { layers, renderWarnings } = await compiled(
    '<p>iiii</p><p>MMMM</p>',
    'p { font: 20px Ours; position: absolute }',
    undefined,
  );
  expect(renderWarnings).toEqual([]);
  const boxes = await runtime.measureRoots(request(docWith([], layers)));
  const [narrow, wide] = Object.values(boxes).map(({ width }) => width);
  // All its letters are equally wide.
  expect(narrow).toBeCloseTo(wide ?? 0);
});

test('font rules of any size are there in each document, also when there is no room for a file', async () => {
  const page = renderPage(await openHiddenPage(browser));
  onTestFinished(() => page.close());
  const colorWith = async (rules: readonly string[]) => {
    await page.setContent(renderDocument('', '<p>x</p>'));
    await addFonts(page, rules);
    return await page.evaluate("getComputedStyle(document.querySelector('p')).color");
  };
  const large = (color: string) => `p { color: ${color} } /* ${'é'.repeat(1 << 20)} */`;
  const [first, second] = [large('rgb(1, 2, 3)'), large('rgb(4, 5, 6)')];
  expect(await colorWith([first])).toBe('rgb(1, 2, 3)');
  expect(await colorWith([first])).toBe('rgb(1, 2, 3)');
  vi.stubEnv('TMPDIR', join(folder, 'none'));
  expect(await colorWith([first, second])).toBe('rgb(4, 5, 6)');
  vi.stubEnv('TMPDIR', undefined);
});

test('what can’t be in a frame is refused before anything is drawn', async () => {
  const sections = [
    { id: 'sec_good', html: '<p>a</p>' },
    { id: 'sec_bad', html: '<iframe></iframe>' },
  ];
  const refused = runtime.compileSections({ projectDir: folder, doc: docWith([]), sections });
  await expect(refused).rejects.toMatchObject({ code: 'INVALID_SUBSET', details: { sectionId: 'sec_bad' } });
});

test('elements in each other that would make a canvas too large to open are refused', async () => {
  const refused = { code: 'INVALID_SUBSET', details: { sectionId: 'sec_test' } };
  await expect(compiled(`${'<div>'.repeat(101)}a`)).rejects.toMatchObject(refused);
  await expect(compiled(`${'<div>'.repeat(30_000)}a`)).rejects.toMatchObject(refused);
});

test.each([
  ['cut off in a tag', '<p>a</p><p class="b', 1],
  ['cut off in a comment', '<p>a</p><!-- <p>b</p>', 1],
  ['with as many elements in each other as may be', `${'<div>'.repeat(100)}a`, 1],
  ['with a zero byte and half a character', '<p>\0a\ud83d</p>', 1],
])('HTML %s gives what a browser makes of it', async (_, html, count) => {
  const { layers } = await compiled(html);
  expect(layers).toHaveLength(count);
});

test('work that never ends fails in words, and the next job has a new page', async () => {
  let pages = 0;
  const hanging = runtimeWith({ limitMs: 3_000 }, async () => {
    const page = await openHiddenPage(browser);
    pages += 1;
    if (pages > 1) return page;
    return Object.create(page, { evaluate: { value: () => page.evaluate('while (true);') } }) as HiddenPage;
  });
  const doc = docWith([frame()]);
  await expect(hanging.captureFrame(request(doc))).rejects.toThrow('This design takes too long to draw.');
  // Under load the next one may take too long as well.
  await expect.poll(() => hanging.captureFrame(request(doc)).catch(String)).toMatchObject({ width: 300 + 40 + 48 });
});

test('without a browser everything that draws says so, and the next try counts', async () => {
  let isBroken = true;
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  const own = runtimeWith({}, () =>
    isBroken ? Promise.reject(new Error('No such program')) : openHiddenPage(browser),
  );
  const doc = docWith([frame()]);
  await expect(own.captureFrame(request(doc))).rejects.toMatchObject({ code: 'CAPTURE_UNAVAILABLE' });
  await expect(own.auditFrame(request(doc))).rejects.toMatchObject({ code: 'RUNTIME_UNAVAILABLE' });
  expect(logged).toHaveBeenCalledTimes(2);
  logged.mockRestore();
  isBroken = false;
  expect(await own.auditFrame(request(doc))).toEqual([]);
});

test('a browser that dies fails the job in hand alone, and ends when nobody needs it', async () => {
  const processId = async () => {
    const lock = await readlink(join(folder, 'profile/SingletonLock')).catch(() => undefined);
    return lock === undefined ? undefined : Number(lock.split('-').at(-1));
  };
  const own = runtimeWith({ idleMs: 200 });
  const doc = docWith([frame()]);
  await own.captureFrame(request(doc));
  const running = own.captureFrame(request(docWith([frame([], { width: 5_000, height: 5_000 })]), { scale: 1 }));
  const both = Promise.allSettled([running, own.captureFrame(request(doc))]);
  await wait(5);
  process.kill((await processId()) ?? expect.fail('No process'), 'SIGKILL');
  const [first, second] = await both;
  expect([first.status, second.status]).toEqual(['rejected', 'fulfilled']);
  await runtime.close();
  await expect.poll(processId).toBeUndefined();
});
