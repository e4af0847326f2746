/*
 * Turns a tree of layers into one HTML string, with the style text that inline styles can't
 * express beside it. The entry functions hand over to layerHtml, which picks the markup by kind;
 * text, shapes and frames go on through boxHtml, and frames come back through layersHtml for their
 * children. On the way down a list of the enclosing element names grows, and it decides whether a
 * layer may keep its own element. Attributes from all branches end in attributesOf, which escapes
 * their values. Nothing is kept between calls.
 */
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
import { type Around, displayOf, fits, isTablePart } from './fitting-elements';
import { DEFAULT_ICON_SIZE, iconBox, type ResolveIconSvg } from './icon-tags';
import { drawablePrimitives, elementName, escapeHtml, isSafeCssValue, isSafeDeclaration } from './safe-markup';

export interface MarkupOptions {
  /** Without it icons stay icon tags, which draw nothing. */
  readonly resolveIconSvg?: ResolveIconSvg;
}

/**
 * The two belong together: the rules in css find their layers by the ids written into html.
 */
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
  // The list starts with the frame's own div, so the children are judged as standing inside one.
  return {
    html: `<div${attributes}>${layersHtml(frame.children, options, ['div'])}</div>`,
    css: cssOf(doc, frame.children),
  };
}

/** A loose page layer on its own, without its place on the page. */
export function serializePageLayerToHtmlCss(
  doc: CanvasDocument,
  layer: LayerNode,
  options?: MarkupOptions,
): HtmlAndCss {
  // The stripped copy keeps its id, so rules made from the original layer still match it.
  return { html: serializeLayerToHtml(stripPageRootPosition(layer), options), css: cssOf(doc, [layer]) };
}

/**
 * Returns a copy and leaves the given layer as it was. A relative position survives, and others
 * such as absolute go; right and bottom stay. Thus position relative, x 5, left 1px and right 2px
 * become right 2px and position relative.
 */
export function stripPageRootPosition(layer: LayerNode): LayerNode {
  if (!layer.style) return layer;
  const { x: _x, y: _y, left: _left, top: _top, position, ...style } = layer.style;
  return { ...layer, style: position === 'relative' ? { ...style, position } : style };
}

export function serializeLayerToHtml(layer: LayerNode, options?: MarkupOptions): string {
  // With an empty list the layer is judged as having no known parent.
  return layerHtml(layer, options, []);
}

function cssOf(doc: CanvasDocument, layers: readonly LayerNode[]): string {
  // Empty parts are dropped first, so a document without tokens or rules gives an empty string and
  // not a lone line end.
  return [serializeTokensToCss(doc), serializePseudoCssForLayers(layers)].filter(Boolean).join('\n');
}

function layersHtml(layers: readonly LayerNode[], options: MarkupOptions | undefined, around: Around): string {
  let html = '';
  for (const layer of layers) html += layerHtml(layer, options, around);
  return html;
}

function layerHtml(layer: LayerNode, options: MarkupOptions | undefined, around: Around): string {
  switch (layer.kind) {
    case 'text':
      // The content is a function because it depends on the element that boxHtml settles on, which
      // isn't known yet here.
      return boxHtml(layer, elementName(layer.tag, 'p'), around, (inside) => textHtml(layer.content, inside));
    case 'shape':
      // Both elements are written without a closing tag and must be caught before shapeElement,
      // which would turn them into a div.
      if (layer.tag === 'br') return `<br${ownAttributes(layer)} />`;
      if (layer.shape === 'line' && layer.tag === 'hr') return `<hr${ownAttributes(layer)} />`;
      return boxHtml(layer, shapeElement(layer, around), around, () => (isDrawnLine(layer) ? lineSvg(layer) : ''));
    case 'icon':
      return iconHtml(layer, options?.resolveIconSvg);
    case 'path':
      return pathHtml(layer);
    case 'image':
      return `<img${ownAttributes(layer, { 'data-asset-id': layer.assetId, alt: layer.alt ?? '' })} />`;
    case 'frame':
      return boxHtml(layer, elementName(layer.tag, 'div'), around, (inside) =>
        layersHtml(layer.children, options, inside),
      );
  }
}

/** A browser passes over the first line end in such an element. */
function textHtml(content: string, inside: Around): string {
  // In a pre, a text of one line end and x is written with two line ends; the browser drops the
  // first and the layer's own remains.
  return (content.startsWith('\n') && inside.at(-1) === 'pre' ? '\n' : '') + escapeHtml(content);
}

/** An empty cell stays one, or the other cells of its row would move up. */
function shapeElement({ tag = '' }: ShapeLayerNode, around: Around): string {
  return isTablePart(tag.toLowerCase(), around) ? tag : 'div';
}

/** Where its own element wouldn't stay, a layer is a span that behaves like it, or the layer would leave its container. */
function boxHtml(layer: LayerNode, name: string, around: Around, content: (inside: Around) => string): string {
  // Comparisons use lower case, while the markup keeps the tag as the layer spells it.
  const written = name.toLowerCase();
  if (fits(layer, written, around)) {
    // Nobody can open it here, so what it holds would never be seen.
    const state = written === 'details' ? { open: '' } : {};
    return `<${name}${ownAttributes(layer, state)}>${content([...around, written])}</${name}>`;
  }
  const declarations = layerCssDeclarations(layer);
  // A display the layer already declares wins. A hidden layer has none there, and adding the
  // element's usual display after it would show the layer again.
  if (!declarations.some(([property]) => property === 'display')) declarations.push(['display', displayOf(written)]);
  return `<span${ownAttributes(layer, {}, declarations)}>${content([...around, 'span'])}</span>`;
}

/**
 * Visible overflow keeps round ends and thick strokes from being cut at the edge of the box.
 */
const LINE_STYLE = 'display: block; width: 100%; height: 100%; overflow: visible';

/**
 * The drawing is a 100 by 100 square stretched to the box, so a line from 0,50 to 100,50 crosses
 * the full width at half height. The non-scaling stroke keeps its thickness despite the
 * stretching.
 */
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
  // A stroke width of 0 or an empty colour becomes undefined, and so no attribute is written.
  const tag = { name, size, 'stroke-width': strokeWidth || undefined, color: color || undefined };
  // Agents write it closed in itself, but a browser would put all that follows into it.
  if (!resolveIconSvg) return `<icon${ownAttributes(layer, tag)} />`;
  const svg = resolveIconSvg(catalog, iconName, size, strokeWidth);
  // Order matters, as later declarations win: the box sets display after the layer's own style, so
  // a hidden icon needs none here as well.
  const style = [
    inlineStyle(layerCssDeclarations(layer)),
    iconBox(size, visible === false ? 'none' : 'inline-flex'),
    color && isSafeDeclaration('color', color) && `color: ${color}`,
  ];
  const box = { style: style.filter(Boolean).join('; ') };
  // Without a drawing it keeps its place, or its neighbours would stand elsewhere than on the stage.
  if (!svg) return `<icon${attributesOf({ ...identity(layer), ...box, ...tag })}></icon>`;
  return `<span${attributesOf({ ...identity(layer), 'data-icon': name, ...box })}>${svg}</span>`;
}

function pathHtml(layer: PathLayerNode): string {
  const { viewBox, fill, stroke, strokeWidth } = layer;
  // An empty text passes as a value, so an empty fill is written as an empty attribute. Stroke and
  // stroke width turn empty into undefined before they get here.
  const paint = (value: string | undefined) => (value !== undefined && isSafeCssValue(value) ? value : undefined);
  let shapes = '';
  for (const { tag, d, attrs } of drawablePrimitives(layer.primitives)) {
    // The attributes are spread last, so a d among them replaces the primitive's own.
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

/**
 * Undefined means that the attribute is left out; an empty text or 0 is still written.
 */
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

/**
 * Names are written unescaped, so they must come from fixed keys or a checked list, as the drawing
 * attributes do.
 */
function attributesOf(attributes: Attributes): string {
  let written = '';
  for (const [name, value] of Object.entries(attributes)) {
    if (value !== undefined) written += ` ${name}="${escapeHtml(String(value))}"`;
  }
  return written;
}
