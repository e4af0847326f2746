import { createStore } from 'zustand';
import { LiveViewport } from '../stage/live-viewport';
import { StageOverlay } from '../stage/overlay';
import { RootStyles } from '../stage/shadow-roots';
import { StageElements } from '../stage/stage-elements';
import { stageIcons } from '../stage/stage-icons';
import {
  type Canvas,
  type CanvasParts,
  type CanvasState,
  type CanvasViewProps,
  EMPTY_CANVAS,
} from '../state/canvas-state';
import { ShellAnswers } from '../state/shell-answers';
import { createCommands } from './commands';

/** All that one canvas view consists of besides its components. */
export function createCanvas(props: () => CanvasViewProps): Canvas {
  const store = createStore<CanvasState>(() => EMPTY_CANVAS);
  const live = new LiveViewport();
  const elements = new StageElements(live);
  const parts: CanvasParts = {
    store,
    props,
    live,
    elements,
    styles: new RootStyles(),
    overlay: new StageOverlay({ store, live, elements }),
    answers: new ShellAnswers(),
    drawing: {
      elements,
      resolveIconSvg: stageIcons(() => store.getState().icons),
      editedId: () => store.getState().editingId,
    },
    isBusy: () => {
      const { gesturing, editingId, draftText } = store.getState();
      return gesturing || Boolean(editingId || draftText);
    },
  };
  return { ...parts, ...createCommands(parts) };
}
