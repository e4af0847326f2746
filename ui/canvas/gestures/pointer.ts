import type { LiveViewport } from '../stage/live-viewport';
import { type Point, screenToWorld } from '../stage/viewport';

/** A pointer event as gestures read it. */
export interface PointerInput {
  readonly clientX: number;
  readonly clientY: number;
  /** From the stage's corner, in screen pixels. */
  readonly stage: Point;
  readonly world: Point;
  readonly shift: boolean;
  readonly alt: boolean;
  /** Ctrl, or the command key. */
  readonly command: boolean;
}

export function readPointer(event: MouseEvent, live: LiveViewport): PointerInput {
  const { clientX, clientY, shiftKey: shift, altKey: alt, ctrlKey, metaKey } = event;
  const stage = live.toStage(clientX, clientY);
  return {
    clientX,
    clientY,
    stage,
    world: screenToWorld(live.shown, stage.x, stage.y),
    shift,
    alt,
    command: ctrlKey || metaKey,
  };
}

/** What runs between the press of a button and its release. Only the release changes the document. */
export interface Gesture {
  /** Nothing happens before the pointer has moved by the threshold, and a release until then is a click. */
  readonly waits?: boolean;
  readonly move: (pointer: PointerInput) => void;
  /** Always at the end, also when the gesture is given up. */
  readonly end?: () => void;
  /** After its marks and previews are gone. */
  readonly release: (pointer: PointerInput) => void;
  /** Released without having moved; only for gestures that wait. */
  readonly click?: (pointer: PointerInput) => void;
}
