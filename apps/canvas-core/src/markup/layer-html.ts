import { parsePx } from '../document/layer-box';
import type {
  CanvasDocument,
  CanvasFrame,
  IconLayerNode,
  LayerNode,
  PathLayerNode,
  ShapeLayerNode,
} from '../document/types';
import {
  type Declaration,
  frameCssDeclarations,
  inlineStyle,
  isDrawnLine,
  layerCssDeclarations,
  resolveLineRenderProps,
} from './css-declarations';
import { serializePseudoCssForLayers, serializeTokensToCss } from './document-css';
import { DEFAULT_ICON_SIZE, iconBox, type ResolveIconSvg } from './icon-tags';
import { drawablePrimitives, elementName, escapeHtml, isSafeCssValue, isSafeDeclaration } from './safe-markup';

export interface MarkupOptions {
  /** Without it icons stay icon tags, which draw nothing. */
  readonly resolveIconSvg?: ResolveIconSvg;
}

export interface HtmlAndCss {
  readonly html: string;
  readonly css: string;
}

export function serializeFrameToHtmlCss(doc: CanvasDocument, frame: CanvasFrame, options?: MarkupOptions): HtmlAndCss {
  const attributes = attributesOf({
    'data-frame-id': frame.id,
    'data-frame-name': frame.name,
    style: inlineStyle(frameCssDeclarations(frame)),
  });
  return {
    html: `<div${attributes}>${layersHtml(frame.children, options, false)}</div>`,
    css: cssOf(doc, frame.children),
  };
}

/** A loose page layer on its own, without its place on the page. */
export function serializePageLayerToHtmlCss(
  doc: CanvasDocument,
  layer: LayerNode,
  options?: MarkupOptions,
): HtmlAndCss {
  return { html: serializeLayerToHtml(stripPageRootPosition(layer), options), css: cssOf(doc, [layer]) };
}

export function stripPageRootPosition(layer: LayerNode): LayerNode {
  if (!layer.style) return layer;
  const { x: _x, y: _y, left: _left, top: _top, position, ...style } = layer.style;
  return { ...layer, style: position === 'relative' ? { ...style, position } : style };
}

export function serializeLayerToHtml(layer: LayerNode, options?: MarkupOptions): string {
  return layerHtml(layer, options, false);
}

function cssOf(doc: CanvasDocument, layers: readonly LayerNode[]): string {
  return [serializeTokensToCss(doc), serializePseudoCssForLayers(layers)].filter(Boolean).join('\n');
}

function layersHtml(layers: readonly LayerNode[], options: MarkupOptions | undefined, inParagraph: boolean): string {
  let html = '';
  for (const layer of layers) html += layerHtml(layer, options, inParagraph);
  return html;
}

function layerHtml(layer: LayerNode, options: MarkupOptions | undefined, inParagraph: boolean): string {
  switch (layer.kind) {
    case 'text':
      return boxHtml(layer, elementName(layer.tag, 'p'), inParagraph, escapeHtml(layer.content));
    case 'shape':
      if (layer.tag === 'br') return `<br${ownAttributes(layer)} />`;
      if (layer.shape === 'line' && layer.tag === 'hr') return `<hr${ownAttributes(layer)} />`;
      return boxHtml(layer, 'div', inParagraph, isDrawnLine(layer) ? lineSvg(layer) : '');
    case 'icon':
      return iconHtml(layer, options?.resolveIconSvg);
    case 'path':
      return pathHtml(layer);
    case 'image':
      return `<img${ownAttributes(layer, { 'data-asset-id': layer.assetId, alt: layer.alt ?? '' })} />`;
    case 'frame': {
      const name = elementName(layer.tag, 'div');
      const children = layersHtml(layer.children, options, inParagraph || name.toLowerCase() === 'p');
      return boxHtml(layer, name, inParagraph, children);
    }
  }
}

/** Elements that end a paragraph instead of standing in it. */
const PARAGRAPH_ENDS =
  /^(?:address|article|aside|blockquote|center|d[dlt]|details|dialog|div|fieldset|fig(?:caption|ure)|footer|h[1-6]|header|hgroup|li|main|menu|nav|[ou]l|p|pre|search|section|summary|table)$/i;

/** In a paragraph such an element is a span that behaves like a block, or its layer would leave its container. */
function boxHtml(layer: LayerNode, name: string, inParagraph: boolean, content: string): string {
  if (!inParagraph || !PARAGRAPH_ENDS.test(name)) return `<${name}${ownAttributes(layer)}>${content}</${name}>`;
  const declarations = layerCssDeclarations(layer);
  if (!declarations.some(([property]) => property === 'display')) declarations.push(['display', 'block']);
  return `<span${ownAttributes(layer, {}, declarations)}>${content}</span>`;
}

const LINE_STYLE = 'display: block; width: 100%; height: 100%; overflow: visible';

function lineSvg(layer: ShapeLayerNode): string {
  const { stroke, strokeWidth, ...ends } = resolveLineRenderProps(layer);
  const line = attributesOf({
    ...ends,
    stroke: isSafeCssValue(stroke) ? stroke : undefined,
    'stroke-width': strokeWidth,
    'stroke-linecap': 'round',
    'vector-effect': 'non-scaling-stroke',
  });
  return `<svg viewBox="0 0 100 100" preserveAspectRatio="none" style="${LINE_STYLE}"><line${line} /></svg>`;
}

function iconHtml(layer: IconLayerNode, resolveIconSvg: ResolveIconSvg | undefined): string {
  const { catalog, iconName, strokeWidth, color, visible } = layer;
  const size = parsePx(layer.size) ?? DEFAULT_ICON_SIZE;
  const name = `${catalog}:${iconName}`;
  const svg = resolveIconSvg?.(catalog, iconName, size, strokeWidth);
  if (!svg) {
    return `<icon${ownAttributes(layer, { name, size, 'stroke-width': strokeWidth || undefined, color: color || undefined })} />`;
  }
  const style = [
    inlineStyle(layerCssDeclarations(layer)),
    iconBox(size, visible === false ? 'none' : 'inline-flex'),
    color && isSafeDeclaration('color', color) && `color: ${color}`,
  ];
  const attributes = attributesOf({ ...identity(layer), 'data-icon': name, style: style.filter(Boolean).join('; ') });
  return `<span${attributes}>${svg}</span>`;
}

function pathHtml(layer: PathLayerNode): string {
  const { viewBox, fill, stroke, strokeWidth } = layer;
  const paint = (value: string | undefined) => (value !== undefined && isSafeCssValue(value) ? value : undefined);
  let shapes = '';
  for (const { tag, d, attrs } of drawablePrimitives(layer.primitives)) {
    shapes += `<${tag}${attributesOf({ d: d || undefined, ...attrs })} />`;
  }
  const own = {
    viewBox,
    fill: paint(fill),
    stroke: paint(stroke || undefined),
    'stroke-width': paint(strokeWidth || undefined),
  };
  return `<svg${ownAttributes(layer, own)}>${shapes}</svg>`;
}

type Attributes = Readonly<Record<string, string | number | undefined>>;

/** What names the layer, its style, then the attributes of its kind. */
function ownAttributes(
  layer: LayerNode,
  others: Attributes = {},
  declarations: readonly Declaration[] = layerCssDeclarations(layer),
): string {
  return attributesOf({ ...identity(layer), style: inlineStyle(declarations) || undefined, ...others });
}

function identity({ id, name, kind }: LayerNode): Attributes {
  return { 'data-layer-id': id, 'data-layer-name': name, 'data-layer-kind': kind };
}

function attributesOf(attributes: Attributes): string {
  let written = '';
  for (const [name, value] of Object.entries(attributes)) {
    if (value !== undefined) written += ` ${name}="${escapeHtml(String(value))}"`;
  }
  return written;
}
