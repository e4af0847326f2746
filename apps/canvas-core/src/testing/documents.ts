import { createCanvasDocument } from '../document/new-document';
import { pageOrder } from '../document/page-items';
import type {
  CanvasDocument,
  CanvasFrame,
  FrameLayerNode,
  IconLayerNode,
  LayerNode,
  PathLayerNode,
  ShapeLayerNode,
  TextLayerNode,
} from '../document/types';
import type { CanvasSessionEngine } from '../engine/session-engine';

export const text = (id: string, more: Partial<TextLayerNode> = {}): TextLayerNode => ({
  id,
  name: id,
  kind: 'text',
  content: id,
  ...more,
});

export const box = (id: string, children: readonly LayerNode[] = [], more: Partial<FrameLayerNode> = {}) =>
  ({ id, name: id, kind: 'frame', ...more, children }) satisfies FrameLayerNode;

export const shape = (id: string, more: Partial<ShapeLayerNode> = {}): ShapeLayerNode => ({
  id,
  name: id,
  kind: 'shape',
  shape: 'rect',
  ...more,
});

export const icon = (id: string, more: Partial<IconLayerNode> = {}): IconLayerNode => ({
  id,
  name: id,
  kind: 'icon',
  catalog: 'lucide',
  iconName: 'star',
  size: 20,
  ...more,
});

export const path = (id: string, more: Partial<PathLayerNode> = {}): PathLayerNode => ({
  id,
  name: id,
  kind: 'path',
  viewBox: '0 0 24 24',
  primitives: [{ tag: 'path', d: 'M0 0L9 9', attrs: {} }],
  ...more,
});

export const frame = (
  id: string,
  children: readonly LayerNode[] = [],
  more: Partial<CanvasFrame> = {},
): CanvasFrame => ({
  id,
  name: id,
  x: 0,
  y: 0,
  width: 400,
  height: 300,
  revision: 0,
  ...more,
  children,
});

/** A document with one page, as a file from before the first change of its order. */
export function documentWith(frames: readonly CanvasFrame[], layers?: readonly LayerNode[]): CanvasDocument {
  return {
    ...createCanvasDocument('Test', { id: 'cnv_test' }),
    pages: [{ id: 'pg_1', name: 'Page 1', frames, ...(layers && { layers }) }],
  };
}

/** The ids of the frames and loose layers that an engine holds, in page order. */
export const orderOf = (engine: CanvasSessionEngine) => engine.snapshot().pages.flatMap(pageOrder);
