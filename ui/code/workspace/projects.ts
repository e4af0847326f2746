import type { ProjectState } from '@varnok/desktop/shared/code-records';
import { code, failure } from '@varnok/shell/bridge';
import { watch } from '@varnok/shell/lib/watch';
import { withEntry } from '@varnok/shell/lib/with-entry';
import { currentPlace } from './current-session';
import { readProjectState } from './host-records';
import { type WorkspaceStore } from './workspace-state';

/** Folders as the Code host has them open. */
export function createProjects(store: WorkspaceStore) {
  const opening = new Set<string>();

  const openProject = async (folder: string, session?: string | null): Promise<ProjectState> => {
    const state = readProjectState(
      await code.call('project.open', { directory: folder, session: session ?? undefined }),
    );
    store.setState(({ projects }) => ({ projects: withEntry(projects, folder, state) }));
    return state;
  };

  /**
   * Has the host send the session's view. Opening a folder already shows the session it names;
   * with `anew` that happens also to one that is open.
   */
  const show = async (folder: string, session: string | null, anew = false) => {
    const isOpen = !anew && store.getState().projects.has(folder);
    const shown = isOpen ? undefined : (await openProject(folder, session)).current;
    if (session !== null && shown !== session) await code.call('session.open', { directory: folder, id: session });
  };

  const showCurrent = async () => {
    const state = store.getState();
    const { folder, key } = currentPlace(state);
    if (state.starting || !folder || state.projects.has(folder) || opening.has(folder)) return;
    opening.add(folder);
    if (state.unreachable !== undefined) store.setState({ unreachable: undefined });
    try {
      await show(folder, state.active.session);
    } catch (error) {
      store.setState({ notice: failure(error), unreachable: key });
    } finally {
      opening.delete(folder);
    }
  };

  return {
    openProject,
    show,
    /** Keeps the open conversation's folder open, also when the host has started anew. */
    followCurrent: () =>
      watch(
        store,
        (state) => [state.starting, currentPlace(state).folder, state.projects, state.active.session],
        () => void showCurrent(),
      ),
    tryAgain() {
      store.setState({ notice: undefined });
      void showCurrent();
    },
    async ensureOpen(folder: string, session?: string) {
      if (!store.getState().projects.has(folder)) await openProject(folder, session);
    },
  };
}

export type Projects = ReturnType<typeof createProjects>;
