import { watch } from '@varnok/shell/lib/watch';
import { createStore, type StoreApi } from 'zustand';
import { sweepUnchosen } from './actions/new-nodes';
import { PacketFlow } from './packets/packet-flow';
import { Painting } from './scene/painting';
import { Scene } from './scene/scene';
import { followRuns, followUnfinished, followUsage, followView } from './session/follow-session';
import { loadSession } from './session/open-session';
import { sessionInAddress, showRoute } from './session/session-route';
import { EMPTY_STUDIO, type HistoryState, NOTHING_OPEN, type Studio, type StudioState } from './studio';

interface StartedStudio {
  studio: Studio;
  end: () => void;
}

/**
 * Left while something was being made there, or pictures were on their way: that goes on, and whoever comes back finds
 * it as it is. The last one comes last.
 */
const left = new Set<StartedStudio>();

/** The last one that ended. What it still saves has to be stored before a session is opened, or would get lost there. */
let ended: Studio | undefined;

const histories = new Map<string, StoreApi<HistoryState>>();
function historyOf(userId: string): StoreApi<HistoryState> {
  const history = histories.get(userId) ?? createStore(() => ({ list: [], usage: undefined }));
  histories.set(userId, history);
  return history;
}

/** Whether something is being made in a session that isn't open. */
export const isLeft = (session: string | undefined) =>
  [...left].some(({ studio }) => studio.store.getState().session?.id === session);

/** The studio for a Create screen that opens: of one session, a new one without an id, or where the user was. */
export function enterStudio(userId: string, session?: string | null): StartedStudio {
  for (const each of left) if (each.studio.userId !== userId) forget(each);
  const wanted = session === undefined ? sessionInAddress({ userId }) : session;
  const found = [...left].findLast(
    ({ studio }) => wanted === undefined || studio.store.getState().session?.id === wanted,
  );
  if (!found) return startStudio(userId, session);
  left.delete(found);
  const { store } = found.studio;
  store.setState({ ...NOTHING_OPEN, previewed: undefined });
  const open = store.getState().session;
  if (open) showRoute(found.studio, open);
  return found;
}

function forget(started: StartedStudio): void {
  left.delete(started);
  started.end();
}

/** For when the screen has gone: the studio ends as soon as nothing is under way there. */
export function leaveStudio(started: StartedStudio): void {
  const { work, store } = started.studio;
  const now = store.getState();
  // Pictures that have no place yet are known nowhere else.
  if (!work.sequence && !now.attaching && !now.placement) return started.end();
  left.add(started);
  const stop = watch(
    store,
    ({ isRunning, attaching }) => isRunning || attaching !== undefined,
    () => {
      stop();
      const { error, placement } = store.getState();
      // What went wrong has still to be told.
      if (left.has(started) && !error && !placement) forget(started);
    },
  );
}

/** Opens a session and keeps it up to date: without an id a new one, or that which the address names, or the newest. */
export function startStudio(userId: string, session?: string | null): StartedStudio {
  const ending = new AbortController();
  const scene = new Scene();
  const studio: Studio = {
    userId,
    store: createStore<StudioState>(() => EMPTY_STUDIO),
    history: historyOf(userId),
    scene,
    painting: new Painting(scene),
    packets: new PacketFlow(scene),
    work: { busy: false, sequence: undefined, saves: ended?.work.saves ?? Promise.resolve() },
    gone: ending.signal,
  };
  const ends = [
    studio.painting.begin(),
    followRuns(studio),
    followUnfinished(studio),
    followUsage(studio),
    followView(studio),
    sweepUnchosen(studio),
  ];
  void loadSession(studio, session);
  return {
    studio,
    end() {
      ended = studio;
      ending.abort();
      studio.work.sequence?.abort(new Error('Sequence cancelled.'));
      for (const stop of ends) stop();
      scene.end();
    },
  };
}
