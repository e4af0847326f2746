import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import type { Workspace } from '../create-workspace';
import type { WorkspaceState } from './workspace-state';

export type { Workspace };

export const WorkspaceContext = createContext<Workspace | undefined>(undefined);

export function useWorkspace(): Workspace {
  const workspace = useContext(WorkspaceContext);
  if (!workspace) throw new Error('Code workspace required');
  return workspace;
}

/** One selected value; the component renders again only when it changes. */
export function useWorkspaceState<T>(select: (state: WorkspaceState) => T): T {
  return useStore(useWorkspace().store, select);
}
