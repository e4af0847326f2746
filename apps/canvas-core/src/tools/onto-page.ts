import { PAGE_GAP, pageGeometry } from '../design/page-placement';
import { textOf } from '../document/fields';
import { findLayerInDoc, type LayerLocation } from '../document/find-layer';
import { getLayerNumericBounds, parsePx } from '../document/layer-box';
import { isPageRoot } from '../document/revise';
import type { Box, CanvasDocument, LayerNode } from '../document/types';
import type { LayerPatch } from '../engine/plan-edits';
import { destinationOf } from '../engine/reorder';
import type { CanvasSessionEngine } from '../engine/session-engine';
import type { CanvasCall } from '../mcp/calls';
import type { CanvasMcpServer } from '../mcp/canvas-server';

/** Layers that leave their container for the page take the next free places, unless they were given some. */
export async function placedOnPage(
  server: CanvasMcpServer,
  { projectDir }: CanvasCall,
  engine: CanvasSessionEngine,
  doc: CanvasDocument,
  patches: readonly LayerPatch[],
): Promise<readonly LayerPatch[]> {
  const leaving = patches.flatMap((patch) => {
    const from = patch.reorder && findLayerInDoc(doc, patch.layerId);
    if (!from || isPageRoot(from)) return [];
    const { frameId, parentId } = destinationOf(from, patch.reorder ?? {});
    return frameId === null && parentId === null ? [{ patch, from }] : [];
  });
  const [first] = leaving;
  if (!first) return patches;
  const { nextX } = await pageGeometry(server.runtime, projectDir, doc, first.from.page);
  const placed = new Map<LayerPatch, LayerPatch>();
  let free: number | undefined;
  for (const { patch, from } of leaving) {
    const boxes = await server.reviewsOf(engine, projectDir).boxesIn(doc, rootIdOf(from));
    const box = boxes.get(from.layer.id);
    const kept = asDrawn(patch, from, box);
    if (patch.move || typeof patch.setStyle?.x === 'number') placed.set(patch, kept);
    else {
      free ??= nextX();
      placed.set(patch, { ...kept, setStyle: { y: 0, ...kept.setStyle, x: free } });
      free += Math.ceil((box ?? getLayerNumericBounds(from.layer)).width) + PAGE_GAP;
    }
  }
  return patches.map((patch) => placed.get(patch) ?? patch);
}

function rootIdOf({ frame, parent, layer }: LayerLocation): string {
  return frame?.id ?? (parent ? rootIdOf(parent) : layer.id);
}

/** A layer that leaves its container as it looks there: without the room and the text styles that it had from it. */
function asDrawn(patch: LayerPatch, { layer, parent }: LayerLocation, box: Box | undefined): LayerPatch {
  const { style = {} } = layer;
  const margins = Object.keys(style).filter((field) => field.startsWith('margin'));
  const setStyle = {
    ...Object.fromEntries(margins.map((field) => [field, null])),
    margin: '0',
    ...(box && layer.kind !== 'icon' && drawnSize(layer, box)),
    ...patch.setStyle,
  };
  const inherited: Record<string, unknown> = {};
  for (let around = parent; around; around = around.parent) {
    for (const [field, value] of Object.entries(around.layer.typography ?? {})) inherited[field] ??= value;
  }
  if (layer.kind === 'icon') {
    const isInherited = !layer.color || layer.color === 'currentColor';
    const color = isInherited ? textOf(inherited.color) : undefined;
    return { ...patch, setStyle, ...(color && { setIcon: { color, ...patch.setIcon } }) };
  }
  if (layer.kind !== 'text' && layer.kind !== 'frame') return { ...patch, setStyle };
  return { ...patch, setStyle, setTypography: { ...inherited, ...layer.typography, ...patch.setTypography } };
}

const OWN_SIZE = /^(?:max|min|fit)-content$/;

/** The sizes that came from the container. A mere line of text and what grows with its content have their own. */
function drawnSize(layer: LayerNode, { width, height }: Box): Record<string, string> {
  const { style = {}, typography } = layer;
  const isOwn = (size: unknown) => parsePx(size) !== null || OWN_SIZE.test(textOf(size) ?? '');
  const isLine = layer.kind === 'text' && !style.fill && height < 1.8 * (parsePx(typography?.fontSize) ?? 16);
  const growsWithContent = (layer.kind === 'text' || layer.kind === 'frame') && textOf(style.height) === undefined;
  return {
    ...(!isOwn(style.width) && !isLine && { width: `${Math.ceil(width)}px` }),
    ...(!isOwn(style.height) && !growsWithContent && { height: `${Math.ceil(height)}px` }),
  };
}
