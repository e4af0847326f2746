import type { CanvasErrorCode } from '../document/canvas-error';
import type { Fields } from '../document/fields';
import type { CanvasDocument } from '../document/types';
import type { CanvasSessionEngine } from '../engine/session-engine';
import { projectHash } from '../storage/project-folders';
import type { CanvasCall } from './calls';
import { engineKey } from './open-canvases';
import type {
  CanvasPresenceEvent,
  CanvasSelectionState,
  CanvasSuggestion,
  CanvasSuggestionsEvent,
  CanvasUpdateEvent,
  CanvasWriteSettledEvent,
} from './records';

/** What the window shows of a folder. */
export type ProjectSelection = Required<CanvasSelectionState>;

export interface AnnouncementOptions {
  onUpdated?: (event: CanvasUpdateEvent) => void;
  onPresence?: (event: CanvasPresenceEvent) => void;
  onWriteSettled?: (event: CanvasWriteSettledEvent) => void;
  onSuggestions?: (event: CanvasSuggestionsEvent) => void;
}

/** Who changed a canvas: the user, or an agent by this call. */
export interface Change {
  readonly projectDir: string;
  readonly changedIds: readonly string[];
  readonly call?: CanvasCall;
  readonly writtenFrameId?: string;
}

/** What the window is told of its canvases, and tells of itself. */
export class Announcements {
  readonly #selections = new Map<string, ProjectSelection>();
  readonly #suggestions = new Map<string, readonly CanvasSuggestion[]>();

  constructor(private readonly options: AnnouncementOptions) {}

  setSelection(projectDir: string, { canvasId, activeCanvasId, selectedIds }: CanvasSelectionState): void {
    this.#selections.set(projectHash(projectDir), {
      canvasId,
      activeCanvasId: activeCanvasId ?? canvasId,
      selectedIds: [...selectedIds],
    });
  }

  selection(projectDir: string): ProjectSelection {
    return this.#selections.get(projectHash(projectDir)) ?? { canvasId: null, activeCanvasId: null, selectedIds: [] };
  }

  /** The event of the state that an engine has now, to be sent once that is on disk. */
  changeOf(engine: CanvasSessionEngine, { projectDir, changedIds, call, writtenFrameId }: Change): CanvasUpdateEvent {
    const { canUndo, canRedo } = engine;
    const doc = engine.snapshot();
    return {
      canUndo,
      canRedo,
      projectDir,
      canvasId: doc.id,
      revision: doc.revision,
      changedIds,
      actor: call ? 'agent' : 'user',
      ...(call && { tool: call.tool, turnId: call.turnId }),
      ...(call?.agentId && { agentId: call.agentId }),
      ...(writtenFrameId && { writtenFrameId }),
      doc,
    };
  }

  changed(change: CanvasUpdateEvent, call: CanvasCall | undefined): void {
    const active = this.selection(change.projectDir).activeCanvasId;
    const background = active !== null && active !== change.canvasId;
    this.options.onUpdated?.({ ...change, background });
    if (call && !background) this.presence(call, change.doc, 'edit', change.changedIds);
  }

  presence(
    { agentId }: CanvasCall,
    { id, revision }: Pick<CanvasDocument, 'id' | 'revision'>,
    action: CanvasPresenceEvent['action'],
    targetIds: readonly string[],
  ): void {
    if (targetIds.length === 0) return;
    this.options.onPresence?.({ canvasId: id, revision, agentId: agentId || 'primary', action, targetIds });
  }

  /** A write of sections into a frame ended without a change: the editor's preview of it has to go. */
  writeSettled(
    { projectDir, agentId }: CanvasCall,
    { canvas_id, frame_id }: Fields,
    errorCode?: CanvasErrorCode,
  ): void {
    const canvasId = typeof canvas_id === 'string' ? canvas_id.trim() : '';
    const frameId = typeof frame_id === 'string' ? frame_id.trim() : '';
    if (!canvasId || canvasId === 'new' || !frameId) return;
    const ok = errorCode === undefined;
    this.options.onWriteSettled?.({ agentId, projectDir, canvasId, frameId, ok, ...(errorCode && { errorCode }) });
  }

  suggest(projectDir: string, canvasId: string, suggestions: readonly CanvasSuggestion[]): void {
    this.#suggestions.set(engineKey(projectDir, canvasId), suggestions);
    this.options.onSuggestions?.({ projectDir, canvasId, suggestions });
  }

  suggestions(projectDir: string, canvasId: string): CanvasSuggestion[] {
    return [...(this.#suggestions.get(engineKey(projectDir, canvasId)) ?? [])];
  }
}
