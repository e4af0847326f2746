import { afterPage } from '../after-page';

/*
 * What a browser does with keys, wheel and drops by itself, kept away from a page that
 * is an application: no new windows, no printing, no page zoom. The page sees every
 * event first and notices nothing.
 */

const BROWSER_KEY = /^(F([1-9]|1[0-2])|Browser.+|Find|Help|Print|Zoom.+)$/;
/** With the command key: what fields and selections do themselves. */
const EDITING = /^([acvxyz]|insert|backspace|delete|enter|home|end|arrow.+)$/;
const EDITING_WITH_SHIFT = /^([vz]|insert|home|end|arrow.+)$/;
/** With Alt: history, address field, browser menu. */
const BROWSER_ALT_KEY = /^([a-z0-9]|home|arrow(left|right))$/;

type Key = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey' | 'getModifierState'>;

/** Does the browser act on this key beyond the text field? */
export function isBrowserKey(event: Key, mac: boolean): boolean {
  const key = event.key.toLowerCase();
  if (BROWSER_KEY.test(event.key)) {
    // Closing the window and opening the context menu are no browser's business.
    return !(event.altKey && event.key === 'F4') && !(event.shiftKey && event.key === 'F10');
  }
  // AltGr, which types characters, may come as Ctrl and Alt.
  if (event.getModifierState('AltGraph')) return false;
  // On a Mac, Ctrl moves in the text and Alt types characters.
  if (event.metaKey || (event.ctrlKey && !mac)) return !(event.shiftKey ? EDITING_WITH_SHIFT : EDITING).test(key);
  return event.altKey && !mac && BROWSER_ALT_KEY.test(key);
}

/** "Ctrl+Shift+R": modifiers in a fixed order, then the key. */
export function chordOf(event: Key): string {
  const held = [
    (event.ctrlKey || event.metaKey) && 'Ctrl',
    event.altKey && 'Alt',
    event.shiftKey && 'Shift',
    event.key.length === 1 ? event.key.toUpperCase() : event.key,
  ];
  return held.filter(Boolean).join('+');
}

/** Cancels the browser's own action; `unlessTaken` runs when the page did not cancel it either. */
export function takeDefault(event: Event, unlessTaken?: () => void): void {
  event.preventDefault();
  let taken = false;
  const take = () => void (taken = true);
  Object.defineProperties(event, {
    defaultPrevented: { get: () => taken },
    preventDefault: { value: take },
    returnValue: {
      get: () => !taken,
      set(value: boolean) {
        if (!value) take();
      },
    },
  });
  if (unlessTaken) setTimeout(() => taken || unlessTaken());
}

export function keepBrowserDefaults(unusedKey: (chord: string) => void): void {
  const mac = navigator.platform.startsWith('Mac');
  window.addEventListener(
    'keydown',
    (event) => {
      if (isBrowserKey(event, mac)) takeDefault(event, () => unusedKey(chordOf(event)));
    },
    true,
  );
  const zooming = (event: WheelEvent) => {
    if (event.ctrlKey) takeDefault(event);
  };
  window.addEventListener('wheel', zooming, { capture: true, passive: false });
  // A file dropped where nobody wants it would be opened in place of the page.
  const refuse = (event: DragEvent) => {
    const { dataTransfer, target } = event;
    if (!dataTransfer?.types.includes('Files') && isField(target)) return;
    event.preventDefault();
    if (dataTransfer) dataTransfer.dropEffect = 'none';
  };
  for (const type of ['dragenter', 'dragover', 'drop'] as const) {
    window.addEventListener(type, (event) => afterPage(event, () => refuse(event)), true);
  }
}

function isField(target: EventTarget | null): boolean {
  if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) return true;
  return target instanceof HTMLElement && target.isContentEditable;
}
