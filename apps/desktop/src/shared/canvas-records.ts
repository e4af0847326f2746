import type { CanvasDocument, CanvasFrame, IconCatalog, LayerNode } from '@varnok/canvas-core/document/types';
import type { CanvasReference } from '@varnok/canvas-core/interface';

export type { CanvasReference };

export interface CanvasSummary {
  id: string;
  name: string;
  revision: number;
  pageCount: number;
  frameCount: number;
  layerCount: number;
  updatedAt: string;
  filePath: string;
}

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

export interface DesignPreference {
  id: string;
  text: string;
  reference?: CanvasReference;
}
export interface DesignPreferences {
  personal: DesignPreference[];
  project: DesignPreference[];
}
export interface DesignPreferenceChange {
  scope: 'personal' | 'project';
  action: 'add' | 'update' | 'remove';
  text?: string;
  previous?: { id: string; text: string };
  reference?: CanvasReference;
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

export interface IconRef {
  catalog: IconCatalog;
  iconName: string;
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
  preserved: { layerId: string; field: string; reason: string }[];
}
export type CreatedFrame = CanvasRevised & { frame: CanvasFrame };
export type CreatedLayer = CanvasRevised & { layer: LayerNode; frameId: string | null };
