import { hasCanvasContent } from '@varnok/canvas-core/interface';
import { composerOver } from '../stage/above-composer';
import {
  contentBounds,
  FIRST_VIEW,
  fitViewportToBounds,
  selectionBounds,
  unionBounds,
  type Viewport,
  zoomAtPoint,
} from '../stage/viewport';
import type { CanvasCommands, CanvasParts } from '../state/canvas-state';

/** Shows everything, or the given items, and does so again when the canvas gets more or less room. */
export function createFitView(
  parts: CanvasParts,
): Pick<CanvasCommands, 'fitView' | 'zoomBy'> & { readonly isWatching: () => boolean } {
  const { live, elements, store } = parts;
  /** The last view of everything, or the one that is to become it when there is room. */
  let wholeView: Viewport | undefined;
  /** Items that are to be shown when there is room. */
  let waiting: readonly string[] | undefined;
  const fitView = (ids?: readonly string[]) => {
    live.forgetPlace();
    const { width = 0, height = 0 } = live.stageRect() ?? {};
    const { doc } = store.getState();
    if (!ids) wholeView = live.current;
    waiting = ids;
    if (!doc || width < 20 || height < 20) return;
    waiting = undefined;
    const drawn = unionBounds((ids ?? []).flatMap((id) => elements.boxOf(id) ?? []));
    const bounds = drawn
      ? { ...drawn, width: Math.max(16, drawn.width), height: Math.max(16, drawn.height) }
      : ids
        ? selectionBounds(doc, ids)
        : contentBounds(doc);
    const view = fitViewportToBounds(bounds, width, height - heightUnderComposer(parts));
    live.set(view);
    live.settleZoom(view.zoom);
    wholeView = ids ? undefined : view;
  };
  live.resized = () => {
    const { doc } = store.getState();
    if (waiting) fitView(waiting);
    else if (live.current === wholeView && !parts.isBusy()) fitView();
    else if (doc && hasCanvasContent(doc)) live.keepMiddle();
  };
  const zoomBy = (factor: number) => {
    const { width = 0, height = 0 } = live.stageRect() ?? {};
    const view = zoomAtPoint(live.current, live.current.zoom * factor, width / 2, height / 2);
    live.set(view);
    live.settleZoom(view.zoom);
  };
  /** Another view would take everybody from their place who has gone to one, or is about to change something. */
  const isWatching = () => {
    const { selection, tool } = store.getState();
    const isHere = live.stage?.closest('.cv-root')?.matches(':hover, :focus-within');
    const isAtWork = isHere && (selection.length > 0 || tool !== 'select');
    return !isAtWork && (live.current === wholeView || live.current === FIRST_VIEW);
  };
  return { fitView, zoomBy, isWatching };
}

/** Of an expanded canvas the composer covers the lower edge. */
function heightUnderComposer({ live: { stage }, props }: CanvasParts): number {
  const composer = props().expanded ? composerOver(stage) : undefined;
  if (!stage || !composer) return 0;
  return Math.max(0, stage.getBoundingClientRect().bottom - composer.getBoundingClientRect().top);
}
