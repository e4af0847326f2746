import { CanvasError } from '../document/canvas-error';
import { frozenCopy } from '../document/fields';
import { findLayerInDoc, type LayerLocation } from '../document/find-layer';
import { makeId } from '../document/ids';
import { getLayerNumericBounds, parsePx, positionLayer } from '../document/layer-box';
import { pageOrder } from '../document/page-items';
import { isPageRoot } from '../document/revise';
import type { Actor, Box, FieldMap, FrameLayerNode, LayerNode, MeasuredBox } from '../document/types';
import { layerCssDeclarations } from '../markup/css-declarations';
import type { Draft, Plan } from './draft';
import { layerName } from './new-layers';

export interface GroupInput {
  readonly ids: readonly string[];
  readonly name?: string;
  /** By layer id; estimates stand in for missing ones. */
  readonly bounds?: Readonly<Record<string, MeasuredBox>>;
}

export function planGroup(draft: Draft, input: GroupInput, actor: Actor): Plan<{ group: LayerNode }> {
  const members = siblings(draft, [...new Set(input.ids)]);
  const [first] = members;
  const onPage = isPageRoot(first);
  const order = onPage ? pageOrder(first.page) : first.list.map((layer) => layer.id);
  const places = new Map(order.map((id, index) => [id, index]));
  const placeOf = ({ layer }: LayerLocation) => places.get(layer.id) ?? 0;
  members.sort((a, b) => placeOf(a) - placeOf(b));

  const measured = ({ layer }: LayerLocation) => measuredBox(input.bounds, layer.id);
  const boxes = members.map((member): MeasuredBox => measured(member) ?? getLayerNumericBounds(member.layer));
  const freelyPlaced = onPage || members.every(({ layer }) => layer.style?.position === 'absolute');
  const area = freelyPlaced ? unionOf(boxes.map((box) => box.seen ?? box)) : undefined;
  // Between layers in flow, a placed one finds its place from the group, which lies where they do.
  const inFlow = members.filter(({ layer }) => layer.style?.position !== 'absolute').map(measured);
  const origin = area ?? (inFlow.every((box) => box !== undefined) ? unionOf(inFlow) : undefined);
  const children = members.map((member, at): LayerNode => {
    const box = boxes[at];
    if (!origin || !box || (!area && member.layer.style?.position !== 'absolute')) return member.layer;
    const layer = box.isLine ? keptLine(member.layer) : member.layer;
    const child = positionLayer(layer, box.x - origin.x, box.y - origin.y, false);
    return measured(member) ? { ...child, style: { ...child.style, ...ownSize(layer, box) } } : child;
  });
  const columns = area || !origin ? undefined : columnsOf(members, boxes);
  const reach = area || !origin ? {} : reachOf(members, boxes);
  const group: LayerNode = frozenCopy({
    id: makeId('lyr'),
    kind: 'frame',
    name: layerName(input.name?.trim() || 'Group', actor, 'Group'),
    tag: 'div',
    style: area
      ? {
          position: onPage ? 'relative' : 'absolute',
          x: area.x,
          y: area.y,
          // Rounded up: a line of text that lacks a hundredth of a pixel breaks.
          width: `${Math.max(1, Math.ceil(area.width))}px`,
          height: `${Math.max(1, Math.ceil(area.height))}px`,
        }
      : { position: 'relative', flex: shareOf(members, boxes), gridColumn: columns && `span ${columns}`, ...reach },
    layout: area ? undefined : columns ? cellsOf(first) : flowOf(first, reach),
    children,
  });

  const fromLast = members.toSorted((a, b) => b.index - a.index);
  for (const { layer } of fromLast) {
    const now = findLayerInDoc(draft.doc, layer.id);
    if (now) draft.removeLayer(now);
  }
  const before = members.length - 1;
  const index = Math.max(...members.map((member) => member.index)) - before;
  const orderIndex = onPage ? Math.max(0, Math.max(...members.map(placeOf)) - before) : undefined;
  draft.addLayer(first, group, index, orderIndex);
  return { changedIds: [group.id, ...members.map(({ layer }) => layer.id)], data: { group } };
}

/** Layers that stand in a row go on standing in one when they get a container of their own. */
function flowOf({ parent, frame }: LayerLocation, { width, height }: FieldMap): FieldMap | undefined {
  const layout = parent ? parent.layer.layout : frame?.layout;
  if (!String(layout?.display).endsWith('flex')) return undefined;
  const { direction, wrap, align, gap, rowGap, columnGap } = layout ?? {};
  const justify = (width ?? height) === undefined ? undefined : 'space-between';
  return { display: 'flex', direction, wrap, justify, align, gap, rowGap, columnGap };
}

/**
 * Layers that share what is left of their row, as the two ends of a header do, need a group that reaches from the
 * first to the last, and one that is pushed along the row as they were.
 */
function reachOf(members: readonly LayerLocation[], boxes: readonly Box[]): FieldMap {
  const [one] = members;
  const layout = (one?.parent ? one.parent.layer : one?.frame)?.layout;
  const isRow = isInRow(layout);
  const size = (box: Box) => (isRow ? box.width : box.height);
  const inFlow = members.flatMap(({ layer, index }, at) => {
    const box = boxes[at];
    return box && layer.style?.position !== 'absolute' ? [{ index, box, margins: marginsOf(layer, isRow) }] : [];
  });
  const [first, last] = [inFlow.at(0), inFlow.at(-1)];
  const isTogether = first && last && last.index - first.index < members.length;
  if (!isTogether || !String(layout?.display).endsWith('flex')) return {};
  const [before, after] = [first.margins[0], last.margins[1]];
  const pixels = (margins: readonly unknown[]) => margins.reduce<number>((sum, one) => sum + (parsePx(one) ?? 0), 0);
  const length = size(unionOf(inFlow.map(({ box }) => box))) + pixels([before, after]);
  const taken = inFlow.reduce((sum, { box, margins }) => sum + size(box) + pixels(margins), 0);
  const isSpread = length > taken + (inFlow.length - 1) * gapOf(layout, isRow) + 1;
  const reach = isSpread ? `${Math.floor(length * 100) / 100}px` : undefined;
  const [start, end] = [before, after].map((margin) => (margin === 'auto' ? margin : undefined));
  return isRow
    ? { width: reach, marginLeft: start, marginRight: end }
    : { height: reach, marginTop: start, marginBottom: end };
}

/** The margins of a layer at its two ends in a row or column, as they are written. */
function marginsOf(layer: LayerNode, isRow: boolean): readonly [start?: string, end?: string] {
  const css = new Map(layerCssDeclarations(layer));
  const [top, right = top, bottom = top, left = right] = css.get('margin')?.split(/\s+(?![^(]*\))/) ?? [];
  return isRow
    ? [css.get('margin-left') ?? left, css.get('margin-right') ?? right]
    : [css.get('margin-top') ?? top, css.get('margin-bottom') ?? bottom];
}

/** How many columns of a grid the layers fill side by side; nothing where they stand otherwise. */
function columnsOf(members: readonly LayerLocation[], boxes: readonly Box[]): number | undefined {
  const [first] = members;
  const layout = first?.parent ? first.parent.layer.layout : first?.frame?.layout;
  const [top] = boxes;
  if (!String(layout?.display).endsWith('grid') || !top) return undefined;
  const inRow = members.filter((_, at) => (boxes[at]?.y ?? 0) < top.y + top.height);
  const spans = inRow.map(({ layer }) => Number(/span\s+(\d+)/.exec(String(layer.style?.gridColumn))?.[1] ?? 1));
  return spans.reduce((sum, span) => sum + span, 0);
}

/** Cells keep the columns of the grid that they stand in. */
function cellsOf({ parent, frame }: LayerLocation): FieldMap {
  const { gap, rowGap, columnGap, align, justifyItems, placeItems } = (parent ? parent.layer : frame)?.layout ?? {};
  return { display: 'grid', gridColumns: 'subgrid', gap, rowGap, columnGap, align, justifyItems, placeItems };
}

/**
 * Layers that grow into the room of their container need a group that takes as much of it as they did: their
 * shares of what is left, and before that the gaps between them and all that they take however little is left.
 */
function shareOf(members: readonly LayerLocation[], boxes: readonly Box[]): string | undefined {
  const inFlow = members.flatMap(({ layer }, at) => {
    const { position, flex, flexGrow, flexBasis = 'auto' } = layer.style ?? {};
    const basis = flex === undefined ? flexBasis : (/^\S+\s+\S+\s+(.+)$/.exec(String(flex))?.[1] ?? 0);
    const share = Number.parseFloat(String(flex ?? flexGrow)) || 0;
    return position === 'absolute' ? [] : [{ layer, box: boxes[at], share, basis }];
  });
  const share = inFlow.reduce((sum, one) => sum + one.share, 0);
  if (share === 0) return undefined;
  if (inFlow.some((one) => one.share > 0 && one.basis === 'auto')) return `${share} 1 auto`;
  const [first] = members;
  const layout = (first?.parent ? first.parent.layer : first?.frame)?.layout;
  const isRow = isInRow(layout);
  let percent = 0;
  let room = (inFlow.length - 1) * gapOf(layout, isRow);
  for (const { layer, box, basis, ...one } of inFlow) {
    const { inside, outside } = edgesOf(layer, isRow);
    const part = one.share > 0 ? Number(/^([\d.]+)%$/.exec(String(basis))?.[1] ?? 0) : 0;
    const size = one.share > 0 ? parsePx(basis) : isRow ? box?.width : box?.height;
    percent += part;
    room += outside + (part > 0 ? 0 : Math.max(inside, size ?? 0));
  }
  const pixels = `${Math.round(room * 100) / 100}px`;
  return `${share} 1 ${percent > 0 ? `calc(${percent}% + ${pixels})` : pixels}`;
}

/** Pixels along a row or column that a layer's padding and border take inside of it, and its margins outside. */
function edgesOf(layer: LayerNode, isRow: boolean): { inside: number; outside: number } {
  const css = new Map(layerCssDeclarations(layer));
  const sides = isRow ? ['left', 'right'] : ['top', 'bottom'];
  const sum = (box: 'padding' | 'margin') => {
    const [top = 0, right = top, bottom = top, left = right] = pixelList(css.get(box));
    const common: Record<string, number> = { top, right, bottom, left };
    return sides.reduce((all, side) => all + (parsePx(css.get(`${box}-${side}`)) ?? common[side] ?? 0), 0);
  };
  const borders = sides.map((side) => Number.parseFloat(css.get(`border-${side}`) ?? css.get('border') ?? '') || 0);
  return { inside: borders.reduce((all, width) => all + width, sum('padding')), outside: sum('margin') };
}

function isInRow({ display, direction = '' }: FieldMap = {}): boolean {
  return String(display).endsWith('flex') && !String(direction).startsWith('column');
}

/** Pixels between the layers of a row, or between those that stand below each other. */
function gapOf({ gap, rowGap, columnGap }: FieldMap = {}, isRow: boolean): number {
  const [betweenRows = 0, betweenColumns = betweenRows] = pixelList(gap);
  return isRow ? (parsePx(columnGap) ?? betweenColumns) : (parsePx(rowGap) ?? betweenRows);
}

function siblings(draft: Draft, ids: readonly string[]): [LayerLocation, ...LayerLocation[]] {
  const [first, ...others] = ids.map((id) => {
    const location = findLayerInDoc(draft.doc, id);
    if (location) return location;
    throw new CanvasError('INVALID_INPUT', 'Only layers (not top-level artboard frames) can be grouped.');
  });
  if (!first) throw new CanvasError('INVALID_INPUT', 'At least one layer is required to group.');
  if (others.some((other) => other.list !== first.list)) {
    throw new CanvasError('INVALID_INPUT', 'All grouped layers must share the same parent container.');
  }
  return [first, ...others];
}

/** A text as wide as its words would break in a group of that width as soon as there are more of them. */
function keptLine(layer: LayerNode): LayerNode {
  const { whiteSpace = 'normal' } = layer.typography ?? {};
  if (layer.style?.width !== undefined || whiteSpace !== 'normal') return layer;
  return { ...layer, typography: { ...layer.typography, whiteSpace: 'nowrap' } };
}

/**
 * The size that a placed layer had by its old container, in pixels. What is as
 * large as its content stays so, as do texts that never wrap.
 */
function ownSize({ kind, style = {}, typography }: LayerNode, { width, height }: Box): FieldMap {
  if (kind === 'icon') return {};
  const isBetween = style.inset !== undefined || (style.right !== undefined && (style.left ?? style.x) !== undefined);
  const keepsLine = kind === 'text' && !isBetween && /^(?:pre|nowrap)$/.test(String(typography?.whiteSpace));
  const hasWidth = parsePx(style.width) !== null || (style.width === undefined && keepsLine);
  const isStretched = style.inset !== undefined || style.bottom !== undefined;
  const hasHeight = parsePx(style.height) !== null || (style.height === undefined && !isStretched);
  return { ...(!hasWidth && { width: `${Math.ceil(width)}px` }), ...(!hasHeight && { height: `${height}px` }) };
}

function measuredBox(bounds: GroupInput['bounds'], id: string): MeasuredBox | undefined {
  const box = bounds && Object.hasOwn(bounds, id) ? bounds[id] : undefined;
  if (!box || ![box.x, box.y, box.width, box.height].every(Number.isFinite)) return undefined;
  return box.width > 0 && box.height > 0 ? box : undefined;
}

function unionOf(boxes: readonly Box[]): Box {
  const x = Math.min(...boxes.map((box) => box.x));
  const y = Math.min(...boxes.map((box) => box.y));
  const right = Math.max(...boxes.map((box) => box.x + box.width));
  const bottom = Math.max(...boxes.map((box) => box.y + box.height));
  return { x, y, width: right - x, height: bottom - y };
}

/** Puts a container's children in its place, where the user saw them. */
export function planUngroup(draft: Draft, layerId: string): Plan<{ childIds: readonly string[] }> {
  const location = findLayerInDoc(draft.doc, layerId);
  const container = location?.layer;
  if (container?.kind !== 'frame' || !location) {
    throw new CanvasError('INVALID_INPUT', 'This layer is not a group.');
  }
  const onPage = isPageRoot(location);
  const orderIndex = pageOrder(location.page).indexOf(layerId);
  const children =
    onPage || container.style?.position === 'absolute' ? placedChildren(container, onPage) : container.children;
  draft.removeLayer(location);
  children.forEach((child, at) => {
    draft.addLayer(location, frozenCopy(child), location.index + at, onPage ? orderIndex + at : undefined);
  });
  const childIds = children.map((child) => child.id);
  return { changedIds: [layerId, ...childIds], data: { childIds } };
}

/** The children at fixed places in the container's own container. Those in flow stand where its layout puts them, by estimate. */
function placedChildren(container: FrameLayerNode, onPage: boolean): readonly LayerNode[] {
  const origin = getLayerNumericBounds(container);
  const { direction = '', padding, paddingTop, paddingLeft } = container.layout ?? {};
  const isRow = isInRow(container.layout);
  const between = gapOf(container.layout, isRow);
  const [top = 0, right = top, , left = right] = pixelList(padding);
  const next = { x: parsePx(paddingLeft) ?? left, y: parsePx(paddingTop) ?? top };
  const inFlow = container.children.filter((child) => !hasOwnPosition(child));
  const places = new Map<LayerNode, { x: number; y: number }>();
  for (const child of String(direction).endsWith('reverse') ? inFlow.toReversed() : inFlow) {
    places.set(child, { ...next });
    const { width, height } = getLayerNumericBounds(child);
    next[isRow ? 'x' : 'y'] += (isRow ? width : height) + between;
  }
  return container.children.map((child) => {
    const { x, y } = places.get(child) ?? placeInside(child, origin);
    return positionLayer(child, origin.x + x, origin.y + y, onPage);
  });
}

/** Where a placed layer lies in its container; badges and the like keep their distance from its right or bottom side. */
function placeInside(layer: LayerNode, container: Box): { x: number; y: number } {
  const box = getLayerNumericBounds(layer);
  const { x, y, left = x, top = y, right, bottom } = layer.style ?? {};
  const fromRight = left === undefined ? parsePx(right) : null;
  const fromBottom = top === undefined ? parsePx(bottom) : null;
  return {
    x: fromRight === null ? box.x : container.width - fromRight - box.width,
    y: fromBottom === null ? box.y : container.height - fromBottom - box.height,
  };
}

function hasOwnPosition({ style = {} }: LayerNode): boolean {
  return (
    style.position === 'absolute' || [style.x, style.y, style.left, style.top].some((side) => parsePx(side) !== null)
  );
}

/** The numbers of a value such as "8px 16px", up to the first that isn't in pixels. */
function pixelList(value: unknown): number[] {
  const list: number[] = [];
  for (const part of typeof value === 'string' ? value.trim().split(/\s+/) : [value]) {
    const pixels = parsePx(part);
    if (pixels === null) break;
    list.push(pixels);
  }
  return list;
}
