import { type FormEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { DelayedStatus } from '../kit/loading';
import { type CellPlace, cellAddress, columnLetters, mergedRange, moveCell, readsAsNumber } from './sheet-grid';
import { type CellDetail, type OpenSheets, useCells, useSheets } from './sheet-source';
import { saveViewerState, viewerState } from './viewer-states';
import './sheet.css';
import './sheet-viewer.css';

const CELL = { width: 140, height: 30 };
const ROW_HEAD = 56;
const LAST_ROW = 100_000;
const LAST_COLUMN = 10_000;

interface SheetViewState {
  top: number;
  left: number;
  /** Among those that aren't hidden. */
  sheet: number;
}

/** A spreadsheet of a conversation, to look at. */
export function SheetViewer({ url }: { url: string }) {
  // The service tells no name with the bytes; what they are is seen in them.
  const { open, error } = useSheets(url, '');
  if (error !== undefined) return <Refusal>This spreadsheet could not be displayed.</Refusal>;
  if (!open) return <DelayedStatus className="viewer-note">Loading spreadsheet…</DelayedStatus>;
  return <Workbook key={url} url={url} open={open} />;
}

function Refusal({ children }: { children: string }) {
  return (
    <p className="viewer-note" role="alert">
      {children} Download the original to open it.
    </p>
  );
}

function Workbook({ url, open }: { url: string; open: OpenSheets }) {
  const [kept] = useState(() => viewerState<SheetViewState>(url));
  const visible = open.sheets.flatMap((sheet, index) => (sheet.isHidden ? [] : [{ ...sheet, index }]));
  const [current, setCurrent] = useState(() => Math.min(kept.sheet ?? 0, Math.max(0, visible.length - 1)));
  const [selected, setSelected] = useState<CellPlace>();
  const [found, setFound] = useState<string>();
  const [text, setText] = useState('');
  const scroller = useRef<HTMLDivElement>(null);
  const [view, setView] = useState({ top: kept.top ?? 0, left: kept.left ?? 0, width: 900, height: 900 });

  const sheet = visible[current];
  const isTooLarge = sheet !== undefined && (sheet.rows > LAST_ROW + 1 || sheet.columns > LAST_COLUMN + 1);
  const detail = useDetail(open, sheet?.index ?? 0, selected);

  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element) return;
    element.scrollTo({ top: kept.top ?? 0, left: kept.left ?? 0 });
    const observer = new ResizeObserver(() => {
      const { clientWidth: width, clientHeight: height } = element;
      if (height > 0) setView((last) => ({ ...last, width, height }));
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [kept]);
  const latest = useRef<SheetViewState>({ top: 0, left: 0, sheet: 0 });
  useEffect(() => {
    latest.current = { top: view.top, left: view.left, sheet: current };
  });
  useEffect(() => () => saveViewerState(url, latest.current), [url]);

  if (!sheet) return <Refusal>This workbook has no visible worksheets.</Refusal>;
  const size = { rows: Math.max(1, sheet.rows), columns: Math.max(1, sheet.columns) };
  const show = (place: CellPlace) => {
    setSelected(place);
    scroller.current?.scrollTo({
      top: Math.max(0, place.row * CELL.height - view.height / 2),
      left: Math.max(0, place.column * CELL.width - view.width / 2),
    });
  };
  const find = async (event: FormEvent) => {
    event.preventDefault();
    if (text === '') return;
    const place = await open.source.ask('find', sheet.index, text);
    setFound(place ? `Found ${cellAddress(place)}` : 'No matching cell');
    if (place) show(place);
  };

  return (
    <div className="sheet-viewer">
      <form className="viewer-tools" onSubmit={(event) => void find(event)}>
        <label className="search">
          <span>Find </span>
          <input type="search" value={text} onChange={(event) => setText(event.target.value)} />
        </label>
        <button type="submit" className="button low" disabled={text === ''}>
          Find cell
        </button>
      </form>
      <p className="cell-bar" role="status">
        <span className="cut" data-tooltip-label="">
          {[found, selected ? cellAddress(selected) : 'Select a cell', ...detailTexts(selected && detail)]
            .filter((part) => part !== undefined)
            .join(' · ')}
        </span>
      </p>
      {isTooLarge ? (
        <Refusal>This sheet exceeds the preview grid limit.</Refusal>
      ) : (
        <div
          ref={scroller}
          className="sheet-grid"
          tabIndex={0}
          role="grid"
          aria-label={sheet.name}
          aria-rowcount={size.rows}
          aria-colcount={size.columns}
          onScroll={({ currentTarget: { scrollTop: top, scrollLeft: left } }) =>
            setView((last) => ({ ...last, top, left }))
          }
          onCopy={(event) => {
            if (!selected || !detail) return;
            event.preventDefault();
            event.clipboardData.setData('text/plain', detail.text);
          }}
          onKeyDown={(event) => {
            const next = moveCell(selected, event.key, size);
            if (!next || event.ctrlKey || event.metaKey || event.altKey) return;
            event.preventDefault();
            show(next);
          }}
        >
          <Cells
            key={sheet.index}
            open={open}
            sheet={sheet}
            size={size}
            view={view}
            selected={selected}
            select={(place) => {
              setSelected(place);
              scroller.current?.focus({ preventScroll: true });
            }}
          />
        </div>
      )}
      <nav className="sheet-tabs" aria-label="Worksheets">
        {visible.map(({ name }, at) => (
          <button
            key={name}
            type="button"
            aria-pressed={at === current}
            onClick={() => {
              setCurrent(at);
              setSelected(undefined);
              setFound(undefined);
              scroller.current?.scrollTo({ top: 0, left: 0 });
              setView((last) => ({ ...last, top: 0, left: 0 }));
            }}
          >
            {name}
          </button>
        ))}
        {visible.length < open.sheets.length && <small>Hidden sheets are not shown</small>}
        <small>Read-only · saved values · charts and full formatting are not reproduced</small>
      </nav>
    </div>
  );
}

function detailTexts(detail: CellDetail | undefined): string[] {
  if (!detail) return [];
  const { text, hasValue, formula } = detail;
  const value = hasValue ? text : 'No saved value';
  return formula === undefined ? [value] : [value, `Formula: =${formula} (not recalculated)`];
}

function useDetail({ source }: OpenSheets, sheet: number, selected: CellPlace | undefined): CellDetail | undefined {
  const [detail, setDetail] = useState<CellDetail>();
  const { row, column } = selected ?? {};
  useEffect(() => {
    setDetail(undefined);
    if (row === undefined || column === undefined) return;
    let isWanted = true;
    void source.ask('detail', sheet, { row, column }).then((answer) => isWanted && setDetail(answer));
    return () => {
      isWanted = false;
    };
  }, [source, sheet, row, column]);
  return detail;
}

interface CellsProps {
  open: OpenSheets;
  sheet: OpenSheets['sheets'][number] & { index: number };
  size: { rows: number; columns: number };
  view: { top: number; left: number; width: number; height: number };
  selected: CellPlace | undefined;
  select: (place: CellPlace) => void;
}

function Cells({ open, sheet, size, view, selected, select }: CellsProps) {
  const from = {
    row: Math.max(0, Math.floor(view.top / CELL.height) - 2),
    column: Math.max(0, Math.floor(view.left / CELL.width) - 1),
  };
  const to = {
    row: Math.min(size.rows, from.row + Math.ceil(view.height / CELL.height) + 4),
    column: Math.min(size.columns, from.column + Math.ceil(view.width / CELL.width) + 3),
  };
  const merges = sheet.merges.filter(
    (range) =>
      range.from.row < to.row &&
      range.to.row >= from.row &&
      range.from.column < to.column &&
      range.to.column >= from.column,
  );
  // The text of a merged range stands in its corner, which may be far out of sight.
  const textAt = useCells(open, sheet.index, {
    from: {
      row: Math.min(from.row, ...merges.map((range) => range.from.row)),
      column: Math.min(from.column, ...merges.map((range) => range.from.column)),
    },
    to,
  });
  const rows = Array.from({ length: Math.max(0, to.row - from.row) }, (_, at) => from.row + at);
  const columns = Array.from({ length: Math.max(0, to.column - from.column) }, (_, at) => from.column + at);

  // A merged range is one cell at its upper left corner, wherever its parts come into sight.
  const drawn = new Map<string, { place: CellPlace; across: number; down: number }>();
  for (const row of rows) {
    for (const column of columns) {
      const range = mergedRange(merges, { row, column });
      const place = range?.from ?? { row, column };
      const across = range ? range.to.column - range.from.column + 1 : 1;
      const down = range ? range.to.row - range.from.row + 1 : 1;
      drawn.set(cellAddress(place), { place, across, down });
    }
  }
  return (
    <div
      className="sheet-space"
      style={{ width: size.columns * CELL.width + ROW_HEAD, height: size.rows * CELL.height + CELL.height }}
    >
      <div className="sheet-column-heads">
        {columns.map((column) => (
          <span
            key={column}
            role="columnheader"
            data-on={selected?.column === column ? '' : undefined}
            style={{ left: ROW_HEAD + column * CELL.width }}
          >
            {columnLetters(column)}
          </span>
        ))}
      </div>
      <div className="sheet-row-heads">
        {rows.map((row) => (
          <span
            key={row}
            role="rowheader"
            data-on={selected?.row === row ? '' : undefined}
            style={{ top: row * CELL.height }}
          >
            {row + 1}
          </span>
        ))}
      </div>
      {[...drawn].map(([address, { place, across, down }]) => {
        const text = textAt(place.row, place.column);
        const isSelected = selected?.row === place.row && selected.column === place.column;
        return (
          <button
            key={address}
            type="button"
            role="gridcell"
            tabIndex={-1}
            className={readsAsNumber(text) ? 'number' : undefined}
            aria-label={`${address}: ${text}`}
            aria-selected={isSelected}
            style={{
              left: ROW_HEAD + place.column * CELL.width,
              top: CELL.height + place.row * CELL.height,
              width: across * CELL.width,
              height: down * CELL.height,
            }}
            onClick={() => select(place)}
          >
            {text}
          </button>
        );
      })}
    </div>
  );
}
