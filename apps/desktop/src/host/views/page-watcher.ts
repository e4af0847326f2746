import { afterPage } from '../after-page';
import { describeMenu } from '../describe-menu';
import { caretBox } from './caret-box';
import {
  describeControl,
  describeSuggestions,
  isSuggesting,
  type OpenedControl,
  type PageControl,
  setControl,
} from './page-controls';

/*
 * Runs in every document of a browser tab, in a world that the page can't see, and tells
 * the host what a picture of the page doesn't show. Places are those of the frame.
 */

export type PageNews =
  /** Shape of the pointer, and the hint of what lies under it. */
  | { kind: 'pointer'; cursor: string; hint: string }
  | { kind: 'title'; title: string }
  /** Where text is typed. */
  | { kind: 'caret'; x: number; y: number; height: number }
  /** A list or picker that the user opens; the pointer is over it when x and y are given. */
  | { kind: 'control'; control: PageControl }
  /** The field with the keyboard has suggestions, or has them no longer. */
  | { kind: 'suggesting'; on: boolean }
  | { kind: 'menu'; menu: ReturnType<typeof describeMenu> }
  /** The page has put something on its clipboard. */
  | { kind: 'copied' }
  /** Where the pointer was pressed within an inner frame, which tells where the frame lies. */
  | { kind: 'pressed'; x: number; y: number }
  /** The Tab key has moved the focus, perhaps out of the page. */
  | { kind: 'tabbed'; backwards: boolean }
  /** Text that a middle click would paste. */
  | { kind: 'selected'; text: string }
  /** The wheel was turned with Ctrl held, and the page has no use for it. */
  | { kind: 'zoomed'; closer: boolean }
  | { kind: 'full-screen' };

/** Put there by the host: passes a text on to it. */
declare const varnokTell: (news: string) => void;
const tell = (news: PageNews) => varnokTell(JSON.stringify(news));

const LONGEST_TITLE = 2048;
const LONGEST_HINT = 500;
const ZOOM_STEP = 40;

// The interface says why a page did not come; in the browser's own words it would stand there twice.
const hasFailed = location.protocol === 'chrome-error:';
if (hasFailed) {
  const hidden = new CSSStyleSheet();
  hidden.replaceSync(':root { display: none !important; background: none !important; }');
  document.adoptedStyleSheets = [hidden];
}

let shown = '';
function tellPointer(event: MouseEvent): void {
  const [target] = event.composedPath();
  if (!(target instanceof Element)) return;
  const cursor = pointerOver(target, event);
  const hint = target.closest('[title]')?.getAttribute('title')?.slice(0, LONGEST_HINT) ?? '';
  const text = `${cursor} ${hint}`;
  if (text === shown) return;
  shown = text;
  tell({ kind: 'pointer', cursor, hint });
}

/** "auto" is the browser's choice: text gets a bar. */
function pointerOver(target: Element, { clientX, clientY }: MouseEvent): string {
  const style = getComputedStyle(target);
  // Pictures of pages can't be loaded in the interface; every list ends with a shape that it knows.
  const cursor = style.cursor.split(',').at(-1)?.trim() ?? 'auto';
  if (cursor !== 'auto') return cursor;
  if (style.userSelect === 'none') return 'default';
  const at = document.caretPositionFromPoint?.(clientX, clientY);
  if (at?.offsetNode.nodeType !== Node.TEXT_NODE || at.offsetNode.parentElement !== target) return 'default';
  const range = document.createRange();
  range.selectNode(at.offsetNode);
  const over = Array.from(range.getClientRects()).some(
    ({ left, right, top, bottom }) => clientX >= left && clientX <= right && clientY >= top && clientY <= bottom,
  );
  return over ? 'text' : 'default';
}

let caretAsked = false;
function tellCaret(): void {
  if (caretAsked) return;
  caretAsked = true;
  requestAnimationFrame(() => {
    caretAsked = false;
    const box = caretBox();
    if (box) tell({ kind: 'caret', ...box });
  });
}

/** No event of the browser tells of a title that a script sets. */
function watchTitle(): void {
  let told = document.title;
  const observer = new MutationObserver(() => {
    observeTitle();
    if (document.title === told) return;
    told = document.title;
    tell({ kind: 'title', title: told.slice(0, LONGEST_TITLE) });
  });
  const observeTitle = () => {
    const title = document.querySelector('title');
    if (title) observer.observe(title, { childList: true, characterData: true, subtree: true });
  };
  if (document.head) observer.observe(document.head, { childList: true });
  observeTitle();
  tell({ kind: 'title', title: told.slice(0, LONGEST_TITLE) });
}

// It runs again in a document that is written anew, where most listeners are gone, but perhaps not all.
(globalThis as Partial<PageWatcher>).end?.();
const listening = new AbortController();
const options = { capture: true, passive: false, signal: listening.signal };
window.addEventListener('mousemove', tellPointer, options);
for (const type of ['focusin', 'input', 'keyup', 'mouseup'] as const) window.addEventListener(type, tellCaret, options);
// A page can make up events of its own: then nobody has copied, or asked for a menu.
for (const type of ['copy', 'cut'] as const) {
  window.addEventListener(
    type,
    (event) => {
      const selection = getSelection();
      // What is selected in a field has a text, and yet no extent.
      const something = selection?.isCollapsed === false || selection?.toString() !== '';
      // A page that cancels has put something there itself.
      const tellCopied = () => (something || event.defaultPrevented) && tell({ kind: 'copied' });
      if (event.isTrusted) setTimeout(tellCopied);
    },
    options,
  );
}

let selected = '';
function tellSelected({ isTrusted }: Event): void {
  if (!isTrusted) return;
  const text = getSelection()?.toString() ?? '';
  const secret = document.activeElement instanceof HTMLInputElement && document.activeElement.type === 'password';
  if (text === selected || secret) return;
  selected = text;
  if (text) tell({ kind: 'selected', text });
}
for (const type of ['mouseup', 'keyup'] as const) window.addEventListener(type, tellSelected, options);
// Only the interface knows where the user selected something last, so it pastes.
window.addEventListener('mouseup', (event) => event.button === 1 && event.preventDefault(), options);

let turned = 0;
window.addEventListener(
  'wheel',
  (event) => {
    if (!event.ctrlKey || !event.isTrusted) return;
    setTimeout(() => {
      if (event.defaultPrevented) return;
      // A wheel tells one step at once, a touchpad many bits of one.
      turned += event.deltaY;
      if (Math.abs(turned) < ZOOM_STEP) return;
      tell({ kind: 'zoomed', closer: turned < 0 });
      turned = 0;
    });
  },
  { ...options, passive: true },
);

document.addEventListener(
  'fullscreenchange',
  () => document.fullscreenElement && tell({ kind: 'full-screen' }),
  options,
);

/** The control's own list would open where nobody sees it. */
let opened: OpenedControl | undefined;
function open(described: OpenedControl): void {
  opened = described;
  described.element.focus();
  tell({ kind: 'control', control: described.control });
}
function openControl(event: MouseEvent | KeyboardEvent): void {
  const described = event.isTrusted && describeControl(event);
  if (!described) return;
  event.preventDefault();
  if (event.type !== 'click') open(described);
}
let suggesting: HTMLInputElement | undefined;
for (const type of ['focusin', 'focusout'] as const) {
  const follow = (event: FocusEvent) => {
    const [field] = event.composedPath();
    const next = type === 'focusin' && field instanceof HTMLInputElement && isSuggesting(field) ? field : undefined;
    if (next !== suggesting) tell({ kind: 'suggesting', on: next !== undefined });
    suggesting = next;
  };
  window.addEventListener(type, follow, options);
}
window.addEventListener(
  'mousedown',
  (event) => {
    if (window !== top) tell({ kind: 'pressed', x: event.clientX, y: event.clientY });
    openControl(event);
  },
  options,
);
window.addEventListener('click', openControl, options);
window.addEventListener('keydown', openControl, options);
window.addEventListener(
  'keydown',
  (event) => {
    const { isTrusted, key, shiftKey: backwards, ctrlKey, altKey } = event;
    if (!isTrusted || key !== 'Tab' || ctrlKey || altKey) return;
    // The focus moves when all have seen the key.
    setTimeout(() => event.defaultPrevented || tell({ kind: 'tabbed', backwards }));
  },
  options,
);

window.addEventListener(
  'contextmenu',
  (event) =>
    event.isTrusted &&
    afterPage(event, () => {
      event.preventDefault();
      tell({ kind: 'menu', menu: describeMenu(event) });
    }),
  options,
);

if (window === top && !hasFailed) {
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', watchTitle, { once: true });
  else watchTitle();
}

/** Called by the host. */
export interface PageWatcher {
  /** What was chosen in the interface for the control that the user opened. */
  choose(value: string | number): void;
  /** Opens the list of the field that suggests. */
  suggest(): void;
  /** A caret promises that words go there. */
  showCaret(shown: boolean): void;
  /** Tells nothing any longer. */
  end(): void;
}
const noCaret = new CSSStyleSheet();
noCaret.replaceSync('* { caret-color: transparent !important; }');
const watcher: PageWatcher = {
  choose(value) {
    if (opened) setControl(opened.element, opened.suggested?.[Number(value)] ?? value);
  },
  suggest() {
    // A field that the page has removed tells nobody.
    if (!suggesting?.isConnected) return tell({ kind: 'suggesting', on: false });
    const described = describeSuggestions(suggesting);
    if (described) open(described);
  },
  showCaret(shown) {
    // The page may have taken it over for its components.
    noCaret.disabled = shown;
    const others = document.adoptedStyleSheets.filter((sheet) => sheet !== noCaret);
    document.adoptedStyleSheets = shown ? others : [...others, noCaret];
  },
  end() {
    listening.abort();
    watcher.showCaret(true);
  },
};
Object.assign(globalThis, watcher);
