import { watch } from '@varnok/shell/lib/watch';
import { onWindowEvent } from '@varnok/shell/lib/window-events';
import { buildTurns } from '../turns/build-turns';
import { currentPlace } from './current-session';
import { isAtComposer } from './keyboard-owner';
import type { LiveViews } from './live-views';
import type { SidePanelTab } from './panel-tabs';
import type { WorkspaceState, WorkspaceStore } from './workspace-state';

type CanvasTab = Extract<SidePanelTab, { kind: 'canvas' }>;

/** The canvas in front of the open side panel. */
export function frontCanvas(state: WorkspaceState): CanvasTab | undefined {
  const { folder } = currentPlace(state);
  const panel = folder ? state.panels.get(folder) : undefined;
  const front = panel?.open ? panel.tabs.find(({ id }) => id === panel.active) : undefined;
  return front?.kind === 'canvas' ? front : undefined;
}

/** Id of the canvas that lies over the workspace. */
export function expandedCanvas(state: WorkspaceState): string | undefined {
  return state.canvasExpanded && !state.page ? frontCanvas(state)?.canvasId : undefined;
}

export function createExpandedCanvas(store: WorkspaceStore, views: LiveViews['store']) {
  const setChat = (isOpen: boolean) => {
    if (store.getState().canvasChatOpen !== isOpen) store.setState({ canvasChatOpen: isOpen });
  };
  /** Brings the conversation over the canvas. */
  const openChat = () => setChat(expandedCanvas(store.getState()) !== undefined);
  let asked: string | undefined;
  /** A question comes with its conversation, but covers nothing that the user is at: there it waits below. */
  const followQuestion = () => {
    const view = views.getState().get(currentPlace(store.getState()).key)?.view;
    const question = (view?.permissions[0] ?? view?.forms[0])?.id;
    if (question === asked) return;
    // The next one comes where the one before was answered.
    const isTurnedTo = asked === undefined ? isAtComposer() : store.getState().canvasAsks;
    asked = question;
    store.setState({ canvasAsks: question !== undefined && isTurnedTo });
  };
  let working: string | undefined;
  /** An answer covers nothing by itself either, but the user learns that there is one. */
  const followAnswer = () => {
    const state = store.getState();
    const { key } = currentPlace(state);
    const live = views.getState().get(key);
    const hasEnded = working === key && live?.working === false;
    working = live?.working ? key : undefined;
    const isInSight = expandedCanvas(state) === undefined || state.canvasChatOpen || state.canvasAsks;
    let answered = state.canvasAnswered;
    if (isInSight || working) answered = undefined;
    else if (hasEnded) {
      const latest = buildTurns(live.view, live.directory).at(-1);
      answered = latest?.final && !latest.error ? key : undefined;
    }
    if (answered !== state.canvasAnswered) store.setState({ canvasAnswered: answered });
  };
  return {
    toggle: () => store.setState(({ canvasExpanded }) => ({ canvasExpanded: !canvasExpanded })),
    openChat,
    /** Nothing on the canvas would say why nothing is drawn. */
    showFailure(reason: string) {
      if (expandedCanvas(store.getState()) === undefined) return;
      if (isAtComposer()) openChat();
      else store.notify(reason);
    },
    /** Back to the question that waits below the canvas, until it is answered. */
    openQuestion: () => store.setState({ canvasAsks: true }),
    /** Back to the canvas, with the keyboard. */
    closeChat() {
      const state = store.getState();
      if (expandedCanvas(state) === undefined || !(state.canvasChatOpen || state.canvasAsks)) return;
      store.setState({ canvasChatOpen: false, canvasAsks: false });
      const { activeElement } = document;
      if (activeElement instanceof HTMLElement && activeElement.closest('.code .pane')) activeElement.blur();
    },
    /** Answers the function that ends it. */
    follow() {
      followQuestion();
      followAnswer();
      const stops = [
        watch(store, expandedCanvas, (canvas) => canvas === undefined && setChat(false)),
        // What was added is written about next.
        onWindowEvent('varnok:attach-canvas', openChat),
        store.subscribe(followQuestion),
        views.subscribe(followQuestion),
        store.subscribe(followAnswer),
        views.subscribe(followAnswer),
      ];
      return () => stops.forEach((stop) => stop());
    },
  };
}

export type ExpandedCanvas = ReturnType<typeof createExpandedCanvas>;
