import type { KeyPress } from '../application-host';
import type { PageControl } from '../views/page-controls';
import decoderScript from './picture-decoder.ts?script';
import { openLikeControl } from './view-controls';
import { focusBeside, keepKeys, keepPointer, keepSelection, takeDrops } from './view-events';

/*
 * Browser tabs in the interface's page. A tab is drawn into the element whose `data-view`
 * holds its id, and gets what the user does there.
 */

/** What the user does in a tab. Places are CSS pixels of the tab. */
export type ViewInput =
  | MouseInput
  /** `notch`: a wheel turned by one step, which glides; touchpads tell each bit of the way. */
  | { kind: 'wheel'; x: number; y: number; deltaX: number; deltaY: number; modifiers: number; notch: boolean }
  | KeyInput
  /** Text that is still being composed. */
  | { kind: 'compose'; text: string }
  | { kind: 'text'; text: string }
  /** The user pastes what the clipboard holds, by this key or by a menu. */
  | { kind: 'paste'; items: ClipboardPart[]; key?: KeyInput }
  | { kind: 'drop'; x: number; y: number; modifiers: number; paths: string[] }
  /** For the control that was opened last: the place in a list, else the value. */
  | { kind: 'chosen'; value: string | number }
  | { kind: 'focused'; focused: boolean }
  /** A picture has been shown. */
  | { kind: 'shown' };
export interface MouseInput {
  kind: 'mouse';
  action: 'down' | 'up' | 'move';
  x: number;
  y: number;
  button: number;
  /** All that are held, as bits. */
  buttons: number;
  count: number;
  modifiers: number;
}
export interface KeyInput {
  kind: 'key';
  action: 'down' | 'up';
  press: KeyPress;
  keyCode: number;
  location: number;
  /** What it types. */
  text: string;
  modifiers: number;
}
export interface ClipboardPart {
  type: string;
  data: string | Uint8Array;
}

/** What a tab tells the interface. */
export type ViewNews =
  | { kind: 'picture'; bytes: Uint8Array; type: string; factor: number }
  | { kind: 'pointer'; cursor: string; hint: string }
  | { kind: 'caret'; x: number; y: number; height: number }
  | { kind: 'control'; control: PageControl }
  /** For the middle button. */
  | { kind: 'selected'; text: string }
  /** The keyboard is for the tab now. */
  | { kind: 'focus' }
  /** The keyboard has gone past the page's last field, or before its first. */
  | { kind: 'leave'; backwards: boolean };

export interface Place {
  readonly id: string;
  readonly element: HTMLElement;
  readonly canvas: HTMLCanvasElement;
  /** Has the keyboard for the page, and lies where text is typed, so that candidates show there. */
  readonly field: HTMLTextAreaElement;
  /** Shows a user of the keyboard that it is here. */
  readonly ring: HTMLElement;
  /** Controls that stand in for those of the page while their lists are open. */
  readonly controls: HTMLElement;
}
export type Report = (id: string, input: ViewInput) => void;

const STYLE = `
  :host { position: relative; overflow: hidden; }
  canvas { position: absolute; top: 0; left: 0; }
  textarea { position: absolute; top: 0; left: 0; width: 1px; height: 1em; padding: 0; border: 0; outline: 0;
    resize: none; overflow: hidden; opacity: 0; pointer-events: none; }
  .ring { position: absolute; inset: 0; border: 2px solid var(--focus); border-radius: inherit; pointer-events: none; }
  .controls > * { position: absolute; margin: 0; padding: 0; border: 0; opacity: 0; pointer-events: none; }`;

export function keepViews(
  report: Report,
  listen: (listener: (id: string, news: ViewNews) => void) => void,
  pathOf: (file: File) => Promise<string>,
): void {
  /** Forgotten with the elements of closed tabs. */
  const places = new WeakMap<Element, Place>();

  function placeOf(id: string): Place | undefined {
    const element = document.querySelector<HTMLElement>(`[data-view="${CSS.escape(id)}"]`);
    const known = element && places.get(element);
    if (known) return known;
    if (!element || element.shadowRoot) return undefined;
    const place = drawPlace(id, element, (focused) => report(id, { kind: 'focused', focused }));
    places.set(element, place);
    return place;
  }

  const decode = pictureDecoder();
  async function showPicture(id: string, news: Extract<ViewNews, { kind: 'picture' }>): Promise<void> {
    const picture = await decode(news.bytes, news.type);
    const place = placeOf(id);
    if (place && picture) paint(place, picture, news.factor);
    report(id, { kind: 'shown' });
  }

  listen((id, news) => {
    if (news.kind === 'picture') return void showPicture(id, news);
    if (news.kind === 'selected') return selection.selected(news.text);
    const place = placeOf(id);
    if (!place) return;
    const { element, field, ring, controls } = place;
    switch (news.kind) {
      case 'pointer':
        element.style.cursor = news.cursor;
        element.title = news.hint;
        return;
      case 'caret':
        field.style.translate = `${Math.round(news.x)}px ${Math.round(news.y)}px`;
        field.style.fontSize = `${Math.round(news.height * 0.8)}px`;
        return;
      case 'control':
        openLikeControl(controls, news.control, (value) => report(id, { kind: 'chosen', value }));
        return;
      case 'focus':
        field.focus({ preventScroll: true });
        // Nobody has come here by the keyboard.
        ring.hidden = true;
        return;
      case 'leave':
        focusBeside(element, news.backwards);
    }
  });

  const viewOf = (event: Event): Place | undefined => {
    // What our own shadow tree holds, and nothing that lies over the picture.
    const id = event.target instanceof HTMLElement ? event.target.dataset.view : undefined;
    return id ? placeOf(id) : undefined;
  };
  keepPointer(viewOf, report);
  const selection = keepSelection(viewOf, report);
  keepKeys(viewOf, report, selection.hasPasted);
  takeDrops(viewOf, report, pathOf);
}

function drawPlace(id: string, element: HTMLElement, tellFocus: (focused: boolean) => void): Place {
  const root = element.attachShadow({ mode: 'open' });
  const style = document.createElement('style');
  style.textContent = STYLE;
  const canvas = document.createElement('canvas');
  const field = document.createElement('textarea');
  field.setAttribute('aria-label', 'Web page');
  field.autocapitalize = 'off';
  field.spellcheck = false;
  const ring = document.createElement('div');
  ring.className = 'ring';
  ring.hidden = true;
  const controls = document.createElement('div');
  controls.className = 'controls';
  // Dialogs of the page lie over its picture.
  root.append(style, canvas, ring, field, controls, document.createElement('slot'));
  field.addEventListener('focus', ({ relatedTarget }) => {
    // A dialog of the page gives the keyboard back; nobody has come from elsewhere.
    ring.hidden = relatedTarget instanceof Node && element.contains(relatedTarget);
    tellFocus(true);
  });
  field.addEventListener('blur', () => {
    ring.hidden = true;
    tellFocus(false);
  });
  return { id, element, canvas, field, ring, controls };
}

/** A picture keeps its own scale, whatever size the place has meanwhile. */
function paint({ element, canvas }: Place, picture: ImageBitmap, factor: number): void {
  const { width, height } = picture;
  if (canvas.width !== width || canvas.height !== height) {
    canvas.width = width;
    canvas.height = height;
  }
  canvas.style.width = `${width / factor}px`;
  // On whole real pixels, or all text would be blurred.
  const { left, top } = element.getBoundingClientRect();
  const rest = (at: number) => (Math.round(at * devicePixelRatio) / devicePixelRatio - at).toFixed(3);
  canvas.style.translate = `${rest(left)}px ${rest(top)}px`;
  canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(picture);
}

/** Decodes beside the page, which may be busy; of several pictures that wait only the newest is needed. */
function pictureDecoder(): (bytes: Uint8Array, type: string) => Promise<ImageBitmap | undefined> {
  const waiting = new Map<number, (picture: ImageBitmap | undefined) => void>();
  let worker: Worker | undefined;
  let lastId = 0;
  const start = () => {
    const started = new Worker(URL.createObjectURL(new Blob([decoderScript], { type: 'text/javascript' })));
    started.onmessage = ({ data }: MessageEvent<{ id: number; picture?: ImageBitmap }>) => {
      waiting.get(data.id)?.(data.picture);
      waiting.delete(data.id);
    };
    return started;
  };
  return (bytes, type) =>
    new Promise((resolve) => {
      worker ??= start();
      const id = ++lastId;
      waiting.set(id, resolve);
      worker.postMessage({ id, bytes, type }, [bytes.buffer]);
    });
}
