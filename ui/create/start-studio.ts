import { watch } from '@varnok/shell/lib/watch';
import { createStore } from 'zustand';
import { sweepUnchosen } from './actions/node-actions';
import { PacketFlow } from './packets/packet-flow';
import { Painting } from './scene/painting';
import { Scene } from './scene/scene';
import { followRuns, followUnfinished, followUsage, followView } from './session/follow-session';
import { loadSession } from './session/open-session';
import { showSessionRoute } from './session/session-route';
import { EMPTY_STUDIO, NOTHING_OPEN, type Studio, type StudioState } from './studio';

interface StartedStudio {
  studio: Studio;
  end: () => void;
}

/** Left while something was being made there: that goes on, and whoever comes back finds it as it is. */
let left: StartedStudio | undefined;

/** The studio for a Create screen that opens. */
export function enterStudio(userId: string): StartedStudio {
  const found = left?.studio.userId === userId ? left : undefined;
  if (!found) left?.end();
  left = undefined;
  if (!found) return startStudio(userId);
  const { store } = found.studio;
  store.setState({ ...NOTHING_OPEN, previewed: undefined });
  const { session } = store.getState();
  if (session) showSessionRoute(found.studio, session);
  return found;
}

/** For when the screen has gone: the studio ends as soon as nothing is being made there. */
export function leaveStudio(started: StartedStudio): void {
  const { work, store } = started.studio;
  if (!work.sequence) return started.end();
  left = started;
  const stop = watch(
    store,
    ({ isRunning }) => isRunning,
    () => {
      stop();
      // What went wrong has still to be told.
      if (left !== started || store.getState().error) return;
      left = undefined;
      started.end();
    },
  );
}

/** Opens the newest session, or the one that the address names, and keeps it up to date. */
export function startStudio(userId: string): StartedStudio {
  const ending = new AbortController();
  const scene = new Scene();
  const studio: Studio = {
    userId,
    store: createStore<StudioState>(() => EMPTY_STUDIO),
    scene,
    painting: new Painting(scene),
    packets: new PacketFlow(scene),
    work: { busy: false, sequence: undefined, saves: Promise.resolve() },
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
  void loadSession(studio);
  return {
    studio,
    end() {
      ending.abort();
      studio.work.sequence?.abort(new Error('Sequence cancelled.'));
      for (const stop of ends) stop();
      scene.end();
    },
  };
}
