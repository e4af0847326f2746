import type { DiffFile, ModelEntry } from '@varnok/desktop/shared/code-records';
import type { SessionView } from '@varnok/desktop/shared/session-records';
import { Boundary } from '@varnok/shell/kit/boundary';
import { Icon } from '@varnok/shell/kit/icon';
import { useNewest } from '@varnok/shell/lib/newest';
import {
  distanceFromBottom,
  type Following,
  noteScroll,
  scrollToEnd,
  setFollowing,
} from '@varnok/shell/thread/following';
import { HoldPlace, readingPlace, returnTo } from '@varnok/shell/thread/hold-place';
import { type Bookmark, useLeftPlace, useLeftTurn } from '@varnok/shell/thread/left-place';
import { KEPT_TURN, type TurnPlace, useShownTurns } from '@varnok/shell/thread/shown-turns';
import {
  memo,
  type Ref,
  startTransition,
  useCallback,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { NO_REQUEST } from '../turns/sent-message';
import type { Turn } from '../turns/turn';
import { modelIntroductions } from '../turns/turn-texts';
import { HistoryRail } from './history-rail';
import { type Branch, BranchContext } from './steps/branch-context';
import { type MessageActions, MessageActionsContext } from './turn-actions';
import { TurnView, type TurnViewProps } from './turn-view';
import '@varnok/shell/thread/thread.css';
import './thread-list.css';

/** For whoever shows the thread in another form for a while. */
export interface ThreadPlace {
  /** Remembers what the user reads; answers what leads back there. */
  keep: () => () => void;
  toEnd: () => void;
}

interface ThreadListProps {
  ref?: Ref<ThreadPlace>;
  /** Key of what is shown. */
  conversation: string;
  bookmark: Bookmark;
  /** Oldest first. */
  turns: readonly Turn[];
  /** The message that is being sent. */
  pending?: { id: string; text: string };
  working: boolean;
  view?: SessionView;
  models: readonly ModelEntry[];
  /** Shows the changes of one turn, or of the session. */
  openReview: (turn?: string) => void;
  /** `resume` only while a folder and a session are open. */
  actions: MessageActions & { resume?: () => Promise<unknown> | void };
  branch: Branch;
  /** Of the newest turn. */
  currentChanges?: readonly DiffFile[];
}

const FIRST_TURNS = 12;
/** Milliseconds. */
const WIDENING = 400;
/** From this distance to its end the thread offers the way back. */
const JUMP_THRESHOLD = 80;

/** A session as a list of turns. Mount it anew for each conversation. */
export function ThreadList(props: ThreadListProps) {
  const { ref, turns, pending, working, view, models, openReview, actions, branch, currentChanges } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const jumpShape = useRef<HTMLCanvasElement>(null);
  const leftTurn = useLeftTurn(props);
  const [following] = useState<Following>(() => ({ current: leftTurn === undefined, top: 0 }));
  const [showsJump, setShowsJump] = useState(false);

  // A long session first shows its end; its whole length and the history follow a moment later.
  const [isWhole, setWhole] = useState(turns.length <= FIRST_TURNS || leftTurn !== undefined);
  useEffect(() => startTransition(() => setWhole(true)), []);
  const all = useMemo(() => {
    const listed = withPending(turns, pending);
    return isWhole ? listed : listed.slice(-FIRST_TURNS);
  }, [turns, pending, isWhole]);
  const ids = useMemo(() => all.map(({ id }) => id), [all]);
  useLeftPlace(props, scroller, list, following);
  const { placeOf, look } = useShownTurns(ids, scroller, list, leftTurn);
  const intros = useMemo(() => modelIntroductions(turns, models), [turns, models]);

  const newest = useNewest({ openReview, actions, all });
  const review = useCallback((turn?: string) => newest().openReview(turn), [newest]);
  const resume = useCallback(() => newest().actions.resume?.(), [newest]);
  const isBusy = working || pending !== undefined;
  const messageActions = useMemo((): MessageActions | undefined => {
    if (isBusy) return undefined;
    return { rewind: (id) => newest().actions.rewind(id), fork: (id) => newest().actions.fork(id) };
  }, [isBusy, newest]);

  const measure = useCallback(() => {
    if (scroller.current) setShowsJump(distanceFromBottom(scroller.current) >= JUMP_THRESHOLD);
  }, []);

  useEffect(() => {
    const area = scroller.current;
    const content = list.current;
    if (!area || !content) return;
    const end = new AbortController();
    const { signal } = end;
    const scrolled = () => {
      noteScroll(following, area);
      measure();
      look();
    };
    area.addEventListener('scroll', scrolled, { signal, passive: true });
    area.addEventListener('toggle', scrolled, { signal, capture: true });
    // Whoever unfolds a row wants to read it, not to be carried on.
    const unfolds = ({ target }: Event) => {
      if (target instanceof Element && target.closest('summary')) setFollowing(following, area, false);
    };
    area.addEventListener('click', unfolds, { signal, capture: true });
    // Pictures and colours come later than the text.
    const sizes = new ResizeObserver(() => {
      if (following.current) scrollToEnd(following, area);
      measure();
      look();
    });
    sizes.observe(area);
    sizes.observe(content);
    signal.addEventListener('abort', () => sizes.disconnect());
    return () => end.abort();
  }, [following, look, measure]);

  // Whoever sends something wants to see it.
  const sent = pending?.id;
  useLayoutEffect(() => {
    if (sent !== undefined && scroller.current) scrollToEnd(following, scroller.current);
  }, [following, sent]);

  useImperativeHandle(
    ref,
    () => ({
      keep() {
        const area = scroller.current;
        const place = area && distanceFromBottom(area) > 1 && readingPlace(area);
        const turn = place ? place.element.closest('.turn') : null;
        turn?.toggleAttribute(KEPT_TURN, true);
        return () => {
          turn?.toggleAttribute(KEPT_TURN, false);
          if (!place || !place.element.isConnected) return;
          setFollowing(following, area, false);
          const back = () => {
            returnTo(area, place);
            following.top = area.scrollTop;
          };
          back();
          // The thread gets its width little by little.
          const sizes = new ResizeObserver(back);
          sizes.observe(area);
          setTimeout(() => sizes.disconnect(), WIDENING);
        };
      },
      toEnd: () => scroller.current && scrollToEnd(following, scroller.current),
    }),
    [following],
  );

  const jump = () => {
    setShowsJump(false);
    if (!scroller.current) return;
    scrollToEnd(following, scroller.current);
    scroller.current.focus({ preventScroll: true });
  };

  return (
    <BranchContext value={branch}>
      <MessageActionsContext value={messageActions}>
        <HoldPlace scroller={scroller} following={following} settled={measure}>
          <div ref={scroller} className="thread" tabIndex={-1}>
            <div ref={list} className="turns">
              {all.map((turn, at) => {
                const latest = at === all.length - 1;
                const live = latest && (working || turn.id === pending?.id);
                return (
                  <TurnSlot
                    key={turn.id}
                    {...placeOf(turn.id)}
                    turn={turn}
                    directory={branch.directory}
                    live={live}
                    latest={latest}
                    view={latest ? view : undefined}
                    changes={turn === turns.at(-1) ? currentChanges : undefined}
                    openReview={review}
                    resume={latest && !working && actions.resume ? resume : undefined}
                    intro={intros.get(turn.id)}
                    following={following}
                    jumpShape={live ? jumpShape : undefined}
                  />
                );
              })}
            </div>
          </div>
        </HoldPlace>
        {isWhole && all.length > 1 && (
          <HistoryRail
            key={view?.session?.id}
            turns={all}
            newestTurns={() => newest().all}
            scroller={scroller}
            list={list}
            onJump={() => scroller.current && setFollowing(following, scroller.current, false)}
          />
        )}
        <button
          type="button"
          className="icon-button thread-jump"
          aria-label="Jump to latest"
          data-tooltip="Jump to latest"
          data-busy={isBusy ? '' : undefined}
          hidden={!showsJump}
          onClick={jump}
        >
          <Icon name="arrow-down" />
          <canvas ref={jumpShape} aria-hidden="true" />
        </button>
      </MessageActionsContext>
    </BranchContext>
  );
}

function withPending(turns: readonly Turn[], pending: ThreadListProps['pending']): readonly Turn[] {
  if (!pending || turns.some(({ id }) => id === pending.id)) return turns;
  const { id, text } = pending;
  return [...turns, { ...NO_REQUEST, id, text, parts: [{ kind: 'text', text }], blocks: [] }];
}

/** A turn, or its empty place while it is far from what is seen. */
const TurnSlot = memo(function TurnSlot({ height, ...props }: TurnViewProps & Pick<TurnPlace, 'height'>) {
  return (
    <section
      id={`code-turn-${props.turn.id}`}
      data-turn={props.turn.id}
      className={height === undefined ? 'turn' : 'turn waiting'}
      style={{ height }}
    >
      {height === undefined && (
        <Boundary name="This turn">
          <TurnView {...props} />
        </Boundary>
      )}
    </section>
  );
});
