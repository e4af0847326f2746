import { useNewest } from '@varnok/shell/lib/newest';
import { useEffect } from 'react';
import { currentPlace } from './current-session';
import { frontCanvas } from './expanded-canvas';
import { useWorkspace } from './workspace';
import { handleWorkspaceKeys, type WorkspaceKeys } from './workspace-keys';

export function useWorkspaceKeys(own: Pick<WorkspaceKeys, 'toggleSidebar' | 'navigate'>) {
  const { store, panels, canvas } = useWorkspace();
  const newest = useNewest(own);
  useEffect(() => {
    const pressed = (event: KeyboardEvent) => {
      const state = store.getState();
      const { folder, isLoose } = currentPlace(state);
      const panel = folder && !state.page ? state.panels.get(folder) : undefined;
      handleWorkspaceKeys(event, {
        ...newest(),
        closeTab: panel?.open && panel.active ? panels.closeActiveTab : undefined,
        toggleTerminal: folder && !isLoose ? panels.toggleTerminal : undefined,
        toggleCanvas: state.page || !frontCanvas(state) ? undefined : canvas.toggle,
        closeChat: canvas.closeChat,
      });
    };
    window.addEventListener('keydown', pressed);
    return () => window.removeEventListener('keydown', pressed);
  }, [store, panels, canvas, newest]);
}
