import type { ConversationEntry } from '@varnok/desktop/shared/code-records';
import { code, desktop } from '@varnok/shell/bridge';
import { withEntry } from '@varnok/shell/lib/with-entry';
import { type ActiveConversation, conversationKey, currentPlace, NEW_CONVERSATION, placeOf } from './current-session';
import { readConversations } from './host-records';
import type { Projects } from './projects';
import type { ModelChoices } from './session-models';
import type { WorkspaceStore } from './workspace-state';

interface ConversationsOptions {
  store: WorkspaceStore;
  projects: Projects;
  models: Pick<ModelChoices, 'copy'>;
  /** Shows the views that have arrived, before a conversation is switched to. */
  showViews: () => void;
  /** Puts away what lies over the conversation. */
  uncover: () => void;
  /** What was asked beside a session that is deleted. */
  forgetQuestions: (session: string) => void;
}

/** The list of conversations, and all that changes which one is open. */
export function createConversations(options: ConversationsOptions) {
  const { store, projects, models, showViews, uncover, forgetQuestions } = options;
  const { run } = store;
  let listings = 0;
  let openings = 0;
  /** The folder made for a first message without a project; a second try of that message uses it again. */
  let madeFolder: string | undefined;

  const refresh = async (): Promise<readonly ConversationEntry[]> => {
    listings += 1;
    const own = listings;
    const all = readConversations(await code.call('conversations.list'));
    const rows = all.filter((row) => !row.archived);
    if (own === listings) {
      store.setState((state) => {
        const conversations = keepRows(state.conversations, rows);
        const archived = keepRows(
          state.archived,
          all.filter((row) => row.archived),
        );
        return conversations === state.conversations && archived === state.archived
          ? state
          : { conversations, archived };
      });
    }
    return rows;
  };
  const refreshQuietly = () => void refresh().catch(() => undefined);

  /** Where conversations without a project are drafted. */
  const draftFolder = async () => {
    const known = store.getState().draftFolder;
    if (known !== undefined) return known;
    const made: unknown = await code.call('conversations.draft');
    if (typeof made !== 'string') return undefined;
    store.setState({ draftFolder: made });
    return made;
  };

  /** A later answer must not undo a newer choice: tells whether anything else was opened since. */
  const begin = () => {
    openings += 1;
    const own = openings;
    return () => own === openings;
  };
  const setActive = (active: ActiveConversation) => {
    showViews();
    store.setState({ active });
  };
  /** Whoever goes to a conversation wants to see it. */
  const goTo = (active: ActiveConversation) => {
    setActive(active);
    uncover();
  };

  const open = (folder: string, session: string) =>
    run(async () => {
      const isLatest = begin();
      store.setState({ page: undefined });
      await projects.show(folder, session);
      // Opened, it is archived no longer.
      if (store.getState().archived.some(({ id }) => id === session)) await refresh();
      if (isLatest()) goTo(placeOf(folder, session, store.getState().conversations));
    });

  /** Begins a conversation in a folder, or without a project; `keepDraft` takes the words being written along. */
  const begins = async (folder: string | undefined, keepDraft = false) => {
    if (store.getState().creating) return;
    const target = folder ?? (await draftFolder().catch(() => undefined));
    if (!target) throw new Error('No-project sessions are unavailable. Try reopening Code.');
    if (store.getState().creating) return;
    store.setState({ creating: true, page: undefined });
    const isLatest = begin();
    try {
      await projects.ensureOpen(target);
      const isMoved = keepDraft && store.getState().active.session === null;
      const from = isMoved ? currentPlace(store.getState()).folder : undefined;
      await code.call('session.new', { directory: target, ...(from && { from }) });
      if (!keepDraft) madeFolder = undefined;
      if (!isLatest()) return;
      // A message that is still on its way from here belongs to the conversation before.
      store.setState(({ pending }) => ({ pending: withEntry(pending, conversationKey(target, null), undefined) }));
      const draftFrom = keepDraft ? currentPlace(store.getState()).draftKey || undefined : undefined;
      goTo({ folder: folder ?? null, session: null, ...(draftFrom && { draftFrom }) });
    } finally {
      store.setState({ creating: false });
    }
  };
  const create = (folder: string | undefined, keepDraft = false) =>
    run(async () => {
      const { active } = store.getState();
      try {
        await begins(folder, keepDraft);
      } catch (error) {
        // The folder may have been renamed: in a conversation without one the user can choose another.
        if (folder !== undefined && !keepDraft && store.getState().active === active) await begins(undefined);
        throw error;
      }
    });

  const change = (
    folder: string,
    id: string,
    request: (session: { directory: string; id: string }) => Promise<unknown>,
    stays = false,
  ) =>
    run(async () => {
      await request({ directory: folder, id });
      const { active } = store.getState();
      if (!stays && active.session === id) {
        // A worktree without its conversation leads nowhere; the project goes on.
        const next = active.standalone ? null : (active.project ?? folder);
        // The host tells what a new conversation may do there. What is known is that of an earlier one.
        const directory = next ?? (await draftFolder().catch(() => undefined));
        if (directory) await code.call('session.new', { directory }).catch(() => {});
        if (store.getState().active.session === id) setActive({ folder: next, session: null });
      }
      await refresh();
    });

  return {
    /** A command may have made the session of the new conversation that it was given in. */
    arrived(session: string | undefined, active: ActiveConversation) {
      const { folder } = currentPlace(store.getState());
      if (active === store.getState().active && active.session === null && session !== undefined && folder) {
        const { draftFrom: _, ...rest } = active;
        setActive({ ...rest, folder, session });
      }
      refreshQuietly();
    },
    refresh,
    refreshQuietly,
    draftFolder,
    begin,
    setActive,
    open,
    create,
    /** A new conversation where the last one was, or where the newest one is. */
    createAnywhere() {
      const { lastProject, folders, conversations } = store.getState();
      const rows = conversations.filter(({ standalone }) => !standalone);
      const isKnown =
        lastProject !== undefined &&
        (folders?.includes(lastProject) || rows.some(({ directory }) => directory === lastProject));
      return create(isKnown ? lastProject : (rows[0]?.project ?? rows[0]?.directory));
    },
    chooseProject(folder: string | undefined) {
      if (folder !== currentPlace(store.getState()).project) void create(folder, true);
    },
    addFolder: (keepDraft = false) =>
      run(async () => {
        const folder = await code.pickFolder();
        if (!folder) return;
        const own = await code.projects();
        // Those that only the host knows stay behind them.
        store.setState(({ folders = [] }) => ({ folders: [...new Set([...own, ...folders])] }));
        await begins(folder, keepDraft);
      }),
    removeFolder: (folder: string) =>
      run(async () => {
        await code.removeProject(folder);
        const folders = (store.getState().folders ?? []).filter((other) => other !== folder);
        const isOpen = currentPlace(store.getState()).folder === folder;
        store.setState({ folders });
        if (!isOpen) return;
        store.setState({ page: undefined });
        setActive({ ...NEW_CONVERSATION, folder: folders[0] ?? null });
        if (folders[0]) await begins(folders[0]);
      }),
    reveal: (folder: string) => run(() => desktop.code.reveal(folder)),
    rename: (folder: string, id: string, title: string) =>
      change(folder, id, (session) => code.call('session.rename', { ...session, title }), true),
    archive: (folder: string, id: string) => change(folder, id, (session) => code.call('session.archive', session)),
    remove: (folder: string, id: string) =>
      change(folder, id, async (session) => {
        await code.call('session.delete', session);
        forgetQuestions(id);
      }),
    duplicate: (folder: string, id: string) =>
      run(async () => {
        await projects.ensureOpen(folder, id);
        const isLatest = begin();
        const copy = await code.call('session.duplicate', { directory: folder, id });
        if (typeof copy === 'string') models.copy(id, copy);
        if (typeof copy === 'string' && isLatest()) {
          store.setState({ page: undefined });
          goTo({ ...placeOf(folder, id, store.getState().conversations), session: copy });
        }
        await refresh();
      }),
    madeFolder: {
      get: () => madeFolder,
      set: (folder: string | undefined) => {
        madeFolder = folder;
      },
    },
  };
}

export type Conversations = ReturnType<typeof createConversations>;

/** Unchanged rows stay the same objects, and an unchanged list the same list: most refreshes bring no news. */
function keepRows(
  last: readonly ConversationEntry[],
  next: readonly ConversationEntry[],
): readonly ConversationEntry[] {
  const known = new Map(last.map((row) => [row.id, row]));
  const rows = next.map((row) => {
    const old = known.get(row.id);
    return old && JSON.stringify(old) === JSON.stringify(row) ? old : row;
  });
  return rows.length === last.length && rows.every((row, at) => row === last[at]) ? last : rows;
}
