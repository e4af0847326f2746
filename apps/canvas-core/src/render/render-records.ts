import type { RenderWarning } from '../audit/warning-texts';
import type { Box, CanvasDocument, CanvasFrame, LayerNode } from '../document/types';
import type { CompiledSection } from '../engine/section-writes';
import type { Declaration } from '../markup/css-declarations';
import type { RenderedMetrics } from './in-page/rendered-metrics';

/** Everything that needs a layout engine. Jobs run one after the other; one that fails is its caller's alone. */
export interface CanvasRuntime {
  /** Agents' HTML as layers. Fails with "INVALID_SUBSET" when a section holds what frames can't have. */
  compileSections(request: CompileRequest): Promise<CompileResult>;
  /** Boxes of the loose layers of all pages, by layer id. */
  measureRoots(request: RenderRequest): Promise<RootBoxes>;
  /** The findings, as texts. */
  auditFrame(request: RenderRequest): Promise<readonly string[]>;
  captureFrame(request: RenderRequest): Promise<CaptureResult>;
  /** Those that the browser would pass over. */
  unknownCss(declarations: readonly Declaration[]): Promise<readonly Declaration[]>;
  /** Starts what the first job would have to wait for. */
  prepare(): void;
  /** Gives the kept pages back; a later job opens new ones. */
  close(): Promise<void>;
}

export interface SectionInput {
  readonly id: string;
  readonly name?: string;
  readonly html: string;
  readonly css?: string;
}

export interface CompileRequest {
  /** Absolute; its font folders are searched first. */
  readonly projectDir: string;
  /** Its tokens, fonts and icons count. */
  readonly doc: CanvasDocument;
  /** The target with its pending changes; absent for a write onto a page. */
  readonly frame?: CanvasFrame;
  /** Without a frame, 1200 by 800 when absent. */
  readonly viewportWidth?: number;
  readonly viewportHeight?: number;
  readonly sections: readonly SectionInput[];
}

/** What of an element's look a review compares with its layer; only values that differ from the initial ones. */
export interface SourceStyles {
  readonly writingMode?: string;
  readonly textOrientation?: string;
  readonly opacity?: string;
  readonly mixBlendMode?: string;
}
/** By layer id. */
export type SourceStylesById = Readonly<Record<string, SourceStyles>>;

export interface CompileResult {
  /** In the order of the request. */
  readonly sections: readonly CompiledSection[];
  readonly sourceStyles: SourceStylesById;
  /** About fonts, then about icons. */
  readonly renderWarnings: readonly string[];
}

export interface RenderRequest {
  readonly projectDir: string;
  readonly doc: CanvasDocument;
  /** Absent for an overview of all pages. */
  readonly frame?: CanvasFrame;
  /** Only this layer, loose or inside a frame; `frame` stays absent. */
  readonly targetLayer?: LayerNode;
  /** Device pixels for one CSS pixel, 1 when absent. Only pictures heed it. */
  readonly scale?: number;
  /** CSS pixels around a target layer. When absent 16, and what lies beside the layer is left out. */
  readonly padding?: number;
  /** Called when exactly one root was measured. */
  readonly onMetrics?: (metrics: RenderedMetrics, findings: readonly RenderWarning[]) => void;
}

export interface CaptureResult {
  /** Base64. */
  readonly pngBase64: string;
  /** CSS pixels. */
  readonly width: number;
  readonly height: number;
  /** Less than was asked for when the picture would have become too large for a model. */
  readonly scale: number;
  /** About fonts, then about icons, then the findings. */
  readonly warnings: readonly string[];
}

export type RootBoxes = Readonly<Record<string, Box>>;
