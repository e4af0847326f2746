import type { CanvasDocument, CanvasFrame, LayerNode } from '@varnok/canvas-core/document/types';
import type {
  CanvasAnswer,
  CanvasPreferenceChange,
  CanvasPreferences,
  CanvasPresenceEvent,
  CanvasReference,
  CanvasReviewHead,
  CanvasRevised,
  CanvasSelectionState,
  CanvasSession,
  CanvasSuggestion,
  CanvasSuggestionsEvent,
  CanvasSummary,
  CanvasTurnUndo,
  CanvasUpdateEvent,
  CanvasWriteSettledEvent,
  CopyItem,
  CreatedFrame,
  CreatedLayer,
  CreateFrameInput,
  CreateLayerInput,
  Drops,
  FontLoadResult,
  IconRef,
  IconToPathInput,
  LayerPatch,
  MeasuredBox,
  Offset,
  VariantBatchState,
} from './canvas-records';
import type { CodeAppearance } from './code-appearance';
import type { CanvasStepDiscarded, CanvasToolDelta, CodeNewsName } from './code-protocol';
import type {
  AccountStatus,
  AppLogo,
  Appshot,
  AppshotStatus,
  Area,
  BrowserTabState,
  ComputerState,
  ContextMenuRequest,
  FileInfo,
  PickedElement,
  PreferencesSnapshot,
  RecentApp,
  UpdateState,
} from './desktop-records';
import type { Preferences, PreferencesChange, Theme } from './preferences';

/**
 * Requests of the page: each channel with its arguments and its result.
 * Handler, bridge object and page compile against this one table. Arguments
 * are what the page should send; handlers check what really arrives.
 */
export interface Requests {
  'window:whenShown': () => void;
  'app:ready': () => void;
  'app:notify': (notice: { title: string; body: string; route: string }) => void;
  'window:titleBar': (height: number) => void;
  'theme:set': (theme: Theme) => void;

  'account:status': () => AccountStatus;
  'account:login': () => { userCode: string };
  'account:reopen': () => void;
  'account:wait': () => AccountStatus;
  'account:cancel': () => unknown;
  'account:logout': () => unknown;

  'prefs:get': () => PreferencesSnapshot;
  'prefs:set': (change: PreferencesChange) => Preferences;
  'prefs:importCodeBackground': () => CodeAppearance | null;
  'prefs:resetCodeAppearance': () => CodeAppearance;
  'prefs:openAtLogin': (value: boolean) => void;
  'update:check': () => 'unavailable' | 'ready' | 'error' | 'current';
  'update:state': () => UpdateState | null;
  'update:ready': () => string | null;
  'update:restart': () => 'none' | 'busy' | 'restarting';

  'code:appLogo': (source: string) => AppLogo | undefined;
  'code:cacheAppLogo': (id: string, source: string) => 'updated' | 'unchanged' | false;
  'code:call': (method: string, params?: Record<string, unknown>) => unknown;
  'code:projects': () => string[];
  'code:knownProjects': () => string[];
  'code:pickFolder': () => string | undefined;
  'code:pickSkill': (kind: 'folder' | 'zip') => string | undefined;
  'code:saveAttachment': (name: string, bytes: Uint8Array) => string;
  'code:addFolder': (folder: string) => string;
  'code:removeProject': (folder: string) => void;
  'code:reveal': (folder: string) => void;

  'files:grant': (file: string) => void;
  'files:info': (file: string) => FileInfo;
  'files:readText': (file: string) => { text: string; modified: number };
  /**
   * `modified` tells what the text may replace: the file as it was changed last at that time, or none at all
   * (null). Otherwise nothing is written, and the answer says what became of the file.
   */
  'files:writeText': (file: string, text: string, modified?: number | null) => number | 'changed' | 'deleted';
  'files:openDefault': (file: string) => void;
  'files:reveal': (file: string) => void;
  'files:watch': (file: string) => number;
  'files:unwatch': (id: number) => void;

  'appshot:retry': () => AppshotStatus;
  'appshot:recent': () => RecentApp | null;
  'appshot:captureRecent': (id: number) => void;
  /** Without a place to land on, the flight is dropped. */
  'appshot:land': (flight: number, rect?: Area) => void;
  'appshot:test': (hwnd: number) => void;
  'computer:status': () => ComputerState | null;
  'computer:stop': () => void;

  'browser:open': (id: string, url: string, folder: string) => { id: string; url: string };
  'browser:go': (id: string, url: string) => void;
  'browser:action': (id: string, action: 'back' | 'forward' | 'reload' | 'stop' | 'focus' | 'external') => void;
  'browser:bounds': (id: string, rect: Area | null) => void;
  'browser:close': (id: string) => void;
  /** Closes it too, but asks the user where its page wants that; false when they stay. */
  'browser:leave': (id: string) => boolean;
  'browser:pick': (id: string) => PickedElement | null;
  'browser:cancelPick': (id: string) => void;

  'canvas:attach': (directory: string) => void;
  'canvas:list': (directory: string) => CanvasSummary[];
  'canvas:preferences': (directory: string) => CanvasPreferences;
  'canvas:changePreference': (directory: string, change: CanvasPreferenceChange) => CanvasPreferences;
  'canvas:create': (directory: string, name?: string, activeStyle?: string) => CanvasDocument;
  'canvas:pasteLayers': (
    directory: string,
    canvasId: string,
    items: readonly CopyItem[],
    baseRevision: number,
  ) => CanvasAnswer & { createdIds: readonly string[] };
  'canvas:controlVariants': (
    directory: string,
    canvasId: string,
    batchId: string,
    action: 'stop' | 'retry',
    target?: string,
  ) => void;
  'canvas:retryReview': (directory: string, canvasId: string, revision: number) => void;
  'canvas:open': (directory: string, canvasId: string) => CanvasSession;
  'canvas:createFrame': (
    directory: string,
    canvasId: string,
    input: CreateFrameInput,
    baseRevision?: number,
  ) => CreatedFrame;
  'canvas:createLayer': (
    directory: string,
    canvasId: string,
    input: CreateLayerInput,
    baseRevision?: number,
  ) => CreatedLayer;
  'canvas:editLayers': (
    directory: string,
    canvasId: string,
    patches: readonly LayerPatch[],
    baseRevision?: number,
  ) => CanvasRevised & { changedIds: readonly string[] };
  'canvas:deleteLayers': (
    directory: string,
    canvasId: string,
    ids: readonly string[],
    baseRevision?: number,
  ) => CanvasRevised & { deletedIds: readonly string[] };
  'canvas:convertIconToPath': (
    directory: string,
    canvasId: string,
    input: IconToPathInput,
    baseRevision?: number,
  ) => CanvasRevised & { layer: LayerNode };
  'canvas:duplicateFrame': (
    directory: string,
    canvasId: string,
    frameId: string,
    name?: string,
  ) => CanvasAnswer & { frame: CanvasFrame };
  'canvas:duplicateLayers': (
    directory: string,
    canvasId: string,
    ids: readonly string[],
    offset?: Offset,
    baseRevision?: number,
    drops?: Drops,
  ) => CanvasRevised & { createdIds: readonly string[] };
  'canvas:groupLayers': (
    directory: string,
    canvasId: string,
    ids: readonly string[],
    name?: string,
    baseRevision?: number,
    bounds?: Readonly<Record<string, MeasuredBox>>,
  ) => CanvasRevised & { group: LayerNode };
  'canvas:ungroupLayer': (
    directory: string,
    canvasId: string,
    layerId: string,
    baseRevision?: number,
  ) => CanvasRevised & { childIds: readonly string[] };
  /** `isAgents`: it was an agent's write that was taken back. */
  'canvas:undo': (directory: string, canvasId: string) => CanvasAnswer & { changed: boolean; isAgents?: boolean };
  'canvas:redo': (directory: string, canvasId: string) => CanvasAnswer & { changed: boolean };
  'canvas:undoAgentTurn': (directory: string, canvasId: string, turnId: string, agentId?: string) => CanvasTurnUndo;
  'canvas:captureReference': (directory: string, canvasId: string, ids?: readonly string[]) => CanvasReference;
  'canvas:setSelection': (directory: string, state?: CanvasSelectionState) => void;
  'canvas:suggestions': (directory: string, canvasId: string) => CanvasSuggestion[];
  'canvas:ensureFonts': (
    directory: string,
    families: readonly string[],
  ) => { css: string; results: readonly FontLoadResult[]; warnings: readonly string[] };
  'canvas:ensureIcons': (icons: readonly IconRef[]) => {
    svgInnerMap: Readonly<Record<string, string>>;
    warnings: readonly string[];
  };

  'context-menu:run': (action: string, value?: unknown) => void;
}

/** What the shell tells the page: each channel with its arguments. */
export interface Events {
  'app:navigate': [route: string];
  'account:changed': [];
  'code:event': [name: CodeNewsName, data: unknown];
  'canvas:toolDelta': [delta: CanvasToolDelta];
  'canvas:stepDiscarded': [step: CanvasStepDiscarded];
  /** Null for a personal preference. */
  'canvas:preferencesChanged': [folder: string | null];
  'canvas:updated': [event: CanvasUpdateEvent];
  'canvas:presence': [event: CanvasPresenceEvent];
  'canvas:review': [review: CanvasReviewHead];
  'canvas:variantBatch': [batch: VariantBatchState];
  'canvas:writeSettled': [event: CanvasWriteSettledEvent];
  'canvas:suggestions': [event: CanvasSuggestionsEvent];
  'computer:state': [state: ComputerState | null];
  appshot: [capture: Appshot | { error: string }];
  'appshot:status': [status: AppshotStatus];
  'update:ready': [version: string];
  'update:state': [state: UpdateState];
  'files:changed': [path: string];
  'context-menu:open': [request: ContextMenuRequest];
  'browser:state': [state: BrowserTabState];
  'browser:closed': [tab: { id: string }];
  'browser:popup': [request: { id: string; url: string }];
  'browser:agentTab': [tab: { folder: string; id: string; url: string; focus: boolean }];
  /** `asks`: to go on, the user has to answer its page. */
  'browser:focusTab': [tab: { folder: string; id: string; asks?: boolean }];
  'browser:agent': [value: { id: string; busy: boolean; session: string }];
}

export type RequestChannel = keyof Requests;
export type EventChannel = keyof Events;
export type RequestArguments<C extends RequestChannel> = Parameters<Requests[C]>;
export type RequestResult<C extends RequestChannel> = ReturnType<Requests[C]>;
