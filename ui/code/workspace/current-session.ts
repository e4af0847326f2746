import type { ConversationEntry } from '@varnok/desktop/shared/code-records';

/** The conversation the workspace shows, in the form it is stored. */
export interface ActiveConversation {
  /** Null for a new conversation without a project. */
  folder: string | null;
  /** Null until the first message has made a session. */
  session: string | null;
  /** Without a project: the folder belongs to the conversation. */
  standalone?: boolean;
  /** Of a conversation in a worktree, the project the worktree belongs to. */
  project?: string;
  /** The draft that a new conversation took over. */
  draftFrom?: string;
}

export const NEW_CONVERSATION: ActiveConversation = { folder: null, session: null };

/** What the place of the open conversation follows from. */
export interface PlaceFacts {
  active: ActiveConversation;
  /** Holds the draft of a conversation that has no project yet. */
  draftFolder: string | undefined;
  folders: readonly string[] | undefined;
  conversations: readonly ConversationEntry[];
}

export interface Place {
  /** Absent while nothing can be opened. */
  folder: string | undefined;
  /** A new conversation without a project. */
  isLoose: boolean;
  /** Absent for conversations without a project. */
  project: string | undefined;
  /** Names the live view and everything that runs for the conversation. */
  key: string;
  /** Names the draft and what belongs to it. */
  draftKey: string;
}

/** The session's id, else a name for the unsent conversation of the folder. */
export function conversationKey(folder: string, session: string | null | undefined): string {
  return session ?? `draft:${folder}`;
}

export function currentPlace(facts: PlaceFacts): Place {
  const { active } = facts;
  const folder = active.folder === null ? facts.draftFolder : reachableFolder(active.folder, facts);
  return {
    folder,
    isLoose: folder !== undefined && active.folder === null,
    project: active.standalone ? undefined : (active.project ?? active.folder ?? undefined),
    key: folder === undefined ? '' : conversationKey(folder, active.session),
    draftKey: active.session ?? active.draftFrom ?? folder ?? '',
  };
}

function reachableFolder(folder: string, { active, folders, conversations }: PlaceFacts): string | undefined {
  const isKnown =
    active.standalone === true ||
    active.project !== undefined ||
    folders?.includes(folder) ||
    conversations.some(({ directory }) => directory === folder);
  return isKnown ? folder : undefined;
}

/** The folder whose canvases belong to a conversation's folder: a worktree has those of its project. */
export function canvasFolder(folder: string, { active, conversations }: PlaceFacts): string {
  const project = active.folder === folder ? active.project : undefined;
  return project ?? conversations.find(({ directory }) => directory === folder)?.project ?? folder;
}

/** What a conversation's row adds to its folder and session. */
export function placeOf(
  folder: string,
  session: string | null,
  conversations: readonly ConversationEntry[],
): ActiveConversation {
  const row = conversations.find(({ id, directory }) => (session === null ? directory === folder : id === session));
  return {
    folder,
    session,
    ...(row?.standalone && { standalone: true }),
    ...(row?.project !== undefined && { project: row.project }),
  };
}

/** Whose skills and apps count: those of the project, else those for conversations without one. */
export function skillsPlace(facts: PlaceFacts): { folder: string | undefined; isProject: boolean } {
  const { folder, project } = currentPlace(facts);
  const isProject = folder !== undefined && project !== undefined;
  return { folder: isProject ? folder : facts.draftFolder, isProject };
}
