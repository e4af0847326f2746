import { borderFields } from './border-styles';
import { otherCss } from './other-css';
import { bareStyles, type Fields, filled, type LayerStyles, type PageStyles, type StyleSource } from './style-source';
import type { BareStyle } from './tag-defaults';
import { isNotInherited, typographyFields } from './text-styles';
import { isTransparent, pixels, preferredValue, tokenOr } from './values';

const SIDES = ['top', 'right', 'bottom', 'left'] as const;
const DISPLAYS = /^(?:(?:inline-)?(?:flex|grid|block)|inline)$/;
const OVERFLOWS = /^(?:visible|hidden|clip|auto|scroll)$/;

/**
 * The maps of a layer. A value is written when the author chose it, or when tag and parent
 * alone would give another where the layer is drawn.
 */
export function extractStyles(page: PageStyles, source: StyleSource): LayerStyles {
  const bare = bareStyles(page, source);
  const extraCss: Fields = {};
  const layout = layoutFields(page, source, bare, extraCss);
  const style = styleFields(page, source, bare, extraCss);
  const effects = effectFields(source.style);
  const typography = typographyFields(page, source, extraCss);
  otherCss(page, source, bare, extraCss);
  if (filled(extraCss)) style.extraCss = extraCss;
  return { layout: filled(layout), style: filled(style), effects: filled(effects), typography: filled(typography) };
}

/** Of an element that its parent made a block, the display that it has by itself. */
export function displayOf({ authored }: PageStyles, { style, isRoot }: StyleSource): string {
  const written = isRoot ? authored.text(style, 'display') : '';
  return written === `inline-${style.display}` ? written : style.display;
}

function layoutFields(page: PageStyles, source: StyleSource, bare: readonly BareStyle[], extraCss: Fields): Fields {
  const { authored } = page;
  const { style, element } = source;
  const fields: Fields = {};
  const display = displayOf(page, source);
  const isOwn = !element || authored.has(style, 'display') || bare.some((read) => read('display') !== display);
  if (DISPLAYS.test(display)) {
    if (isOwn) fields.display = display;
  } else if (isOwn && display !== 'none') {
    // A clamped text, for example, has another name when it is read than when it is written.
    extraCss.display = authored.text(style, 'display') || display;
  }
  const unless = (field: string, value: string, ...plain: string[]) => {
    if (value && !plain.includes(value)) fields[field] = value;
  };
  const isFlex = display.endsWith('flex');
  const isGrid = display.endsWith('grid');
  if (isFlex) {
    unless('direction', style.flexDirection, 'row');
    unless('wrap', style.flexWrap, 'nowrap');
  }
  if (isFlex || isGrid) {
    unless('justify', style.justifyContent, 'normal');
    unless('align', style.alignItems, 'normal');
    unless('alignContent', style.alignContent, 'normal');
    unless('justifyItems', style.justifyItems, 'normal', 'legacy');
    const { rowGap, columnGap } = style;
    if (rowGap === columnGap) unless('gap', rowGap, 'normal', '0px');
    else {
      unless('rowGap', rowGap, 'normal', '0px');
      unless('columnGap', columnGap, 'normal', '0px');
    }
  } else if (authored.has(style, 'column-gap')) {
    extraCss['column-gap'] = style.columnGap;
  }
  if (isGrid) {
    unless('gridColumns', preferredValue(authored, style, 'grid-template-columns', element), 'none');
    unless('gridRows', preferredValue(authored, style, 'grid-template-rows', element), 'none');
    unless('gridAutoFlow', style.gridAutoFlow, 'row');
    unless('gridAutoColumns', style.gridAutoColumns, 'auto');
    unless('gridAutoRows', style.gridAutoRows, 'auto');
  }
  const padding = fourSides(page, source, bare, 'padding');
  if (padding) fields.padding = padding;
  return fields;
}

/** Padding or margin in as few values as say it, or nothing when the tag alone gives the same. */
function fourSides(
  { authored }: PageStyles,
  { style }: StyleSource,
  bare: readonly BareStyle[],
  box: 'padding' | 'margin',
): string | undefined {
  const names = SIDES.map((side) => `${box}-${side}`);
  const differs = names.some((name) => {
    const value = style.getPropertyValue(name);
    // Where the tag has a value, it may depend on what is around it, as with a list in a list.
    return bare.some((read) => read(name) !== value || (value !== '0px' && authored.has(style, name)));
  });
  if (!differs) return undefined;
  const [top = '', right = '', bottom = '', left = ''] = names.map((name) =>
    box === 'margin' && authored.text(style, name) === 'auto' ? 'auto' : style.getPropertyValue(name),
  );
  if (right !== left) return `${top} ${right} ${bottom} ${left}`;
  if (top !== bottom) return `${top} ${right} ${bottom}`;
  return top === right ? top : `${top} ${right}`;
}

const SIZES = [
  ['width', 'width'],
  ['height', 'height'],
  ['min-width', 'minWidth'],
  ['min-height', 'minHeight'],
  ['max-width', 'maxWidth'],
  ['max-height', 'maxHeight'],
] as const;

function styleFields(page: PageStyles, source: StyleSource, bare: readonly BareStyle[], extraCss: Fields): Fields {
  const { authored } = page;
  const { style, element, isEmpty } = source;
  const fields: Fields = {};
  const ofTag = (property: string, value: string) => bare.every((read) => read(property) === value);

  for (const [property, field] of SIZES) {
    const isAuthored = authored.has(style, property);
    const value = isAuthored ? preferredValue(authored, style, property, element) : style.getPropertyValue(property);
    if (
      isAuthored ? !/^(?:|auto|none)$/.test(value) : isEmpty && /^(?:width|height)$/.test(property) && pixels(value) > 0
    ) {
      fields[field] = value;
    }
  }
  if (style.boxSizing !== 'border-box') fields.boxSizing = style.boxSizing;
  placeFields(page, source, fields);

  if (style.zIndex !== 'auto') fields.zIndex = Number(style.zIndex);
  const { backgroundColor } = style;
  if (isTransparent(backgroundColor)) {
    if (!ofTag('background-color', backgroundColor)) fields.fill = 'transparent';
  } else if (!ofTag('background-color', backgroundColor)) fields.fill = tokenOr(authored, style, 'background-color');
  if (style.backgroundImage !== 'none') backgroundFields(style, fields, extraCss);
  Object.assign(fields, borderFields(page, source, bare, extraCss));
  if (/[1-9]/.test(style.borderRadius)) fields.radius = style.borderRadius;
  else if (!ofTag('border-radius', style.borderRadius)) fields.radius = '0px';
  if (style.opacity !== '1') fields.opacity = Number(style.opacity);

  const { overflowX, overflowY } = style;
  if (overflowX === overflowY && OVERFLOWS.test(overflowX)) {
    if (!ofTag('overflow-x', overflowX) || !ofTag('overflow-y', overflowY)) fields.overflow = overflowX;
  } else {
    if (!ofTag('overflow-x', overflowX)) fields.overflowX = overflowX;
    if (!ofTag('overflow-y', overflowY)) fields.overflowY = overflowY;
  }
  if (style.textOverflow !== 'clip') fields.textOverflow = style.textOverflow;
  const margin = fourSides(page, source, bare, 'margin');
  if (margin) fields.margin = margin;
  itemFields(page, source, fields);

  if (style.transform !== 'none') {
    fields.transform = preferredValue(authored, style, 'transform');
    if (authored.has(style, 'transform-origin'))
      fields.transformOrigin = preferredValue(authored, style, 'transform-origin');
  }
  if (style.aspectRatio !== 'auto') fields.aspectRatio = style.aspectRatio;
  if (!ofTag('vertical-align', style.verticalAlign)) fields.verticalAlign = style.verticalAlign;
  if (isNotInherited(page, source, 'word-break')) fields.wordBreak = style.wordBreak;
  if (isNotInherited(page, source, 'overflow-wrap')) fields.overflowWrap = style.overflowWrap;
  return fields;
}

function placeFields({ authored }: PageStyles, { style, element }: StyleSource, fields: Fields): void {
  const { position } = style;
  // Nothing scrolls in a frame, so what would stick stays where it is.
  if (position === 'sticky') fields.position = 'relative';
  if (position !== 'relative' && position !== 'absolute') return;
  fields.position = position;
  for (const side of ['left', 'top', 'right', 'bottom'] as const) {
    if (element && !authored.has(style, side)) continue;
    const value = preferredValue(authored, style, side, element);
    if (!value || value === 'auto') continue;
    const number = /^-?\d*\.?\d+px$/i.test(value) ? Number.parseFloat(value) : value === '0' ? 0 : undefined;
    if (side === 'left' && number !== undefined) fields.x = number;
    else if (side === 'top' && number !== undefined) fields.y = number;
    else fields[side] = value;
  }
}

function backgroundFields(style: CSSStyleDeclaration, fields: Fields, extraCss: Fields): void {
  fields.gradient = style.backgroundImage;
  for (const [property, ...plain] of [
    ['background-size', 'auto', 'auto auto'],
    ['background-position', '0% 0%'],
    ['background-repeat', 'repeat'],
    ['background-clip', 'border-box'],
    ['background-origin', 'padding-box'],
  ] as const) {
    const value = style.getPropertyValue(property);
    // One value for each picture; many plain ones say no more than one.
    if (!value.split(', ').every((part) => (plain as readonly string[]).includes(part))) extraCss[property] = value;
  }
}

/** Its part in the layout of the container around it. */
function itemFields({ authored }: PageStyles, { style, element }: StyleSource, fields: Fields): void {
  const { flexGrow, flexShrink, alignSelf, justifySelf, order } = style;
  const hasBasis = authored.has(style, 'flex-basis');
  const basis = hasBasis ? preferredValue(authored, style, 'flex-basis', element) : 'auto';
  if (hasBasis && authored.has(style, 'flex-grow')) fields.flex = `${flexGrow} ${flexShrink} ${basis}`;
  else {
    if (flexGrow !== '0') fields.flexGrow = flexGrow;
    if (flexShrink !== '1') fields.flexShrink = flexShrink;
    if (basis !== 'auto') fields.flexBasis = basis;
  }
  if (alignSelf !== 'auto') fields.alignSelf = alignSelf;
  if (justifySelf !== 'auto') fields.justifySelf = justifySelf;
  if (order !== '0') fields.order = order;
  for (const [property, field] of [
    ['grid-column', 'gridColumn'],
    ['grid-row', 'gridRow'],
  ] as const) {
    const value = style.getPropertyValue(property);
    if (value !== 'auto') fields[field] = value;
  }
}

function effectFields(style: CSSStyleDeclaration): Fields {
  const fields: Fields = {};
  for (const [field, property, plain] of [
    ['backdropFilter', 'backdrop-filter', 'none'],
    ['clipPath', 'clip-path', 'none'],
    ['maskImage', 'mask-image', 'none'],
    ['filter', 'filter', 'none'],
    ['mixBlendMode', 'mix-blend-mode', 'normal'],
  ] as const) {
    const value = style.getPropertyValue(property);
    if (value && value !== plain) fields[field] = value;
  }
  return fields;
}
