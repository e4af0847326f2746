/** Fields that map to CSS, in the order they were written. */
export type FieldMap = Record<string, unknown>;

export interface CanvasDocument {
  schema: 1;
  id: string;
  name: string;
  revision: number;
  createdAt: string;
  updatedAt: string;
  activeStyle?: string;
  tokens: CanvasTokens;
  pages: CanvasPage[];
}

export type TokenBucket = 'colors' | 'fonts' | 'spacing' | 'radii' | 'shadows';
/** Token names to CSS value texts. */
export type CanvasTokens = Record<TokenBucket, Record<string, string>>;

export interface CanvasPage {
  id: string;
  name: string;
  frames: CanvasFrame[];
  /** Layers that lie on the page itself, outside every frame. */
  layers?: LayerNode[];
  /** Ids of frames and loose layers in page order; may be stale. */
  order?: string[];
}

/** An artboard on a page. */
export interface CanvasFrame {
  id: string;
  name: string;
  x: number;
  y: number;
  width: number;
  height: number;
  background?: string;
  direction?: string;
  layout?: FieldMap;
  style?: FieldMap;
  effects?: FieldMap;
  typography?: FieldMap;
  revision: number;
  variant?: VariantTag;
  visible?: boolean;
  locked?: boolean;
  children: LayerNode[];
}

export interface VariantTag {
  batchId: string;
  index: number;
  direction: string;
}

export interface PseudoCssRule {
  pseudo: string;
  decls: Record<string, string>;
}

interface LayerBase {
  id: string;
  name: string;
  tag?: string;
  visible?: boolean;
  locked?: boolean;
  sectionId?: string;
  variant?: VariantTag;
  layout?: FieldMap;
  style?: FieldMap;
  effects?: FieldMap;
  typography?: FieldMap;
  pseudoCss?: PseudoCssRule[];
}

/** A container inside a frame or on a page; not an artboard. */
export interface FrameLayerNode extends LayerBase {
  kind: 'frame';
  children: LayerNode[];
}
export interface TextLayerNode extends LayerBase {
  kind: 'text';
  content: string;
}
export interface ShapeLayerNode extends LayerBase {
  kind: 'shape';
  shape: 'rect' | 'ellipse' | 'line';
  line?: LineGeometry;
}
export interface IconLayerNode extends LayerBase {
  kind: 'icon';
  catalog: IconCatalog;
  iconName: string;
  size: number;
  strokeWidth?: number;
  color?: string;
}
export interface PathLayerNode extends LayerBase {
  kind: 'path';
  viewBox: string;
  primitives: PathPrimitive[];
  stroke?: string;
  strokeWidth?: string;
  fill?: string;
}
export interface ImageLayerNode extends LayerBase {
  kind: 'image';
  assetId: string;
  alt?: string;
  fit: 'cover' | 'contain';
}
export type LayerNode =
  FrameLayerNode | TextLayerNode | ShapeLayerNode | IconLayerNode | PathLayerNode | ImageLayerNode;

export type IconCatalog = 'lucide' | 'varnok';

/** End points as fractions of the layer's box. */
export interface LineGeometry {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
}

export interface PathPrimitive {
  tag: 'path' | 'rect' | 'circle' | 'ellipse' | 'line' | 'polyline' | 'polygon';
  d?: string;
  attrs: Record<string, string>;
}
