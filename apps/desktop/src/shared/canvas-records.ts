import type { CanvasDocument, CanvasFrame, LayerNode } from '@varnok/canvas-core/document/types';
import type { CanvasReviewHead, PreservedChange, VariantBatchState } from '@varnok/canvas-core/interface';

export type {
  CanvasPreference,
  CanvasPreferenceChange,
  CanvasPreferences,
  CanvasPresenceEvent,
  CanvasReference,
  CanvasReviewHead,
  CanvasSelectionState,
  CanvasSuggestion,
  CanvasSuggestionsEvent,
  CanvasSummary,
  CanvasUpdateEvent,
  CanvasWriteSettledEvent,
  CopyItem,
  CreateFrameInput,
  CreateLayerInput,
  Drops,
  IconRef,
  IconToPathInput,
  LayerPatch,
  MeasuredBox,
  Offset,
  VariantBatchState,
} from '@varnok/canvas-core/interface';

export interface FontLoadResult {
  family: string;
  status: string;
  license?: string;
  faces: readonly unknown[];
  warning?: string;
}

/** What every answer to a user's command carries. */
export interface CanvasAnswer {
  doc: CanvasDocument;
  canUndo: boolean;
  canRedo: boolean;
}
export interface CanvasSession extends CanvasAnswer {
  review?: CanvasReviewHead;
  batch?: VariantBatchState;
}
export interface CanvasRevised extends CanvasAnswer {
  revision: number;
}
export interface CanvasTurnUndo extends CanvasRevised {
  reverted: boolean;
  revertedOps: number;
  preserved: readonly PreservedChange[];
}
export type CreatedFrame = CanvasRevised & { frame: CanvasFrame };
export type CreatedLayer = CanvasRevised & { layer: LayerNode; frameId: string | null };
