import type { MarkItem } from './marks-record';

type Items = readonly MarkItem[];

/** Earlier and undone states of one picture's marks. */
export interface MarkHistory {
  past: readonly Items[];
  future: readonly Items[];
}

export interface HistoryStep {
  history: MarkHistory;
  items: Items;
}

export const EMPTY_HISTORY: MarkHistory = { past: [], future: [] };
const MAX_STEPS = 128;

/** The history after `items` have been replaced. */
export function remember({ past }: MarkHistory, items: Items): MarkHistory {
  return { past: [...past, items].slice(-MAX_STEPS), future: [] };
}

/** Marks that came with the picture have no history: they go one by one. */
export function undoStep({ past, future }: MarkHistory, items: Items): HistoryStep | undefined {
  const earlier = past.at(-1) ?? (items.length > 0 ? items.slice(0, -1) : undefined);
  return earlier && { history: { past: past.slice(0, -1), future: [items, ...future] }, items: earlier };
}

export function redoStep({ past, future }: MarkHistory, items: Items): HistoryStep | undefined {
  const [next, ...later] = future;
  return next && { history: { past: [...past, items].slice(-MAX_STEPS), future: later }, items: next };
}
