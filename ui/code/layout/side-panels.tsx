import { isPlainObject } from '@varnok/desktop/shared/values';
import { memo, useCallback, useLayoutEffect, useMemo, useRef } from 'react';
import { shownMessages } from '../records/messages';
import { isSummaryBusy } from '../records/subagents';
import type { BackgroundItem } from '../side-panel/launch-page';
import { type PanelSession, SidePanel } from '../side-panel/side-panel';
import { frontCanvas } from '../workspace/expanded-canvas';
import {
  EMPTY_SIDE_PANEL,
  type SidePanelState,
  type SideQuestion,
  sidePanelTabKinds,
  tabTitle,
} from '../workspace/panel-tabs';
import type { OpenSession } from '../workspace/use-open-session';
import { useWorkspace, useWorkspaceState } from '../workspace/workspace';
import type { WorkspaceState } from '../workspace/workspace-state';
import { MAIN_COLUMN_RESERVE, PANEL_WIDTH, storeWidth } from '../workspace/workspace-storage';
import type { SessionActivity } from './session-activity';

interface SidePanelsProps {
  session: OpenSession;
  activity: SessionActivity;
}

/** One panel for each folder that has tabs. Those of other folders live on out of sight. */
export function SidePanels({ session, activity }: SidePanelsProps) {
  const { folder } = session;
  const panels = useWorkspaceState((state) => state.panels);
  const front = useWorkspaceState(frontCanvas);
  const width = useWorkspaceState((state) => state.panelWidth);
  const shown = usePanelSession(session, activity);
  useRoomForCanvas(front?.id);
  return [...panels]
    .filter(([, { tabs }]) => tabs.length > 0)
    .map(([owner, state]) => (
      <FolderPanel
        key={owner}
        folder={owner}
        state={state}
        session={owner === folder ? shown : undefined}
        width={width}
      />
    ));
}

/** From here on a panel has room for a canvas and is left alone. */
const CANVAS_ROOM = 760;
const WIDEST_CANVAS = 820;
/** Between sidebar, thread and panel. */
const MARGINS = 48;

/** A canvas that comes to the front gets a wider panel, as far as the thread keeps its room; it isn't remembered. */
function useRoomForCanvas(tab: string | undefined) {
  const { store } = useWorkspace();
  useLayoutEffect(() => {
    const row = tab && document.querySelector('.side-panel[data-open]')?.parentElement;
    if (!row) return undefined;
    let windowWidth = 0;
    /** The panel's own width, and what it has got in its place. */
    let [own, given] = [0, 0];
    const observer = new ResizeObserver(() => {
      // The sidebar came or went; a window that changes its size says nothing about the panel.
      if (windowWidth !== 0 && windowWidth !== innerWidth) {
        windowWidth = innerWidth;
        return;
      }
      windowWidth = innerWidth;
      const room = Math.min(WIDEST_CANVAS, row.clientWidth - MAIN_COLUMN_RESERVE - MARGINS);
      const { panelWidth } = store.getState();
      // Room that came with a hidden sidebar, or over the whole window, goes again.
      if (panelWidth !== given) own = panelWidth;
      if (own >= CANVAS_ROOM) return;
      given = Math.max(own, PANEL_WIDTH.min, room);
      store.setState({ panelWidth: given });
    });
    observer.observe(row);
    return () => observer.disconnect();
  }, [tab, store]);
}

interface FolderPanelProps {
  folder: string;
  state: SidePanelState;
  /** Absent while another folder is open. */
  session: PanelSession | undefined;
  width: number;
}

const FolderPanel = memo(function FolderPanel({ folder, state, session, width }: FolderPanelProps) {
  const { panels, store } = useWorkspace();
  const setState = useCallback(
    (change: (last: SidePanelState) => SidePanelState) => panels.update(folder, change),
    [panels, folder],
  );
  const resize = useMemo(
    () => ({
      set: (panelWidth: number) => store.setState({ panelWidth }),
      save: (next: number) => storeWidth('panelWidth', next),
    }),
    [store],
  );
  // Out of sight it keeps what it showed last, and with it what the user had unfolded or typed.
  const last = useRef(session);
  if (session) last.current = session;
  return (
    <SidePanel
      folder={folder}
      state={state}
      setState={setState}
      visible={session !== undefined}
      session={last.current ?? NO_SESSION}
      width={width}
      resize={resize}
    />
  );
});

const NOTHING: never[] = [];
const ignore = () => undefined;
const NO_SESSION: PanelSession = {
  changes: {
    session: undefined,
    first: undefined,
    latest: undefined,
    hasTurn: () => false,
    revision: '',
    result: undefined,
    undo: ignore,
    redo: undefined,
  },
  side: { items: NOTHING, session: undefined, suggestionTurn: undefined, ask: ignore },
  agents: NOTHING,
  canvasAgents: NOTHING,
  working: false,
  avatars: new Map(),
  outcomes: new Map(),
  background: NOTHING,
};

function sideQuestions({ panels }: WorkspaceState, folder: string | undefined): readonly SideQuestion[] {
  const tab = folder ? panels.get(folder)?.tabs.find(({ kind }) => kind === 'side') : undefined;
  return (tab?.kind === 'side' && tab.asked) || NOTHING;
}

/** The same record while only the words of an answer grow. */
function usePanelSession(session: OpenSession, activity: SessionActivity): PanelSession {
  const { history, views } = useWorkspace();
  const { folder, key, live, turns, viewSession } = session;
  const { firstMessage, lastMessage, revision, changes: result, subagents, animals, outcomes, isWorking } = activity;
  const hasUndone = live?.view.session?.revert !== undefined;
  const suggestionTurn = turns.findLast(({ text }) => text.trim() !== '')?.id;
  const asked = useWorkspaceState((state) => sideQuestions(state, folder));
  const background = useBackground(folder, activity);
  const canvasAgents = useMemo(
    () =>
      subagents.map((agent) => ({
        id: agent.id,
        title: agent.title?.trim() || 'Subagent',
        running: isSummaryBusy(agent),
      })),
    [subagents],
  );

  return useMemo(
    () => ({
      changes: {
        session: viewSession,
        first: firstMessage,
        latest: lastMessage,
        hasTurn: (id: string) => {
          const view = views.newest(key)?.view;
          return (
            view !== undefined && shownMessages(view).some((message) => isPlainObject(message) && message.id === id)
          );
        },
        revision,
        result,
        undo: () => void history.undo(),
        redo: hasUndone ? () => void history.redo() : undefined,
      },
      side: {
        items: asked.filter((item) => item.session === viewSession),
        session: viewSession,
        suggestionTurn,
        ask: (question, failed) => void history.ask(question, failed),
      },
      agents: subagents,
      canvasAgents,
      working: isWorking,
      avatars: animals,
      outcomes,
      background,
    }),
    [
      history,
      views,
      key,
      viewSession,
      firstMessage,
      lastMessage,
      revision,
      result,
      hasUndone,
      asked,
      suggestionTurn,
      subagents,
      canvasAgents,
      isWorking,
      animals,
      outcomes,
      background,
    ],
  );
}

/** What runs and what is open, for the launch page. */
function useBackground(folder: string | undefined, { steps, isWorking }: SessionActivity): readonly BackgroundItem[] {
  const { panels } = useWorkspace();
  const panel = useWorkspaceState((state) => (folder ? state.panels.get(folder) : undefined)) ?? EMPTY_SIDE_PANEL;
  const isShown = panel.tabs.some(({ id, kind }) => id === panel.active && kind === 'new');
  return useMemo(() => {
    if (!isShown) return NOTHING;
    const running = isWorking ? steps.filter((step) => step.running) : [];
    return [
      ...running.map(
        ({ verb, subject, waits }): BackgroundItem => ({
          icon: 'terminal',
          label: (waits && subject) || `${verb} ${subject}`.trim(),
          state: waits ? verb : 'Running',
          running: !waits,
        }),
      ),
      ...panel.tabs.flatMap((tab): BackgroundItem[] => {
        if (tab.kind !== 'terminal' && tab.kind !== 'browser') return [];
        const isLoading = tab.kind === 'browser' && tab.state?.loading;
        const hasExited = tab.kind === 'terminal' && tab.exited;
        return [
          {
            icon: sidePanelTabKinds[tab.kind].icon,
            label: tabTitle(tab, panel.tabs),
            state: isLoading ? 'Loading' : hasExited ? 'Exited' : 'Open',
            open: () => panels.activate(tab.id),
          },
        ];
      }),
    ];
  }, [isShown, isWorking, steps, panel, panels]);
}
