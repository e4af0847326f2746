/*
 * Translates a key and the situation it is pressed in into an action, without changing anything
 * itself. Escape is looked at first, then the keys for marking, then those for viewing. The caller
 * carries the action out; undefined leaves the key to the browser.
 */
import { DRAW_TOOLS, type DrawTool } from './draw-settings';
import { MARK_TOOLS, type MarkTool } from './mark-mode-bar';

/** What a key means to the viewer. */
type LightboxAction =
  | { kind: 'undo' | 'redo' | 'hold' | 'close' | 'previous' | 'next' | 'zoomIn' | 'zoomOut' | 'actualSize' }
  | { kind: 'mode'; tool: MarkTool }
  | { kind: 'tool'; tool: DrawTool }
  | { kind: 'width'; by: 1 | -1 };

export interface LightboxKeySituation {
  /** The picture is shown, not the text of its window. */
  isImage: boolean;
  isEditable: boolean;
  isDrawing: boolean;
  /** The focus is where text is typed, or where arrows choose a value. */
  isTyping: boolean;
  /**
   * Takes only the arrows away from the viewer; other keys go on working.
   */
  isChoosing: boolean;
  /** Space presses what has the focus. */
  isOnButton: boolean;
}

/**
 * Just the fields read here, so that events of React and of the window both fit.
 */
type Key = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>;

const VIEW_KEYS: Readonly<Record<string, LightboxAction>> = {
  ArrowRight: { kind: 'next' },
  ArrowLeft: { kind: 'previous' },
  '+': { kind: 'zoomIn' },
  '=': { kind: 'zoomIn' },
  '-': { kind: 'zoomOut' },
  '0': { kind: 'actualSize' },
};

export function lightboxAction(event: Key, situation: LightboxKeySituation): LightboxAction | undefined {
  const { key, ctrlKey, metaKey, altKey } = event;
  const { isImage, isEditable, isTyping, isChoosing, isOnButton } = situation;
  // Before every condition, so that it also closes from the text view or a text field.
  if (key === 'Escape') return { kind: 'close' };
  if (!isImage) return undefined;
  // Has to come before the check for modifiers, since undo and redo need Control or Command.
  const marking = isEditable && !isTyping ? markingAction(event, situation) : undefined;
  if (marking) return marking;
  // Control and 0, for example, stays with the browser.
  if (ctrlKey || metaKey || altKey || isTyping) return undefined;
  if (key === ' ') return isOnButton ? undefined : { kind: 'hold' };
  return isChoosing && key.startsWith('Arrow') ? undefined : VIEW_KEYS[key];
}

function markingAction(event: Key, { isDrawing }: LightboxKeySituation): LightboxAction | undefined {
  const { code, ctrlKey, metaKey, altKey, shiftKey } = event;
  // Also in lower case, so that Shift and Z is still found as "z" and means redo.
  const key = latinKey(event);
  if (altKey) return undefined;
  if (ctrlKey || metaKey) {
    if (key === 'z') return { kind: shiftKey ? 'redo' : 'undo' };
    return key === 'y' ? { kind: 'redo' } : undefined;
  }
  const mode = shiftKey ? undefined : MARK_TOOLS.find((each) => each.key === key);
  if (mode) return { kind: 'mode', tool: mode.tool };
  if (!isDrawing) return undefined;
  // Goes by the place of the key, whatever character the layout puts there.
  if (code === 'BracketLeft') return { kind: 'width', by: -1 };
  if (code === 'BracketRight') return { kind: 'width', by: 1 };
  // A second key for the arrow, beside those in the list of tools.
  if (key === 'f') return { kind: 'tool', tool: 'arrow' };
  const tool = DRAW_TOOLS.find((each) => each.key.toLowerCase() === key);
  return tool && { kind: 'tool', tool: tool.tool };
}

/** Keyboards of other scripts write other letters with the same keys. */
function latinKey({ key, code }: Key): string {
  // "я" on the key `KeyZ` becomes "z". Latin letters, digits and names such as "Enter" keep their
  // own value.
  return (/^\p{L}$/u.test(key) && !/\p{Script=Latin}/u.test(key) ? code.replace('Key', '') : key).toLowerCase();
}
