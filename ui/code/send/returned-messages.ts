import { code } from '@varnok/shell/bridge';
import { draftOf } from '../drafts/drafts';
import { currentPlace } from '../workspace/current-session';
import type { LiveViews } from '../workspace/live-views';
import type { WorkspaceStore } from '../workspace/workspace-state';

/** Milliseconds after which the text of a draft is on disk. */
const STORED = 1000;

/**
 * Messages that were cancelled, or waited when the user stopped the work, go into their draft as soon as
 * its composer is there. The host keeps them until they are stored there: better twice after a kill than never.
 */
export function createTakingBack({ store, views }: { store: WorkspaceStore; views: LiveViews }) {
  const inDraft = new Set<string>();
  const underWay = new Set<string>();

  const returned = () => {
    const state = store.getState();
    const { folder: directory, key, draftKey } = currentPlace(state);
    const { session, returned: all = [] } = views.newest(key)?.view ?? {};
    const messages = all.filter(({ id }) => !underWay.has(id));
    // An undo or a rewind is about to replace what stands in the draft.
    if (!directory || !session || messages.length === 0 || state.rewinding.has(key) || state.restores.has(draftKey)) {
      return undefined;
    }
    const draft = draftOf(draftKey);
    return draft.editor() ? { directory, session: session.id, messages, draft } : undefined;
  };

  return async () => {
    await returned()?.draft.loaded();
    const found = returned();
    if (!found) return;
    const { directory, session, messages, draft } = found;
    for (const { id } of messages) underWay.add(id);
    const fresh = messages.filter(({ id }) => !inDraft.has(id));
    if (fresh.length > 0) {
      draft.takeBack(fresh);
      for (const { id } of fresh) inDraft.add(id);
      await Promise.all([draft.written(), new Promise((resolve) => setTimeout(resolve, STORED))]);
    }
    for (const { id } of messages) {
      // A host that has ended tells of it again.
      await code.call('session.forgetReturned', { directory, session, id }).catch(() => {});
      underWay.delete(id);
    }
  };
}
