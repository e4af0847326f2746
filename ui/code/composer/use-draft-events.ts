import { useNewest } from '@varnok/shell/lib/newest';
import { onWindowEvent } from '@varnok/shell/lib/window-events';
import { useEffect, useRef } from 'react';
import { restoredValue } from '../drafts/restored-draft';
import type { ShownDraft } from '../drafts/use-draft';
import { canvasSelectionBlocks } from '../message/canvas-blocks';
import { withoutBlocks } from '../message/composer-value';
import type { ComposerDockProps } from './composer-dock';
import { watchKeyboard } from './dock-place';

type DraftEvents = Pick<ComposerDockProps, 'session' | 'restore' | 'rewinding' | 'onCanvasRefs'> & {
  draft: ShownDraft;
  mode: string;
  /** A message is being prepared or sent. */
  isInFlight: () => boolean;
};

/** What happens to a draft from outside, and what others learn of it. */
export function useDraftEvents(events: DraftEvents) {
  const { session, restore, rewinding, draft, mode, isInFlight } = events;
  const { read, set, editor, attachRead, blocks } = draft;
  const newest = useNewest(events);

  useEffect(() => {
    const stopFiles = onWindowEvent('varnok:attach-file', (file) => {
      if (file.path) attachRead([file], 0);
    });
    const stopCanvases = onWindowEvent('varnok:attach-canvas', (selection) => {
      if (selection.canvasId) editor()?.insertAttachments(canvasSelectionBlocks(selection));
    });
    return () => {
      stopFiles();
      stopCanvases();
    };
  }, [attachRead, editor]);

  // The Computer is asked for anew in each session and mode. Comes before a restore, which may bring it back.
  useEffect(() => {
    const value = read();
    const kept = isInFlight() ? value : withoutBlocks(value, 'computer');
    if (kept !== value) set(kept);
    // oxlint-disable-next-line react/exhaustive-deps -- session and mode are what it answers to
  }, [session, mode, read, set, isInFlight]);

  /** During an undo the user may have turned elsewhere. */
  const mayTakeKeyboard = useRef<() => boolean>(() => true);
  useEffect(() => {
    if (rewinding) mayTakeKeyboard.current = watchKeyboard();
  }, [rewinding]);

  const stamp = restore?.n;
  useEffect(() => {
    const { restore: draftToRestore, draft: shown } = newest();
    if (stamp === undefined || !draftToRestore) return;
    const { instead, isAdded, onRestore } = draftToRestore;
    if (!instead || shown.holds(instead)) {
      if (isAdded) shown.prepend(restoredValue(draftToRestore));
      else shown.restore(draftToRestore);
      if (isAdded || mayTakeKeyboard.current()) shown.editor()?.focus();
    }
    onRestore();
  }, [stamp, newest]);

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
