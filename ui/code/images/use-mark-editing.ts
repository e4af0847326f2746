/*
 * Keeps undo histories by picture id, while the marks themselves stay with the caller. Each render
 * works out the possible steps from the history and the current items; taking one stores the new
 * history and hands the new marks to `update`.
 */
import { useState } from 'react';
import { EMPTY_HISTORY, type HistoryStep, type MarkHistory, redoStep, remember, undoStep } from './mark-history';
import { type ImageMarks, type ImageSize, type MarkItem, marksOf } from './marks-record';

export interface MarkEditing {
  set: (items: readonly MarkItem[]) => void;
  undo: () => void;
  redo: () => void;
  canUndo: boolean;
  canRedo: boolean;
}

/** Changes to the marks of the shown picture. Each picture keeps its history as long as the viewer is open. */
export function useMarkEditing(
  item: { id: string; marks?: ImageMarks },
  size: ImageSize | undefined,
  update: (id: string, marks: ImageMarks | undefined) => void,
): MarkEditing {
  const [histories, setHistories] = useState<ReadonlyMap<string, MarkHistory>>(new Map());
  const { id, marks } = item;
  const items = marks?.items ?? [];
  const history = histories.get(id) ?? EMPTY_HISTORY;
  const undone = undoStep(history, items);
  const redone = redoStep(history, items);

  // Does nothing until the size is known, or when there is no step to take.
  const apply = (step: HistoryStep | undefined) => {
    if (!size || !step) return;
    // A copied map is needed, since React skips a state that is the same object.
    setHistories(new Map(histories).set(id, step.history));
    update(id, marksOf(id, size, [...step.items]));
  };
  return {
    set: (next) => apply({ history: remember(history, items), items: next }),
    undo: () => apply(undone),
    redo: () => apply(redone),
    canUndo: undone !== undefined,
    canRedo: redone !== undefined,
  };
}
