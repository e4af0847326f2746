import type { QueuedAppshot } from '@varnok/shell/appshots/appshot-queue';
import { withEntry } from '@varnok/shell/lib/with-entry';
import { currentPlace } from '../workspace/current-session';
import { type WorkspaceStore } from '../workspace/workspace-state';
import type { BrowserComment } from './comment-text';

/** A draft keeps the newest of each. */
const MOST_SHOTS = 4;
const MOST_COMMENTS = 8;

/** Appshots and page comments that wait in the drafts. */
export function createDraftCaptures(store: WorkspaceStore) {
  const draftKey = () => currentPlace(store.getState()).draftKey;
  return {
    addShots: (taken: readonly QueuedAppshot[]) =>
      store.setState(({ shots }) => ({ shots: withAdded(shots, draftKey(), taken, MOST_SHOTS) })),
    addComment: (comment: BrowserComment) =>
      store.setState(({ comments }) => ({ comments: withAdded(comments, draftKey(), [comment], MOST_COMMENTS) })),
    removeShot: (id: string) => store.setState(({ shots }) => ({ shots: without(shots, draftKey(), id) })),
    removeComment: (id: string) => store.setState(({ comments }) => ({ comments: without(comments, draftKey(), id) })),
  };
}

export type DraftCaptureActions = ReturnType<typeof createDraftCaptures>;

type Waiting<T> = ReadonlyMap<string, readonly T[]>;

function withAdded<T>(all: Waiting<T>, key: string, added: readonly T[], most: number): Waiting<T> {
  return withEntry(all, key, [...(all.get(key) ?? []), ...added].slice(-most));
}

function without<T extends { id: string }>(all: Waiting<T>, key: string, id: string): Waiting<T> {
  return withEntry(
    all,
    key,
    all.get(key)?.filter((item) => item.id !== id),
  );
}
