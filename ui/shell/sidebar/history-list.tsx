import { type CSSProperties, memo, type SyntheticEvent, useEffect, useMemo, useState } from 'react';
import { Icon, type IconName } from '../kit/icon';
import type { Product } from '../layout/routes';
import { type HistoryActions, HistoryRow } from './history-row';
import { groupByRecency, type HistoryEntry, startOfDay } from './recency';
import { useKeptFocus } from './use-kept-focus';

interface HistoryTexts {
  /** Name of the whole column. */
  column: string;
  create: string;
  list: string;
  /** Inside a sentence. */
  history: string;
  icon: IconName;
}

export const historyTexts: Record<Exclude<Product, 'Code'>, HistoryTexts> = {
  Chat: {
    column: 'Conversations',
    create: 'New chat',
    list: 'Chat history',
    history: 'chat history',
    icon: 'message-circle',
  },
  Create: {
    column: 'Create sessions',
    create: 'New session',
    list: 'Create history',
    history: 'Create history',
    icon: 'image',
  },
};

interface HistoryListProps {
  texts: HistoryTexts;
  list: readonly HistoryEntry[];
  id: string | null;
  busy: boolean;
  more: boolean;
  /** Nothing begins a new one. */
  open: (id: string | null) => void;
  loadMore?: () => void;
  manage?: HistoryActions;
}

/** The way to a new conversation, and all earlier ones by the day they were used on. */
export const HistoryList = memo(function HistoryList(props: HistoryListProps) {
  const { texts, list, id, busy, more, open, loadMore, manage } = props;
  const today = useToday();
  useKeptFocus();
  const groups = useMemo(() => groupByRecency(list, today), [list, today]);

  // Thousands of rows: they hear nothing of it, and the row that was pressed keeps the focus.
  const refuse = (event: SyntheticEvent) => {
    if (!busy) return;
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <div className="history" role="group" aria-disabled={busy} onClickCapture={refuse} onContextMenuCapture={refuse}>
      <div className="history-new">
        <button
          type="button"
          className="row"
          data-tooltip={texts.create}
          data-tooltip-overflow=""
          onClick={() => open(null)}
        >
          <Icon name="square-pen" />
          <span className="cut" data-tooltip-label="">
            {texts.create}
          </span>
        </button>
      </div>
      <nav className="history-past" aria-label={texts.list}>
        {groups.map(({ name, entries }) => (
          <section key={name}>
            <h2 className="heading">{name}</h2>
            {days(entries).map((day) => (
              <div key={day.key} className="history-day" style={{ '--rows': day.entries.length } as CSSProperties}>
                {day.entries.map((entry) => (
                  <HistoryRow
                    key={entry.id}
                    conversation={entry}
                    current={entry.id === id}
                    icon={texts.icon}
                    open={open}
                    manage={manage}
                  />
                ))}
              </div>
            ))}
          </section>
        ))}
        {more && (
          <div className="row-box">
            <button
              type="button"
              className="row"
              aria-label="Load more conversations"
              data-tooltip="Load more conversations"
              data-tooltip-overflow=""
              onClick={loadMore}
            >
              <Icon name="chevrons-down" />
              <span className="cut" data-tooltip-label="">
                Load more
              </span>
            </button>
          </div>
        )}
      </nav>
    </div>
  );
});

interface Day {
  key: string;
  entries: HistoryEntry[];
}

/** There may be thousands of rows: those of a day out of sight cost the browser nothing, and stay together. */
function days(entries: readonly HistoryEntry[]): Day[] {
  const found: Day[] = [];
  const seen = new Map<string, number>();
  let last: string | undefined;
  for (const entry of entries) {
    const date = entry.updated_at.slice(0, 'YYYY-MM-DD'.length);
    if (date !== last) {
      const times = seen.get(date) ?? 0;
      seen.set(date, times + 1);
      found.push({ key: `${date} ${times}`, entries: [] });
      last = date;
    }
    found.at(-1)?.entries.push(entry);
  }
  return found;
}

const SECOND = 1000;

/** Midnight that began today: a window may stay open over night. */
function useToday(): number {
  const [today, setToday] = useState(() => startOfDay(Date.now()));
  useEffect(() => {
    const timer = setTimeout(() => setToday(startOfDay(Date.now())), startOfDay(today, -1) - Date.now() + SECOND);
    return () => clearTimeout(timer);
  }, [today]);
  return today;
}
