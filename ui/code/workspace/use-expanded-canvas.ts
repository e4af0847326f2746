import { useMemo } from 'react';
import { useStore } from 'zustand';
import { currentPlace } from './current-session';
import { expandedCanvas } from './expanded-canvas';
import { useWorkspace, useWorkspaceState } from './workspace';

interface ExpandedCanvas {
  canvasId: string;
  /** The conversation lies over it: the user wants that, or the agent asks something. */
  hasChat: boolean;
}

export function useExpandedCanvas(): ExpandedCanvas | undefined {
  const { views } = useWorkspace();
  const canvasId = useWorkspaceState(expandedCanvas);
  const isChatOpen = useWorkspaceState(({ canvasChatOpen }) => canvasChatOpen);
  const key = useWorkspaceState((state) => currentPlace(state).key);
  const hasQuestion = useStore(views.store, (all) => {
    const view = all.get(key)?.view;
    return view !== undefined && view.permissions.length + view.forms.length > 0;
  });
  const hasChat = isChatOpen || hasQuestion;
  return useMemo(() => (canvasId === undefined ? undefined : { canvasId, hasChat }), [canvasId, hasChat]);
}
