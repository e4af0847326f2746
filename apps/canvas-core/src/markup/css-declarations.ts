import { isRecord, textOf } from '../document/fields';
import { parsePx } from '../document/layer-box';
import type { CanvasFrame, FieldMap, LayerNode, ShapeLayerNode } from '../document/types';
import { isSafeDeclaration } from './safe-markup';

/** A CSS property and its value. Of several with one property the last wins. */
export type Declaration = readonly [property: string, value: string];
/** A field of a map and its CSS property. */
type Field = readonly [field: string, property: string];

// Each list is in the order in which the declarations are written.

const LAYOUT: readonly Field[] = [
  ['display', 'display'],
  ['direction', 'flex-direction'],
  ['justify', 'justify-content'],
  ['align', 'align-items'],
  ['alignContent', 'align-content'],
  ['justifyItems', 'justify-items'],
  ['placeItems', 'place-items'],
  ['placeContent', 'place-content'],
  ['wrap', 'flex-wrap'],
  ['gap', 'gap'],
  ['rowGap', 'row-gap'],
  ['columnGap', 'column-gap'],
  ['padding', 'padding'],
  ['paddingTop', 'padding-top'],
  ['paddingRight', 'padding-right'],
  ['paddingBottom', 'padding-bottom'],
  ['paddingLeft', 'padding-left'],
  ['gridColumns', 'grid-template-columns'],
  ['gridRows', 'grid-template-rows'],
  ['gridAutoFlow', 'grid-auto-flow'],
  ['gridAutoColumns', 'grid-auto-columns'],
  ['gridAutoRows', 'grid-auto-rows'],
];

const SIZE: readonly Field[] = [
  ['width', 'width'],
  ['height', 'height'],
  ['minWidth', 'min-width'],
  ['minHeight', 'min-height'],
  ['maxWidth', 'max-width'],
  ['maxHeight', 'max-height'],
  ['position', 'position'],
  ['inset', 'inset'],
];

/** Whether a background is drawn as a picture; as a colour it would be passed over. */
export function isPicture(background: string): boolean {
  return /gradient\(|url\(/i.test(background);
}

const EDGES: readonly Field[] = [
  ['borderTop', 'border-top'],
  ['borderRight', 'border-right'],
  ['borderBottom', 'border-bottom'],
  ['borderLeft', 'border-left'],
  ['radius', 'border-radius'],
];

const FLOW: readonly Field[] = [
  ['overflow', 'overflow'],
  ['overflowX', 'overflow-x'],
  ['overflowY', 'overflow-y'],
  ['textOverflow', 'text-overflow'],
  ['margin', 'margin'],
  ['marginTop', 'margin-top'],
  ['marginRight', 'margin-right'],
  ['marginBottom', 'margin-bottom'],
  ['marginLeft', 'margin-left'],
  ['flex', 'flex'],
  ['flexGrow', 'flex-grow'],
  ['flexShrink', 'flex-shrink'],
  ['flexBasis', 'flex-basis'],
  ['alignSelf', 'align-self'],
  ['justifySelf', 'justify-self'],
  ['order', 'order'],
  ['gridColumn', 'grid-column'],
  ['gridRow', 'grid-row'],
  ['gridArea', 'grid-area'],
  ['transform', 'transform'],
  ['transformOrigin', 'transform-origin'],
  ['aspectRatio', 'aspect-ratio'],
  ['verticalAlign', 'vertical-align'],
  ['boxSizing', 'box-sizing'],
  ['wordBreak', 'word-break'],
  ['overflowWrap', 'overflow-wrap'],
];

const EFFECTS: readonly Field[] = [
  ['backdropFilter', 'backdrop-filter'],
  ['clipPath', 'clip-path'],
  ['maskImage', 'mask-image'],
  ['filter', 'filter'],
  ['mixBlendMode', 'mix-blend-mode'],
];

const TEXT: readonly Field[] = [
  ['fontStyle', 'font-style'],
  ['lineHeight', 'line-height'],
  ['letterSpacing', 'letter-spacing'],
  ['color', 'color'],
  ['textAlign', 'text-align'],
  ['textTransform', 'text-transform'],
  ['whiteSpace', 'white-space'],
  ['fontVariantNumeric', 'font-variant-numeric'],
];

const DECORATION: readonly Field[] = [['textDecoration', 'text-decoration']];

/** The field of each map that draws a CSS property; all other properties belong into `style.extraCss`. */
export const DRAWING_FIELDS: Readonly<Record<'style' | 'layout' | 'effects' | 'typography', readonly Field[]>> = {
  style: [
    ...SIZE,
    ['left', 'left'],
    ['top', 'top'],
    ['right', 'right'],
    ['bottom', 'bottom'],
    ['zIndex', 'z-index'],
    ['fill', 'background-color'],
    ['gradient', 'background-image'],
    ['shadow', 'box-shadow'],
    ...EDGES,
    ['opacity', 'opacity'],
    ...FLOW,
  ],
  layout: LAYOUT,
  effects: EFFECTS,
  typography: [
    ...DECORATION,
    ['fontFamily', 'font-family'],
    ['fontSize', 'font-size'],
    ['fontWeight', 'font-weight'],
    ...TEXT,
  ],
};

export function layerCssDeclarations(layer: LayerNode): Declaration[] {
  const { layout, effects } = layer;
  let { style = {} } = layer;
  // The two colours are those of the drawn line, not of its box.
  if (layer.kind === 'shape' && isDrawnLine(layer)) style = { ...style, fill: undefined, stroke: undefined };
  const typography = layer.kind === 'text' || layer.kind === 'frame' ? layer.typography : undefined;
  const list = writtenDeclarations({ layout, style, effects, typography });
  if (layer.kind === 'shape' && layer.shape === 'ellipse' && !isSet(style.radius)) list.push(['border-radius', '50%']);
  return finished(list, layer.visible);
}

/** The maps in which a layer keeps how it looks. */
type Look = Pick<LayerNode, 'layout' | 'style' | 'effects' | 'typography'>;

/** All that a look says as CSS, also what not every kind of layer draws. */
export function writtenDeclarations({ layout, style = {}, effects, typography }: Look): Declaration[] {
  return [
    // Before plain CSS, which may set the colour or thickness of an underline alone.
    ...fields(typography, DECORATION),
    ...fields(layout, LAYOUT),
    ...styleDeclarations(style),
    ...fields(effects, EFFECTS),
    ...typographyDeclarations(typography),
  ];
}

export function frameCssDeclarations(frame: CanvasFrame): Declaration[] {
  const { width, height, background, style = {}, visible } = frame;
  const list: Declaration[] = [
    ['width', `${width}px`],
    ['height', `${height}px`],
  ];
  if (!isSet(style.position)) list.push(['position', 'relative']);
  if (isSet(background)) list.push(['background', text(background)]);
  return finished([...list, ...writtenDeclarations(frame)], visible);
}

/** The value of a style attribute, not yet escaped. */
export function inlineStyle(declarations: readonly Declaration[]): string {
  return declarations.map(([property, value]) => `${property}: ${value}`).join('; ');
}

/** A line that is drawn in its box; the tags hr and br draw themselves. */
export function isDrawnLine({ shape, tag }: ShapeLayerNode): boolean {
  return shape === 'line' && tag !== 'hr' && tag !== 'br';
}

/** Border, outline and shadow: a solid inner stroke is drawn as a shadow, which takes no room. */
export function renderStrokeAndShadowDecls(style: FieldMap): Declaration[] {
  const list: Declaration[] = [];
  const shadows: string[] = [];
  const stroke = isRecord(style.stroke) ? style.stroke : {};
  const width = parsePx(stroke.width) ?? 0;
  if (width > 0) {
    const color = text(stroke.color);
    const line = `${width}px ${text(stroke.style) || 'solid'} ${color}`;
    if (stroke.align === 'inside' && (!stroke.style || stroke.style === 'solid')) {
      if (!hasBorder(style)) list.push(['border', '0']);
      shadows.push(`inset 0 0 0 ${width}px ${color}`);
    } else list.push([stroke.align === 'outside' ? 'outline' : 'border', line]);
  }
  // In a list, "none" would take the others with it.
  if (isSet(style.shadow) && (shadows.length === 0 || style.shadow !== 'none')) shadows.push(text(style.shadow));
  if (shadows.length > 0) list.push(['box-shadow', shadows.join(', ')]);
  return list;
}

function hasBorder({ borderTop, borderRight, borderBottom, borderLeft, extraCss }: FieldMap): boolean {
  return [borderTop, borderRight, borderBottom, borderLeft, isRecord(extraCss) && extraCss.border].some(isSet);
}

const LINE_COLOR = '#e4e4e7';

/** The line of a line shape in a box of 100 by 100. */
export function resolveLineRenderProps({ line, style = {} }: ShapeLayerNode): {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
  stroke: string;
  strokeWidth: number;
} {
  const { x1, y1, x2, y2 } = line ?? { x1: 0, y1: 0.5, x2: 1, y2: 0.5 };
  const { color, width } = isRecord(style.stroke) ? style.stroke : {};
  return {
    x1: x1 * 100,
    y1: y1 * 100,
    x2: x2 * 100,
    y2: y2 * 100,
    stroke: text(color) || text(style.fill) || LINE_COLOR,
    strokeWidth: Math.max(1, parsePx(width) ?? 2),
  };
}

function styleDeclarations(style: FieldMap): Declaration[] {
  const list = fields(style, SIZE);
  present(list, 'left', pixels(style.x) ?? pixels(style.left));
  present(list, 'top', pixels(style.y) ?? pixels(style.top));
  present(list, 'right', pixels(style.right));
  present(list, 'bottom', pixels(style.bottom));
  present(list, 'z-index', style.zIndex);
  const fill = isPicture(text(style.fill)) ? 'background-image' : 'background-color';
  list.push(
    ...fields(style, [
      ['fill', fill],
      ['gradient', 'background-image'],
    ]),
  );
  const extraCss = isRecord(style.extraCss) ? style.extraCss : {};
  // It takes the browser's own line from a button, not one that is drawn for it.
  if (extraCss.border === '0') list.push(['border', '0']);
  list.push(...renderStrokeAndShadowDecls(style), ...fields(style, EDGES));
  present(list, 'opacity', style.opacity);
  list.push(...fields(style, FLOW));
  for (const [property, value] of Object.entries(extraCss)) {
    if (property && isSet(value) && !(property === 'border' && value === '0')) list.push([property, text(value)]);
  }
  return list;
}

function typographyDeclarations(typography: FieldMap = {}): Declaration[] {
  const list = fields(typography, [['fontFamily', 'font-family']]);
  present(list, 'font-size', pixels(typography.fontSize));
  present(list, 'font-weight', typography.fontWeight);
  list.push(...fields(typography, TEXT));
  return list;
}

function fields(map: FieldMap | undefined, known: readonly Field[]): Declaration[] {
  const list: Declaration[] = [];
  if (!map) return list;
  for (const [field, property] of known) {
    const value = map[field];
    if (!isSet(value) && !(value === 0 && COUNTS_AS_ZERO.test(property))) continue;
    list.push([property, cssValue(property, value)]);
  }
  return list;
}

export function cssValue(property: string, value: unknown): string {
  return typeof value === 'number' && isLength(property) ? `${value}px` : text(value);
}

/** A number 0 usually stands for nothing set, but these aren't 0 by themselves. */
const COUNTS_AS_ZERO = /^(?:margin|padding|flex-shrink)/;

/** Whether a property takes no number without a unit; agents mean pixels. */
export function isLength(property: string): boolean {
  return LENGTH.test(property);
}

const LENGTH =
  /^(?:left|top|right|bottom|flex-basis|font-size)$|(?<!^line-)(?:width|height|offset|indent|spacing|radius|margin|padding|inset|gap)(?:-\w+)?$/;

function finished(list: Declaration[], visible: boolean | undefined): Declaration[] {
  const safe = list.filter(([property, value]) => isSafeDeclaration(property, value));
  if (visible === false) safe.push(['display', 'none']);
  return safe;
}

function isSet(value: unknown): boolean {
  return (typeof value === 'string' && value !== '') || (typeof value === 'number' && value !== 0);
}

/** For fields that count as soon as they exist, also as 0 or an empty text. */
function present(list: Declaration[], property: string, value: unknown): void {
  const written = textOf(value);
  if (written !== undefined) list.push([property, written]);
}

/** A number of pixels; agents also write such fields as texts with their unit. */
function pixels(value: unknown): string | undefined {
  const number = parsePx(value);
  if (number !== null) return `${number}px`;
  return typeof value === 'string' ? value : undefined;
}

function text(value: unknown): string {
  return textOf(value) ?? '';
}
