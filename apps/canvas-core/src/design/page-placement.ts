import { CanvasError } from '../document/canvas-error';
import { getLayerNumericBounds, parsePx } from '../document/layer-box';
import type { CanvasDocument, CanvasPage, LayerNode } from '../document/types';
import type { CanvasRuntime, RootBoxes } from '../render/render-records';

export interface PageBox {
  readonly x: number;
  readonly y: number;
  /** Null when only a browser could tell, and none did. */
  readonly width: number | null;
  readonly height: number | null;
  readonly geometry: 'measured' | 'estimated' | 'unknown';
}

export interface PageGeometry {
  box(layer: LayerNode): PageBox;
  /** Where the next item has room, right of all others. */
  nextX(): number;
  /** Fails when nobody knows. */
  placementWidth(layer: LayerNode): number;
}

/** Pixels between what an agent puts beside each other on a page. */
export const PAGE_GAP = 32;

/** Where the loose layers of a page lie. `extra` layers, which are about to be placed, are measured along with them. */
export async function pageGeometry(
  runtime: Pick<CanvasRuntime, 'measureRoots'> | undefined,
  projectDir: string,
  doc: CanvasDocument,
  page: CanvasPage,
  extra: readonly LayerNode[] = [],
): Promise<PageGeometry> {
  const shown = (page.layers ?? []).filter(({ visible }) => visible !== false);
  const roots = [...shown, ...extra.filter(({ visible }) => visible !== false)];
  const measured = runtime && roots.length > 0 ? await measure(runtime, projectDir, doc, page, roots) : {};

  const box = (layer: LayerNode): PageBox => {
    const found = Object.hasOwn(measured, layer.id) ? measured[layer.id] : undefined;
    if (found && found.width > 0 && found.height > 0) {
      const { x, y, width, height } = found;
      return { x, y, width, height, geometry: 'measured' };
    }
    const bounds = getLayerNumericBounds(layer);
    const isKnown = (side: 'width' | 'height') =>
      layer.kind === 'text' || layer.kind === 'icon' || parsePx(layer.style?.[side]) !== null;
    const width = isKnown('width') ? bounds.width : null;
    const height = isKnown('height') ? bounds.height : null;
    const geometry = width === null || height === null ? 'unknown' : 'estimated';
    return { x: bounds.x, y: bounds.y, width, height, geometry };
  };
  const placementWidth = (layer: LayerNode): number => {
    const { width } = box(layer);
    if (width !== null) return width;
    throw new CanvasError(
      'RUNTIME_UNAVAILABLE',
      `Cannot measure ${layer.id}. Retry measurement or specify an explicit page x coordinate.`,
    );
  };
  const nextX = (): number => {
    const edges = [
      ...page.frames.map(({ x, width }) => x + width),
      ...shown.map((layer) => box(layer).x + placementWidth(layer)),
    ];
    return edges.length > 0 ? Math.ceil(Math.max(0, ...edges)) + PAGE_GAP : 0;
  };
  return { box, nextX, placementWidth };
}

/** Without a measurement there are estimates, so a failed one is no failure. */
async function measure(
  runtime: Pick<CanvasRuntime, 'measureRoots'>,
  projectDir: string,
  doc: CanvasDocument,
  page: CanvasPage,
  layers: readonly LayerNode[],
): Promise<RootBoxes> {
  const order = layers.map(({ id }) => id);
  try {
    return await runtime.measureRoots({
      projectDir,
      doc: { ...doc, pages: [{ id: page.id, name: page.name, frames: [], layers, order }] },
    });
  } catch {
    return {};
  }
}

interface Neighbor {
  readonly id: string;
  readonly name: string;
  readonly kind: string;
  /** The first words of a text. */
  readonly text?: string;
}
interface LayerRow extends Neighbor {
  /** Null on the page itself. */
  readonly frame_id: string | null;
  readonly parent: { readonly id: string; readonly name: string };
  readonly before: readonly Neighbor[];
  readonly after: readonly Neighbor[];
}
interface FrameRow {
  readonly id: string;
  readonly name: string;
  readonly kind: 'frame';
  readonly revision: number;
}
export interface LocalContext {
  readonly targets: readonly (LayerRow | FrameRow)[];
  readonly missing_ids: readonly string[];
}

/** What lies around the given frames and layers of a page, in page order. */
export function localContext(page: CanvasPage, ids: readonly string[]): LocalContext {
  const pending = new Set(ids);
  const targets: (LayerRow | FrameRow)[] = [];
  const visit = (layers: readonly LayerNode[], parent: LayerRow['parent'], frameId: string | null) => {
    for (const [at, layer] of layers.entries()) {
      if (pending.size === 0) return;
      if (pending.delete(layer.id)) {
        targets.push({
          ...neighbor(layer),
          frame_id: frameId,
          parent: { id: parent.id, name: parent.name },
          before: layers.slice(Math.max(0, at - 2), at).map(neighbor),
          after: layers.slice(at + 1, at + 3).map(neighbor),
        });
      }
      if (layer.kind === 'frame') visit(layer.children, layer, frameId);
    }
  };
  visit(page.layers ?? [], page, null);
  for (const frame of page.frames) {
    const { id, name, revision } = frame;
    if (pending.delete(id)) targets.push({ id, name, kind: 'frame', revision });
    visit(frame.children, frame, id);
  }
  return { targets, missing_ids: [...pending] };
}

/** Characters of a neighbour's words that are told. */
export const NEIGHBOR_TEXT = 160;

function neighbor(layer: LayerNode): Neighbor {
  const { id, name, kind } = layer;
  return { id, name, kind, ...(kind === 'text' && { text: layer.content.slice(0, NEIGHBOR_TEXT) }) };
}

/** Whether a layer is one of these or holds one. */
export function containsSelection(layer: LayerNode, ids: ReadonlySet<string>): boolean {
  return ids.has(layer.id) || (layer.kind === 'frame' && layer.children.some((child) => containsSelection(child, ids)));
}
