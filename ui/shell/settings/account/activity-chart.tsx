/*
 * Draws a week of request counts as a grid of buttons: one column a day, a stacked Code and Chat
 * bar in row 0 and tinted cells for the parts of the day below it. Pointer and keyboard focus each
 * keep a cell in state, and the one picked from them decides what the heading counts and which
 * cells are dimmed. Arrow keys change no state of their own choice of cell: they move the DOM
 * focus, and the focus handler of the cell reached records it.
 */
import type { ActivityReport } from '@varnok/desktop/shared/service-records';
import { type KeyboardEvent, useRef, useState } from 'react';
import { Icon } from '../../kit/icon';
import { SettingsRow } from '../rows';
import {
  barHeight,
  cellAfterKey,
  cellStrength,
  countText,
  DAYS,
  dayParts,
  dayTotal,
  type GridCell,
  isCell,
  lastRow,
  longLabel,
  partTotal,
  requestsText,
  shortLabel,
  weekday,
} from './activity-grid';
import './activity-chart.css';

/** Requests of a week: a bar a day, and under it when in the day they were made. */
export function ActivityChart({ report }: { report: ActivityReport }) {
  const { days, todayHour } = report;
  const grid = useRef<HTMLDivElement>(null);
  const [pointed, setPointed] = useState<GridCell>();
  const [focused, setFocused] = useState<GridCell>();
  /** The one cell that Tab reaches. */
  const [entry, setEntry] = useState<GridCell>({ column: DAYS - 1, row: 0 });

  const totals = days.map(dayTotal);
  const all = totals.reduce((sum, total) => sum + total, 0);
  // React needs the same hooks in each render, so they all stand above this early return.
  if (all === 0) return <SettingsRow title="No requests recorded in the last 7 days." />;
  const mostInDay = Math.max(...totals);
  // One maximum for the whole week, so shades compare across days as well as within one. Row 0 is
  // the bar, hence at + 1. It can be 0 when the hours hold no counts; cellStrength then gives 0
  // without dividing.
  const mostInPart = Math.max(...days.flatMap((day) => dayParts.map((_, at) => partTotal(day, at + 1))));
  // The pointer wins over the keyboard; once it leaves the grid, the focused cell is shown again.
  const shown = pointed ?? focused;

  const onKeyDown = (event: KeyboardEvent) => {
    const next = cellAfterKey(entry, event.key, todayHour);
    if (!next) return;
    // Keeps the arrows from scrolling the page. Other keys have returned above and do their usual
    // work.
    event.preventDefault();
    // A pointer resting on the grid would otherwise keep its cell shown while the focus moves on.
    setPointed(undefined);
    // The target has a button, because cellAfterKey stops at the same lastRow beyond which the
    // grid draws none.
    grid.current?.querySelector<HTMLElement>(`[data-cell="${next.column}-${next.row}"]`)?.focus();
  };
  // Shared by bars and part cells. With column 2, row 3 shown, other columns and the other parts
  // of column 2 are dimmed, but its bar is not; with row 0 shown, its whole column stays bright.
  const cell = (column: number, row: number) => ({
    type: 'button' as const,
    'data-cell': `${column}-${row}`,
    'data-dim':
      shown && !isCell(shown, column, row) && (column !== shown.column || (row > 0 && shown.row > 0)) ? '' : undefined,
    tabIndex: isCell(entry, column, row) ? 0 : -1,
    onPointerEnter: () => setPointed({ column, row }),
    onFocus: ({ currentTarget }: { currentTarget: HTMLElement }) => {
      setEntry({ column, row });
      // A mouse click may focus a button without :focus-visible. Tab then returns to that cell,
      // but it doesn't stay shown after the pointer leaves.
      setFocused(currentTarget.matches(':focus-visible') ? { column, row } : undefined);
    },
  });

  return (
    <div className="activity">
      <Heading report={report} shown={shown} all={all} />
      <div
        ref={grid}
        className="activity-grid"
        role="group"
        aria-label="Requests by day and part of the day. Use the arrow keys to explore."
        onKeyDown={onKeyDown}
        onPointerLeave={() => setPointed(undefined)}
        onBlur={({ relatedTarget }) => {
          // Blur also arrives here when focus moves between cells, which must not clear it.
          // Leaving the window gives a null relatedTarget, which counts as outside.
          if (!grid.current?.contains(relatedTarget)) setFocused(undefined);
        }}
      >
        <span />
        {days.map((day, column) => (
          <button
            key={day.date}
            {...cell(column, 0)}
            aria-label={`${longLabel(day, column)}: ${requestsText(dayTotal(day))}, Code ${countText(day.code)}, Chat ${countText(day.chat)}`}
          >
            <span className="activity-track">
              <span style={{ height: `${barHeight(dayTotal(day), mostInDay)}%` }}>
                {day.chat > 0 && <i data-product="chat" style={{ flexGrow: day.chat }} />}
                {day.code > 0 && <i data-product="code" style={{ flexGrow: day.code }} />}
              </span>
            </span>
            <small data-shown={shown?.column === column ? '' : undefined}>{weekday(day)}</small>
          </button>
        ))}
        {dayParts.map(({ name, icon }, part) => [
          <Icon key={name} name={icon} size={14} />,
          ...days.map((day, column) => {
            const count = partTotal(day, part + 1);
            // At hour 13 today's last row is 3, so its evening gets an empty span: it can't be
            // focused, yet each row keeps one child per column.
            if (part + 1 > lastRow(column, todayHour)) return <span key={`${name} ${day.date}`} />;
            return (
              <button
                key={`${name} ${day.date}`}
                {...cell(column, part + 1)}
                className="activity-cell"
                aria-label={`${longLabel(day, column)}, ${name.toLowerCase()}: ${requestsText(count)}`}
                style={{
                  background: `color-mix(in srgb, var(--activity-code) ${cellStrength(count, mostInPart)}%, var(--fill))`,
                }}
              />
            );
          }),
        ])}
      </div>
    </div>
  );
}

interface HeadingProps {
  report: ActivityReport;
  shown: GridCell | undefined;
  all: number;
}

/** What is pointed at in words, or the whole week. */
function Heading({ report: { days }, shown, all }: HeadingProps) {
  const day = shown && days[shown.column];
  const part = shown && shown.row > 0 ? dayParts[shown.row - 1] : undefined;
  // Hours aren't split by product, so these sums cover the day even when a part is shown; the
  // legend is then marked hidden.
  const sum = (product: 'code' | 'chat') =>
    day ? day[product] : days.reduce((total, each) => total + each[product], 0);
  // For row 2 of a day this is the sum of hours 6 to 11; for row 0 it is code plus chat.
  const count = !day ? all : part ? partTotal(day, shown.row) : dayTotal(day);
  const where = day
    ? [shortLabel(day, shown.column), part?.name.toLowerCase()].filter(Boolean).join(', ')
    : `${all === 1 ? 'request' : 'requests'} in the last 7 days`;
  return (
    <div className="activity-heading number">
      <p>
        <strong>{countText(count)}</strong> {where}
      </p>
      <p className="activity-legend" data-hidden={part ? '' : undefined}>
        <i data-product="code" /> Code {countText(sum('code'))}
        <i data-product="chat" /> Chat {countText(sum('chat'))}
      </p>
    </div>
  );
}
