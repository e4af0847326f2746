import type { Size } from '../bubbles/bubble-shape';
import { NODE_WIDTH, VIDEO_HEIGHT } from '../graph/graph-records';
import { addNodeAt } from '../graph/node-actions';
import type { Studio } from '../studio';
import { showPlace } from './show-place';
import { zoomStage } from './zoom-stage';

/** The control that stands for a bubble, of all in it. */
const OWN_CONTROL = '.create-photo-preview, .create-preview, .create-node-label, .create-instruction-text';

/** Half of the units that most bubbles take when they open. */
const FACE = 92;

/** Has the keyboard work on the stage, and the view follow the focus. */
export function followKeys(studio: Studio, stage: HTMLElement): () => void {
  const { scene, store } = studio;

  const press = (event: KeyboardEvent) => {
    if (event.key === 'Escape') return putAway(event);
    if (event.target !== stage || event.ctrlKey || event.metaKey) return;
    const { width, height } = scene.size;
    if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) {
      void addNodeAt(studio, { x: width / 2, y: height / 2 });
    } else if (event.key === '+') zoomStage(studio, 1.25);
    else if (event.key === '-') zoomStage(studio, 0.8);
    else return;
    event.preventDefault();
  };

  /** Closes what is open; the focus goes back to what it belongs to. */
  const putAway = (event: KeyboardEvent) => {
    const { orbit, selection, inspected } = store.getState();
    const bubble = orbit?.node ?? inspected;
    if (!bubble && !selection) return;
    event.preventDefault();
    store.setState({ orbit: undefined, selection: undefined, inspected: undefined });
    const owner = selection
      ? stage.querySelector<SVGElement>(`[data-edge="${CSS.escape(selection.edge.from + selection.edge.to)}"]`)
      : stage
          .querySelector<HTMLElement>(`[data-bubble="${CSS.escape(bubble ?? '')}"]`)
          ?.querySelector<HTMLElement>(OWN_CONTROL);
    (owner ?? stage).focus({ preventScroll: true });
  };

  /** Nothing on the stage scrolls: it comes into sight by a move of the view. */
  const focus = ({ target }: FocusEvent) => {
    const bubble = target instanceof Element ? target.closest<HTMLElement>('[data-bubble]') : null;
    const id = bubble?.dataset.bubble;
    const centre = id === undefined ? undefined : scene.centres.get(id);
    if (!id || !centre || !bubble?.matches(':has(:focus-visible)')) return;
    showPlace(scene, centre, reachOf(scene.bodies.has(id)));
  };

  stage.addEventListener('keydown', press);
  stage.addEventListener('focusin', focus);
  return () => {
    stage.removeEventListener('keydown', press);
    stage.removeEventListener('focusin', focus);
  };
}

const reachOf = (isBubble: boolean): Size =>
  isBubble ? { width: FACE, height: FACE } : { width: NODE_WIDTH / 2, height: VIDEO_HEIGHT / 2 };
