import { CanvasError } from '../document/canvas-error';
import { extractDocumentIcons } from '../document/document-icons';
import { MOST_LEVELS, tooDeep } from '../document/nested-levels';
import type { CanvasDocument, CanvasFrame, IconRef, LayerNode } from '../document/types';
import { extractDocumentFontFamilies, parseFontFamilyList } from '../fonts-and-icons/font-families';
import { type LoadedFonts, loadFonts } from '../fonts-and-icons/font-loader';
import { ensureCanvasIcons } from '../fonts-and-icons/icon-loader';
import { frameCssDeclarations, inlineStyle } from '../markup/css-declarations';
import { serializeTokensToCss } from '../markup/document-css';
import { extractIconsFromHtml, prepareIconsInHtml } from '../markup/icon-tags';
import { escapeHtml } from '../markup/safe-markup';
import { validateHtmlCssSubset } from '../markup/subset-check';
import type { AssetOptions, RunInPage } from './canvas-runtime';
import type { CompiledPage } from './in-page/compile-page';
import type { ExtractedSection } from './in-page/extract-layers';
import { PAGE_ROOT, type PlacedSection } from './in-page/place-sections';
import { addFonts, renderDocument } from './page-document';
import { compilePageCall } from './page-scripts';
import type { RenderPage, Viewport } from './render-page';
import type { CompileRequest, CompileResult, SourceStyles } from './render-records';

/** Agents' HTML as layers that look the same. */
export async function compileSections(
  request: CompileRequest,
  assets: AssetOptions,
  run: RunInPage,
): Promise<CompileResult> {
  const { doc, sections, projectDir } = request;
  const warnings = new Map<string, readonly string[]>();
  const icons: IconRef[] = [...extractDocumentIcons(doc)];
  for (const { id, html, css } of sections) {
    const check = validateHtmlCssSubset(html, css ?? '');
    if (!check.valid)
      throw new CanvasError('INVALID_SUBSET', check.errors.join(' '), { sectionId: id, errors: check.errors });
    warnings.set(id, check.warnings);
    icons.push(...extractIconsFromHtml(html));
  }
  const { resolveIconSvg, warnings: iconWarnings } = await ensureCanvasIcons(icons, assets);
  const placed = sections.map(({ id, html, css = '' }) => ({
    id,
    html: prepareIconsInHtml(html, resolveIconSvg),
    css,
  }));

  // What is drawn elsewhere, or will be replaced, is not needed here.
  const families = new Set([...extractDocumentFontFamilies({ ...doc, pages: [] }), ...sections.flatMap(namedFamilies)]);
  for (;;) {
    const fonts = await loadFonts([...families], { ...assets, projectDir });
    const page = await run((free) => compileIn(free, request, placed, fonts, [...families]));
    if ('sections' in page) {
      for (const { id, layers } of page.sections) refuseDeepLayers(id, layers);
      return { ...compiled(request, warnings, page.sections), renderWarnings: [...fonts.warnings, ...iconWarnings] };
    }
    // Loaded out of the queue, so that nobody else waits for a download.
    for (const family of page.missing) families.add(family);
  }
}

function refuseDeepLayers(sectionId: string, layers: readonly LayerNode[]): void {
  let level = layers;
  for (let depth = 0; depth < MOST_LEVELS; depth += 1) {
    level = level.flatMap((layer) => (layer.kind === 'frame' ? layer.children : []));
  }
  if (level.length > 0) throw tooDeep(sectionId);
}

const FAMILY = String.raw`(?:"[^"<>]*"|'[^'<>]*'|[^,;{}<>"'()]+(?:\([^()<>]*\))?)\s*`;
/** Ends with the last name, not with the quotation mark of the attribute that it is in. */
const NAMED_FAMILIES = new RegExp(`font-family\\s*:\\s*(${FAMILY}(?:,\\s*${FAMILY})*)`, 'gi');

/** The families that a section plainly names; the page finds the rest. */
function namedFamilies({ html, css = '' }: { readonly html: string; readonly css?: string }): string[] {
  const declared = `${css}\n${html}`.replaceAll('&quot;', '"').matchAll(NAMED_FAMILIES);
  return [...declared].flatMap(([, list = '']) => parseFontFamilyList(list));
}

async function compileIn(
  page: RenderPage,
  request: CompileRequest,
  sections: readonly PlacedSection[],
  fonts: LoadedFonts,
  families: readonly string[],
): Promise<CompiledPage> {
  const { viewport, container } = placeOf(request);
  await page.setViewport(viewport);
  await page.setContent(renderDocument(serializeTokensToCss(request.doc), container));
  await addFonts(page, fonts.rules);
  return JSON.parse(String(await page.evaluate(compilePageCall(sections, families)))) as CompiledPage;
}

const PAGE_SIZE = { width: 1200, height: 800 };
const SMALLEST = { width: 120, height: 80 };

/** What the sections are laid out in: their frame, or a place on the page. */
function placeOf({ frame, viewportWidth, viewportHeight }: CompileRequest): { viewport: Viewport; container: string } {
  if (frame) {
    const { width, height } = frame;
    return { viewport: { width, height, scale: 1 }, container: containerHtml(frame.id, frameStyle(frame)) };
  }
  const width = Math.max(SMALLEST.width, Math.ceil(viewportWidth ?? PAGE_SIZE.width));
  const height = Math.max(SMALLEST.height, Math.ceil(viewportHeight ?? PAGE_SIZE.height));
  const size = `position: relative; width: ${width}px; height: ${height}px`;
  const column = 'display: flex; flex-direction: column; align-items: flex-start; justify-content: flex-start;';
  return { viewport: { width, height, scale: 1 }, container: containerHtml(PAGE_ROOT, `${size}; ${column}`) };
}

/** A frame is drawn also while it is hidden, or its sections would have no sizes. */
function frameStyle(frame: CanvasFrame): string {
  return inlineStyle(frameCssDeclarations({ ...frame, visible: true }));
}

function containerHtml(id: string, style: string): string {
  return `<div data-frame-id="${escapeHtml(id)}" style="${escapeHtml(style)}"></div>`;
}

function compiled(
  { sections }: CompileRequest,
  warnings: ReadonlyMap<string, readonly string[]>,
  extracted: readonly ExtractedSection[],
): Omit<CompileResult, 'renderWarnings'> {
  const sourceStyles: Record<string, SourceStyles> = {};
  for (const section of extracted) Object.assign(sourceStyles, section.sourceStyles);
  return {
    sections: sections.map(({ id, name }, index) => ({
      id,
      ...(name && { name }),
      layers: extracted[index]?.layers ?? [],
      warnings: [...(warnings.get(id) ?? []), ...(extracted[index]?.warnings ?? [])],
    })),
    sourceStyles,
  };
}

/** The fonts and icons that a document needs, whatever is drawn of it. */
export async function documentAssets(doc: CanvasDocument, projectDir: string, assets: AssetOptions) {
  const [fonts, icons] = await Promise.all([
    loadFonts(extractDocumentFontFamilies(doc), { ...assets, projectDir }),
    ensureCanvasIcons(extractDocumentIcons(doc), assets),
  ]);
  return { fonts, icons, warnings: [...fonts.warnings, ...icons.warnings] };
}
