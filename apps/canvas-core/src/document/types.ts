import type { SVG_PRIMITIVE_TAGS } from '../markup/svg-shapes';
import type { TOKEN_BUCKETS } from './new-document';

/** Fields that map to CSS, in the order they were written. */
export type FieldMap = Readonly<Record<string, unknown>>;

/**
 * A stored canvas. Documents are never changed in place: every change makes a
 * new document that shares all untouched parts with the old one.
 */
export interface CanvasDocument {
  readonly schema: 1;
  readonly id: string;
  readonly name: string;
  readonly revision: number;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly activeStyle?: string;
  readonly tokens: CanvasTokens;
  readonly pages: readonly CanvasPage[];
}

export type TokenBucket = (typeof TOKEN_BUCKETS)[number];
/** Token names to CSS value texts. */
export type CanvasTokens = Readonly<Record<TokenBucket, Readonly<Record<string, string>>>>;

export interface CanvasPage {
  readonly id: string;
  readonly name: string;
  readonly frames: readonly CanvasFrame[];
  /** Layers that lie on the page itself, outside every frame. */
  readonly layers?: readonly LayerNode[];
  /** Ids of frames and loose layers in page order; may be stale. */
  readonly order?: readonly string[];
}

/** An artboard on a page. */
export interface CanvasFrame {
  readonly id: string;
  readonly name: string;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly background?: string;
  readonly direction?: string;
  readonly layout?: FieldMap;
  readonly style?: FieldMap;
  readonly effects?: FieldMap;
  readonly typography?: FieldMap;
  readonly revision: number;
  readonly variant?: VariantTag;
  readonly visible?: boolean;
  readonly locked?: boolean;
  /** An agent holds the frame; the user can't unlock it. */
  readonly lockedByAgent?: boolean;
  readonly children: readonly LayerNode[];
}

export interface VariantTag {
  readonly batchId: string;
  readonly index: number;
  readonly direction: string;
}

export interface PseudoCssRule {
  readonly pseudo: string;
  readonly decls: Readonly<Record<string, string>>;
}

interface LayerBase {
  readonly id: string;
  readonly name: string;
  readonly tag?: string;
  readonly visible?: boolean;
  readonly locked?: boolean;
  /** The written section that this layer came with. */
  readonly sectionId?: string;
  readonly variant?: VariantTag;
  readonly layout?: FieldMap;
  readonly style?: FieldMap;
  readonly effects?: FieldMap;
  /** Read for text layers and containers only. */
  readonly typography?: FieldMap;
  readonly pseudoCss?: readonly PseudoCssRule[];
}

/** A container inside a frame or on a page; not an artboard. */
export interface FrameLayerNode extends LayerBase {
  readonly kind: 'frame';
  readonly children: readonly LayerNode[];
}
export interface TextLayerNode extends LayerBase {
  readonly kind: 'text';
  readonly content: string;
}
export interface ShapeLayerNode extends LayerBase {
  readonly kind: 'shape';
  readonly shape: 'rect' | 'ellipse' | 'line';
  readonly line?: LineGeometry;
}
export interface IconLayerNode extends LayerBase {
  readonly kind: 'icon';
  readonly catalog: IconCatalog;
  readonly iconName: string;
  readonly size: number;
  readonly strokeWidth?: number;
  readonly color?: string;
}
export interface PathLayerNode extends LayerBase {
  readonly kind: 'path';
  readonly viewBox: string;
  readonly primitives: readonly PathPrimitive[];
  readonly stroke?: string;
  readonly strokeWidth?: string;
  readonly fill?: string;
}
export interface ImageLayerNode extends LayerBase {
  readonly kind: 'image';
  readonly assetId: string;
  readonly alt?: string;
  readonly fit: 'cover' | 'contain';
}
export type LayerNode =
  FrameLayerNode | TextLayerNode | ShapeLayerNode | IconLayerNode | PathLayerNode | ImageLayerNode;

export type IconCatalog = 'lucide' | 'varnok';
export interface IconRef {
  readonly catalog: IconCatalog;
  readonly iconName: string;
}

/** End points as fractions of the layer's box. */
export interface LineGeometry {
  readonly x1: number;
  readonly y1: number;
  readonly x2: number;
  readonly y2: number;
}

export interface PathPrimitive {
  readonly tag: (typeof SVG_PRIMITIVE_TAGS)[number];
  readonly d?: string;
  readonly attrs: Readonly<Record<string, string>>;
}

export interface Box {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** A layer's box as its own coordinates would say it. */
export interface MeasuredBox extends Box {
  /** Where one sees it: transforms move a centred badge beside its coordinates, and turn a card out of them. */
  readonly seen?: Box;
  /** It is a text on one line, as wide as its words. */
  readonly isLine?: boolean;
}

export type Actor = 'user' | 'agent';
