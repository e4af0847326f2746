import { nodeOf } from '../actions/node-actions';
import { isPicture, type Point, resultOf } from '../graph/graph-records';
import { fitCreateView, zoomAt } from '../scene/stage-view';
import type { Studio } from '../studio';

/** Zooms about a point of the stage, or its middle. */
export function zoomStage({ scene, store }: Studio, factor: number, point?: Point): void {
  const state = store.getState();
  const open = nodeOf(state, state.orbit?.node);
  // The ring about a picture would be larger than the window.
  if (state.session && open && isPicture(resultOf(state.session, open))) store.setState({ orbit: undefined });
  const { width, height } = scene.size;
  scene.setView(zoomAt(scene.view, factor, point ?? { x: width / 2, y: height / 2 }, scene.size));
}

export function fitStage({ scene, store }: Studio): void {
  scene.setView(fitCreateView(store.getState().session?.graph.nodes ?? [], scene.size));
}
