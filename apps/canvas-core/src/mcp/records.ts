import type { Actor, CanvasDocument } from '../document/types';

/** What the window shows of a folder's canvases. */
export interface CanvasSelectionState {
  canvasId: string | null;
  /** The canvas that new work goes to; the shown one unless the window says otherwise. */
  activeCanvasId?: string | null;
  selectedIds: readonly string[];
}

/** A change of a canvas, sent when it is on disk. */
export interface CanvasUpdateEvent {
  canUndo: boolean;
  canRedo: boolean;
  projectDir: string;
  canvasId: string;
  revision: number;
  /** Empty after an undo or redo. */
  changedIds: readonly string[];
  actor: Actor;
  /** The tool of an agent's write. */
  tool?: string;
  turnId?: string;
  /** The window works on another canvas of the folder. */
  background?: boolean;
  /** The agent's session. */
  agentId?: string;
  /** The frame that an agent wrote sections into. */
  writtenFrameId?: string;
  doc: CanvasDocument;
}

/** Where an agent is at work. */
export interface CanvasPresenceEvent {
  canvasId: string;
  revision: number;
  agentId: string;
  action: 'edit' | 'inspect';
  targetIds: readonly string[];
}

/** A write of sections into a frame ended, and no change will tell of it. */
export interface CanvasWriteSettledEvent {
  agentId?: string;
  projectDir: string;
  canvasId: string;
  frameId: string;
  ok: boolean;
  errorCode?: string;
}

/** An improvement that an agent noted for the user. */
export interface CanvasSuggestion {
  id: string;
  title: string;
  targetId?: string;
  reason: string;
  action?: string;
  createdAt: string;
}
export interface CanvasSuggestionsEvent {
  projectDir: string;
  canvasId: string;
  suggestions: readonly CanvasSuggestion[];
}
