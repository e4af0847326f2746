/*
 * Lays out the area below the thread and connects the composer to the workspace. SessionDock takes
 * the open session and the activity derived from it, and draws notices, a project switcher on the
 * welcome scene, the floats and then the composer. SessionComposer reads the workspace through
 * separate selectors, and its callbacks write back through the store, history, panels and
 * conversations. The two parts share one element: a div inside the floats, which SessionDock keeps
 * in state and hands to the composer. A measuring effect publishes two CSS properties, one on the
 * parent pane and one on the dock.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { ComposerDock } from '../composer/composer-dock';
import { followSession } from '../drafts/drafts';
import { planFromTodos } from '../turns/plan-and-context';
import { canvasFolder } from '../workspace/current-session';
import { expandedCanvas, frontCanvas } from '../workspace/expanded-canvas';
import { openFilePaths } from '../workspace/panel-tabs';
import { resolveModelChoice } from '../workspace/session-models';
import type { OpenSession } from '../workspace/use-open-session';
import { useWorkspace, useWorkspaceState } from '../workspace/workspace';
import { ActivityFloats } from './activity-floats';
import { DockNotices } from './dock-notices';
import { ProjectSwitcher } from './project-switcher';
import type { SessionActivity } from './session-activity';
import '@varnok/shell/composer/dock.css';

interface SessionDockProps {
  session: OpenSession;
  activity: SessionActivity;
  scene: 'welcome' | 'conversation';
}

/**
 * One shared empty list, because a new [] on each render would be a new reference and look like a
 * change to memos and effects that compare by identity.
 */
const NONE: never[] = [];

/** Below the thread: what the user has to know, what the agent does, and the composer. */
export function SessionDock({ session, activity, scene }: SessionDockProps) {
  const { panels } = useWorkspace();
  const { folder = '', key, project, live, viewSession, opening } = session;
  const dock = useRef<HTMLDivElement>(null);
  // State instead of a ref: the div exists only after the first commit, and storing it renders
  // again, so the composer gets null first and then the element.
  const [taskSlot, setTaskSlot] = useState<HTMLDivElement | null>(null);
  useDockHeight(dock);

  const { isLive, lastMessage, changes, floatingAgents } = activity;
  const view = live?.view;
  const plan = useMemo(() => (isLive ? planFromTodos(view, lastMessage) : NONE), [isLive, view, lastMessage]);
  return (
    <div ref={dock} className="dock" data-scene={scene}>
      <DockNotices folder={folder} conversation={key} />
      {scene === 'welcome' && viewSession === undefined && (
        <div className="project-row">
          <ProjectSwitcher project={project} chip />
        </div>
      )}
      <div className="floats">
        <div ref={setTaskSlot} />
        {!opening && viewSession !== undefined && view?.status === 'ready' && (
          <ActivityFloats
            key={JSON.stringify([folder, viewSession, lastMessage])}
            directory={folder}
            session={viewSession}
            plan={plan}
            changes={(isLive && changes?.value) || NONE}
            agents={floatingAgents}
            openChanges={(file) => panels.openTab({ kind: 'changes', turn: lastMessage, file })}
            openAgent={(child) => panels.openTab({ kind: 'agent', child })}
          />
        )}
      </div>
      <SessionComposer session={session} taskSlot={taskSlot} />
    </div>
  );
}

/** The composer with all that it asks of the workspace. */
function SessionComposer({ session, taskSlot }: { session: OpenSession; taskSlot: HTMLDivElement | null }) {
  const { store, models, history, sending, panels, conversations, projects } = useWorkspace();
  const { folder = '', key, draftKey, isLoose, live, turns, viewSession, opening, composerSession } = session;
  // The callbacks below keep the value from their own render, and compare it with the store later
  // to tell whether the user has moved on meanwhile.
  const active = useWorkspaceState((state) => state.active);
  const creating = useWorkspaceState((state) => state.creating);
  const panel = useWorkspaceState((state) => state.panels.get(folder));
  // The selector returns the stored panel and the paths are derived here, so the list keeps its
  // identity until the panel itself changes.
  const openFiles = useMemo(() => (panel ? openFilePaths(panel) : NONE), [panel]);
  const activeCanvas = useWorkspaceState(frontCanvas);
  const canvasAtSend = useWorkspaceState(expandedCanvas);
  const canvases = useWorkspaceState((state) => canvasFolder(folder, state));
  const restore = useWorkspaceState((state) => state.restores.get(draftKey));
  const busyFolder = useWorkspaceState((state) => state.busyFolder);
  const rewinding = useWorkspaceState((state) => state.rewinding.get(key));
  const own = useWorkspaceState((state) => (composerSession ? state.sessionModels.get(composerSession) : undefined));
  const otherwise = useWorkspaceState((state) => state.model);

  const choice = resolveModelChoice({
    own,
    otherwise,
    live,
    opening,
    lastModel: session.entry?.lastModel,
    models: session.projectState?.models,
  });
  // The host may start again under an open conversation, where somebody writes.
  const [openDraft, setOpenDraft] = useState<string>();
  // Once a draft has been open, a later opening of the same draft no longer reaches the composer
  // as such. With key A open, openDraft is A; if opening turns true again, the composer still gets
  // false unless a conversation is being created. Another key starts over.
  const hasOpened = openDraft === draftKey;
  // Setting state while rendering makes React render again before the children do. It can't loop,
  // since on the next pass openDraft equals draftKey and the condition is false.
  if (!opening && !hasOpened) setOpenDraft(draftKey);
  // After a reload the draft may show a message whose view came first.
  const rows = useWorkspaceState((state) => state.conversations);
  const queued = useWorkspaceState((state) => state.queued);
  // Rows and queued are read only to trigger this: settle takes no arguments, and runs after each
  // commit in which one of the dependencies changed.
  useEffect(() => sending.settle(), [sending, draftKey, rows, queued]);
  return (
    <ComposerDock
      key={draftKey}
      folder={folder}
      canvasFolder={canvases}
      session={composerSession}
      draftDirectory={draftKey}
      standaloneDraft={isLoose}
      opening={creating || (opening && !hasOpened)}
      project={session.projectState}
      live={opening ? undefined : live}
      working={!opening && (live?.working ?? false)}
      lastTurn={opening ? undefined : turns.at(-1)}
      rewinding={rewinding}
      choice={choice}
      setChoice={(next) => models.choose(viewSession, next)}
      activeCanvas={activeCanvas}
      canvasAtSend={canvasAtSend}
      openFiles={openFiles}
      restore={restore}
      busyFolder={busyFolder}
      setBusyFolder={(question) => store.setState({ busyFolder: question })}
      taskSlot={taskSlot}
      send={sending.send}
      run={store.run}
      notify={store.notify}
      openProject={projects.openProject}
      onSubmittedCommand={(answered, used) => {
        // Runs for each submitted command, also when no session came back and answered is
        // undefined.
        models.remember(answered, used);
        // Only a command sent without a session, which now has one, moves its draft along. The
        // last argument is true when the store's active object is no longer the one seen at
        // render, compared by identity.
        if (active.session === null && answered !== undefined) {
          followSession(draftKey, answered, store.getState().active !== active);
        }
        conversations.arrived(answered, active);
      }}
      ask={(question) => {
        // The tab opens first and in any case, so an empty question still shows the side panel but
        // asks nothing.
        panels.openTab({ kind: 'side' });
        if (question) void history.ask(question);
      }}
      review={() => panels.openTab({ kind: 'changes' })}
      undo={() => void history.undo()}
      redo={() => void history.redo()}
      onCanvasRefs={(canvasRefs) => store.setState({ canvasRefs })}
      onOpenCanvas={isLoose ? undefined : panels.openCanvas}
    />
  );
}

/** Pixels: the header, and the row of buttons that the list belongs to. */
const ABOVE = 96;

/** Publishes the dock's height for what stands above it, and how high a list there may be. */
function useDockHeight(dock: React.RefObject<HTMLDivElement | null>) {
  // The ref object stays the same, so this runs once for each mount of the dock.
  useEffect(() => {
    const element = dock.current;
    const pane = element?.parentElement;
    if (!element || !pane) return;
    const measure = () => {
      // Set on the parent, since custom properties inherit downwards and the thread is a sibling
      // of the dock.
      pane.style.setProperty('--dock-height', `${element.offsetHeight}px`);
      // The list may reach from the lower edge of the floats up to ABOVE: an edge at 700 gives
      // 604px, one at 80 gives 0px instead of a negative height.
      const bottom = element.querySelector('.floats')?.getBoundingClientRect().bottom ?? 0;
      element.style.setProperty('--activity-above', `${Math.max(0, bottom - ABOVE)}px`);
    };
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    // The pane is watched too: when it changes height the floats move, though the dock may keep
    // its size.
    sizes.observe(pane);
    return () => {
      sizes.disconnect();
      // The pane can outlive the dock and would keep a stale height. The other property sits on
      // the dock's own element and goes with it.
      pane.style.removeProperty('--dock-height');
    };
  }, [dock]);
}
