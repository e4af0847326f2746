import { useMemo } from 'react';
import { expandedCanvas } from './expanded-canvas';
import { useWorkspaceState } from './workspace';

interface ExpandedCanvas {
  canvasId: string;
  /** The conversation lies over it: the user wants that, or the agent asks something. */
  hasChat: boolean;
}

export function useExpandedCanvas(): ExpandedCanvas | undefined {
  const canvasId = useWorkspaceState(expandedCanvas);
  const hasChat = useWorkspaceState(({ canvasChatOpen, canvasAsks }) => canvasChatOpen || canvasAsks);
  return useMemo(() => (canvasId === undefined ? undefined : { canvasId, hasChat }), [canvasId, hasChat]);
}
