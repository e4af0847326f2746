import { type Box, getLayerNumericBounds, type LayerLocation, type LayerNode } from '@varnok/canvas-core/interface';
import type { CanvasParts } from '../state/canvas-state';
import type { StageElements } from './stage-elements';
import type { Point } from './viewport';

type Size = Pick<Box, 'width' | 'height'>;

/** A drawn layer with all that lies between its own fields and where one sees it. */
export interface MeasuredLayer {
  readonly layer: LayerNode;
  readonly element: HTMLElement | SVGElement;
  /** What the layer's fields say, or would have to say, for it to be where it is. */
  readonly box: Box;
  /** With padding and border, also where the fields count without them. */
  readonly size: Size;
  /** The layer's transforms as they work about its middle, which they may move. */
  readonly own: DOMMatrix;
  /** What they turn it about, from its middle, in shares of its size. */
  readonly pivot?: Point;
  /** From its container to the world. */
  readonly inside: DOMMatrix;
  /** What is added to its coordinates before it is drawn. */
  readonly margin: Point;
  /** Instead of the browser's, once they are kept. */
  readonly styles?: ComputedStyles;
}

export interface ComputedStyles {
  readonly own: CSSStyleDeclaration;
  /** Of what the layer stands in. Null on the page itself. */
  readonly around: CSSStyleDeclaration | null;
  /** What the layer has from the document's tokens, as it was written: `var(--cv-color-brand)`. */
  readonly tokens: Readonly<Record<string, string>>;
}

const NO_MARGIN: Point = { x: 0, y: 0 };

/**
 * A layer's place and size in its container, before transforms: a centred badge
 * is drawn half its width beside its place, a turned one in a larger box.
 */
export function boxInContainer(canvas: Pick<CanvasParts, 'elements'>, location: LayerLocation): Box {
  return measureLayer(canvas, location)?.box ?? getLayerNumericBounds(location.layer);
}

/** Nothing for what isn't drawn. */
export function measureLayer(
  { elements }: Pick<CanvasParts, 'elements'>,
  { frame, parent, layer }: LayerLocation,
): MeasuredLayer | undefined {
  const element = elements.layerElement(layer.id);
  const seen = element && elements.measure(element);
  if (!element || !seen) return undefined;
  const style = getComputedStyle(element);
  const size = borderBox(style) ?? seen;
  const own = transformOf(style, size);
  const [width, height] = [
    Number.parseFloat(style.width) || size.width,
    Number.parseFloat(style.height) || size.height,
  ];
  const isLoose = !frame && !parent;
  const isFree = style.position === 'absolute';
  const anchor = isFree ? anchorOf(element) : element.parentElement;
  const pivot = pivotOf(style, size);
  const inside = isLoose ? new DOMMatrix() : insideOf(elements, anchor);
  const drawn = { size, own, pivot, inside, margin: NO_MARGIN };
  const place = placeOfMiddle(drawn, middleOf(seen));
  const written = getLayerNumericBounds(layer);
  const margin = isLoose
    ? { x: place.x - written.x, y: place.y - written.y }
    : isFree
      ? keptMargin(element, style)
      : NO_MARGIN;
  const box = { x: place.x - margin.x, y: place.y - margin.y, width, height };
  return { ...drawn, layer, element, box, margin };
}

/** The place that a layer needs in another container, or on the page, for its middle to be seen at a point of the world. */
export function placeInside(
  { elements }: Pick<CanvasParts, 'elements'>,
  { layer, element, size, own }: MeasuredLayer,
  container: Element | undefined,
  middle: Point,
): Point {
  const kept = isOnlyMoved(layer) ? transformOf({ ...transformsOf(element), transform: 'none' }, size) : own;
  const inside = container ? insideOf(elements, container) : new DOMMatrix();
  const { x, y } = placeOfMiddle({ size, own: kept, inside, margin: NO_MARGIN }, middle);
  return { x: Math.round(x), y: Math.round(y) };
}

/** The box that its transforms show it in, in units of its container. */
export function seenInContainer({ box, size, own, margin }: MeasuredLayer): Box {
  const middle = { x: box.x + margin.x + size.width / 2, y: box.y + margin.y + size.height / 2 };
  const halves = [-0.5, 0.5];
  const corners = halves.flatMap((across) =>
    halves.map((down) => own.transformPoint({ x: across * size.width, y: down * size.height })),
  );
  const along = (axis: 'x' | 'y') => {
    const places = corners.map((corner) => tidy(middle[axis] + corner[axis]));
    return { start: Math.min(...places), end: Math.max(...places) };
  };
  const [x, y] = [along('x'), along('y')];
  return { x: x.start, y: y.start, width: x.end - x.start, height: y.end - y.start };
}

/** Whether a text stands on one line, and whether there is room beside its words, as in a centred heading. */
export function lineOf({ layer, element, size }: MeasuredLayer): { isLine: boolean; hasRoom: boolean } {
  if (layer.kind !== 'text') return { isLine: false, hasRoom: false };
  const style = getComputedStyle(element);
  const line = pixels(style.lineHeight) || (pixels(style.fontSize) || 16) * 1.35;
  const { paddingLeft, paddingRight, borderLeftWidth, borderRightWidth } = style;
  const { paddingTop, paddingBottom, borderTopWidth, borderBottomWidth } = style;
  const words = document.createRange();
  words.selectNodeContents(element);
  const scale = element.getBoundingClientRect().width / size.width || 1;
  const width = words.getBoundingClientRect().width / scale;
  return {
    isLine: size.height - sum(paddingTop, paddingBottom, borderTopWidth, borderBottomWidth) <= 1.45 * line,
    hasRoom: size.width - sum(paddingLeft, paddingRight, borderLeftWidth, borderRightWidth) > width + 1,
  };
}

/** Whether one sees the element itself, as of a button or badge, and not only what it says. */
export function hasGround(style: CSSStyleDeclaration): boolean {
  return (
    isFilled(style) || /[1-9]/.test(style.borderWidth) || style.outlineStyle !== 'none' || style.boxShadow !== 'none'
  );
}

export function isFilled({ backgroundColor, backgroundImage }: CSSStyleDeclaration): boolean {
  return !/^rgba\(.*, 0\)$/.test(backgroundColor) || backgroundImage !== 'none';
}

/** Its transform does nothing but place it in the container that it has: "translate(-50%)". */
export function isOnlyMoved({ style }: LayerNode): boolean {
  return /^\s*(?:translate\w*\([^()]*\)\s*)+$/i.test(String(style?.transform ?? ''));
}

export const middleOf = ({ x, y, width, height }: Box): Point => ({ x: x + width / 2, y: y + height / 2 });

/** A way within a container, or along a turned layer, as it is seen in the world. */
export function wayOutside(matrix: DOMMatrix, { x, y }: Point): Point {
  if (isUpright(matrix)) return { x, y };
  const way = matrix.transformPoint({ x, y, w: 0 });
  return { x: way.x, y: way.y };
}

/** Neither turned nor scaled, as most are; thousands may be dragged at once. */
const isUpright = ({ a, b, c, d }: DOMMatrix) => a === 1 && b === 0 && c === 0 && d === 1;

/** The other way round: in the units of a scaled container, along the sides of a turned layer. */
export const wayInside = (matrix: DOMMatrix, way: Point): Point =>
  isUpright(matrix) ? way : wayOutside(matrix.inverse(), way);

/** Without what is left over from measuring at another zoom. */
export const tidy = (value: number) => Math.round(value * 100) / 100;

/** The coordinates with which a layer is seen about a point of the world, also in another size. */
export function placeOfMiddle(
  { size, own, pivot, inside, margin }: Pick<MeasuredLayer, 'size' | 'own' | 'pivot' | 'inside' | 'margin'>,
  middle: Point,
  { width, height }: Size = size,
): Point {
  const { x, y } = inside.inverse().transformPoint(middle);
  // Transforms such as "translate(-50%)" move it by a share of its size.
  const [across, down] = [width / (size.width || 1), height / (size.height || 1)];
  // One turned about a corner also moves its middle.
  const [before, after] = [turnedBy(own, pivot, size), turnedBy(own, pivot, { width, height })];
  return {
    x: tidy(x - (own.e - before.x) * across - after.x - width / 2 - margin.x),
    y: tidy(y - (own.f - before.y) * down - after.y - height / 2 - margin.y),
  };
}

/** How far a layer's middle goes when it is turned about another point. */
function turnedBy(own: DOMMatrix, pivot: Point | undefined, { width, height }: Size): Point {
  if (!pivot) return NO_MARGIN;
  const from = { x: pivot.x * width, y: pivot.y * height };
  const to = wayOutside(own, from);
  return { x: from.x - to.x, y: from.y - to.y };
}

function pivotOf({ transformOrigin }: Transforms, { width, height }: Size): Point {
  const [x = 0, y = 0] = transformOrigin.split(' ').map(pixels);
  return { x: x / (width || 1) - 0.5, y: y / (height || 1) - 0.5 };
}

/** From a container's units, counted from the inner edge of its border, to the world: it may be scaled or turned itself. */
function insideOf(elements: StageElements, container: Element | null): DOMMatrix {
  const seen = container && elements.measure(container);
  if (!container || !seen) return new DOMMatrix();
  let turned = new DOMMatrix();
  for (let around: Element | null = container; around; around = around.parentElement) {
    const { a, b, c, d } = transformOf(getComputedStyle(around), seen);
    turned = new DOMMatrix([a, b, c, d, 0, 0]).multiplySelf(turned);
  }
  const style = getComputedStyle(container);
  const { width, height } = borderBox(style) ?? seen;
  const middle = middleOf(seen);
  return new DOMMatrix()
    .translateSelf(middle.x, middle.y)
    .multiplySelf(turned)
    .scaleSelf(container.currentCSSZoom)
    .translateSelf(pixels(style.borderLeftWidth) - width / 2, pixels(style.borderTopWidth) - height / 2);
}

/** What the coordinates of a freely placed element count from, which needn't be the container that it lies in. */
function anchorOf(element: Element): Element | null {
  let around = element.parentElement;
  while (around?.parentElement) {
    const style = getComputedStyle(around);
    if (style.position !== 'static' || TRANSFORMS.some((name) => style[name] !== 'none')) break;
    around = around.parentElement;
  }
  return around;
}

const TRANSFORMS = ['translate', 'rotate', 'scale', 'transform'] as const;
type Transforms = Pick<CSSStyleDeclaration, (typeof TRANSFORMS)[number] | 'transformOrigin'>;

function transformsOf(element: Element): Transforms {
  const { translate, rotate, scale, transform, transformOrigin } = getComputedStyle(element);
  return { translate, rotate, scale, transform, transformOrigin };
}

function transformOf(style: Transforms, { width, height }: Size): DOMMatrix {
  const { translate, rotate, scale, transform, transformOrigin } = style;
  const matrix = new DOMMatrix();
  if (TRANSFORMS.every((name) => style[name] === 'none')) return matrix;
  const [originX = 0, originY = 0] = transformOrigin.split(' ').map(pixels);
  const [x, y] = [originX - width / 2, originY - height / 2];
  const [across = '0', down = '0'] = translate.split(' ');
  const [wider = 1, higher = wider] = scale === 'none' ? [] : scale.split(' ').map(Number);
  return matrix
    .translateSelf(x + lengthOf(across, width), y + lengthOf(down, height))
    .rotateSelf(pixels(rotate))
    .scaleSelf(wider, higher)
    .multiplySelf(new DOMMatrix(transform))
    .translateSelf(-x, -y);
}

const pixels = (text: string) => Number.parseFloat(text) || 0;
const sum = (...lengths: string[]) => lengths.reduce((all, length) => all + pixels(length), 0);
const lengthOf = (text: string, whole: number) => (text.endsWith('%') ? (pixels(text) / 100) * whole : pixels(text));

/** Nothing for what is part of a line of text: it has no size of its own, and no transform works on it. */
function borderBox(style: CSSStyleDeclaration): Size | undefined {
  const [width, height] = [Number.parseFloat(style.width), Number.parseFloat(style.height)];
  if (!Number.isFinite(width + height)) return undefined;
  if (style.boxSizing === 'border-box') return { width, height };
  const { paddingLeft, paddingRight, borderLeftWidth, borderRightWidth } = style;
  const { paddingTop, paddingBottom, borderTopWidth, borderBottomWidth } = style;
  return {
    width: width + sum(paddingLeft, paddingRight, borderLeftWidth, borderRightWidth),
    height: height + sum(paddingTop, paddingBottom, borderTopWidth, borderBottomWidth),
  };
}

/** A margin adds to the coordinates. One that centres the element between two sides is nothing once it has coordinates. */
function keptMargin(element: Element, { marginLeft, marginTop }: CSSStyleDeclaration): Point {
  const written = element.computedStyleMap();
  const isAuto = (name: string) => String(written.get(name)) === 'auto';
  return { x: isAuto('margin-left') ? 0 : pixels(marginLeft), y: isAuto('margin-top') ? 0 : pixels(marginTop) };
}
