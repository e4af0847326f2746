import { useNewest } from '@varnok/shell/lib/newest';
import { onWindowEvent } from '@varnok/shell/lib/window-events';
import { useEffect } from 'react';
import type { ComposerAttachments } from './attachments/use-attachments';
import type { ComposerDockProps } from './composer-dock';
import { takeFollowing } from './following-draft';
import { holdsRestored, restoredValue } from './restored-draft';
import type { Draft } from './use-draft';
import { joinValues, readStoredValue, withoutBlocks, withoutSent } from './value/composer-value';

type DraftEvents = Pick<
  ComposerDockProps,
  'draftDirectory' | 'session' | 'lastTurn' | 'restore' | 'onDraft' | 'onCanvasRefs'
> & {
  draft: Draft;
  attachments: ComposerAttachments;
  mode: string;
  /** A message is being prepared or sent. */
  isInFlight: () => boolean;
  isEmpty: boolean;
};

/** What happens to a draft from outside, and what others learn of it. */
export function useDraftEvents(events: DraftEvents) {
  const { draftDirectory, session, restore, draft, mode, isInFlight, isEmpty } = events;
  const { read, set, editor, blocks } = draft;
  const newest = useNewest(events);

  // A dock that was left during a send tells the one that shows the same draft by now.
  useEffect(
    () =>
      onWindowEvent('varnok:draft-settled', ({ key, sent, remaining, images }) => {
        if (key !== draftDirectory) return;
        const left = withoutSent(read(), readStoredValue(sent), readStoredValue(remaining));
        if (!left) return;
        set(left);
        for (const id of images) newest().attachments.remove(id);
      }),
    [draftDirectory, read, set, newest],
  );

  // The Computer is asked for anew in each session and mode. Comes before a restore, which may bring it back.
  useEffect(() => {
    const value = read();
    const kept = isInFlight() ? value : withoutBlocks(value, 'computer');
    if (kept !== value) set(kept);
    // oxlint-disable-next-line react/exhaustive-deps -- session and mode are what it answers to
  }, [session, mode, read, set, isInFlight]);

  const stamp = restore?.n;
  useEffect(() => {
    const { restore: draftToRestore, attachments } = newest();
    if (stamp === undefined || !draftToRestore) return;
    const { instead, onRestore } = draftToRestore;
    if (instead && !holdsRestored(instead, read(), attachments)) {
      onRestore();
      return;
    }
    set(restoredValue(draftToRestore));
    attachments.restore(draftToRestore);
    editor()?.focus();
    onRestore();
  }, [stamp, newest, read, set, editor]);

  const lastMessage = events.lastTurn?.id;
  useEffect(() => {
    const following = lastMessage === undefined ? undefined : takeFollowing(lastMessage);
    if (!following) return;
    newest().attachments.reattach(following);
    // The user may be in the middle of a word.
    set(joinValues(following.value, read(), ''));
  }, [lastMessage, read, set, newest]);

  useEffect(() => {
    newest().onDraft(isEmpty);
  }, [isEmpty, newest]);

  const canvases = JSON.stringify(
    blocks.flatMap((block) =>
      block.kind === 'canvas' && block.canvas.layerIds.length > 0
        ? [{ canvasId: block.canvas.canvasId, layerIds: block.canvas.layerIds }]
        : [],
    ),
  );
  useEffect(() => {
    newest().onCanvasRefs?.(JSON.parse(canvases));
  }, [canvases, newest]);
}
