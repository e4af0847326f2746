import type { LayerNode, LayerPatch, Reorder } from '@varnok/canvas-core/interface';
import { type ComputedStyles, hasGround, isOnlyMoved, lineOf, type MeasuredLayer } from '../stage/measured-box';
import type { Point } from '../stage/viewport';
import { isInFlow } from '../state/tree-queries';

type Values = Record<string, string | number>;

/** What a layer looked like by its old surroundings, as properties of its own. */
interface CapturedStyle {
  readonly setTypography?: Values;
  readonly setIcon?: { readonly color: string };
  readonly extraStyle: Record<string, unknown>;
}

/** Other ways of placing a layer would fight with its coordinates. */
export const NO_SIDES = { left: null, top: null, right: null, bottom: null, inset: null };

/** Takes away the sides that hold a layer, which keeps the size that it has between two of them. */
export function withoutSides({ kind, style = {} }: LayerNode, css: CSSStyleDeclaration | undefined) {
  const { inset, x, left = x, right, y, top = y, bottom } = style;
  const isBetween = (start: unknown, end: unknown, size: unknown) =>
    (size === undefined || size === 'auto') && (inset !== undefined || (start !== undefined && end !== undefined));
  return {
    ...NO_SIDES,
    ...(css && kind !== 'icon' && isBetween(left, right, style.width) && { width: css.width }),
    ...(css && kind !== 'icon' && isBetween(top, bottom, style.height) && { height: css.height }),
  };
}

/** Gives a layer other coordinates in its container, where it stays as it is seen. */
export function buildMovePatch(measured: MeasuredLayer, to: Point): LayerPatch {
  const { layer, element, box } = measured;
  if (!isSizedByContainer(layer)) return { layerId: layer.id, setStyle: { ...to, ...NO_SIDES } };
  const setStyle = { ...to, ...withoutSides(layer, getComputedStyle(element)) };
  const patch = { layerId: layer.id, setStyle };
  if (!isBrokenByContainer(layer) || 'width' in setStyle) return patch;
  if (!lineOf(measured).isLine) return { ...patch, setStyle: { ...setStyle, width: `${Math.ceil(box.width)}px` } };
  const room = element instanceof HTMLElement ? element.offsetParent?.clientWidth : undefined;
  const isCut = room !== undefined && to.x + box.width > room;
  return { ...patch, ...(isCut && { setTypography: { whiteSpace: 'nowrap' } }) };
}

/** Whether its size may change with its place. Of few it does, so that thousands can be moved at once without measuring them. */
export function isSizedByContainer(layer: LayerNode): boolean {
  const { right, bottom, inset } = layer.style ?? {};
  return isBrokenByContainer(layer) || [right, bottom, inset].some((side) => side !== undefined);
}

/** A text without a width of its own has as much room as there is up to the container's edge. */
function isBrokenByContainer({ kind, style, typography }: LayerNode): boolean {
  return kind === 'text' && style?.width === undefined && (typography?.whiteSpace ?? 'normal') === 'normal';
}

/** Everything that placed the layer in its old container. */
const OLD_PLACE = {
  ...NO_SIDES,
  ...Object.fromEntries(
    'flex flexGrow flexShrink flexBasis alignSelf justifySelf gridColumn gridRow gridArea order'
      .split(' ')
      .map((field) => [field, null]),
  ),
};
export const NO_MARGINS = { margin: '0', marginLeft: null, marginTop: null, marginRight: null, marginBottom: null };

/** Moves a layer into another container, or to a free place, and keeps the look that it inherited. */
export function buildReparentPatch(
  drawn: MeasuredLayer,
  container: Element | undefined,
  reorder?: Reorder,
  position?: Point,
): LayerPatch {
  const measured = { ...drawn, styles: stylesOf(drawn) };
  const { setTypography, setIcon, extraStyle } = captureInheritedStyle(measured, container, !!position);
  return {
    layerId: measured.layer.id,
    ...(reorder && { reorder }),
    setStyle: {
      ...OLD_PLACE,
      position: position && container ? 'absolute' : null,
      x: position?.x ?? null,
      y: position?.y ?? null,
      ...(position
        ? NO_MARGINS
        : { ...keptWidth(measured, container), ...sizeOfEmpty(measured, container), ...shareIn(measured, container) }),
      ...extraStyle,
    },
    ...(setTypography && { setTypography }),
    ...(setIcon && { setIcon }),
  };
}

/** The layer with its look as it is now, for `buildReparentPatch` to take along when the layer looks different or is gone. */
export function keepStyles(measured: MeasuredLayer): MeasuredLayer {
  const { own, around, tokens } = stylesOf(measured);
  const keep = (now: CSSStyleDeclaration) => {
    const { style } = document.createElement('div');
    for (const name of [...Object.keys(INHERITED), ...READ]) Reflect.set(style, name, Reflect.get(now, name));
    return style;
  };
  const kept = keep(own);
  for (const [name, value] of Object.entries(inheritedVariables(measured, undefined))) {
    kept.setProperty(name, value);
  }
  return { ...measured, styles: { own: kept, around: around && keep(around), tokens } };
}

/** All else that is read of a layer's styles when it joins a flow. To keep every style would take milliseconds for each layer. */
const READ = (
  'position display direction textDecorationLine backgroundColor backgroundImage borderWidth outlineStyle boxShadow ' +
  'flexDirection alignItems justifyItems alignSelf justifySelf flexGrow flexBasis'
).split(' ');

function stylesOf({ element, styles }: MeasuredLayer): ComputedStyles {
  if (styles) return styles;
  const around = element.parentElement;
  const own = getComputedStyle(element);
  return { own, around: around && getComputedStyle(around), tokens: inheritedTokens(element, own) };
}

/** A button that was as wide as its words stays so in a column that would make a bar of it. */
function keptWidth(measured: MeasuredLayer, container: Element | undefined): Values {
  const { layer } = measured;
  if (!container || layer.kind === 'icon' || layer.style?.width !== undefined) return {};
  const { own, around } = stylesOf(measured);
  // On the page itself there is nothing to fill.
  const wasWide = own.position !== 'absolute' && around !== null && isWidened(around, own);
  const target = getComputedStyle(container);
  if (!hasGround(own) || wasWide || !isWidened(target)) return {};
  return target.display.includes('grid') ? { justifySelf: 'start' } : { alignSelf: 'flex-start' };
}

/** Cards that share the room of their row make place for one more like them. */
function shareIn({ layer, element }: MeasuredLayer, container: Element | undefined): Values {
  const target = container && getComputedStyle(container);
  if (!target?.display.includes('flex') || !target.flexDirection.startsWith('row')) return {};
  if (layer.kind !== 'frame' || layer.style?.width !== undefined) return {};
  const others = Array.from(container?.children ?? [])
    .filter((child) => child !== element)
    .map((child) => getComputedStyle(child))
    .filter(({ position }) => position !== 'absolute');
  const [first] = others;
  const isShared = others.every(({ flexGrow, flexBasis }) => {
    return flexGrow === first?.flexGrow && flexBasis === first.flexBasis && flexBasis.startsWith('0');
  });
  if (!first || first.flexGrow === '0' || !isShared) return {};
  return { flexGrow: first.flexGrow, flexShrink: first.flexShrink, flexBasis: first.flexBasis };
}

/** A picture that is only a ground has no size but what its container gives it: in another it would be nothing. */
function sizeOfEmpty({ layer, box }: MeasuredLayer, container: Element | undefined): Values {
  if (!container || hasContent(layer)) return {};
  const { display, flexDirection, alignItems } = getComputedStyle(container);
  const isFilled =
    !display.includes('flex') || (flexDirection.startsWith('column') && /^(?:normal|stretch)$/.test(alignItems));
  const { width, height, aspectRatio } = layer.style ?? {};
  const isLine = layer.kind === 'shape' && layer.shape === 'line';
  return {
    ...(!isFilled && isFluidSize(width) && { width: `${Math.round(box.width)}px` }),
    ...(!isLine && !aspectRatio && isFluidSize(height) && { height: `${Math.round(box.height)}px` }),
  };
}

/** Words and pictures have a size by themselves, and give it to what is around them. */
function hasContent(layer: LayerNode): boolean {
  if (layer.kind !== 'frame') return layer.kind !== 'shape';
  return layer.children.some((child) => isInFlow(child) && hasContent(child));
}

/** Whether a container gives all the width that there is to an item, or to new ones. */
function isWidened(
  { display, flexDirection, alignItems, justifyItems }: CSSStyleDeclaration,
  item?: CSSStyleDeclaration,
): boolean {
  const isFull = (all: string, own = 'auto') => /^(?:normal|stretch)$/.test(own === 'auto' ? all : own);
  if (display.includes('grid')) return isFull(justifyItems, item?.justifySelf);
  if (!display.includes('flex')) return item !== undefined && !item.display.startsWith('inline');
  if (flexDirection.startsWith('column')) return isFull(alignItems, item?.alignSelf);
  return item !== undefined && (item.flexGrow !== '0' || item.flexBasis !== 'auto');
}

/** Text styles that pass from a container to what is in it, with what of the computed value is worth keeping. */
const INHERITED: Readonly<Record<string, (value: string, style: CSSStyleDeclaration) => string | number | undefined>> =
  {
    fontFamily: (value) => value,
    fontSize: (value) => {
      const size = Number.parseFloat(value);
      return size > 0 && Number.isFinite(size) ? Math.round(size * 100) / 100 : undefined;
    },
    fontWeight: (value) => (value.trim() !== '' && Number.isFinite(Number(value)) ? Number(value) : value),
    fontStyle: (value) => (value === 'italic' || value === 'normal' ? value : undefined),
    lineHeight: (value) => (value === 'normal' ? undefined : value),
    letterSpacing: (value) => (value === 'normal' ? undefined : value),
    color: (value) => value,
    textAlign: (value, { direction }) => {
      if (['center', 'justify', 'left', 'right'].includes(value)) return value;
      if (value !== 'start' && value !== 'end') return undefined;
      return (value === 'start') === (direction !== 'rtl') ? 'left' : 'right';
    },
    textTransform: (value) => (value === 'none' ? undefined : value),
    whiteSpace: (value) => (value === 'normal' ? undefined : value),
  };

/** By text style, where the layer or the nearest container that sets it follows a token. */
function inheritedTokens(element: Element, own: CSSStyleDeclaration): Record<string, string> {
  const tokens: Record<string, string> = {};
  const around: HTMLElement[] = [];
  for (let one: Element | null = element; one; one = one.parentElement) around.push(one as HTMLElement);
  for (const field of Object.keys(INHERITED)) {
    const source = around.find(({ style }) => Reflect.get(style, field));
    const written = String(source && Reflect.get(source.style, field));
    const names = Array.from(written.matchAll(/--cv-[\w-]+/g), ([name]) => name);
    if (!source || names.length === 0) continue;
    const isSame = Reflect.get(getComputedStyle(source), field) === Reflect.get(own, field);
    // Shares of a font size would be counted anew.
    const isShare = names.some((name) => /\d(?:em|%)$/.test(own.getPropertyValue(name).trim()));
    if (isSame && !isShare) tokens[field] = written;
  }
  return tokens;
}

function captureInheritedStyle(
  measured: MeasuredLayer,
  container: Element | undefined,
  isFree: boolean,
): CapturedStyle {
  const { layer } = measured;
  const { own: style, tokens } = stylesOf(measured);
  const around = container && getComputedStyle(container);
  const setTypography = layer.kind === 'text' || layer.kind === 'frame' ? inheritedText(measured, around) : {};
  const extraCss = inheritedVariables(measured, around);
  const { color = style.color } = tokens;
  const hasOtherColor = style.color !== around?.color;
  if (layer.kind === 'path' && hasOtherColor) extraCss.color = color;
  const takesColor = layer.kind === 'icon' && (!layer.color || layer.color === 'currentColor') && hasOtherColor;
  const own = layer.style?.extraCss;
  return {
    ...(Object.keys(setTypography).length > 0 && { setTypography }),
    ...(takesColor && { setIcon: { color } }),
    extraStyle: {
      ...(Object.keys(extraCss).length > 0 && { extraCss: { ...(own as object | undefined), ...extraCss } }),
      ...(isFree && drawnSize(measured)),
      // It placed the layer in its old container.
      ...(isOnlyMoved(layer) && { transform: null }),
    },
  };
}

function inheritedText(measured: MeasuredLayer, around: CSSStyleDeclaration | undefined): Values {
  const { own: style, tokens } = stylesOf(measured);
  const taken: Values = {};
  const own = measured.layer.typography ?? {};
  for (const [field, keep] of Object.entries(INHERITED)) {
    const value: unknown = Reflect.get(style, field);
    if (own[field] !== undefined || typeof value !== 'string' || !value) continue;
    if (around && Reflect.get(around, field) === value) continue;
    const kept = tokens[field] ?? keep(value, style);
    if (kept !== undefined) taken[field] = kept;
  }
  // A line under the text is drawn by whoever asked for it, so it can't be compared.
  const { textDecorationLine } = style;
  if (own.textDecoration === undefined && textDecorationLine && textDecorationLine !== 'none') {
    taken.textDecoration = textDecorationLine;
  }
  return taken;
}

/** The variables that the layer and all in it use, where the new place has others. */
function inheritedVariables(measured: MeasuredLayer, around: CSSStyleDeclaration | undefined): Record<string, string> {
  const { layer, element } = measured;
  const { own: style, tokens } = stylesOf(measured);
  const root = element.getRootNode();
  const everywhere = root instanceof ShadowRoot ? getComputedStyle(root.host) : undefined;
  const taken: Record<string, string> = {};
  const own = Object(layer.style?.extraCss) as object;
  const texts = [JSON.stringify([layer, tokens])];
  for (let text = texts.pop(); text !== undefined; text = texts.pop()) {
    for (const [, name = ''] of text.matchAll(/var\(\s*(--[\w\u0080-\uffff-]+)/g)) {
      if (Object.hasOwn(taken, name) || Object.hasOwn(own, name)) continue;
      const value = style.getPropertyValue(name).trim();
      // The document's tokens are known on the page, too, and copies go on following them.
      const there = around ?? (name.startsWith('--cv-') ? everywhere : undefined);
      if (!value || value === there?.getPropertyValue(name).trim() || /[;{}]/.test(value)) continue;
      taken[name] = value;
      texts.push(value);
    }
  }
  return taken;
}

/** A size that came from the old container stays as it is drawn. */
function drawnSize(measured: MeasuredLayer) {
  const { layer, box } = measured;
  const width = Math.max(4, Math.round(box.width));
  const height = Math.max(4, Math.round(box.height));
  const own = layer.style ?? {};
  const extra: Record<string, string | null> = {};
  if (layer.kind === 'text') {
    const { isLine, hasRoom } = lineOf(measured);
    const { textAlign, direction } = getComputedStyle(measured.element);
    const isAtLeft = textAlign === 'left' || (direction === 'ltr' && /^(?:start|justify)$/.test(textAlign));
    // A text of several lines needs its width to break where it did, a centred one to stand where it did.
    if (isFluidSize(own.width) && (!isLine || (hasRoom && !isAtLeft))) extra.width = `${width}px`;
  } else if (layer.kind !== 'icon') {
    if (isFluidSize(own.width)) extra.width = `${width}px`;
    if (isFluidSize(own.height)) extra.height = `${height}px`;
  }
  return extra;
}

/** Whether a size depends on the surroundings. */
export function isFluidSize(value: unknown): boolean {
  const text = String(value ?? '')
    .trim()
    .toLowerCase();
  if (['', 'auto', 'fit-content', 'max-content', 'min-content'].includes(text)) return true;
  return /%|\d[a-z]*(?:vw|vh|em)|(?:calc|clamp|min|max)\(/.test(text);
}
