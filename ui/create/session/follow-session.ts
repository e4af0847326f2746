import type { CreateRun } from '@varnok/desktop/shared/service-records';
import { shareEqual } from '@varnok/shell/lib/share-equal';
import { watch } from '@varnok/shell/lib/watch';
import { requestWeeklyUsage } from '@varnok/shell/lib/weekly-usage';
import { isAnyRunPending, isRunPending, resultOf } from '../graph/graph-records';
import { sourcesOf } from '../graph/plan-run';
import type { OpenSession, Studio, StudioState } from '../studio';
import { getSession, isGone } from './create-requests';
import { rememberView } from './view-memory';

/** Milliseconds between two looks at the runs: of a sequence, of another pending one, and of none. */
const PACES = { sequence: 700, pending: 1100, calm: 3500 };
const VIEW_SETTLED_MS = 200;

const isPending = (session: OpenSession | undefined) => session !== undefined && isAnyRunPending(session);

/** Keeps the runs of the open session up to date, one question at a time. */
export function followRuns(studio: Studio): () => void {
  const { store, work } = studio;
  let timer: ReturnType<typeof setTimeout>;
  let isOver = false;
  let isAsking = false;
  const pace = () => {
    if (work.sequence) return PACES.sequence;
    return isPending(store.getState().session) ? PACES.pending : PACES.calm;
  };
  const schedule = () => {
    clearTimeout(timer);
    if (!isOver && !isAsking) timer = setTimeout(look, pace());
  };
  const look = async () => {
    const { session } = store.getState();
    if (session && !session.draft) {
      isAsking = true;
      try {
        takeRuns(studio, session.id, (await getSession(session.id)).runs);
      } catch (failure) {
        if (isGone(failure)) work.sequence?.abort(failure);
      }
      isAsking = false;
    }
    schedule();
  };
  const stop = watch(store, ({ session, isRunning }) => [session?.id, isRunning, isPending(session)], schedule);
  schedule();
  return () => {
    isOver = true;
    clearTimeout(timer);
    stop();
  };
}

/** What hasn't changed stays the same object, so that nothing is drawn for it. */
export function takeRuns({ store }: Studio, id: string, runs: CreateRun[]): void {
  const { session } = store.getState();
  if (session?.id !== id) return;
  const shared = shareEqual(session.runs, runs) as CreateRun[];
  if (shared !== session.runs) store.setState({ session: { ...session, runs: shared } });
}

/** What rests while no sequence runs here: all that is part of what the service still makes. */
export function restingNow({ session }: StudioState): Pick<StudioState, 'isRunning' | 'locked'> {
  if (!session) return { isRunning: false, locked: new Set() };
  const made = session.graph.nodes.filter((node) => isRunPending(session, node));
  const sources = made.flatMap(({ id }) => [...sourcesOf(session.graph, id, (node) => resultOf(session, node))]);
  return { isRunning: made.length > 0, locked: new Set(sources) };
}

/** Whoever comes back to Create finds at rest what was so before, as long as it is being made. */
export const followUnfinished = ({ store, work }: Studio): (() => void) =>
  watch(
    store,
    ({ session }) => session?.runs,
    () => {
      if (!work.sequence) store.setState(restingNow);
    },
  );

/** How much may still be made; it changes with what is being made. */
export function followUsage({ store, history }: Studio): () => void {
  let asked: AbortController | undefined;
  const ask = () => {
    asked?.abort();
    asked = new AbortController();
    requestWeeklyUsage(asked.signal).then(
      (usage) => history.setState({ usage }),
      () => {},
    );
  };
  ask();
  const stop = watch(store, ({ session }) => isPending(session), ask);
  return () => {
    stop();
    asked?.abort();
  };
}

/** Each stored session is opened again where this window last looked at it. */
export function followView({ store, scene }: Studio): () => void {
  let timer: ReturnType<typeof setTimeout>;
  const remember = () => {
    const { session, isLoading } = store.getState();
    if (session && !session.draft && !isLoading) rememberView(session.id, scene.view);
  };
  const rememberSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(remember, VIEW_SETTLED_MS);
  };
  const stops = [
    scene.followView(rememberSoon),
    // A new session is seen as its draft was.
    watch(store, ({ session, isLoading }) => [session?.id, session?.draft, isLoading], rememberSoon),
  ];
  return () => {
    clearTimeout(timer);
    remember();
    for (const stop of stops) stop();
  };
}
