import { createStore } from 'zustand';
import { sweepUnchosen } from './actions/node-actions';
import { PacketFlow } from './packets/packet-flow';
import { Painting } from './scene/painting';
import { Scene } from './scene/scene';
import { followRuns, followUnfinished, followUsage, followView } from './session/follow-session';
import { loadSession } from './session/open-session';
import { EMPTY_STUDIO, type Studio, type StudioState } from './studio';

/** Opens the newest session, or the one that the address names, and keeps it up to date. */
export function startStudio(userId: string): { studio: Studio; end: () => void } {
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
