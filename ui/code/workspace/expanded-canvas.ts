import { watch } from '@varnok/shell/lib/watch';
import { onWindowEvent } from '@varnok/shell/lib/window-events';
import { currentPlace } from './current-session';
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

export function createExpandedCanvas(store: WorkspaceStore) {
  const setChat = (isOpen: boolean) => {
    if (store.getState().canvasChatOpen !== isOpen) store.setState({ canvasChatOpen: isOpen });
  };
  /** Brings the conversation over the canvas. */
  const openChat = () => setChat(expandedCanvas(store.getState()) !== undefined);
  return {
    toggle: () => store.setState(({ canvasExpanded }) => ({ canvasExpanded: !canvasExpanded })),
    openChat,
    /** Back to the canvas, with the keyboard. */
    closeChat() {
      if (!store.getState().canvasChatOpen) return;
      setChat(false);
      const { activeElement } = document;
      if (activeElement instanceof HTMLElement && activeElement.closest('.code .pane')) activeElement.blur();
    },
    /** Answers the function that ends it. */
    follow() {
      const stops = [
        watch(store, expandedCanvas, (canvas) => canvas === undefined && setChat(false)),
        // What was added is written about next.
        onWindowEvent('varnok:attach-canvas', openChat),
      ];
      return () => stops.forEach((stop) => stop());
    },
  };
}

export type ExpandedCanvas = ReturnType<typeof createExpandedCanvas>;
