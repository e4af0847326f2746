import { onFirstUse } from '@varnok/shell/lib/on-first-use';
import { distanceFromBottom } from '@varnok/shell/thread/following';
import { childrenBetween } from '@varnok/shell/thread/shown-turns';
import {
  type KeyboardEvent,
  memo,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { Turn } from '../turns/turn';
import { clipText, plainWords, turnHeadline } from '../turns/turn-texts';
import './history-rail.css';

interface HistoryRailProps {
  turns: readonly Turn[];
  /** The turns with the work that was done since the marks were drawn. */
  newestTurns: () => readonly Turn[];
  scroller: RefObject<HTMLElement | null>;
  /** Its children are the turns, in their order. */
  list: RefObject<HTMLElement | null>;
  /** Called before every jump. */
  onJump: () => void;
}

/** A turn counts as read once its top is this near to the top of the visible part. */
const READING = 40;
const JUMP_GAP = 24;

/** One bar a turn: shows where the reader is and leads to any turn. */
export const HistoryRail = memo(function HistoryRail(props: HistoryRailProps) {
  const { turns, newestTurns, scroller, list, onJump } = props;
  const rail = useRef<HTMLDivElement>(null);
  const [current, setCurrent] = useState(turns.at(-1)?.id);
  const [hovered, setHovered] = useState<string>();
  const [focused, setFocused] = useState<string>();
  const previewed = hovered ?? focused;
  const marks = useMemo(() => turns.map((turn) => ({ id: turn.id, headline: turnHeadline(turn) })), [turns]);

  useLayoutEffect(() => {
    const area = scroller.current;
    const content = list.current;
    if (!area || !content) return;
    const read = () => setCurrent((last) => marks[readingPosition(area, content)]?.id ?? last);
    read();
    const end = new AbortController();
    const { signal } = end;
    area.addEventListener('scroll', read, { signal, passive: true });
    for (const name of ['toggle', 'load']) area.addEventListener(name, read, { signal, capture: true });
    const sizes = new ResizeObserver(read);
    sizes.observe(area);
    signal.addEventListener('abort', () => sizes.disconnect());
    return () => end.abort();
  }, [marks, scroller, list]);

  const isIdle = previewed === undefined;
  useEffect(() => {
    const element = rail.current;
    if (!element || !isIdle) return;
    const reveal = () => revealChild(element, element.querySelector('[aria-current]'));
    reveal();
    const sizes = new ResizeObserver(reveal);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [current, marks.length, isIdle]);

  // Always the same function: a new one would draw every mark again whenever one is pointed at.
  const jump = useCallback(
    (at: number) => {
      onJump();
      const section = list.current?.children[at];
      if (scroller.current && section instanceof HTMLElement) {
        scroller.current.scrollTop = Math.max(0, section.offsetTop - JUMP_GAP);
      }
    },
    [onJump, scroller, list],
  );

  const press = (event: KeyboardEvent) => {
    if (event.key === 'Escape' && previewed !== undefined) {
      event.stopPropagation();
      setHovered(undefined);
      setFocused(undefined);
      return;
    }
    const buttons = [...(rail.current?.children ?? [])];
    const from = buttons.findIndex((button) => button === document.activeElement);
    const to = { ArrowUp: from - 1, ArrowDown: from + 1, Home: 0, End: buttons.length - 1 }[event.key];
    if (to === undefined || !rail.current) return;
    event.preventDefault();
    const target = buttons[Math.min(Math.max(to, 0), buttons.length - 1)];
    if (!(target instanceof HTMLElement)) return;
    revealChild(rail.current, target);
    target.focus({ preventScroll: true });
  };

  const at = marks.findIndex(({ id }) => id === previewed);
  const turn = newestTurns()[at];
  return (
    <nav className="history-rail" aria-label="Turns" onPointerLeave={() => setHovered(undefined)} onKeyDown={press}>
      <div ref={rail} className="history-marks">
        {marks.map(({ id, headline }, position) => {
          const distance = hovered === undefined ? undefined : Math.abs(position - at);
          return (
            <Mark
              key={id}
              id={id}
              position={position}
              label={`${position + 1} of ${marks.length}. ${headline}`}
              isCurrent={id === current}
              isStop={id === (focused ?? current)}
              isDescribed={id === previewed}
              near={distance !== undefined && distance <= 3 ? distance : undefined}
              jump={jump}
              hover={setHovered}
              focus={setFocused}
            />
          );
        })}
      </div>
      {turn && <Preview turn={turn} position={at} count={marks.length} rail={rail} />}
    </nav>
  );
}, showsSame);

/** The marks stay the same while only the work on a turn goes on. */
function showsSame(last: HistoryRailProps, next: HistoryRailProps): boolean {
  return (
    last.turns.length === next.turns.length &&
    next.turns.every(({ id, text }, at) => id === last.turns[at]?.id && text === last.turns[at]?.text)
  );
}

function readingPosition(area: Element, list: Element): number {
  if (distanceFromBottom(area) <= 1) return list.children.length - 1;
  const position = area.scrollTop + READING;
  return childrenBetween(list, position, position)[0];
}

/** Scrolls the rail itself, and only as far as needed. */
function revealChild(container: HTMLElement, child: Element | null) {
  if (!(child instanceof HTMLElement)) return;
  const top = child.offsetTop;
  const bottom = top + child.offsetHeight;
  if (top < container.scrollTop) container.scrollTop = top;
  else if (bottom > container.scrollTop + container.clientHeight) container.scrollTop = bottom - container.clientHeight;
}

interface MarkProps {
  id: string;
  position: number;
  label: string;
  isCurrent: boolean;
  /** The one that Tab reaches. */
  isStop: boolean;
  isDescribed: boolean;
  /** Distance to the hovered mark, when it is small. */
  near: number | undefined;
  jump: (position: number) => void;
  hover: (id: string | undefined) => void;
  focus: (id: string | undefined) => void;
}

const Mark = memo(function Mark(props: MarkProps) {
  const { id, position, label, isCurrent, isStop, isDescribed, near, jump, hover, focus } = props;
  return (
    <button
      type="button"
      aria-label={label}
      aria-controls={`code-turn-${id}`}
      aria-current={isCurrent ? 'location' : undefined}
      aria-describedby={isDescribed ? PREVIEW_ID : undefined}
      tabIndex={isStop ? 0 : -1}
      data-near={near}
      onClick={() => jump(position)}
      onPointerEnter={({ pointerType }) => pointerType !== 'touch' && hover(id)}
      onFocus={({ currentTarget }) => {
        if (!currentTarget.matches(':focus-visible')) return;
        hover(undefined);
        focus(id);
      }}
      onBlur={() => focus(undefined)}
    />
  );
});

const PREVIEW_ID = 'code-history-preview';
const historyTimeFormat = onFirstUse(
  () => new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' }),
);
/** Distance of the preview from the ends of the rail's area. */
const EDGE = 8;

interface PreviewProps {
  turn: Turn;
  position: number;
  count: number;
  rail: RefObject<HTMLElement | null>;
}

function Preview({ turn, position, count, rail }: PreviewProps) {
  const card = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const marks = rail.current;
    const own = card.current;
    const area = marks?.parentElement;
    if (!marks || !own || !area) return;
    const place = () => placePreview(own, area, marks, marks.children[position]);
    place();
    const sizes = new ResizeObserver(place);
    sizes.observe(area);
    sizes.observe(own);
    marks.addEventListener('scroll', place, { passive: true });
    return () => {
      sizes.disconnect();
      marks.removeEventListener('scroll', place);
    };
  }, [rail, position]);

  const first = turn.blocks.find((block) => block.kind === 'text' && block.text.trim() !== '');
  return (
    <section ref={card} id={PREVIEW_ID} className="history-preview popover" role="tooltip">
      <strong>{turnHeadline(turn)}</strong>
      {first?.kind === 'text' && <p>{clipText(plainWords(first.text), 260)}</p>}
      <small>
        {position + 1} of {count}
        {turn.started !== undefined && <> · {historyTimeFormat().format(turn.started)}</>}
      </small>
    </section>
  );
}

/** Beside its mark, inside the area, and unseen while the mark is. */
function placePreview(card: HTMLElement, area: Element, marks: Element, mark: Element | undefined) {
  if (!mark) return;
  const outer = area.getBoundingClientRect();
  const visible = marks.getBoundingClientRect();
  const own = mark.getBoundingClientRect();
  const centre = own.top + own.height / 2;
  const top = centre - outer.top - card.offsetHeight / 2;
  card.style.top = `${Math.max(EDGE, Math.min(top, outer.height - card.offsetHeight - EDGE))}px`;
  card.style.visibility = centre < visible.top || centre > visible.bottom ? 'hidden' : '';
}
