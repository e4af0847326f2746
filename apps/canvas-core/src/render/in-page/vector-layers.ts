import type { LayerNode, PathPrimitive } from '../../document/types';
import { type DrawingAttribute, GEOMETRY_ATTRIBUTES, SVG_PRIMITIVE_TAGS } from '../../markup/svg-shapes';
import { extractStyles } from './box-styles';
import { paintToken } from './drawn-colors';
import { warnOfLeftOut } from './left-out';
import { drawMarkers } from './line-markers';
import type { ReadStyle } from './read-style';
import type { PageStyles, StyleSource } from './style-source';
import { DEFINITIONS } from './used-shapes';
import { pixels } from './values';

/** A drawing as one layer. Its shapes keep the colours and places that groups and rules gave them. */
export function extractSvgNode(
  page: PageStyles,
  svg: SVGSVGElement,
  source: Pick<StyleSource, 'read' | 'parent' | 'isRoot'>,
  common: { readonly id: string; readonly sectionId: string },
): LayerNode {
  const { typography: _none, ...styles } = extractStyles(page, {
    ...source,
    element: svg,
    tags: ['svg'],
    needsSize: false,
  });
  const { read } = source;
  const box: Record<string, unknown> = { ...styles.style };
  for (const side of ['width', 'height'] as const) {
    const given = svg.getAttribute(side)?.trim();
    const value = given ? (/^\d+(?:\.\d+)?$/.test(given) ? `${given}px` : given) : read(side);
    if (!box[side] && value !== 'auto') box[side] = value;
  }
  const { viewBox, toLayer } = gridOf(svg, read);
  warnOfLeftOut(svg, page.warn);
  for (const shape of drawnShapes(svg)) drawMarkers(shape, page.warn);
  const own = (name: string) => svg.getAttribute(name) || undefined;
  const title = svg.querySelector('title')?.textContent?.trim() || undefined;
  return {
    ...common,
    name: own('data-layer-name') ?? own('aria-label') ?? title ?? own('id') ?? 'Vector',
    kind: 'path',
    tag: 'svg',
    viewBox,
    fill: own('fill'),
    stroke: own('stroke'),
    strokeWidth: own('stroke-width'),
    primitives: drawnShapes(svg).map((shape) => primitiveOf(page, shape, svg, toLayer)),
    ...(read('display') === 'none' && { visible: false }),
    ...styles,
    style: box,
  };
}

/** Whether a drawing only holds what others show, and takes no room. */
export function isLibrary(svg: Element): boolean {
  if (!(svg instanceof SVGSVGElement)) return false;
  const { width, height } = svg.getBoundingClientRect();
  const shapes = [...svg.querySelectorAll(SVG_PRIMITIVE_TAGS.join(','))];
  return width * height === 0 && shapes.length > 0 && shapes.every((shape) => shape.closest(DEFINITIONS));
}

function drawnShapes(svg: SVGSVGElement): SVGGraphicsElement[] {
  return [...svg.querySelectorAll<SVGGraphicsElement>(SVG_PRIMITIVE_TAGS.join(','))].filter(
    (shape) => !shape.closest(DEFINITIONS) && shape.checkVisibility({ visibilityProperty: true }),
  );
}

/** The layer's own grid, and how places on the screen come onto it. */
function gridOf(svg: SVGSVGElement, read: ReadStyle): { viewBox: string; toLayer?: DOMMatrix } {
  const given = svg.getAttribute('viewBox')?.trim();
  const isStretched = /^\s*(?:x|none)/.test(svg.getAttribute('preserveAspectRatio') ?? '') && !isCentred(svg);
  if (given && !isStretched) return { viewBox: given, toLayer: svg.getScreenCTM()?.inverse() };
  const size = (value: string, drawn: number) => pixels(value) || drawn || 24;
  const { width, height, left, top } = svg.getBoundingClientRect();
  const [across, down] = [size(read('width'), width), size(read('height'), height)];
  if (!given) {
    const [w, h] = [across, down].map((length) => Math.max(1, Math.round(length)));
    return { viewBox: `0 0 ${w} ${h}`, toLayer: svg.getScreenCTM()?.inverse() };
  }
  // A layer keeps its proportions, so one that is stretched is drawn on the grid of its pixels.
  return { viewBox: `0 0 ${across} ${down}`, toLayer: new DOMMatrix([1, 0, 0, 1, -left, -top]) };
}

function isCentred(svg: SVGSVGElement): boolean {
  return /^\s*xMidYMid(?:\s+meet)?\s*$/.test(svg.getAttribute('preserveAspectRatio') ?? '');
}

function primitiveOf(
  { authored }: PageStyles,
  shape: SVGGraphicsElement,
  svg: SVGSVGElement,
  toLayer: DOMMatrix | undefined,
): PathPrimitive {
  const attrs: Record<string, string> = {};
  for (const { name, value } of shape.attributes) if (GEOMETRY_ATTRIBUTES.has(name)) attrs[name] = value;
  const style = getComputedStyle(shape);
  const set = (name: DrawingAttribute, value: string, plain?: string) => {
    if (value && value !== plain) attrs[name] = value;
  };
  set('fill', paintToken(authored, shape, 'fill') ?? paintOf(style.fill, svg));
  if (style.stroke !== 'none') {
    set('stroke', paintToken(authored, shape, 'stroke') ?? paintOf(style.stroke, svg));
    set('stroke-width', style.strokeWidth, '1px');
    set('stroke-dasharray', style.strokeDasharray, 'none');
    set('stroke-dashoffset', style.strokeDashoffset, '0px');
    set('stroke-linecap', style.strokeLinecap, 'butt');
    set('stroke-linejoin', style.strokeLinejoin, 'miter');
    set('stroke-miterlimit', style.strokeMiterlimit, '4');
    set('paint-order', style.paintOrder, 'normal');
    set('vector-effect', style.getPropertyValue('vector-effect'), 'none');
  }
  set('fill-rule', style.fillRule, 'nonzero');
  set('opacity', `${opacityWithin(shape, svg)}`, '1');
  set('fill-opacity', style.fillOpacity, '1');
  set('stroke-opacity', style.strokeOpacity, '1');
  const matrix = shape.getScreenCTM();
  if (toLayer && matrix) set('transform', matrixText(toLayer.multiply(matrix)));
  const d = shape.getAttribute('d');
  const tag = shape.localName as PathPrimitive['tag'];
  return d === null ? { tag, attrs } : { tag, d, attrs };
}

/** A group's opacity is nowhere in the styles of what it holds. */
function opacityWithin(shape: Element, svg: Element): number {
  let opacity = 1;
  for (let element: Element | null = shape; element && element !== svg; element = element.parentElement) {
    opacity *= Number(getComputedStyle(element).opacity);
  }
  return Number(opacity.toFixed(4));
}

function matrixText({ a, b, c, d, e, f }: DOMMatrix): string {
  const isPlain =
    [a - 1, b, c, d - 1].every((part) => Math.abs(part) < 0.0001) && Math.abs(e) < 0.001 && Math.abs(f) < 0.001;
  return isPlain ? '' : `matrix(${[a, b, c, d, e, f].map((part) => Number(part.toFixed(4))).join(' ')})`;
}

/** A colour as it is; a gradient, which a layer can't hold, as the colour that it has on average. */
function paintOf(paint: string, svg: SVGSVGElement): string {
  const id = /^url\(["']?[^#"')]*#([^"')]+)["']?\)/.exec(paint)?.[1];
  if (id === undefined) return paint;
  const root = svg.getRootNode() as Document;
  const stops = stopsOf(root, root.getElementById(id));
  if (stops.length === 0) return paint.replace(/^url\([^)]*\)\s*/, '') || 'none';
  const mean = [0, 0, 0, 0];
  for (const stop of stops) {
    const { stopColor, stopOpacity } = getComputedStyle(stop);
    const [r = 0, g = 0, b = 0, alpha = 1] = (stopColor.match(/[\d.]+/g) ?? []).map(Number);
    const weight = alpha * Number(stopOpacity);
    for (const [index, part] of [r * weight, g * weight, b * weight, weight].entries())
      mean[index] = (mean[index] ?? 0) + part;
  }
  const [r = 0, g = 0, b = 0, weight = 0] = mean;
  if (weight === 0) return 'none';
  const rounded = [r, g, b].map((part) => Math.round(part / weight)).join(', ');
  return `rgba(${rounded}, ${Number((weight / stops.length).toFixed(3))})`;
}

/** The stops of a gradient, or of the one that it refers to. */
function stopsOf(root: Document, gradient: Element | null, depth = 0): Element[] {
  const stops = [...(gradient?.querySelectorAll('stop') ?? [])];
  const other = gradient?.getAttribute('href') ?? gradient?.getAttribute('xlink:href');
  return stops.length > 0 || !other?.startsWith('#') || depth > 5
    ? stops
    : stopsOf(root, root.getElementById(other.slice(1)), depth + 1);
}
