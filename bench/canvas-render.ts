/*
 * Draws sample screens in three ways, from their source markup, from the compiled layers, and on
 * the window's stage, and counts the pixels that differ. It also times the compiler and the start
 * of the browser against simpler ways to the same result. The main measurement keeps one temporary
 * folder, one browser and one runtime for its steps, which run strictly one after another so that
 * none slows another down. Two minutes of idling come last, and the processes are counted before
 * the browser is ended. The helpers that read, compile and wrap a screen also serve the benchmark
 * of reviews.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { extractDocumentIcons } from '@varnok/canvas-core/document/document-icons';
import { createCanvasDocument, emptyTokens } from '@varnok/canvas-core/document/new-document';
import type { CanvasDocument, CanvasFrame } from '@varnok/canvas-core/document/types';
import { extractDocumentFontFamilies } from '@varnok/canvas-core/fonts-and-icons/font-families';
import { loadFonts } from '@varnok/canvas-core/fonts-and-icons/font-loader';
import { ensureCanvasIcons } from '@varnok/canvas-core/fonts-and-icons/icon-loader';
import { serializeTokensToCss } from '@varnok/canvas-core/markup/document-css';
import { extractIconsFromHtml, prepareIconsInHtml } from '@varnok/canvas-core/markup/icon-tags';
import { addFonts, allDrawn, renderDocument } from '@varnok/canvas-core/render/page-document';
import type { RenderPage } from '@varnok/canvas-core/render/render-page';
import type { CanvasRuntime } from '@varnok/canvas-core/render/render-records';
import { createOffscreenCanvasRuntime, renderPage } from '@varnok/desktop/canvas/offscreen-pages';
import { type HeadlessBrowser, headlessBrowser } from '@varnok/desktop/host/views/headless-browser';
import { openHiddenPage } from '@varnok/desktop/host/views/hidden-page';
import { chromium, type Page } from 'playwright';
import sharp from 'sharp';
import { chromiumPath } from '../scripts/chromium.js';
import { withBenchPage } from './bench-page';
import { medianRatio } from './measure';

/**
 * The built resources, from which fonts and icons are loaded, so a build has to come first.
 */
export const repoRoot = join(import.meta.dirname, '../dist/resources');
const folder = join(import.meta.dirname, 'canvas-screens');

export interface Screen {
  readonly name: string;
  readonly width: number;
  readonly height: number;
  readonly html: string;
}

/** Designs as agents write them; the first line of each tells its size. */
export async function readScreens(): Promise<Screen[]> {
  // The order of a directory listing is not guaranteed. Sorting keeps the first screens the same
  // on each machine, and the benchmark of reviews picks screens by position.
  const files = (await readdir(folder)).sort();
  return await Promise.all(
    files.map(async (file) => {
      const html = await readFile(join(folder, file), 'utf8');
      // The size has to be the very first thing in the file: "<!-- 1440 x 900 -->" gives 1440 and
      // 900. Without it both become NaN.
      const [, width, height] = /^<!-- (\d+) x (\d+) -->/.exec(html) ?? [];
      return { name: file.replace('.html', ''), width: Number(width), height: Number(height), html };
    }),
  );
}

/**
 * Both sides of a comparison get these same tokens, the source as CSS and the layers through their
 * document. Otherwise a variable could differ in value and count as a difference in drawing.
 */
const tokens = {
  ...emptyTokens(),
  colors: { ink: '#1d1d1f', paper: '#fbfaf8', accent: '#ff7a59' },
  fonts: { head: "'Fraunces', serif" },
  spacing: { m: '22px' },
  radii: { s: '8px' },
  shadows: { card: '0 10px 24px rgba(0, 0, 0, 0.2)' },
};

function frameOf({ name, width, height }: Screen): CanvasFrame {
  return { id: 'frm_bench', name, x: 0, y: 0, width, height, background: '#ffffff', revision: 0, children: [] };
}

/**
 * Puts the frame in place of whatever frames the new document has, so the frame is the sole
 * content of its page.
 */
export function documentOf(frame: CanvasFrame): CanvasDocument {
  const doc = createCanvasDocument('Bench');
  return { ...doc, tokens, pages: doc.pages.map((page) => ({ ...page, frames: [frame] })) };
}

/**
 * Sends the markup through the runtime as a single section and returns a copy of the frame that
 * holds the resulting layers. The frame within the request stays empty. Another `projectDir` lets
 * a screen use fonts that lie in that folder.
 */
export async function compile(
  runtime: CanvasRuntime,
  screen: Screen,
  projectDir = folder,
): Promise<{ frame: CanvasFrame; warnings: readonly string[] }> {
  const frame = frameOf(screen);
  const { sections, renderWarnings } = await runtime.compileSections({
    projectDir,
    doc: documentOf(frame),
    frame,
    sections: [{ id: 'sec_bench', html: screen.html }],
  });
  return { frame: { ...frame, children: sections.flatMap((section) => section.layers) }, warnings: renderWarnings };
}

/** A picture of the screen as it was written. */
export async function pictureOfSource(page: RenderPage, screen: Screen): Promise<Uint8Array> {
  const { html, width, height } = screen;
  const { resolveIconSvg } = await ensureCanvasIcons(extractIconsFromHtml(html), { repoRoot });
  // Finds families by their spelling: a single-quoted name that begins with a capital, such as
  // 'Space Grotesk'. The head token is appended because its family may be named there and not in
  // the markup. From "'Fraunces', serif" this takes Fraunces.
  const families = [...`${html}${tokens.fonts.head}`.matchAll(/'([A-Z][\w ]+)'/g)].map(([, family = '']) => family);
  const { rules } = await loadFonts(families, { repoRoot });
  // At a scale of 1 the screenshot has exactly one pixel for each CSS pixel of the frame, and
  // `compare` needs pictures of equal size.
  await page.setViewport({ width, height, scale: 1 });
  const style = `position: relative; width: ${width}px; height: ${height}px; background: #fff`;
  const body = `<div data-frame-id="x" style="${style}">${prepareIconsInHtml(html, resolveIconSvg)}</div>`;
  await page.setContent(renderDocument(serializeTokensToCss({ tokens }), body));
  // The screenshot has to wait until the fonts are added and everything is drawn, or it would show
  // fallback fonts.
  await addFonts(page, rules);
  await allDrawn(page);
  return await page.screenshot();
}

/** A picture of the stored layers, in a window larger than the one that they were written for. */
export async function pictureOfLayers(runtime: CanvasRuntime, frame: CanvasFrame): Promise<Uint8Array> {
  const { pngBase64 } = await runtime.captureFrame({ projectDir: folder, doc: documentOf(frame) });
  const { width, height } = frame;
  // Cuts the frame out of the larger picture, where it begins 24 pixels from the left and the top.
  // A frame 1440 wide takes columns 24 to 1463, which gives the same size as the picture of the
  // source.
  return await sharp(Buffer.from(pngBase64, 'base64')).extract({ left: 24, top: 24, width, height }).png().toBuffer();
}

/** A picture of the same layers as the window's stage draws them; the page is that of `canvas-frame`. */
export async function pictureOfStage(page: Page, frame: CanvasFrame): Promise<Uint8Array> {
  const { width, height } = frame;
  const doc = documentOf(frame);
  const { svgInnerMap } = await ensureCanvasIcons(extractDocumentIcons(doc), { repoRoot });
  const { rules } = await loadFonts(extractDocumentFontFamilies(doc), { repoRoot });
  await page.setViewportSize({ width, height });
  // This function runs inside the page and can't see variables from here, so the document, icons
  // and font rules are handed over as arguments.
  await page.evaluate(
    async ([drawn, icons, css]) => {
      const style = document.head.appendChild(document.createElement('style'));
      style.textContent = css;
      Reflect.get(window, 'drawFrame')(drawn, icons);
      // Asking for a box forces a layout, which makes the browser start loading the fonts that the
      // text needs. Without it, `fonts.ready` could resolve before any load had begun.
      document.body.getBoundingClientRect();
      await document.fonts.ready;
    },
    [doc, svgInnerMap, rules.join('')] as const,
  );
  return await page.screenshot();
}

/** Difference of a channel, of 255, that nobody sees. */
const UNSEEN = 12;

/**
 * Gives the share of differing pixels, from 0 to 1, and a black picture with those pixels in
 * white. Both pictures must have the same width and height, because the size of the first one is
 * used to walk through both.
 */
export async function compare(first: Uint8Array, second: Uint8Array): Promise<{ share: number; marked: Buffer }> {
  // Without alpha each pixel takes three bytes, which the offsets below count on: pixel 5 begins
  // at byte 15.
  const raw = (png: Uint8Array) => sharp(png).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  const [a, b] = await Promise.all([raw(first), raw(second)]);
  const { width, height } = a.info;
  const marks = Buffer.alloc(width * height);
  let different = 0;
  for (let pixel = 0; pixel < width * height; pixel++) {
    const at = pixel * 3;
    // One channel is enough to mark a pixel. Values of 255 and 243 are 12 apart and still pass as
    // equal, while 255 and 242 count as different.
    const apart = [0, 1, 2].some(
      (channel) => Math.abs((a.data[at + channel] ?? 0) - (b.data[at + channel] ?? 0)) > UNSEEN,
    );
    if (!apart) continue;
    different += 1;
    marks[pixel] = 255;
  }
  const marked = await sharp(marks, { raw: { width, height, channels: 1 } })
    .png()
    .toBuffer();
  return { share: different / (width * height), marked };
}

/**
 * The first two figures are shares from 0 to 1, the last one is a count, and those between are
 * ratios in which 1 means as fast as the simpler way.
 */
interface RenderFigures {
  /** Of the sample screen that differs most, the share of its pixels: in agents' pictures, and on the stage. */
  difference: number;
  /**
   * Has a maximum of its own, so it may come from another screen than `difference`.
   */
  onStage: number;
  /** A compile by a navigation to the same document. */
  compile: number;
  /** From no browser to a picture, by a start of the same program through Playwright. */
  firstPicture: number;
  /** A screen with 20 MB of fonts, by the time in which a bare page shows it. */
  largeFonts: number;
  /** The longest time that the shell's event loop stands still for them, by writing them as text at once. */
  standstill: number;
  /** Processes of the browser two minutes after the last job. */
  left: number;
}

/**
 * Measures everything in a temporary folder that is removed at the end, also after a failure.
 */
export async function measureCanvasRender(): Promise<RenderFigures> {
  const work = await mkdtemp(join(tmpdir(), 'varnok-bench-'));
  // The same figures with and without a network.
  process.env.VARNOK_FONTS_URL = '';
  process.env.VARNOK_ICONS_URL = '';
  const profile = join(work, 'profile');
  const browser = headlessBrowser({ program: chromiumPath(), profile });
  // A busy machine should give a figure too.
  const limitMs = 60_000;
  const runtime = createOffscreenCanvasRuntime(() => openHiddenPage(browser), { repoRoot, codeHome: work, limitMs });
  try {
    // These starts use browsers and profiles of their own, so the count of processes at the end
    // does not include them.
    const firstPicture = await firstPictures(work);
    const differences = await largestDifferences(browser, runtime);
    const compiling = await compileByNavigation(browser, runtime);
    const fonts = await compileWithLargeFonts(browser, runtime, work);
    // Nothing may use the browser during this wait or between it and the count, as `left` tells
    // what remains after two idle minutes.
    await wait(120_000);
    const left = await processesOf(profile);
    return { firstPicture, ...differences, compile: compiling, ...fonts, left };
  } finally {
    // The order matters: the runtime has its pages in the browser, and the browser has its profile
    // in the folder. The retries help when files are still in use just after the browser's end.
    await runtime.close();
    await browser.end();
    await rm(work, { recursive: true, force: true, maxRetries: 5 });
  }
}

/**
 * Compares both drawings of the layers with the same picture of the source and keeps the worst
 * share of each. One hidden page and one stage serve for all the screens in turn.
 */
async function largestDifferences(
  browser: HeadlessBrowser,
  runtime: CanvasRuntime,
): Promise<Pick<RenderFigures, 'difference' | 'onStage'>> {
  const page = renderPage(await openHiddenPage(browser));
  let [difference, onStage] = [0, 0];
  await withBenchPage('canvas-frame', async (stage) => {
    for (const screen of await readScreens()) {
      const source = await pictureOfSource(page, screen);
      const { frame } = await compile(runtime, screen);
      difference = Math.max(difference, (await compare(source, await pictureOfLayers(runtime, frame))).share);
      onStage = Math.max(onStage, (await compare(source, await pictureOfStage(stage, frame))).share);
    }
  });
  page.close();
  return { difference, onStage };
}

/**
 * The first three rounds are dropped as a warm-up, which leaves twelve.
 */
const ROUNDS = 15;

/** A design of 140 elements. */
async function longScreen(): Promise<Screen> {
  // Looks the screen up by its file name without the ending.
  const screen = (await readScreens()).find(({ name }) => name === 'landing-page');
  if (!screen) throw new Error('The sample screen is missing');
  // The match is greedy and includes line breaks, so it runs from the first card to the end of the
  // last one. The whole group is then repeated: three cards would become 18.
  const cards = /<article class="card">[^]*<\/article>/.exec(screen.html)?.[0] ?? '';
  return { ...screen, html: screen.html.replace(cards, cards.repeat(6)) };
}

/**
 * Compiles and navigates in turn within each round, so that a slower spell of the machine affects
 * both figures alike. Fonts and icons are put into the address beforehand, outside the timing.
 */
async function compileByNavigation(browser: HeadlessBrowser, runtime: CanvasRuntime): Promise<number> {
  const screen = await longScreen();
  const { html, width, height } = screen;
  const { rules } = await loadFonts(['Manrope', 'Space Grotesk'], { repoRoot });
  const { resolveIconSvg } = await ensureCanvasIcons(extractIconsFromHtml(html), { repoRoot });
  const body = `<style>${rules.join('')}</style>${prepareIconsInHtml(html, resolveIconSvg)}`;
  // Characters such as # and % have a meaning in an address, so the document has to be encoded to
  // arrive whole.
  const url = `data:text/html;charset=utf-8,${encodeURIComponent(renderDocument('', body))}`;
  const { devTools, evaluate, close } = await openHiddenPage(browser);
  await renderPage({ devTools } as never).setViewport({ width, height, scale: 1 });
  const compiled: number[] = [];
  const navigated: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    compiled.push(await timeOf(() => compile(runtime, screen)));
    navigated.push(
      await timeOf(async () => {
        // Listening starts before the navigation is sent, or a quick load could fire its event
        // unnoticed. The listener removes itself, so that no earlier round's listener is left for
        // the next one.
        const loaded = new Promise<void>((resolve) => {
          const stop = devTools.onEvent(({ method }) => {
            if (method !== 'Page.loadEventFired') return;
            stop();
            resolve();
          });
        });
        await devTools.send('Page.navigate', { url });
        await loaded;
        // The load event does not wait for fonts that scripts or late layouts ask for. Reading the
        // height afterwards forces a layout with the fonts in place.
        await evaluate('document.fonts.ready.then(() => document.body.offsetHeight)');
      }),
    );
  }
  close();
  return medianRatio(compiled.slice(3), navigated.slice(3));
}

/**
 * Gives wall-clock milliseconds. If the work fails, its error passes through and there is no
 * figure.
 */
async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/**
 * Each round starts from a fresh profile, so nothing kept by an earlier browser helps. The first
 * of seven rounds is dropped as a warm-up.
 */
async function firstPictures(work: string): Promise<number> {
  const ours: number[] = [];
  const others: number[] = [];
  const frame = frameOf({ name: 'First', width: 800, height: 600, html: '' });
  for (let round = 0; round < 7; round++) {
    const browser = headlessBrowser({ program: chromiumPath(), profile: join(work, `first-${round}`) });
    const runtime = createOffscreenCanvasRuntime(() => openHiddenPage(browser), { repoRoot });
    ours.push(await timeOf(() => runtime.captureFrame({ projectDir: work, doc: documentOf(frame), frame })));
    await runtime.close();
    await browser.end();
    // Declared outside the timed function so that the browser can be closed after the clock has
    // stopped.
    let started: Awaited<ReturnType<typeof chromium.launch>> | undefined;
    others.push(
      await timeOf(async () => {
        started = await chromium.launch({ executablePath: chromiumPath() });
        const page = await started.newPage({ viewport: { width: 800, height: 600 } });
        await page.setContent('<p>First</p>');
        await page.screenshot();
      }),
    );
    await started?.close();
  }
  return medianRatio(ours.slice(1), others.slice(1));
}

/**
 * Compares a compile whose fonts come from the project's folder with a bare page that shows the
 * same text, and watches the event loop during the compile.
 */
async function compileWithLargeFonts(
  browser: HeadlessBrowser,
  runtime: CanvasRuntime,
  work: string,
): Promise<{ largeFonts: number; standstill: number }> {
  const small = join(repoRoot, 'canvas/fonts/manrope/manrope-latin-wght-normal.woff2');
  const fonts = join(work, 'fonts');
  await mkdir(fonts);
  const bytes = await readFile(small);
  // Each file gets 5 << 20, or 5,242,880, bytes of padding, so the four weights together pass 20
  // MB.
  for (const weight of [400, 500, 600, 700])
    await writeFile(join(fonts, `Large-${weight}.woff2`), padded(bytes, 5 << 20));
  const screen = (family: string): Screen => {
    const lines = [400, 500, 600, 700].map((weight) => `<p style="font: ${weight} 20px ${family}">Words</p>`);
    return { name: 'Fonts', width: 400, height: 300, html: lines.join('') };
  };
  // A first compile with a small font warms up the runtime, so that the timed one pays for the
  // large fonts and not for the start.
  await compile(runtime, screen('Manrope'));
  let standstill = 0;
  let last = performance.now();
  // A timer can't fire while the loop is blocked, so the longest gap between two ticks shows the
  // longest standstill. Gaps include the timer's own interval of about a millisecond.
  const watch = setInterval(() => {
    standstill = Math.max(standstill, performance.now() - last);
    last = performance.now();
  }, 1);
  const large = await timeOf(() => compile(runtime, screen('Large'), work));
  clearInterval(watch);

  // Loading the rules and building the document stay outside the timing, as the bare page is meant
  // to show the cost of display alone.
  const { rules } = await loadFonts(['Large'], { repoRoot, projectDir: work });
  const document = renderDocument(rules.join(''), screen('Large').html);
  const page = renderPage(await openHiddenPage(browser));
  const bare = await timeOf(async () => {
    await page.setContent(document);
    await allDrawn(page);
  });
  page.close();
  const atOnce = await timeOf(async () => JSON.stringify(document));
  return { largeFonts: large / bare, standstill: standstill / atOnce };
}

/** The font with as much private data behind it, which the format allows. */
function padded(font: Buffer, size: number): Buffer {
  // Blocks in a WOFF2 file begin at multiples of four bytes: a font of 24,871 bytes gets its
  // private data at 24,872.
  const start = Math.ceil(font.length / 4) * 4;
  const large = Buffer.alloc(start + size, 7);
  font.copy(large);
  // The header holds the total length at byte 8 and the offset and length of the private block at
  // 40 and 44, all big-endian. These writes must follow the copy, which would otherwise overwrite
  // them with the small font's header.
  large.writeUInt32BE(large.length, 8);
  large.writeUInt32BE(start, 40);
  large.writeUInt32BE(size, 44);
  return large;
}

/**
 * Counts processes that have the profile's path on their command line. It reads /proc and so needs
 * Linux. A process may end between the listing and the reading, and then counts as an empty line.
 */
async function processesOf(profile: string): Promise<number> {
  const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const lines = await Promise.all(ids.map((id) => readFile(`/proc/${id}/cmdline`, 'utf8').catch(() => '')));
  return lines.filter((line) => line.includes(profile)).length;
}
