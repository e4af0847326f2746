import { useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useCanvasState } from '../state/canvas-state';
import { type RowWindow, useRowWindow } from './row-window';
import { indexTree, shownEntries, type TreeEntry } from './tree-order';

const NOTHING: ReadonlyMap<string, TreeEntry> = new Map();

export interface TreeRows {
  readonly entries: ReadonlyMap<string, TreeEntry>;
  /** What isn't in a folded container, from the top. */
  readonly rows: readonly TreeEntry[];
  readonly folded: ReadonlySet<string>;
  readonly fold: (id: string, isFolded: boolean) => void;
  /** The row that Tab leads to. */
  readonly currentRow: number;
  readonly noteFocus: (id: string | undefined) => void;
  /** Moves the focus to a row, which may not be drawn yet. */
  readonly focusRow: (id: string | undefined) => void;
  readonly list: RowWindow;
  readonly rowOf: (id: string | undefined) => number;
}

/** Which rows the tree has, which of them are folded, and where the keyboard is among them. */
export function useTreeRows(): TreeRows {
  const doc = useCanvasState((state) => state.doc);
  // What is to be renamed, or was selected last.
  const followed = useCanvasState(({ renameId, selection }) => renameId ?? selection.at(-1));
  const entries = useMemo(() => (doc ? indexTree(doc) : NOTHING), [doc]);
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set());
  const [focusedId, setFocusedId] = useState<string>();
  const rows = useMemo(() => shownEntries(entries, folded), [entries, folded]);
  const list = useRowWindow(rows.length);
  const rowOf = (id: string | undefined) => (id === undefined ? -1 : rows.findIndex((entry) => entry.id === id));
  const lastRow = useRef(0);
  const known = [focusedId, followed].map(rowOf).find((row) => row >= 0);
  // After a deletion the next row takes its place.
  const currentRow = known ?? Math.min(lastRow.current, Math.max(0, rows.length - 1));
  useLayoutEffect(() => {
    lastRow.current = currentRow;
  }, [currentRow]);

  const awaited = useRef<string>(undefined);
  const parentId = entries.get(followed ?? '')?.parent?.id;
  useLayoutEffect(() => {
    awaited.current = followed;
    setFocusedId(followed);
    setFolded((last) => {
      const open = new Set(last);
      for (let around = entries.get(followed ?? '')?.parent; around; around = around.parent) open.delete(around.id);
      return open.size === last.size ? last : open;
    });
    // oxlint-disable-next-line exhaustive-deps -- not when something else changes: one may be looking elsewhere
  }, [followed, parentId]);
  useLayoutEffect(() => {
    const row = rowOf(awaited.current);
    if (row >= 0 && list.reveal(row)) awaited.current = undefined;
  });

  const wanted = useRef<string>(undefined);
  const hadFocus = useRef(false);
  useLayoutEffect(() => {
    const root = list.ref.current;
    const isLost = hadFocus.current && document.activeElement === document.body;
    const id = wanted.current ?? (isLost ? rows[currentRow]?.id : undefined);
    const row = id && root?.querySelector<HTMLElement>(`[data-tree-id="${CSS.escape(id)}"]`);
    if (row) {
      wanted.current = undefined;
      row.focus({ preventScroll: true });
    }
    hadFocus.current = Boolean(root?.contains(document.activeElement));
  });

  return {
    entries,
    rows,
    folded,
    fold: (id, isFolded) =>
      setFolded((last) => {
        const next = new Set(last);
        if (isFolded) next.add(id);
        else next.delete(id);
        return next;
      }),
    currentRow,
    noteFocus: setFocusedId,
    focusRow: (id) => {
      const row = rowOf(id);
      if (id === undefined || row < 0) return;
      wanted.current = id;
      setFocusedId(id);
      list.reveal(row);
    },
    list,
    rowOf,
  };
}
