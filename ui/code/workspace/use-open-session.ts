import type { ConversationEntry, ProjectState } from '@varnok/desktop/shared/code-records';
import type { CodeViewEvent } from '@varnok/desktop/shared/session-records';
import { useMemo } from 'react';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/shallow';
import { buildTurns } from '../turns/build-turns';
import type { Turn } from '../turns/turn';
import { currentPlace, type Place } from './current-session';
import { useWorkspace, useWorkspaceState } from './workspace';

/** Where the user is. The same record until it changes. */
export function usePlace(): Place {
  return useWorkspaceState(useShallow(currentPlace));
}

/** The conversation on screen as it is drawn. */
export interface OpenSession extends Place {
  live: CodeViewEvent | undefined;
  turns: readonly Turn[];
  /** Id of the session whose view is there. */
  viewSession: string | undefined;
  /** Its view is still to come. */
  opening: boolean;
  /** Whose composer this is: absent for a new conversation. */
  composerSession: string | undefined;
  pending: { id: string; text: string } | undefined;
  project: string | undefined;
  projectState: ProjectState | undefined;
  entry: ConversationEntry | undefined;
}

export function useOpenSession(): OpenSession {
  const { views } = useWorkspace();
  const place = usePlace();
  const { folder, key } = place;
  const session = useWorkspaceState((state) => state.active.session) ?? undefined;
  const live = useStore(views.store, (all) => all.get(key));
  const pending = useWorkspaceState((state) => state.pending.get(key));
  const projectState = useWorkspaceState((state) => (folder ? state.projects.get(folder) : undefined));
  const entry = useWorkspaceState((state) => state.conversations.find(({ id }) => id === session));

  const turns = useMemo(() => buildTurns(live?.view, folder ?? ''), [live?.view, folder]);
  const viewSession = live?.view.session?.id;
  const isUnfinished = live?.view.status === 'connecting' && turns.length === 0;
  const opening = folder !== undefined && session !== undefined && (viewSession !== session || isUnfinished);
  return {
    ...place,
    live,
    turns,
    viewSession,
    opening,
    composerSession: opening ? session : viewSession,
    pending,
    projectState,
    entry,
  };
}
