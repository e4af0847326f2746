import type { Session } from '../chromium/devtools-pipe';
import type { KeyInput, MouseInput, ViewInput } from '../window/view-client';

type Wheel = Extract<ViewInput, { kind: 'wheel' }>;
type Drop = Extract<ViewInput, { kind: 'drop' }>;

const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const;

/** The user's hands on the page. */
export interface ViewInputs {
  mouse(input: MouseInput): void;
  wheel(input: Wheel): void;
  key(input: KeyInput): Promise<void>;
  /** One step, as by the keys. */
  zoom(closer: boolean): void;
  compose(text: string): void;
  type(text: string): void;
  drop(input: Drop): void;
}

export function viewInputs(page: Session): ViewInputs {
  /** Pages and their browser may go while something is on its way. */
  const act = async (sent: Promise<unknown>): Promise<void> => {
    await sent.catch(() => undefined);
  };

  /** A page that is busy gets one move at a time, and then the newest. */
  let moving = false;
  let nextMove: MouseInput | undefined;
  async function move(input: MouseInput): Promise<void> {
    nextMove = input;
    if (moving) return;
    moving = true;
    while (nextMove) {
      const now: MouseInput = nextMove;
      nextMove = undefined;
      await act(dispatchMouse(now));
    }
    moving = false;
  }
  const dispatchMouse = ({ action, x, y, button, buttons, count, modifiers }: MouseInput) =>
    page.send('Input.dispatchMouseEvent', {
      type: ({ down: 'mousePressed', up: 'mouseReleased', move: 'mouseMoved' } as const)[action],
      x,
      y,
      button: action === 'move' ? (held(buttons) ?? 'none') : BUTTONS[button],
      buttons,
      clickCount: count,
      modifiers,
    });

  return {
    mouse(input) {
      if (input.action === 'move') return void move(input);
      const before = nextMove;
      nextMove = undefined;
      if (before) void act(dispatchMouse(before));
      void act(dispatchMouse(input));
    },
    wheel({ x, y, deltaX, deltaY, modifiers, notch }) {
      const at = { type: 'mouseWheel' as const, x: Math.round(x), y: Math.round(y), modifiers };
      // The plain event jumps; this one glides as in a window, counts the other way round, and leaves Ctrl to who zooms.
      const sent =
        notch || modifiers & CONTROL
          ? page.send('Input.emulateTouchFromMouseEvent', { ...at, button: 'none', deltaX: -deltaX, deltaY: -deltaY })
          : page.send('Input.dispatchMouseEvent', { ...at, deltaX, deltaY });
      void act(sent);
    },
    async key({ action, press, keyCode, location, text, modifiers }) {
      const { key, code, repeat } = press;
      await act(
        page.send('Input.dispatchKeyEvent', {
          type: action === 'up' ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown',
          key,
          code,
          windowsVirtualKeyCode: keyCode,
          nativeVirtualKeyCode: keyCode,
          location: location === NUMBER_PAD ? undefined : location,
          isKeypad: location === NUMBER_PAD,
          autoRepeat: repeat,
          modifiers,
          ...(text ? { text, unmodifiedText: text } : {}),
        }),
      );
    },
    zoom(closer) {
      const keyCode = closer ? 187 : 189;
      const key = { key: closer ? '=' : '-', windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode };
      for (const type of ['rawKeyDown', 'keyUp'] as const) {
        void act(page.send('Input.dispatchKeyEvent', { type, ...key, modifiers: CONTROL }));
      }
    },
    compose(text) {
      const { length } = text;
      void act(page.send('Input.imeSetComposition', { text, selectionStart: length, selectionEnd: length }));
    },
    type: (text) => void act(page.send('Input.insertText', { text })),
    drop({ x, y, modifiers, paths }) {
      if (paths.length === 0) return;
      const data = { items: [], files: paths, dragOperationsMask: 1 };
      for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
        void act(page.send('Input.dispatchDragEvent', { type, x, y, modifiers, data }));
      }
    },
  };
}

const NUMBER_PAD = 3;
const CONTROL = 2;

/** Of the buttons that are held, as bits, the one that drags. */
function held(buttons: number): 'left' | 'right' | 'middle' | undefined {
  if (buttons & 1) return 'left';
  if (buttons & 2) return 'right';
  return buttons & 4 ? 'middle' : undefined;
}
