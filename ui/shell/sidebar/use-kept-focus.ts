import { useEffect, useLayoutEffect, useRef } from 'react';

/** When a row of a sidebar goes away with the keyboard on it, the row that takes its place gets it. */
export function useKeptFocus() {
  const last = useRef<{ row: Element; list: Element; at: number }>(undefined);
  useEffect(() => {
    const focused = ({ target }: FocusEvent) => {
      const row = target instanceof Element ? target.closest('.row-box') : null;
      const list = row?.closest('nav');
      last.current = row && list ? { row, list, at: rowsOf(list).indexOf(row) } : undefined;
    };
    document.addEventListener('focusin', focused);
    return () => document.removeEventListener('focusin', focused);
  }, []);

  useLayoutEffect(() => {
    if (!last.current) return;
    const { row, list, at } = last.current;
    // More rows may have come before it.
    if (row.isConnected) last.current.at = rowsOf(list).indexOf(row);
    if (row.isConnected || document.activeElement !== document.body) return;
    last.current = undefined;
    const rows = rowsOf(list);
    rows[Math.min(at, rows.length - 1)]?.querySelector<HTMLElement>('.row')?.focus();
  });
}

const rowsOf = (list: Element) => [...list.querySelectorAll('.row-box')];
