import type { ConversationEntry } from '@varnok/desktop/shared/code-records';
import { code, failure } from '@varnok/shell/bridge';
import { shareEqual } from '@varnok/shell/lib/share-equal';
import type { Conversations } from './conversations';
import { type ActiveConversation, NEW_CONVERSATION, placeOf } from './current-session';
import { migrateFolderDrafts } from './draft-migration';
import { readTexts } from './host-records';
import type { Projects } from './projects';
import type { WorkspaceStore } from './workspace-state';
import { readActiveConversation } from './workspace-storage';

/**
 * What the workspace opens first. The rows are absent when they could not be
 * read: the stored place then stays as it is.
 */
export function placeToReopen(
  stored: ActiveConversation,
  folders: readonly string[],
  rows: readonly ConversationEntry[] | undefined,
): ActiveConversation {
  const { folder, session } = stored;
  if (folder === null || !rows) return stored;
  // A session may have moved into a worktree since.
  const row = session === null ? undefined : rows.find(({ id }) => id === session);
  if (row) return placeOf(row.directory, session, rows);
  const isThere = folders.includes(folder) || (session === null && rows.some(({ directory }) => directory === folder));
  // A session that was deleted or archived leaves its folder to begin anew.
  return isThere ? { ...stored, session: null } : NEW_CONVERSATION;
}

interface StartOptions {
  store: WorkspaceStore;
  projects: Projects;
  conversations: Conversations;
  /** The workspace has been left. */
  isOver: () => boolean;
}

/**
 * Brings the workspace back to where it was left, and what it still shows from then up to
 * date. Whatever fails, it becomes usable.
 */
export async function reopenAtStart({ store, projects, conversations, isOver }: StartOptions) {
  const { active: left, folders: before = [] } = store.getState();
  try {
    const folders = await code.projects().catch((error: unknown) => {
      store.notify(failure(error));
      return before;
    });
    if (isOver()) return;
    store.setState({ folders: [...new Set([...folders, ...before])] });
    void addKnownProjects(store, folders, before, isOver);

    // Read anew: a notice that was clicked meanwhile names another conversation.
    const stored = readActiveConversation();
    const listing = conversations.refresh().catch(() => undefined);
    await migrateFolderDrafts(stored).catch(() => undefined);
    const draftFolder = await conversations.draftFolder();
    const rows = await listing;
    if (isOver()) return;
    // What the user has opened since stays in front.
    if (store.getState().active === left) {
      store.setState({ active: shareEqual(left, placeToReopen(stored, folders, rows)) as ActiveConversation });
    }
    const { active } = store.getState();
    const folder = active.folder ?? draftFolder;
    if (folder) await projects.show(folder, active.session, true);
    // The settings may offer other models now; each folder learns of it when it is opened.
    store.setState(({ projects: open }) => ({ projects: new Map([...open].filter(([other]) => other === folder)) }));
  } catch (error) {
    if (!isOver()) store.notify(failure(error));
  } finally {
    if (!isOver()) store.setState({ starting: false });
  }
}

/** Those of the host come behind the user's own; what neither knows any more goes. */
async function addKnownProjects(
  store: WorkspaceStore,
  own: readonly string[],
  before: readonly string[],
  isOver: () => boolean,
) {
  const known = readTexts(await code.knownProjects().catch(() => before));
  if (isOver()) return;
  const gone = before.filter((folder) => !own.includes(folder) && !known.includes(folder));
  store.setState(({ folders = [] }) => ({
    folders: [...new Set([...folders, ...known])].filter((folder) => !gone.includes(folder)),
  }));
}
