/*
 * Runs in every document of a tab, in a world that the page can't see. Its listeners stand
 * before those of the page and are idle until the user picks an element.
 */

export interface PickedPlace {
  selector: string;
  tag: string;
  text: string;
  x: number;
  y: number;
  width: number;
  height: number;
}
/** Called by the shell. */
export interface ElementPicker {
  /** Lets the user point at an element; null when they give up. */
  varnokPick(): Promise<PickedPlace | null>;
  /** Ends the pick that runs, if one does. */
  __varnokPickCancel?: () => void;
}

const MOST_STEPS = 4;
const MOST_CLASSES = 2;
const LONGEST_TEXT = 300;
/** Names that a build has made up say nothing, and change with the next one. */
const GENERATED = /^(?:(?:css|sc|jsx)-|[a-z\d]{6,}$)/i;

/** Legible on any page: each colour has its counterpart beside it. */
const STYLE = `
  :host { all: initial; position: fixed; inset: 0; z-index: 2147483647; width: auto; height: auto; margin: 0;
    padding: 0; border: 0; background: none; overflow: hidden; pointer-events: none; }
  div { position: fixed; border-radius: 4px; box-shadow: 0 0 0 2px #fff, 0 0 0 9999px rgb(0 0 0 / 14%);
    outline: 2px solid #2f6fe0; outline-offset: 2px; transition: all 60ms; }
  span { position: fixed; padding: 0 5px; border: 1px solid rgb(255 255 255 / 30%); border-radius: 4px;
    background: #1b1b1b; color: #ebebeb; font: 400 11px/16px monospace; white-space: nowrap; }
  @media (prefers-reduced-motion: reduce) { div { transition: none; } }`;

interface Pick {
  host: HTMLElement;
  box: HTMLElement;
  label: HTMLElement;
  current?: Element;
  end(element?: Element): void;
}
let pick: Pick | undefined;

/** The page may be a picture, whose own elements are no HTML. */
const make = <Name extends 'div' | 'span' | 'style'>(name: Name) =>
  document.createElementNS('http://www.w3.org/1999/xhtml', name) as HTMLElementTagNameMap[Name];

function start(): Promise<PickedPlace | null> {
  pick?.end();
  // A document that was written anew has lost them.
  listen();
  return new Promise((resolve) => {
    const [host, style, box, label] = [make('div'), make('style'), make('div'), make('span')];
    style.textContent = STYLE;
    box.hidden = true;
    label.hidden = true;
    host.attachShadow({ mode: 'closed' }).append(style, box, label);
    document.documentElement.append(host);
    // Above the page's own dialogs too.
    host.popover = 'manual';
    host.showPopover();
    const started: Pick = {
      host,
      box,
      label,
      end(element) {
        if (pick !== started) return;
        pick = undefined;
        picker.__varnokPickCancel = undefined;
        const place = element ? placeOf(element) : null;
        host.remove();
        // The picture that follows must not show the outline.
        requestAnimationFrame(() => requestAnimationFrame(() => resolve(place)));
      },
    };
    pick = started;
    picker.__varnokPickCancel = () => started.end();
  });
}

function placeOf(element: Element): PickedPlace {
  const { x, y, width, height } = element.getBoundingClientRect();
  const words =
    (element instanceof HTMLElement && element.innerText) ||
    element.getAttribute('aria-label') ||
    element.getAttribute('alt') ||
    '';
  const text = words.replace(/\s+/g, ' ').trim().slice(0, LONGEST_TEXT);
  return { selector: selectorOf(element), tag: element.localName, text, x, y, width, height };
}

function selectorOf(element: Element): string {
  const steps: string[] = [];
  // An id says where it is.
  for (let at: Element | null = element; at && steps.length < MOST_STEPS; at = idOf(at) ? null : at.parentElement) {
    steps.unshift(stepOf(at));
  }
  return steps.join(' > ');
}

/** The member `id` of a form is its field of that name. */
const idOf = (element: Element) => element.getAttribute('id');

function stepOf(element: Element): string {
  // Documents of offices have names such as "o:p".
  const name = CSS.escape(element.localName);
  const id = idOf(element);
  if (id) return `${name}#${CSS.escape(id)}`;
  const classes = Array.from(element.classList).filter((each) => !GENERATED.test(each));
  const named = classes.slice(0, MOST_CLASSES).map((each) => `.${CSS.escape(each)}`);
  const step = name + named.join('');
  // Not `children`, which the form of a booking asks for.
  const siblings = Array.from(element.parentElement?.querySelectorAll(':scope > *') ?? []);
  // Of cards that are alike the agent has to know which one is meant.
  const isOneOfSeveral = siblings.some((sibling) => sibling !== element && sibling.matches(step));
  return isOneOfSeveral ? `${step}:nth-child(${siblings.indexOf(element) + 1})` : step;
}

function follow({ target }: Event): void {
  if (!pick || !(target instanceof Element) || target === pick.host) return;
  const { box, label } = pick;
  pick.current = target;
  const { left, top, width, height } = target.getBoundingClientRect();
  Object.assign(box.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` });
  // An inner page would take the click for itself.
  box.style.pointerEvents = target instanceof HTMLIFrameElement ? 'auto' : 'none';
  label.textContent = `${stepOf(target)} · ${Math.round(width)} × ${Math.round(height)}`;
  Object.assign(label.style, { left: `${Math.max(4, left)}px`, top: `${Math.max(4, top - 24)}px` });
  box.hidden = false;
  label.hidden = false;
}

/** The page gets none of these while its user points at an element; of the keys only Escape is meant. */
const TAKEN = 'pointerdown pointerup mousedown mouseup click dblclick auxclick contextmenu keydown'.split(' ');
function take(event: Event): void {
  const isEscape = event instanceof KeyboardEvent && event.key === 'Escape';
  if (!pick || (event.type === 'keydown' && !isEscape)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  if (event.type === 'click') pick.end(pick.current);
  if (isEscape) pick.end();
}

/** None is there twice. */
function listen(): void {
  for (const type of ['pointermove', 'mouseover']) window.addEventListener(type, follow, true);
  for (const type of TAKEN) window.addEventListener(type, take, true);
}
listen();

const picker = globalThis as unknown as ElementPicker;
picker.varnokPick = start;
