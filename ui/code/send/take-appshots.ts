import { appshotQueue } from '@varnok/shell/appshots/appshot-queue';
import { playAppshotChime } from '@varnok/shell/appshots/chime';
import { watch } from '@varnok/shell/lib/watch';
import type { Draft } from '../drafts/draft';
import type { Conversations } from '../workspace/conversations';
import { currentPlace } from '../workspace/current-session';
import type { LiveViews } from '../workspace/live-views';
import { type WorkspaceStore } from '../workspace/workspace-state';

interface AppshotsOptions {
  store: WorkspaceStore;
  views: LiveViews;
  conversations: Conversations;
  currentDraft: () => Draft;
}

/**
 * Moves the appshots that wait into the draft, in a new conversation when that
 * is what the user means. Answers the function that ends it.
 */
export function followAppshots({ store, views, conversations, currentDraft }: AppshotsOptions): () => void {
  const take = async () => {
    const state = store.getState();
    if (state.starting) return;
    const problem = appshotQueue.takeError();
    if (problem) store.notify(`Could not take the appshot: ${problem}`);
    const taken = appshotQueue.take();
    if (taken.length === 0) return;
    if (taken.some(({ sound }) => sound !== false)) playAppshotChime();

    const { folder, key, project } = currentPlace(state);
    const [firstFolder] = state.folders ?? [];
    if (!folder && !firstFolder) store.notify('Open a folder to use the appshot.');
    const wantsNew = taken.some(
      ({ destination }) => destination === 'new' || (destination === 'automatic' && !appshotQueue.recentlyUsed()),
    );
    const view = views.newest(key)?.view;
    store.setState({ page: undefined });
    if (wantsNew && (view?.session || view?.messages.length)) await conversations.create(project);
    else if (!folder && firstFolder) conversations.setActive({ folder: firstFolder, session: null });
    currentDraft().addShots(taken);
  };

  const stops = [
    appshotQueue.subscribe(() => void take()),
    watch(
      store,
      ({ starting }) => starting,
      () => void take(),
    ),
  ];
  // Some were taken while another product was shown.
  void take();
  return () => stops.forEach((stop) => stop());
}
