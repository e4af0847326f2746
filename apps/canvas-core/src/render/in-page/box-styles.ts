import { borderFields } from './border-styles';
import { otherCss } from './other-css';
import type { ReadStyle } from './read-style';
import { type Fields, filled, type LayerStyles, type PageStyles, type StyleSource } from './style-source';
import { isNotInherited, typographyFields } from './text-styles';
import { isTransparent, pixels, preferredValue, tokenOr } from './values';

const DISPLAYS = /^(?:(?:inline-)?(?:flex|grid|block)|inline)$/;
const OVERFLOWS = /^(?:visible|hidden|clip|auto|scroll)$/;

/**
 * The maps of a layer. A value is written when the author chose it, or when tag and parent
 * alone would give another where the layer is drawn.
 */
export function extractStyles(page: PageStyles, source: StyleSource): LayerStyles {
  const fontSize = source.read('font-size');
  const bare = source.tags.map((tag) => page.defaults.of(tag, fontSize));
  const extraCss: Fields = {};
  const layout = layoutFields(page, source, bare, extraCss);
  const style = styleFields(page, source, bare, extraCss);
  const effects = effectFields(page, source.read);
  const typography = typographyFields(page, source, bare, extraCss);
  otherCss(page, source, bare, extraCss);
  if (filled(extraCss)) style.extraCss = extraCss;
  return { layout: filled(layout), style: filled(style), effects: filled(effects), typography: filled(typography) };
}

/** Writes a value into a field unless it is one that says nothing. */
function unless(fields: Fields, field: string, value: string, ...plain: readonly string[]): void {
  if (value && !plain.includes(value)) fields[field] = value;
}

function layoutFields(page: PageStyles, source: StyleSource, bare: readonly ReadStyle[], extraCss: Fields): Fields {
  const { authored, defaults } = page;
  const { read, element, isRoot } = source;
  const fields: Fields = {};
  const isPlaced = read('position') === 'absolute';
  const isWord = () => !element || defaults.of(element.localName, read('font-size'))('display').startsWith('inline');
  const written = authored.text(read, 'display') || (isPlaced && !isRoot && isWord() ? 'inline-block' : '');
  // A root leaves the column that made it a block, and what is placed still begins in its line, not below.
  const display = (isRoot || isPlaced) && written === `inline-${read('display')}` ? written : read('display');
  const isOwn = !element || authored.has(read, 'display') || bare.some((plain) => plain('display') !== display);
  if (DISPLAYS.test(display)) {
    if (isOwn) fields.display = display;
  } else if (isOwn && display !== 'none') {
    // A clamped text, for example, has another name when it is read than when it is written.
    extraCss.display = written || display;
  }
  const isGrid = display.endsWith('grid');
  if (display.endsWith('flex')) {
    unless(fields, 'direction', read('flex-direction'), 'row');
    unless(fields, 'wrap', read('flex-wrap'), 'nowrap');
  }
  if (isGrid || display.endsWith('flex')) {
    unless(fields, 'justify', read('justify-content'), 'normal');
    unless(fields, 'align', read('align-items'), 'normal');
    unless(fields, 'alignContent', read('align-content'), 'normal');
    unless(fields, 'justifyItems', read('justify-items'), 'normal', 'legacy');
    const [row = '', column = ''] = ['row-gap', 'column-gap'].map((name) => tokenOr(authored, read, name));
    if (row === column) unless(fields, 'gap', row, 'normal', '0px');
    else {
      unless(fields, 'rowGap', row, 'normal', '0px');
      unless(fields, 'columnGap', column, 'normal', '0px');
    }
  } else if (authored.has(read, 'column-gap')) {
    extraCss['column-gap'] = read('column-gap');
  }
  if (isGrid) {
    for (const [field, property] of TRACKS) {
      // Read back, tracks that nobody wrote have the size that they happen to have now.
      if (authored.has(read, property))
        unless(fields, field, preferredValue(authored, read, property, element), 'none');
    }
    unless(fields, 'gridAutoFlow', read('grid-auto-flow'), 'row');
    unless(fields, 'gridAutoColumns', read('grid-auto-columns'), 'auto');
    unless(fields, 'gridAutoRows', read('grid-auto-rows'), 'auto');
  }
  if (differsFromTag(page, source, bare, 'padding')) fields.padding = sidesOf(page, source, 'padding');
  return fields;
}

/** Where the tag has a padding or margin, it may depend on what is around it, as with a list in a list. */
function differsFromTag(
  { authored }: PageStyles,
  { read }: StyleSource,
  bare: readonly ReadStyle[],
  box: 'padding' | 'margin',
): boolean {
  const value = read(box);
  if (bare.some((plain) => plain(box) !== value)) return true;
  // It may have no room to take yet.
  if (box === 'margin' && SIDES.some((side) => authored.text(read, `margin-${side}`) === 'auto')) return true;
  return value !== '0px' && SIDES.some((side) => authored.has(read, `${box}-${side}`));
}

const SIDES = ['top', 'right', 'bottom', 'left'] as const;

const TRACKS = [
  ['gridColumns', 'grid-template-columns'],
  ['gridRows', 'grid-template-rows'],
] as const;

const SIZES = [
  ['width', 'width'],
  ['height', 'height'],
  ['min-width', 'minWidth'],
  ['min-height', 'minHeight'],
  ['max-width', 'maxWidth'],
  ['max-height', 'maxHeight'],
] as const;

function styleFields(page: PageStyles, source: StyleSource, bare: readonly ReadStyle[], extraCss: Fields): Fields {
  const { authored } = page;
  const { read, element, needsSize } = source;
  const fields: Fields = {};
  const isOfTag = (property: string) => bare.every((plain) => plain(property) === read(property));

  for (const [property, field] of SIZES) {
    const written = authored.has(read, property) ? preferredValue(authored, read, property, element) : 'auto';
    if (written !== 'auto') unless(fields, field, written, 'none');
    else if (needsSize && field === property && pixels(read(property)) > 0) fields[field] = read(property);
  }
  unless(fields, 'boxSizing', read('box-sizing'), 'border-box');
  placeFields(page, source, fields);
  if (read('position') === 'static' && !isOfTag('position')) fields.position = 'static';
  if (read('z-index') !== 'auto') fields.zIndex = Number(read('z-index'));

  if (!isOfTag('background-color')) {
    fields.fill = isTransparent(read('background-color')) ? 'transparent' : tokenOr(authored, read, 'background-color');
  }
  if (read('background-image') !== 'none') backgroundFields(page, read, fields, extraCss);
  Object.assign(fields, borderFields(page, source, bare, extraCss));
  if (!isOfTag('border-radius') || /[1-9]/.test(read('border-radius'))) {
    fields.radius = together(read, 'border-radius', CORNERS, (name) => tokenOr(authored, read, name));
  }
  if (read('opacity') !== '1') fields.opacity = Number(read('opacity'));

  if (!isOfTag('overflow')) {
    const [across, down] = [read('overflow-x'), read('overflow-y')];
    if (across === down && OVERFLOWS.test(across)) fields.overflow = across;
    else Object.assign(fields, { overflowX: across, overflowY: down });
  }
  unless(fields, 'textOverflow', read('text-overflow'), 'clip');
  if (differsFromTag(page, source, bare, 'margin')) fields.margin = sidesOf(page, source, 'margin');
  itemFields(page, source, fields);

  if (read('transform') !== 'none') {
    fields.transform = preferredValue(authored, read, 'transform');
    if (authored.has(read, 'transform-origin')) {
      fields.transformOrigin = preferredValue(authored, read, 'transform-origin');
    }
  }
  unless(fields, 'aspectRatio', read('aspect-ratio'), 'auto');
  // A bare cell stands on the line, one in a table in the middle.
  if (!isOfTag('vertical-align') || authored.has(read, 'vertical-align')) fields.verticalAlign = read('vertical-align');
  if (isNotInherited(page, source, 'word-break')) fields.wordBreak = read('word-break');
  if (isNotInherited(page, source, 'overflow-wrap')) fields.overflowWrap = read('overflow-wrap');
  return fields;
}

/** Margins that take the room that is left go on doing so, and shares of a width stay shares. */
function sidesOf({ authored }: PageStyles, { read, isRoot }: StyleSource, box: 'padding' | 'margin'): string {
  const names = SIDES.map((side) => `${box}-${side}`);
  return together(read, box, names, (name) => {
    const text = authored.text(read, name);
    return text === 'auto' || (!isRoot && /^[\d.]+%$/.test(text)) ? text : tokenOr(authored, read, name);
  });
}

/** The value of a shorthand whose parts may say more than the browser tells. */
function together(
  read: ReadStyle,
  shorthand: string,
  names: readonly string[],
  valueOf: (name: string) => string,
): string {
  const values = names.map(valueOf);
  if (names.every((name, at) => values[at] === read(name))) return read(shorthand);
  const [first, second] = values;
  if (values[2] !== first || values[3] !== second) return values.join(' ');
  return first === second ? `${first}` : `${first} ${second}`;
}

const CORNERS = ['top-left', 'top-right', 'bottom-right', 'bottom-left'].map((corner) => `border-${corner}-radius`);

function placeFields({ authored }: PageStyles, { read, element }: StyleSource, fields: Fields): void {
  const position = read('position');
  // Nothing scrolls in a frame, so what would stick stays where it is.
  if (position === 'sticky') fields.position = 'relative';
  if (position !== 'relative' && position !== 'absolute') return;
  fields.position = position;
  for (const side of ['left', 'top', 'right', 'bottom'] as const) {
    if (!authored.has(read, side)) continue;
    const value = preferredValue(authored, read, side, element);
    if (!value || value === 'auto') continue;
    const number = /^-?\d*\.?\d+px$/i.test(value) ? Number.parseFloat(value) : value === '0' ? 0 : undefined;
    if (side === 'left' && number !== undefined) fields.x = number;
    else if (side === 'top' && number !== undefined) fields.y = number;
    else fields[side] = value;
  }
}

function backgroundFields({ authored }: PageStyles, read: ReadStyle, fields: Fields, extraCss: Fields): void {
  fields.gradient = tokenOr(authored, read, 'background-image');
  for (const [property, ...plain] of [
    ['background-size', 'auto', 'auto auto'],
    ['background-position', '0% 0%'],
    ['background-repeat', 'repeat'],
    ['background-clip', 'border-box'],
    ['background-origin', 'padding-box'],
  ]) {
    const value = read(property ?? '');
    // One value for each picture; many plain ones say no more than one.
    if (property && !value.split(', ').every((part) => plain.includes(part))) extraCss[property] = value;
  }
}

/** Its part in the layout of the container around it. */
function itemFields({ authored }: PageStyles, { read, element }: StyleSource, fields: Fields): void {
  if (read('flex') !== '0 1 auto') {
    const [grow, shrink] = [read('flex-grow'), read('flex-shrink')];
    const basis = authored.has(read, 'flex-basis') ? preferredValue(authored, read, 'flex-basis', element) : 'auto';
    if (authored.has(read, 'flex-basis') && authored.has(read, 'flex-grow')) fields.flex = `${grow} ${shrink} ${basis}`;
    else {
      unless(fields, 'flexGrow', grow, '0');
      unless(fields, 'flexShrink', shrink, '1');
      unless(fields, 'flexBasis', basis, 'auto');
    }
  }
  unless(fields, 'alignSelf', read('align-self'), 'auto');
  unless(fields, 'justifySelf', read('justify-self'), 'auto');
  unless(fields, 'order', read('order'), '0');
  if (read('grid-area') !== 'auto') {
    unless(fields, 'gridColumn', read('grid-column'), 'auto');
    unless(fields, 'gridRow', read('grid-row'), 'auto');
  }
}

function effectFields({ authored }: PageStyles, read: ReadStyle): Fields {
  const fields: Fields = {};
  unless(fields, 'backdropFilter', read('backdrop-filter'), 'none');
  unless(fields, 'clipPath', read('clip-path'), 'none');
  unless(fields, 'maskImage', read('mask-image'), 'none');
  unless(fields, 'filter', tokenOr(authored, read, 'filter'), 'none');
  unless(fields, 'mixBlendMode', read('mix-blend-mode'), 'normal');
  return fields;
}
