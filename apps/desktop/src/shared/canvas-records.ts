import type { CanvasDocument, CanvasFrame, LayerNode } from '@varnok/canvas-core/document/types';
import type { PreservedChange } from '@varnok/canvas-core/interface';

export type {
  Box,
  CanvasPreference,
  CanvasPreferenceChange,
  CanvasPreferences,
  CanvasReference,
  CanvasSummary,
  CopyItem,
  CreateFrameInput,
  CreateLayerInput,
  DropSpec,
  IconRef,
  IconToPathInput,
  LayerPatch,
  Offset,
} from '@varnok/canvas-core/interface';

export interface CanvasSelectionState {
  canvasId: string | null;
  selectedIds: string[];
}

export interface CanvasSuggestion {
  id: string;
  title: string;
  targetId?: string;
  reason: string;
  action?: string;
  createdAt: string;
}

export interface CanvasReviewHead {
  canvasId: string;
  revision: number;
  status: string;
  observations: unknown;
}

export interface VariantBatchState {
  batchId: string;
  canvasId: string;
  exploration?: string;
  aspects?: readonly string[];
  concurrency: number;
  stopped: boolean;
  destination?: unknown;
  items: VariantItem[];
}
export interface VariantItem {
  frameId: string;
  name: string;
  direction: string;
  status: 'queued' | 'drawing' | 'ready' | 'failed' | 'stopped';
  attempt: number;
  error?: string;
}

export interface CanvasUpdateEvent {
  canUndo: boolean;
  canRedo: boolean;
  projectDir: string;
  canvasId: string;
  revision: number;
  changedIds: string[];
  actor: 'user' | 'agent';
  tool?: string;
  turnId?: string;
  background?: boolean;
  agentId?: string;
  writtenFrameId?: string;
  doc: CanvasDocument;
}
export interface CanvasPresenceEvent {
  canvasId: string;
  revision: number;
  agentId: string;
  action: 'edit' | 'inspect';
  targetIds: string[];
}
export interface CanvasWriteSettledEvent {
  agentId: string;
  projectDir: string;
  canvasId: string;
  frameId: string;
  ok: boolean;
  errorCode?: string;
}

export interface FontLoadResult {
  family: string;
  status: string;
  license?: string;
  faces: unknown[];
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
