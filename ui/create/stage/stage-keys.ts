import { isFocusFree } from '@varnok/shell/lib/is-focus-free';
import { isLetter } from '@varnok/shell/lib/is-letter';
import { addNodeInMiddle, chooseNodeKind } from '../actions/new-nodes';
import { nodeOf, openActionsOf } from '../actions/node-actions';
import { redoLast, undoLast } from '../actions/undo';
import { controlOf } from '../bubbles/own-control';
import { NODE_WIDTH, VIDEO_HEIGHT } from '../graph/graph-records';
import type { Size } from '../scene/bubble-shape';
import { showPlace } from '../scene/show-place';
import { setText } from '../session/unsaved-texts';
import type { Studio } from '../studio';
import { zoomStage } from './zoom-stage';

/** Half of the units that most bubbles take when they open. */
const FACE = 92;

/** Whoever opens a session goes on there by keyboard at once, unless they are elsewhere with it. */
export function takeKeys(): void {
  if (!isFocusFree()) return;
  const stage = document.querySelector<HTMLElement>('.create-stage');
  // A frame around all of it would only startle.
  stage?.focus({ preventScroll: true, focusVisible: false } as FocusOptions);
}

/** Has the keyboard work on the stage, and the view follow the focus. */
export function followKeys(studio: Studio, stage: HTMLElement): () => void {
  const { scene, store } = studio;

  const press = (event: KeyboardEvent) => {
    if (event.key === 'Escape') return putAway(event);
    if (event.target instanceof HTMLTextAreaElement) beginWriting(event.target);
    else if (writeAhead(event)) return;
    const isCommand = event.ctrlKey || event.metaKey;
    const letter = isCommand && !event.altKey ? event.key.toLowerCase() : '';
    // A text takes back its own words.
    if ((letter === 'z' || letter === 'y') && !(event.target instanceof HTMLTextAreaElement)) {
      void (letter === 'z' && !event.shiftKey ? undoLast : redoLast)(studio).then(keepFocus);
      event.preventDefault();
      return;
    }
    const opensMenu = event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey);
    const bubble = bubbleAround(event.target)?.dataset.bubble;
    if (opensMenu && bubble !== undefined) {
      openActionsOf(studio, bubble, true);
      event.preventDefault();
      return;
    }
    if (event.target !== stage || isCommand) return;
    if (opensMenu) void addNodeInMiddle(studio);
    else if (event.key === '+') zoomStage(studio, 1.25);
    else if (event.key === '-') zoomStage(studio, 0.8);
    else return;
    event.preventDefault();
  };

  /** What had the keyboard may be about to go. */
  const keepFocus = () =>
    requestAnimationFrame(() => {
      if (document.activeElement?.matches('body, [inert] *')) stage.focus({ preventScroll: true });
    });

  /**
   * Whoever types on the ring of a text, or of a bubble that can become one, writes there: the next blank would press
   * a button of it. While the service takes its time, neither ring nor field may be there yet. Answers whether the key
   * has been taken.
   */
  const writeAhead = (event: KeyboardEvent): boolean => {
    const { orbit, edited, texts } = store.getState();
    const { target, key } = event;
    const id = orbit ? orbit.node : edited;
    // On a ring a blank presses its buttons.
    if (id === undefined || !(isLetter(event) || (key === ' ' && !orbit))) return false;
    const control = controlOf(id);
    if (target !== stage && target !== control && !(target as Element).closest('.create-orbit')) return false;
    // It gets this key, too.
    if (control instanceof HTMLTextAreaElement) control.focus({ preventScroll: true });
    if (nodeOf(store.getState(), id)?.kind) return false;
    event.preventDefault();
    setText(studio, id, (texts[id] ?? '') + key);
    if (orbit) void chooseNodeKind(studio, id, 'instruction');
    return true;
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
      : controlOf(bubble ?? '');
    (owner ?? stage).focus({ preventScroll: true });
    if (owner instanceof HTMLTextAreaElement) owner.dataset.resting = '';
  };

  /** Nothing on the stage scrolls: it comes into sight by a move of the view. Texts see to that themselves. */
  const focus = ({ target }: FocusEvent) => {
    if (target instanceof HTMLTextAreaElement) return;
    const bubble = bubbleAround(target);
    const id = bubble?.dataset.bubble;
    const centre = id === undefined ? undefined : scene.centres.get(id);
    if (!id || !centre || !bubble?.matches(':has(:focus-visible)')) return;
    showPlace(scene, centre, reachOf(scene.bodies.has(id)));
  };

  const leave = ({ target }: FocusEvent) => {
    if (target instanceof HTMLTextAreaElement) beginWriting(target);
  };

  /** The browser would take back the last words typed anywhere on the page, whatever has been done since. */
  const refuseFarUndo = (event: InputEvent) => {
    const isUndo = event.inputType === 'historyUndo' || event.inputType === 'historyRedo';
    if (isUndo && event.target !== document.activeElement) event.preventDefault();
  };

  const listening = new AbortController();
  const { signal } = listening;
  stage.addEventListener('keydown', press, { signal });
  stage.addEventListener('focusin', focus, { signal });
  stage.addEventListener('focusout', leave, { signal });
  stage.addEventListener('beforeinput', refuseFarUndo, { signal });
  return () => listening.abort();
}

/** A text that only got the keyboard back, from the ring of its bubble, still opens that ring. */
export const isResting = ({ dataset }: HTMLTextAreaElement) => dataset.resting !== undefined;
export function beginWriting({ dataset }: HTMLTextAreaElement): void {
  delete dataset.resting;
}

const bubbleAround = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-bubble]') : null;

const reachOf = (isBubble: boolean): Size =>
  isBubble ? { width: FACE, height: FACE } : { width: NODE_WIDTH / 2, height: VIDEO_HEIGHT / 2 };
