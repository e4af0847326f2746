import { CanvasError } from '../document/canvas-error';
import { frozenCopy, getNestedField, textOf } from '../document/fields';
import { type FrameLocation, findItemInDoc, isFrameLocation, type LayerLocation } from '../document/find-layer';
import { parsePx } from '../document/layer-box';
import { isPageRoot } from '../document/revise';
import type { Actor, CanvasFrame, IconCatalog, LayerNode, LineGeometry, PathPrimitive } from '../document/types';
import { isPicture } from '../markup/css-declarations';
import { readPrimitives } from '../markup/safe-markup';
import type { Draft, Plan } from './draft';
import { type Change, deletedItem } from './history';
import { followingName, layerName } from './new-layers';
import { destinationOf, isSamePlace, type Reorder, reorderLayer, reorderPageItem } from './reorder';
import { lengthScaler } from './scaled-fields';
import { propertyOf, writtenFields } from './written-fields';

/** New values of fields; null removes a field. */
export type FieldPatch = Readonly<Record<string, unknown>>;

/** One change of a frame or layer, as the editor or an agent sends it. */
export interface LayerPatch {
  /** A top-level frame or a layer anywhere in the document. */
  readonly layerId: string;
  readonly rename?: string;
  readonly visible?: boolean;
  readonly locked?: boolean;
  readonly setStyle?: FieldPatch;
  readonly setLayout?: FieldPatch;
  readonly setEffects?: FieldPatch;
  readonly setTypography?: FieldPatch;
  readonly setText?: string;
  readonly setIcon?: IconPatch;
  readonly setLine?: LineGeometry;
  readonly replacePath?: PathPatch;
  readonly move?: { readonly x?: number; readonly y?: number };
  readonly resize?: { readonly width?: number | string; readonly height?: number | string };
  /** How many times as large a layer becomes with all that is in it, before anything else is set. */
  readonly scale?: number;
  readonly reorder?: Reorder;
  readonly direction?: string;
}
export interface IconPatch {
  readonly size?: number | string;
  readonly color?: string | null;
  readonly strokeWidth?: number | null;
  readonly iconName?: string;
  readonly catalog?: IconCatalog;
}
export interface PathPatch {
  readonly viewBox?: string;
  /** The present ones stay when absent. */
  readonly primitives?: readonly PathPrimitive[];
  readonly stroke?: string;
  readonly strokeWidth?: string;
  readonly fill?: string;
}

/**
 * Plans patches in order, each seeing the ones before it; the first that is invalid fails them all. Only what an
 * agent wants of a layer that somebody deleted before it knew is left out, and said.
 */
export function planEdits(
  draft: Draft,
  patches: readonly LayerPatch[],
  actor: Actor,
  changes: readonly Change[] = [],
): Plan<{ updatedIds: readonly string[] }> {
  const updatedIds: string[] = [];
  const warnings: string[] = [];
  for (const patch of patches) {
    const item = findItemInDoc(draft.doc, patch.layerId);
    if (!item) {
      const deleted = actor === 'agent' ? deletedItem(changes, patch.layerId) : undefined;
      if (!deleted) throw new CanvasError('NOT_FOUND', `Layer "${patch.layerId}" not found.`);
      warnings.push(`"${deleted.name}" (${patch.layerId}) was deleted meanwhile. Its edit is left out.`);
      continue;
    }
    if (isFrameLocation(item)) planFrameEdit(draft, item, patch, actor);
    else planLayerEdit(draft, item, patch, actor);
    updatedIds.push(patch.layerId);
  }
  if (warnings.length > 0 && updatedIds.length === 0) throw new CanvasError('NOT_FOUND', warnings.join(' '));
  return { changedIds: updatedIds, warnings, data: { updatedIds } };
}

/** Sets one field of the patched item, unless it has this value; an absent value removes it. */
type SetField = (field: string, value: unknown) => void;

function fieldSetter(draft: Draft, id: string): SetField {
  // Only within one map a patch tells what was written last.
  const styles = new Set<string>();
  return (path, given) => {
    const item = findItemInDoc(draft.doc, id);
    if (!item) return;
    const isStyle = path.startsWith('style.');
    const together = isStyle ? undefined : styles;
    const written = writtenFields(isFrameLocation(item) ? item.frame : item.layer, path, given, together);
    for (const [field, value] of written) setField(draft, id, field, value);
    if (isStyle) styles.add(path);
  };
}

/** Sets this field and no other, whatever else says the same. */
function setField(draft: Draft, id: string, field: string, value: unknown): void {
  const item = findItemInDoc(draft.doc, id);
  if (!item) return;
  const before = getNestedField(isFrameLocation(item) ? item.frame : item.layer, field);
  if (JSON.stringify(before) === JSON.stringify(value)) return;
  const change = { field, before, after: frozenCopy(value) };
  if (isFrameLocation(item)) draft.add({ kind: 'frame_prop', frameId: id, ...change });
  else draft.add({ kind: 'layer_prop', frameId: item.frame?.id ?? null, layerId: id, ...change });
}

/** Names that reach an object's prototype instead of a field. */
const FORBIDDEN_NAMES = ['__proto__', 'constructor', 'prototype'];

function setFields(set: SetField, map: 'style' | 'layout' | 'effects' | 'typography', patch: FieldPatch = {}): void {
  for (const [name, value] of Object.entries(patch)) {
    if (name.split('.').some((part) => FORBIDDEN_NAMES.includes(part))) {
      throw new CanvasError('INVALID_INPUT', `"${name}" is not a ${map} field.`);
    }
    set(`${map}.${name}`, value ?? undefined);
  }
}

function planFrameEdit(draft: Draft, { page, frame }: FrameLocation, patch: LayerPatch, actor: Actor): void {
  const set = fieldSetter(draft, frame.id);
  draft.touch({ frame });
  if (patch.direction !== undefined) set('direction', patch.direction);
  setCommon(set, frame, patch, actor);
  for (const side of ['x', 'y'] as const) {
    if (Number.isFinite(patch.move?.[side])) set(side, patch.move?.[side]);
  }
  for (const side of ['width', 'height'] as const) {
    const size = parsePx(patch.resize?.[side]);
    if (size !== null && size >= 1) set(side, Math.round(size));
  }
  setFields(set, 'style', patch.setStyle);
  if (patch.setStyle && 'fill' in patch.setStyle && frame.background) {
    const fill = textOf(patch.setStyle.fill);
    // A plain background follows the fill; a gradient or picture is a choice of its own, which only another one replaces.
    if (!isPicture(frame.background) || isPicture(fill ?? '')) set('background', fill);
  }
  setFields(set, 'typography', patch.setTypography);
  setFields(set, 'layout', patch.setLayout);
  setFields(set, 'effects', patch.setEffects);
  if (patch.reorder) reorderPageItem(draft, page, frame.id, patch.reorder.index);
}

function setCommon(set: SetField, target: CanvasFrame | LayerNode, patch: LayerPatch, actor: Actor): void {
  if (patch.rename !== undefined) set('name', layerName(patch.rename, actor, target.name));
  if (patch.visible !== undefined) set('visible', patch.visible);
  if (patch.locked !== undefined) set('locked', patch.locked);
}

/** Where a layer lay says nothing in another container. */
const OLD_PLACE = ['x', 'y', 'left', 'top', 'right', 'bottom', 'inset', 'position'];

/** Whether layers lie freely in it: they would fall out of a container without a position. */
function holdsPlaced(layer: LayerNode): boolean {
  if (layer.kind !== 'frame') return false;
  return layer.children.some((child) => {
    const position = child.style?.position;
    return position ? position === 'absolute' : holdsPlaced(child);
  });
}

const SIDES = [
  ['x', 'left', 'right'],
  ['y', 'top', 'bottom'],
] as const;

function planLayerEdit(draft: Draft, location: LayerLocation, patch: LayerPatch, actor: Actor): void {
  const { layer } = location;
  checkLayerPatch(location, patch, actor);
  const set = fieldSetter(draft, layer.id);
  draft.touch(location);
  if (patch.scale !== undefined) scaleLayer(draft, layer, lengthScaler(draft.doc, patch.scale));
  setCommon(set, layer, patch, actor);
  let { setStyle } = patch;
  if (patch.reorder && !isSamePlace(location, patch.reorder)) {
    const position = holdsPlaced(layer) ? 'relative' : null;
    if (actor === 'agent') {
      setStyle = { ...Object.fromEntries(OLD_PLACE.map((field) => [field, null])), position, ...setStyle };
    } else if (setStyle?.position === null) setStyle = { ...setStyle, position };
  }
  setFields(set, 'style', setStyle);
  const { style = {} } = layer;
  for (const [side, start, end] of SIDES) {
    if (patch.move?.[side] === undefined) continue;
    // Held by two sides from now on, the layer would stretch between them.
    const isHeldByEnd = style[side] === undefined && style[start] === undefined;
    if (isHeldByEnd && patch.setStyle?.[end] === undefined) set(`style.${end}`, undefined);
    set(`style.${side}`, patch.move[side] ?? undefined);
  }
  for (const side of ['width', 'height'] as const) {
    const size = patch.resize?.[side];
    if (layer.kind === 'icon' || size === undefined) continue;
    set(`style.${side}`, typeof size === 'number' ? `${size}px` : size);
  }
  if (layer.kind === 'frame') setFields(set, 'layout', patch.setLayout);
  setFields(set, 'effects', patch.setEffects);
  if (layer.kind === 'text' && patch.setText !== undefined) {
    set('content', patch.setText);
    if (patch.rename === undefined) set('name', followingName(layer.name, layer.content, patch.setText));
  }
  if (layer.kind === 'text' || layer.kind === 'frame') setFields(set, 'typography', patch.setTypography);
  if (layer.kind === 'icon') setIcon(set, patch);
  if (layer.kind === 'shape' && layer.shape === 'line' && patch.setLine) set('line', patch.setLine);
  if (layer.kind === 'path' && patch.replacePath) setPath(set, patch.replacePath);
  if (patch.reorder) reorderLayer(draft, location, patch.reorder);
}

/** CSS that says where a layer lies in its container, which keeps its size. */
const OWN_PLACE = /^(?:left|top|right|bottom|inset|margin)\b/;

function scaleLayer(draft: Draft, layer: LayerNode, scaled: ReturnType<typeof lengthScaler>, isInside = false): void {
  for (const field of scaled(layer)) {
    if (isInside || !OWN_PLACE.test(propertyOf(field))) setField(draft, layer.id, ...field);
  }
  if (layer.kind === 'frame') for (const child of layer.children) scaleLayer(draft, child, scaled, true);
}

/** What says where a layer lies, and nothing of one in the flow. */
const PLACE = ['x', 'y', 'left', 'top', 'right', 'bottom'];

function checkLayerPatch(location: LayerLocation, patch: LayerPatch, actor: Actor): void {
  const { layer } = location;
  if (patch.setLayout && layer.kind !== 'frame') {
    throw new CanvasError(
      'INVALID_INPUT',
      'Only containers support set_layout. Use set_style to position an individual layer.',
    );
  }
  const { setStyle = {}, move, reorder } = patch;
  const to = reorder && destinationOf(location, reorder);
  const isLoose = to ? to.frameId === null && to.parentId === null : isPageRoot(location);
  const isPlaced = move !== undefined || PLACE.some((side) => !['', 'auto'].includes(textOf(setStyle[side]) ?? ''));
  if (actor !== 'agent' || !isPlaced || isLoose) return;
  const position = 'position' in setStyle ? setStyle.position : layer.style?.position;
  if (position === 'absolute' || (!move && textOf(position) && position !== 'static')) return;
  throw new CanvasError(
    'INVALID_INPUT',
    `Layer "${layer.id}" is in layout flow. Use reorder to keep it in flow. For free placement include set_style: { position: "absolute" } with move: { x, y } in the same patch.`,
  );
}

function setIcon(set: SetField, { setIcon: icon = {}, resize }: LayerPatch): void {
  const size = parsePx(icon.size) ?? parsePx(resize?.width) ?? parsePx(resize?.height);
  if (size !== null && size > 0) {
    set('size', size);
    set('style.width', undefined);
    set('style.height', undefined);
  }
  if (icon.color !== undefined) set('color', textOf(icon.color));
  if (icon.strokeWidth !== undefined) set('strokeWidth', parsePx(icon.strokeWidth) ?? undefined);
  // An icon can't be without these two.
  if (textOf(icon.iconName)) set('iconName', textOf(icon.iconName));
  if (icon.catalog === 'lucide' || icon.catalog === 'varnok') set('catalog', icon.catalog);
}

function setPath(set: SetField, path: PathPatch): void {
  if (textOf(path.viewBox)) set('viewBox', textOf(path.viewBox));
  if (Array.isArray(path.primitives)) set('primitives', readPrimitives(path.primitives));
  for (const name of ['stroke', 'strokeWidth', 'fill'] as const) {
    if (path[name] !== undefined) set(name, textOf(path[name]));
  }
}
