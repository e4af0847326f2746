import type { ClipboardPart, KeyInput, Place, Report } from './view-client';

type ViewOf = (event: Event) => Place | undefined;
type Held = Pick<MouseEvent, 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>;

/** As the DevTools protocol counts them. */
const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: Held) =>
  (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0);

function pointIn({ element }: Place, event: MouseEvent): { x: number; y: number } {
  const { left, top } = element.getBoundingClientRect();
  return { x: event.clientX - left - element.clientLeft, y: event.clientY - top - element.clientTop };
}

/** The interface sees these events too, so that a press closes what is open there. */
export function keepPointer(viewOf: ViewOf, report: Report): void {
  /** A press that began in a tab belongs to it until the end, wherever the pointer goes. */
  let pressed: Place | undefined;
  const pass = (action: 'down' | 'up' | 'move') => (event: MouseEvent) => {
    const place = pressed ?? viewOf(event);
    if (!place) return;
    if (action === 'down') {
      // Nothing of the interface gets selected or dragged.
      event.preventDefault();
      pressed = place;
      place.field.focus({ preventScroll: true });
      // Only for who comes by the keyboard, and until the page shows by itself where one is.
      place.ring.hidden = true;
    }
    if (event.buttons === 0) pressed = undefined;
    const { button, buttons, detail: count } = event;
    const modifiers = modifiersOf(event);
    report(place.id, { kind: 'mouse', action, ...pointIn(place, event), button, buttons, count, modifiers });
  };
  window.addEventListener('mousedown', pass('down'), true);
  window.addEventListener('mousemove', pass('move'), true);
  window.addEventListener('mouseup', pass('up'), true);

  const wheel = (event: WheelEvent) => {
    const place = viewOf(event);
    if (!place) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const { deltaX, deltaY } = event;
    report(place.id, {
      kind: 'wheel',
      ...pointIn(place, event),
      deltaX,
      deltaY,
      modifiers: modifiersOf(event),
      notch: isNotch(event),
    });
  };
  window.addEventListener('wheel', wheel, { capture: true, passive: false });
  window.addEventListener(
    'contextmenu',
    (event) => {
      // The page has its own, which the press brings.
      if (!viewOf(event)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );
}

/** Chromium still tells the older figure: whole steps are 120, and touchpads have three for each pixel. */
function isNotch(event: WheelEvent & { wheelDeltaY?: number }): boolean {
  const { deltaX, deltaY, ctrlKey, wheelDeltaY = 0 } = event;
  return !ctrlKey && deltaX === 0 && wheelDeltaY % 120 === 0 && wheelDeltaY !== -3 * deltaY;
}

/** The middle button pastes what was selected last. Of what is selected in a tab the system doesn't know. */
export function keepSelection(viewOf: ViewOf, report: Report) {
  let inTab: string | undefined;
  let pasted = false;
  const elsewhere = () => (inTab = undefined);
  // Whoever leaves the window may select something there.
  window.addEventListener('blur', elsewhere);
  document.addEventListener('selectionchange', () => getSelection()?.toString() && elsewhere());
  const release = (event: MouseEvent) => {
    const place = event.button === 1 ? viewOf(event) : undefined;
    if (!place || inTab === undefined) return;
    report(place.id, { kind: 'paste', items: [{ type: 'text/plain', data: inTab }] });
    // The system's paste belongs to the same event.
    pasted = true;
    setTimeout(() => (pasted = false));
  };
  window.addEventListener('mouseup', release, true);
  return { selected: (text: string) => void (inTab = text), hasPasted: () => pasted };
}

/** Keys are for the page alone: the interface must not act on them as well. */
export function keepKeys(viewOf: ViewOf, report: Report, hasPasted: () => boolean): void {
  const mac = navigator.platform.startsWith('Mac');
  const pass = (action: 'down' | 'up') => (event: KeyboardEvent) => {
    const place = viewOf(event);
    // As in every browser, this one leads out of the page.
    if (!place || event.key === 'F6') return;
    event.stopImmediatePropagation();
    const { element, field, controls } = place;
    // It may want to know that somebody writes there, as everywhere else.
    if (action === 'down') element.dispatchEvent(new Event('host:typed', { bubbles: true }));
    if (event.composedPath()[0] !== field) {
      // An open list takes its keys itself, so this one has just closed.
      controls.replaceChildren();
      field.focus({ preventScroll: true });
    }
    // The field composes the text, or takes the clipboard's content; both go on from there.
    if (event.isComposing || event.key === 'Process' || event.key === 'Dead') return;
    const input = keyInput(action, event, mac);
    if (action === 'down' && isPaste(event, mac)) {
      pasting = input;
      return;
    }
    event.preventDefault();
    // The page itself shows now where the keyboard is.
    place.ring.hidden = true;
    report(place.id, input);
  };
  let pasting: KeyInput | undefined;
  window.addEventListener('keydown', pass('down'), true);
  window.addEventListener('keyup', pass('up'), true);
  window.addEventListener('keypress', (event) => viewOf(event) && event.stopImmediatePropagation(), true);

  const take = <E extends Event>(type: string, act: (place: Place, event: E) => void) =>
    window.addEventListener(
      type,
      (event) => {
        const place = viewOf(event);
        if (place && event.composedPath()[0] === place.field) act(place, event as E);
      },
      true,
    );
  take<CompositionEvent>('compositionupdate', ({ id }, { data }) => report(id, { kind: 'compose', text: data }));
  take<CompositionEvent>('compositionend', ({ id }, { data }) =>
    report(id, data ? { kind: 'text', text: data } : { kind: 'compose', text: '' }),
  );
  // Also what comes without any key, as from a table of signs.
  take<InputEvent>('input', ({ id, field }, event) => {
    if (event.isComposing) return;
    if (event.data && event.inputType === 'insertText') report(id, { kind: 'text', text: event.data });
    field.value = '';
  });
  take<ClipboardEvent>('paste', ({ id }, event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    const key = pasting;
    pasting = undefined;
    if (hasPasted()) return;
    void clipboardParts(event.clipboardData).then((items) => report(id, { kind: 'paste', items, ...(key && { key }) }));
  });
}

function keyInput(action: 'down' | 'up', event: KeyboardEvent, mac: boolean): KeyInput {
  const { key, code, ctrlKey, metaKey, altKey, shiftKey, isComposing, repeat, keyCode, location } = event;
  // AltGr, which types characters, may come as Ctrl and Alt.
  const commands = (ctrlKey || metaKey || (altKey && !mac)) && !event.getModifierState('AltGraph');
  const types = action === 'down' && !commands;
  return {
    kind: 'key',
    action,
    press: { key, code, ctrlKey, metaKey, altKey, shiftKey, isComposing, repeat },
    keyCode,
    location,
    text: !types ? '' : key === 'Enter' ? '\r' : key.length === 1 || /^[^\x00-\x7f]/.test(key) ? key : '',
    modifiers: modifiersOf(event),
  };
}

function isPaste({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent, mac: boolean): boolean {
  if (altKey) return false;
  return (key.toLowerCase() === 'v' && (mac ? metaKey : ctrlKey)) || (key === 'Insert' && shiftKey && !ctrlKey);
}

/** Must be called within the event: its data is gone afterwards. */
async function clipboardParts(data: DataTransfer | null): Promise<ClipboardPart[]> {
  const texts = ['text/plain', 'text/html'].map((type) => ({ type, data: data?.getData(type) ?? '' }));
  const pictures = Array.from(data?.files ?? []).filter(({ type }) => type === 'image/png');
  const bytes = pictures.map(async (file) => ({ type: file.type, data: new Uint8Array(await file.arrayBuffer()) }));
  return [...texts.filter((part) => part.data !== ''), ...(await Promise.all(bytes))];
}

/** Files from outside the window. */
export function takeDrops(viewOf: ViewOf, report: Report, pathOf: (file: File) => Promise<string>): void {
  for (const type of ['dragenter', 'dragover', 'drop'] as const) {
    const take = (event: DragEvent) => {
      const place = viewOf(event);
      const { dataTransfer } = event;
      if (!place || !dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      dataTransfer.dropEffect = 'copy';
      if (type !== 'drop') return;
      const at = { ...pointIn(place, event), modifiers: modifiersOf(event) };
      void Promise.all(Array.from(dataTransfer.files).map(pathOf)).then((paths) =>
        report(place.id, { kind: 'drop', ...at, paths: paths.filter(Boolean) }),
      );
    };
    window.addEventListener(type, take, true);
  }
}

const FOCUSABLE = 'a[href], button, input, select, textarea, [tabindex], [contenteditable="true"]';

/** Moves the keyboard to what comes after the element, or before it; from the last to the first. */
export function focusBeside(element: HTMLElement, backwards: boolean): void {
  const all = Array.from(document.querySelectorAll<HTMLElement>(FOCUSABLE)).filter(
    (each) => each.tabIndex >= 0 && !each.matches(':disabled') && !each.closest('[inert]') && each.checkVisibility(),
  );
  const side = backwards ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  const beyond = all.filter((each) => element.compareDocumentPosition(each) & side);
  const next = backwards ? (beyond.at(-1) ?? all.at(-1)) : (beyond[0] ?? all[0]);
  next?.focus();
}
