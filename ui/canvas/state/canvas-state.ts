import type {
  CanvasDocument,
  CreateFrameInput,
  Drops,
  LayerNode,
  LayerPatch,
  Offset,
} from '@varnok/canvas-core/interface';
import type { CanvasReviewHead, VariantBatchState } from '@varnok/desktop/shared/canvas-records';
import type { CanvasSelection } from '@varnok/shell/lib/window-events';
import { createContext, use } from 'react';
import { type StoreApi, useStore } from 'zustand';
import type { Copied } from '../commands/clipboard';
import type { LayerDrawing } from '../stage/layer';
import type { LiveViewport } from '../stage/live-viewport';
import type { StageOverlay } from '../stage/overlay';
import type { RootStyles } from '../stage/shadow-roots';
import type { StageElements } from '../stage/stage-elements';
import type { DocumentSync } from './document-sync';
import type { ShellAnswers } from './shell-answers';

export type CanvasTool = 'select' | 'hand' | 'frame' | 'rect' | 'ellipse' | 'line' | 'text';
export type DockTab = 'all' | 'layers' | 'style';

export interface CanvasAgent {
  readonly id: string;
  readonly title: string;
  readonly running: boolean;
}

export interface CanvasViewProps {
  /** The project's; canvases belong to projects. */
  readonly folder: string;
  readonly canvasId: string;
  /** The tab is in front of an open panel. */
  readonly active: boolean;
  /** The conversation beside it is working. */
  readonly working: boolean;
  readonly sessionId: string | undefined;
  /** Subagents of the conversation. */
  readonly agents: readonly CanvasAgent[];
  readonly expanded: boolean;
  /** Somebody asked to see these frames and layers. */
  readonly wantedIds?: readonly string[];
  readonly onWantedShown?: () => void;
  readonly onRenameTab: (name: string) => void;
  /** Without it nothing offers to add to the composer. */
  readonly onAddToComposer?: (selection: CanvasSelection) => void;
}

/** The new-text box, before there is a layer. */
export interface DraftText {
  readonly targetFrameId: string | null;
  /** In the target frame, or on the page. */
  readonly x: number;
  readonly y: number;
  readonly pageX: number;
  readonly pageY: number;
  /** When a width was drawn. */
  readonly width?: number;
  readonly color: string;
  /** What is written in it so far. */
  readonly text: string;
}

/** A part of an agent's write that has arrived whole and may be drawn. */
export interface PreviewSection {
  readonly id: string;
  readonly html: string;
  readonly css?: string;
}

/** A write that is still arriving, or not saved yet. */
export interface FrameWrite {
  /** Of the agent that writes. */
  readonly sessionID: string;
  readonly sections: readonly PreviewSection[];
  /** HTML has arrived, though perhaps no whole section. */
  readonly hasBegun: boolean;
}

/** What agents are writing into a frame right now. */
export interface FramePreviewState {
  readonly writes: readonly FrameWrite[];
  /** Those of all writes, of the earlier write first. */
  readonly sections: readonly PreviewSection[];
}

/** What React draws. View, gestures and their marks live outside: they change with every pointer move. */
export interface CanvasState {
  /** The confirmed document with the edits that are still on their way. */
  readonly doc: CanvasDocument | undefined;
  /** Stands in place of the canvas while there is no document. */
  readonly loadError: string | undefined;
  readonly tool: CanvasTool;
  /** Stays active after use. */
  readonly lockedTool: CanvasTool | undefined;
  readonly shapesOpen: boolean;
  readonly dockOpen: boolean;
  readonly dockTab: DockTab;
  /** Frames and layers in the order of their selection. */
  readonly selection: readonly string[];
  readonly hoverId: string | undefined;
  /** The text layer that is edited in place. */
  readonly editingId: string | undefined;
  /** The row of the layer tree that is being renamed. */
  readonly renameId: string | undefined;
  /** The path layer in the vector path dialog. */
  readonly pathTargetId: string | undefined;
  readonly draftText: DraftText | undefined;
  /** The pointer is pressed on the stage. */
  readonly gesturing: boolean;
  readonly panning: boolean;
  readonly spaceHeld: boolean;
  readonly altHeld: boolean;
  /** Font faces of the document's families. */
  readonly fontCss: string;
  /** Drawings that the shell fetched, by "catalog:name". */
  readonly icons: ReadonlyMap<string, string>;
  readonly notice: string | undefined;
  readonly review: CanvasReviewHead | undefined;
  readonly batch: VariantBatchState | undefined;
  readonly statusOpen: boolean;
  readonly preferencesOpen: boolean;
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  /** By frame; frames without a write have no entry. */
  readonly previews: ReadonlyMap<string, FramePreviewState>;
  readonly clipboard: readonly Copied[];
}

export const EMPTY_CANVAS: CanvasState = {
  doc: undefined,
  loadError: undefined,
  tool: 'select',
  lockedTool: undefined,
  shapesOpen: false,
  dockOpen: true,
  dockTab: 'all',
  selection: [],
  hoverId: undefined,
  editingId: undefined,
  renameId: undefined,
  pathTargetId: undefined,
  draftText: undefined,
  gesturing: false,
  panning: false,
  spaceHeld: false,
  altHeld: false,
  fontCss: '',
  icons: new Map(),
  notice: undefined,
  review: undefined,
  batch: undefined,
  statusOpen: false,
  preferencesOpen: false,
  canUndo: false,
  canRedo: false,
  previews: new Map(),
  clipboard: [],
};

/** What the parts of one canvas view share. */
export interface CanvasParts {
  readonly store: StoreApi<CanvasState>;
  /** The view's inputs as they are now. */
  readonly props: () => CanvasViewProps;
  /** Zoom and place of the world. */
  readonly live: LiveViewport;
  /** What is drawn, by id. */
  readonly elements: StageElements;
  readonly drawing: LayerDrawing;
  readonly styles: RootStyles;
  /** Boxes, handles and what gestures show. */
  readonly overlay: StageOverlay;
  /** What has been asked of the shell and changes what is selected. */
  readonly answers: ShellAnswers;
  /** Somebody drags or writes: the view must not move by itself. */
  readonly isBusy: () => boolean;
}

export interface CanvasCommands {
  /** The one way for property edits. A list that touches a locked item is dropped whole. */
  applyEdits: (patches: readonly LayerPatch[]) => void;
  undoEdit: () => Promise<void>;
  redoEdit: () => Promise<void>;
  deleteItems: (ids: readonly string[]) => void;
  duplicateItems: (ids: readonly string[], offset?: Offset, drops?: Drops) => Promise<void>;
  groupItems: (ids: readonly string[]) => Promise<void>;
  ungroupItem: (id: string) => Promise<void>;
  addFrame: (input: CreateFrameInput) => void;
  addLayer: (input: { frameId: string | null; layer: LayerNode }) => void;
  copyItems: (ids?: readonly string[]) => void;
  pasteItems: () => Promise<void>;
  /** Draws an icon as a path from now on, and opens its points. */
  convertIconLayer: (id: string) => Promise<void>;
  reorderItem: (where: 'front' | 'back' | 'forward' | 'backward', id?: string) => void;
  /** Takes the new-text box away; what was written in it becomes a layer. */
  commitDraftText: () => void;
  commitTextEdit: () => void;
  /** Puts into the document what was being written when the application ended without notice. */
  takeKeptWords: () => void;
  select: (ids: readonly string[]) => void;
  toggleSelection: (id: string, additive: boolean) => void;
  /** With an item that isn't selected, that one alone. */
  addSelectionToComposer: (id?: string) => void;
  /** Stops or retries variants. */
  runVariantAction: (action: 'stop' | 'retry', frameId?: string) => Promise<void>;
  /** Shows a sentence for some seconds. */
  showNotice: (text: string) => void;
  selectTool: (tool: CanvasTool, options?: { lock?: boolean; keepShapesOpen?: boolean }) => void;
  /** Fits everything, or the given items, into the stage. */
  fitView: (ids?: readonly string[]) => void;
  zoomBy: (factor: number) => void;
}

export type Canvas = CanvasParts & CanvasCommands & { readonly sync: DocumentSync };

export const CanvasContext = createContext<Canvas | null>(null);

/** The canvas view around a component. */
export function useCanvas(): Canvas {
  const canvas = use(CanvasContext);
  if (!canvas) throw new Error('This stands inside a canvas view only');
  return canvas;
}

export function useCanvasState<T>(select: (state: CanvasState) => T): T {
  return useStore(useCanvas().store, select);
}
