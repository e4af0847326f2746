import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createCanvasDocument, emptyTokens } from '@varnok/canvas-core/document/new-document';
import type { CanvasDocument, CanvasFrame } from '@varnok/canvas-core/document/types';
import { loadFonts } from '@varnok/canvas-core/fonts-and-icons/font-loader';
import { ensureCanvasIcons } from '@varnok/canvas-core/fonts-and-icons/icon-loader';
import { serializeTokensToCss } from '@varnok/canvas-core/markup/document-css';
import { extractIconsFromHtml, prepareIconsInHtml } from '@varnok/canvas-core/markup/icon-tags';
import { addFonts, allDrawn, renderDocument } from '@varnok/canvas-core/render/page-document';
import type { RenderPage } from '@varnok/canvas-core/render/render-page';
import type { CanvasRuntime } from '@varnok/canvas-core/render/render-records';
import sharp from 'sharp';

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
  const files = (await readdir(folder)).sort();
  return await Promise.all(
    files.map(async (file) => {
      const html = await readFile(join(folder, file), 'utf8');
      const [, width, height] = /^<!-- (\d+) x (\d+) -->/.exec(html) ?? [];
      return { name: file.replace('.html', ''), width: Number(width), height: Number(height), html };
    }),
  );
}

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

export function documentOf(frame: CanvasFrame): CanvasDocument {
  const doc = createCanvasDocument('Bench');
  return { ...doc, tokens, pages: doc.pages.map((page) => ({ ...page, frames: [frame] })) };
}

export async function compile(
  runtime: CanvasRuntime,
  screen: Screen,
): Promise<{ frame: CanvasFrame; warnings: readonly string[] }> {
  const frame = frameOf(screen);
  const { sections, renderWarnings } = await runtime.compileSections({
    projectDir: folder,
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
  const families = [...`${html}${tokens.fonts.head}`.matchAll(/'([A-Z][\w ]+)'/g)].map(([, family = '']) => family);
  const { rules } = await loadFonts(families, { repoRoot });
  await page.setViewport({ width, height, scale: 1 });
  const style = `position: relative; width: ${width}px; height: ${height}px; background: #fff`;
  const body = `<div data-frame-id="x" style="${style}">${prepareIconsInHtml(html, resolveIconSvg)}</div>`;
  await page.setContent(renderDocument(serializeTokensToCss({ tokens }), body));
  await addFonts(page, rules);
  await allDrawn(page);
  return await page.screenshot();
}

/** A picture of the stored layers, in a window larger than the one that they were written for. */
export async function pictureOfLayers(runtime: CanvasRuntime, frame: CanvasFrame): Promise<Uint8Array> {
  const { pngBase64 } = await runtime.captureFrame({ projectDir: folder, doc: documentOf(frame) });
  const { width, height } = frame;
  return await sharp(Buffer.from(pngBase64, 'base64')).extract({ left: 24, top: 24, width, height }).png().toBuffer();
}

/** Difference of a channel, of 255, that nobody sees. */
const UNSEEN = 12;

export async function compare(first: Uint8Array, second: Uint8Array): Promise<{ share: number; marked: Buffer }> {
  const raw = (png: Uint8Array) => sharp(png).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  const [a, b] = await Promise.all([raw(first), raw(second)]);
  const { width, height } = a.info;
  const marks = Buffer.alloc(width * height);
  let different = 0;
  for (let pixel = 0; pixel < width * height; pixel++) {
    const at = pixel * 3;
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
