import { localFileUrl } from '@varnok/shell/files/file-paths';
import { Skeleton } from '@varnok/shell/kit/loading';
import { type CellPlace, cellAddress, columnLetters, moveCell, readsAsNumber } from '@varnok/shell/viewers/sheet-grid';
import { type OpenSheets, type SheetInfo, useCells, useSheets } from '@varnok/shell/viewers/sheet-source';
import { useEffect, useRef, useState } from 'react';
import { useLeftPlace } from './left-places';
import { SHEET_ROW_HEIGHT, sheetWindow } from './sheet-window';
import { MAX_SHEET_BYTES } from './viewer-kinds';
import '@varnok/shell/viewers/sheet.css';
import './sheet-view.css';

interface SheetFileViewProps {
  file: string;
  name: string;
  size: number;
  /** When it was changed last; a new time reads it again. */
  modified: number;
  /** Its tab is in front. */
  active: boolean;
}

export function SheetFileView({ file, name, size, modified, active }: SheetFileViewProps) {
  const isTooLarge = size > MAX_SHEET_BYTES;
  const { open, error } = useSheets(isTooLarge ? undefined : localFileUrl(file, modified), name);
  const [chosen, setChosen] = useState(0);
  if (isTooLarge || error !== undefined) {
    return (
      <p className="file-note" role="alert">
        {isTooLarge
          ? 'This spreadsheet is too large to show here. Open it with another app.'
          : `This spreadsheet could not be read. ${error}`}
      </p>
    );
  }
  if (!open) return <Skeleton className="file-skeleton" label="Opening spreadsheet" rows={6} />;
  const { sheets } = open;
  // The changed file may have fewer.
  const current = Math.min(chosen, sheets.length - 1);
  const sheet = sheets[current];
  return (
    <>
      {sheet && <SheetTable key={current} file={file} open={open} index={current} sheet={sheet} active={active} />}
      {sheets.length > 1 && (
        <div className="sheet-tabs" role="tablist" aria-label="Sheets">
          {sheets.map(({ name: title }, at) => (
            <button key={title} type="button" role="tab" aria-selected={at === current} onClick={() => setChosen(at)}>
              {title}
            </button>
          ))}
        </div>
      )}
    </>
  );
}

const MOST_COLUMNS = 200;
/** Pixels a character takes, and what a cell adds to its text. */
const CHARACTER = 7;
const CELL_PADDING = 16;

const columnWidth = (length: number) => Math.min(240, Math.max(72, Math.ceil(length * CHARACTER + CELL_PADDING)));

interface SheetTableProps {
  file: string;
  open: OpenSheets;
  index: number;
  sheet: SheetInfo;
  active: boolean;
}

function SheetTable({ file, open, index, sheet, active }: SheetTableProps) {
  const scroller = useRef<HTMLDivElement>(null);
  useLeftPlace(scroller, `${file} ${index}`, active);
  const [view, setView] = useState({ top: 0, height: 600 });
  const [selected, setSelected] = useState<CellPlace>();
  const { rows } = sheet;
  const columns = Math.min(MOST_COLUMNS, sheet.columns);
  const { first, end, above, below } = sheetWindow(rows, view);
  const textAt = useCells(open, index, { from: { row: first, column: 0 }, to: { row: end, column: columns } });

  useEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const observer = new ResizeObserver(() => {
      if (element.clientHeight > 0) setView({ top: element.scrollTop, height: element.clientHeight });
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  const select = (place: CellPlace) => {
    setSelected(place);
    const element = scroller.current;
    const cell = element?.querySelector(`[data-place="${cellAddress(place)}"]`);
    if (cell) cell.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    else if (element) element.scrollTop = place.row * SHEET_ROW_HEIGHT;
  };
  const letters = Array.from({ length: columns }, (_, column) => columnLetters(column));

  return (
    <>
      <p className="cell-bar" aria-live="polite">
        <b>{selected && cellAddress(selected)}</b>
        <span className="cut">{selected && textAt(selected.row, selected.column)}</span>
      </p>
      <div
        ref={scroller}
        className="sheet-cells"
        tabIndex={0}
        role="region"
        aria-label={sheet.name}
        onScroll={({ currentTarget }) => setView({ top: currentTarget.scrollTop, height: currentTarget.clientHeight })}
        onCopy={(event) => {
          if (!selected) return;
          event.preventDefault();
          event.clipboardData.setData('text/plain', textAt(selected.row, selected.column));
        }}
        onKeyDown={(event) => {
          const next = moveCell(selected, event.key, { rows, columns });
          if (!next || event.ctrlKey || event.metaKey || event.altKey) return;
          event.preventDefault();
          select(next);
        }}
      >
        <table>
          <colgroup>
            <col style={{ width: 44 + 8 * Math.max(0, String(rows).length - 4) }} />
            {letters.map((letter, column) => (
              <col key={letter} style={{ width: columnWidth(sheet.lengths[column] ?? 0) }} />
            ))}
          </colgroup>
          <thead>
            <tr>
              <td />
              {letters.map((letter, column) => (
                <th key={letter} scope="col" data-on={selected?.column === column ? '' : undefined}>
                  {letter}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {above > 0 && <tr aria-hidden="true" style={{ height: above }} />}
            {Array.from({ length: end - first }, (_, at) => first + at).map((row) => (
              <tr key={row}>
                <th scope="row" data-on={selected?.row === row ? '' : undefined}>
                  {row + 1}
                </th>
                {letters.map((letter, column) => {
                  const text = textAt(row, column);
                  return (
                    <td
                      key={letter}
                      className={readsAsNumber(text) ? 'number' : undefined}
                      aria-selected={selected?.row === row && selected.column === column ? true : undefined}
                      data-place={`${letter}${row + 1}`}
                      onClick={() => setSelected({ row, column })}
                    >
                      {text}
                    </td>
                  );
                })}
              </tr>
            ))}
            {below > 0 && <tr aria-hidden="true" style={{ height: below }} />}
          </tbody>
        </table>
        {rows === 0 && <p className="file-note">This sheet is empty.</p>}
      </div>
    </>
  );
}
