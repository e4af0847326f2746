import type {
  AppIssue,
  ConversationEntry,
  ModelChoice,
  ProjectState,
  QueuedSend,
  RestoreDraft,
} from '@varnok/desktop/shared/code-records';
import type { WeeklyUsage } from '@varnok/desktop/shared/service-records';
import { failure } from '@varnok/shell/bridge';
import { storedModelChoice } from '@varnok/shell/models/model-choice';
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { PendingRestore } from '../composer/composer-dock';
import type { BusyFolderQuestion } from '../composer/submit';
import type { ActiveConversation, PlaceFacts } from './current-session';
import type { SessionMark } from './live-views';
import type { SidePanelState } from './panel-tabs';
import { NO_PLACES, type VisitedPlaces } from './visited-places';
import { readActiveConversation, readLastProject, readSessionModels, readWidth } from './workspace-storage';

export interface CanvasRef {
  readonly canvasId: string;
  readonly layerIds: readonly string[];
}

export interface PluginsRequest {
  /** How often it was opened; it begins anew each time. */
  opened: number;
  /** The app to show first. */
  app?: string;
  /** Signs in to that app again at once. */
  reconnects?: boolean;
}

/** All that the workspace knows, except for the live views, which change with every word. */
export interface WorkspaceState extends PlaceFacts {
  projects: ReadonlyMap<string, ProjectState>;
  marks: ReadonlyMap<string, SessionMark>;
  /** Sessions with news that nobody has seen. */
  unread: readonly string[];
  queued: readonly QueuedSend[];
  /** Where the next new conversation begins. */
  lastProject: string | undefined;
  notice: string | undefined;
  starting: boolean;
  /** Conversations that only a search finds. */
  archived: readonly ConversationEntry[];
  /** A new conversation is being made. */
  creating: boolean;
  /** Key of a conversation that could not be shown. */
  unreachable: string | undefined;
  /** "skills": the Plugins page stands in place of the conversation. */
  page: 'skills' | undefined;
  /** What Plugins was opened for. */
  plugins: PluginsRequest;
  /** For the way back, also after another product or the settings. */
  visited: VisitedPlaces;
  usage: WeeklyUsage | undefined;
  /** For conversations without a choice of their own. */
  model: ModelChoice;
  sessionModels: ReadonlyMap<string, ModelChoice>;

  /* By draft key. */
  restores: ReadonlyMap<string, PendingRestore>;

  /* By conversation key. */
  /** Sent messages that no view holds yet. */
  pending: ReadonlyMap<string, { id: string; text: string }>;
  /** What an undo, a redo or a rewind in flight is called. */
  rewinding: ReadonlyMap<string, string>;
  /** Where lies what an undo or a rewind took away. */
  keptIn: ReadonlyMap<string, NonNullable<RestoreDraft['keptIn']>>;

  /** `conversation` is the key of the conversation whose message an app stopped. */
  appIssue: (AppIssue & { conversation: string }) | undefined;
  busyFolder: BusyFolderQuestion | undefined;
  rewound: { key: string; files: number } | undefined;
  /** By folder. */
  panels: ReadonlyMap<string, SidePanelState>;
  /** Of the side panel, in pixels. */
  panelWidth: number;

  /** The user wants a canvas that is in front to lie over the workspace. */
  canvasExpanded: boolean;
  /** The user has turned to the conversation over it. */
  canvasChatOpen: boolean;
  /** A question of the agent has brought it there. */
  canvasAsks: boolean;
  /** Key of a conversation whose newest answer waits below it. */
  canvasAnswered: string | undefined;
  /** Layers that the draft names. */
  canvasRefs: readonly CanvasRef[];
}

export interface WorkspaceStore extends StoreApi<WorkspaceState> {
  notify: (text: string) => void;
  /** Shows Plugins, with an app in front if one is named. */
  openPlugins: (app?: string, reconnects?: boolean) => void;
  /** For what the user starts: takes the old notice away and shows the failure as the new one. */
  run: <T>(action: () => Promise<T>) => Promise<T | undefined>;
}

export function createWorkspaceStore(panels: WorkspaceState['panels']): WorkspaceStore {
  const active: ActiveConversation = readActiveConversation();
  const store = createStore<WorkspaceState>(() => ({
    active,
    draftFolder: undefined,
    folders: undefined,
    conversations: [],
    archived: [],
    projects: new Map(),
    marks: new Map(),
    unread: [],
    queued: [],
    lastProject: readLastProject(),
    notice: undefined,
    starting: true,
    creating: false,
    unreachable: undefined,
    page: undefined,
    plugins: { opened: 0 },
    visited: NO_PLACES,
    usage: undefined,
    model: storedModelChoice(),
    sessionModels: readSessionModels(),
    restores: new Map(),
    pending: new Map(),
    rewinding: new Map(),
    appIssue: undefined,
    busyFolder: undefined,
    rewound: undefined,
    keptIn: new Map(),
    panels,
    panelWidth: readWidth('panelWidth'),
    canvasExpanded: false,
    canvasChatOpen: false,
    canvasAsks: false,
    canvasAnswered: undefined,
    canvasRefs: [],
  }));
  const notify = (notice: string) => store.setState({ notice });
  return {
    ...store,
    notify,
    openPlugins: (app, reconnects = false) =>
      store.setState(({ plugins }) => ({
        page: 'skills',
        plugins: { opened: plugins.opened + 1, app, reconnects },
      })),
    async run(action) {
      if (store.getState().notice !== undefined) store.setState({ notice: undefined });
      try {
        return await action();
      } catch (error) {
        notify(failure(error));
        return undefined;
      }
    },
  };
}
