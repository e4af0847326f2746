import { type CanvasDocument, countCanvasItems, findItemInDoc } from '@varnok/canvas-core/interface';
import { desktop, failure } from '@varnok/shell/bridge';
import type { CanvasCommands, CanvasParts } from './canvas-state';
import { OptimisticEditQueue } from './edit-queue';

interface History {
  readonly canUndo?: boolean;
  readonly canRedo?: boolean;
}

/** The way between the view and the shell's document. */
export interface DocumentSync {
  /** Absent while no canvas is open. */
  readonly queue: () => OptimisticEditQueue | undefined;
  /** Takes the document of an answer, whatever its revision, and shows it with the edits that are still on their way. */
  readonly take: (answer: History & { readonly doc: CanvasDocument }) => void;
  /** What can be undone, if the answer tells. */
  readonly noteHistory: (answer: History) => void;
  /** Opens the canvas of the view's inputs; answers what closes it. */
  readonly open: () => () => void;
}

export function createDocumentSync(
  { store, props, live, isBusy }: CanvasParts,
  { showNotice, fitView, isWatching }: Pick<CanvasCommands, 'showNotice' | 'fitView'> & { isWatching: () => boolean },
): DocumentSync {
  let queue: OptimisticEditQueue | undefined;
  /** The view has once been moved to where things are. */
  let hasFitted = false;
  let itemCount = 0;

  const show = (doc: CanvasDocument) =>
    store.setState(({ selection }) => {
      const left = selection.filter((id) => findItemInDoc(doc, id));
      return { doc, loadError: undefined, selection: left.length === selection.length ? selection : left };
    });
  const noteHistory = ({ canUndo, canRedo }: History) =>
    store.setState((last) => ({ canUndo: canUndo ?? last.canUndo, canRedo: canRedo ?? last.canRedo }));
  /** On opening, and for whoever watches an agent add something; never under somebody's hands. */
  const fitWhenNew = (doc: CanvasDocument, isAgent: boolean) => {
    const { total } = countCanvasItems(doc);
    const hasNew = !hasFitted || (isAgent && total > itemCount && isWatching());
    itemCount = total;
    if (total === 0 || !hasNew) return;
    hasFitted = true;
    const before = live.current;
    requestAnimationFrame(() => !isBusy() && live.current === before && fitView());
  };

  const open = () => {
    const { folder, canvasId } = props();
    let isOpen = true;
    hasFitted = false;
    store.setState({ loadError: undefined, notice: undefined, review: undefined, batch: undefined, statusOpen: false });
    const opened = new OptimisticEditQueue({
      onDocChange: show,
      onNotice: showNotice,
      fetchLatest: () => desktop.canvas.open(folder, canvasId),
    });
    queue = opened;

    const receive = async () => {
      const answer = await desktop.canvas.openSession(folder, canvasId);
      const { doc, batch, review } = answer;
      if (!isOpen || (opened.confirmed && opened.confirmed.revision > doc.revision)) return;
      store.setState((last) => ({
        batch: last.batch ?? batch,
        review:
          review &&
          ['pending', 'checking'].includes(review.status) &&
          !(last.review && last.review.revision >= review.revision)
            ? review
            : last.review,
      }));
      noteHistory(answer);
      show(opened.syncConfirmed(doc, true));
      props().onRenameTab(doc.name);
      fitWhenNew(doc, false);
    };
    receive().catch((error) => isOpen && store.setState({ loadError: failure(error) }));

    const stop = [
      desktop.canvas.onUpdated((event) => {
        if (event.canvasId !== canvasId) return;
        noteHistory(event);
        show(opened.syncConfirmed(event.doc));
        props().onRenameTab(event.doc.name);
        if (event.actor === 'user') hasFitted = true;
        fitWhenNew(event.doc, event.actor === 'agent');
      }),
      desktop.canvas.onReview((review) => {
        if (review.canvasId !== canvasId) return;
        store.setState((last) => (last.review && last.review.revision > review.revision ? last : { review }));
      }),
      desktop.canvas.onVariantBatch((batch) => {
        if (batch && batch.canvasId !== canvasId) return;
        const isDone = !batch || batch.items.every(({ status }) => status === 'ready');
        store.setState({ batch: batch ?? undefined, ...(isDone && { statusOpen: false }) });
      }),
    ];
    return () => {
      isOpen = false;
      opened.dispose();
      if (queue === opened) queue = undefined;
      for (const end of stop) end();
    };
  };

  return {
    queue: () => queue,
    take: (answer) => {
      noteHistory(answer);
      if (queue) show(queue.syncConfirmed(answer.doc, true));
    },
    noteHistory,
    open,
  };
}
