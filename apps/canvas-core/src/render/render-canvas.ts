/*
 * Draws canvas content in a page and gives back root boxes, audit findings or a PNG. The three
 * exported functions share one path: gather the assets, build HTML and CSS, fill the page, wait
 * until it is drawn, then run their own callback within the same job. Auditing and capturing first
 * fit the viewport to the content, since anything but a frame starts at a provisional size. Asset
 * warnings come before findings in what both return.
 */
import { auditRenderedMetrics } from '../audit/audit-rules';
import { formatRenderWarnings, type RenderWarning } from '../audit/warning-texts';
import { getLayerNumericBounds } from '../document/layer-box';
import { getPageItems, type PageItem } from '../document/page-items';
import type { LayerNode } from '../document/types';
import type { MarkupOptions } from '../markup/layer-html';
import { serializeFrameToHtmlCss, serializePageLayerToHtmlCss } from '../markup/layer-html';
import type { AssetOptions, RunInPage } from './canvas-runtime';
import { documentAssets } from './compile-sections';
import type { RenderedMetrics } from './in-page/rendered-metrics';
import { addFonts, allDrawn, renderDocument } from './page-document';
import { DOM_CAPTURE_AUDIT_SCRIPT, measureCaptureCall, rootBoxesCall } from './page-scripts';
import type { RenderPage } from './render-page';
import type { CaptureResult, RenderRequest, RootBoxes } from './render-records';

interface Size {
  readonly width: number;
  readonly height: number;
}
interface Drawing extends Size {
  readonly html: string;
  readonly css: string;
}

/**
 * Boxes are read at the first viewport size, without fitting: each root is laid out by
 * max-content, not by the width of the page. Asset warnings are dropped here.
 */
export async function measureRoots(request: RenderRequest, assets: AssetOptions, run: RunInPage): Promise<RootBoxes> {
  return await draw(request, assets, run, async (page) => (await page.evaluate(rootBoxesCall())) as RootBoxes);
}

export async function auditFrame(request: RenderRequest, assets: AssetOptions, run: RunInPage): Promise<string[]> {
  return await draw(request, assets, run, async (page, size, warnings) => {
    // The audit has to see the final viewport, so this goes first. The returned size matters only
    // to a capture.
    await fitPage(page, request, size);
    return [...warnings, ...(await audited(page, request))];
  });
}

export async function captureFrame(
  request: RenderRequest,
  assets: AssetOptions,
  run: RunInPage,
): Promise<CaptureResult> {
  return await draw(request, assets, run, async (page, drawn, warnings) => {
    const size = await fitPage(page, request, drawn);
    // The audit comes before the picture because `picture` changes the device scale, perhaps
    // several times. Findings are thus taken at scale 1.
    const findings = await audited(page, request);
    const { png, scale } = await picture(page, size, request.scale ?? 1);
    return { pngBase64: png.toString('base64'), ...size, scale, warnings: [...warnings, ...findings] };
  });
}

/** Draws what is asked for, then hands over the page. */
async function draw<T>(
  request: RenderRequest,
  assets: AssetOptions,
  run: RunInPage,
  use: (page: RenderPage, size: Size, warnings: readonly string[]) => Promise<T>,
): Promise<T> {
  // Assets and markup are prepared before `run`, so a failure here never takes up a page.
  const { fonts, icons, warnings } = await documentAssets(request.doc, request.projectDir, assets);
  const { html, css, width, height } = drawingOf(request, icons);
  return await run(async (page) => {
    await page.setViewport({ width, height, scale: 1 });
    await page.setContent(renderDocument(css, html));
    // Fonts go into the document that was just set; before `setContent` they would be replaced
    // with it. `use` must wait for `allDrawn`, as it measures or photographs the result.
    await addFonts(page, fonts.rules);
    await allDrawn(page);
    return await use(page, { width, height }, warnings);
  });
}

/** An overview grows with what is on it. */
const FIRST_SIZE: Size = { width: 320, height: 200 };
/** What lies behind loose layers on a light stage. On a dark one, agents would make their drawings too pale. */
const BACKDROP = 'html, body { background: #e8e8e8; }';

function drawingOf({ doc, frame, targetLayer }: RenderRequest, options: MarkupOptions): Drawing {
  if (frame) {
    // A viewport needs whole pixels and at least one each way: a frame of 100.2 by 0 gets 101 by
    // 1.
    const [width, height] = [frame.width, frame.height].map((length) => Math.max(1, Math.ceil(length)));
    return { ...serializeFrameToHtmlCss(doc, frame, options), width: width ?? 1, height: height ?? 1 };
  }
  // For a target layer the whole item around it is kept, even a hidden one. Without a target,
  // hidden items are left out; a missing `visible` counts as shown.
  const items = doc.pages.flatMap(getPageItems).filter((item) => {
    if (targetLayer) return layersOf(item).some((layer) => containsLayer(layer, targetLayer.id));
    return (item.kind === 'frame' ? item.frame : item.layer).visible !== false;
  });
  const parts = items.map((item) => {
    const { x, y } = item.kind === 'frame' ? item.frame : getLayerNumericBounds(item.layer);
    const { html, css } =
      item.kind === 'frame'
        ? serializeFrameToHtmlCss(doc, item.frame, options)
        : serializePageLayerToHtmlCss(doc, item.layer, options);
    const place = `position:absolute;width:max-content;height:max-content;left:${x}px;top:${y}px`;
    return { html: `<div data-capture-root style="${place}">${html}</div>`, css };
  });
  // Items with the same CSS text share one copy. The backdrop stands first, so that later rules of
  // equal weight win over it.
  const css = [BACKDROP, ...new Set(parts.map((part) => part.css))].join('\n');
  return { html: parts.map((part) => part.html).join(''), css, ...FIRST_SIZE };
}

/**
 * A frame is searched through its children, so its own id doesn't count as a target.
 */
function layersOf(item: PageItem): readonly LayerNode[] {
  return item.kind === 'frame' ? item.frame.children : [item.layer];
}

function containsLayer(node: LayerNode, id: string): boolean {
  return node.id === id || (node.kind === 'frame' && node.children.some((child) => containsLayer(child, id)));
}

/** An overview, or a single layer, gets a page of its own size. */
async function fitPage(page: RenderPage, { frame, targetLayer, padding }: RenderRequest, drawn: Size): Promise<Size> {
  // `draw` has already set the viewport to a frame's own size.
  if (frame) return drawn;
  const size = (await page.evaluate(measureCaptureCall(targetLayer?.id ?? null, padding ?? null))) as Size;
  // A screenshot covers just the viewport, so this must grow or shrink to the measured size before
  // a picture is taken.
  await page.setViewport({ ...size, scale: 1 });
  return size;
}

interface AuditedRoot {
  readonly metrics: RenderedMetrics;
  readonly findings: readonly RenderWarning[];
}

async function auditPage(page: RenderPage): Promise<AuditedRoot[]> {
  const measured = (await page.evaluate(DOM_CAPTURE_AUDIT_SCRIPT)) as RenderedMetrics[];
  return measured.map((metrics) => ({ metrics, findings: auditRenderedMetrics(metrics) }));
}

async function audited(page: RenderPage, { onMetrics }: RenderRequest): Promise<string[]> {
  const roots = await auditPage(page);
  // With no root or several, the callback is skipped, but the findings of all roots are still
  // returned. An error thrown by the callback fails the job.
  const [only] = roots;
  if (only && roots.length === 1) onMetrics?.(only.metrics, only.findings);
  return roots.flatMap(({ findings }) => formatRenderWarnings(findings));
}

/** What model servers take of a picture. */
const LONGEST_SIDE = 8_000;
const MOST_PIXELS = 32_000_000;
/**
 * Counts the PNG itself; as Base64 it becomes about a third longer.
 */
const MOST_BYTES = 5 * 1024 * 1024;
/**
 * Ends the search for a smaller file: at this scale or below, the picture is returned whatever its
 * bytes.
 */
const SMALLEST_SCALE = 0.02;

async function picture(page: RenderPage, size: Size, wanted: number): Promise<{ png: Buffer; scale: number }> {
  const { width, height } = size;
  // For 1000 by 20000 pixels the side allows 8000 / 20000 = 0.4 and the area about 1.26, so 0.4 is
  // the limit even when 1 is wanted.
  const largest = Math.min(LONGEST_SIDE / Math.max(width, height), Math.sqrt(MOST_PIXELS / (width * height)));
  let scale = Math.min(wanted, largest);
  // Each round takes a new picture at a smaller scale. At 0.4 and twice the allowed bytes, the
  // factor is about 0.707 * 0.95 = 0.67, giving 0.27. The cap of 0.9 makes each step count when
  // the file is just over the limit.
  for (;;) {
    await page.setViewport({ ...size, scale });
    const png = Buffer.from(await page.screenshot());
    if (png.length <= MOST_BYTES || scale <= SMALLEST_SCALE) return { png, scale };
    // Bytes grow a little slower than pixels.
    scale *= Math.min(0.9, Math.sqrt(MOST_BYTES / png.length) * 0.95);
  }
}
