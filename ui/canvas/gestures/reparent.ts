import type { LayerNode, LayerPatch, Reorder } from '@varnok/canvas-core/interface';
import { hasGround, isOnlyMoved, lineOf, type MeasuredLayer } from '../stage/measured-box';
import type { Point } from '../stage/viewport';
import { isInFlow } from '../state/tree-queries';
import { inheritedLook, stylesOf, type Values } from './inherited-look';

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
  const { extraCss, ...look } = inheritedLook(measured, container);
  return {
    layerId: measured.layer.id,
    ...(reorder && { reorder }),
    setStyle: {
      ...OLD_PLACE,
      position: position && container ? 'absolute' : null,
      x: position?.x ?? null,
      y: position?.y ?? null,
      ...(position
        ? { ...NO_MARGINS, ...drawnSize(measured) }
        : { ...keptWidth(measured, container), ...sizeOfEmpty(measured, container), ...shareIn(measured, container) }),
      ...(extraCss && { extraCss }),
      // It placed the layer in its old container.
      ...(isOnlyMoved(measured.layer) && { transform: null }),
    },
    ...look,
  };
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
