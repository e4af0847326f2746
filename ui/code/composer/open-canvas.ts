import { failure } from '@varnok/shell/bridge';
import { useNewest } from '@varnok/shell/lib/newest';
import { useMemo } from 'react';
import type { Draft } from '../drafts/draft';

export type OpenCanvas = (mode: 'reuse' | 'new') => Promise<{ canvasId: string; canvasName: string } | null>;

interface CanvasTarget {
  open: OpenCanvas | undefined;
  draft: Pick<Draft, 'read' | 'editor'>;
  notify: (text: string) => void;
}

/** Opens a canvas beside the conversation and names it in the draft. */
export function useCanvasOpening(target: CanvasTarget) {
  const newest = useNewest(target);
  return useMemo(() => {
    let isOpening = false;
    const openCanvas = async (mode: 'reuse' | 'new') => {
      const { open, draft, notify } = newest();
      if (!open || isOpening) return;
      isOpening = true;
      // The user may write on meanwhile.
      const before = draft.editor()?.place().before;
      try {
        const canvas = await open(mode);
        if (!canvas) return;
        const { canvasId, canvasName } = canvas;
        const isNamed = draft
          .read()
          .blocks.some(
            (block) =>
              block.kind === 'canvas' && block.canvas.canvasId === canvasId && block.canvas.layerIds.length === 0,
          );
        if (isNamed) draft.editor()?.focus();
        else {
          const named = { canvasId, canvasName, layerIds: [], label: canvasName };
          draft.editor()?.insertAttachments([{ kind: 'canvas', canvas: named }], { before });
        }
      } catch (error) {
        notify(error instanceof Error && error.message ? failure(error) : 'Could not open canvas');
      } finally {
        isOpening = false;
      }
    };
    return { openCanvas, isOpeningCanvas: () => isOpening };
  }, [newest]);
}
