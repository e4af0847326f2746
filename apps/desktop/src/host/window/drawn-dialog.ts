import base from '../../../../../ui/shell/base.css?raw';
import controls from '../../../../../ui/shell/kit/controls.css?raw';
import floating from '../../../../../ui/shell/kit/floating.css?raw';
import tokens from '../../../../../ui/shell/tokens.css?raw';
import { isBrowserKey } from './browser-defaults';
import own from './drawn-dialog.css?raw';

/** A dialog over the page, in the product's look, which the page can neither read nor press. */
export interface DrawnDialog {
  readonly element: HTMLDialogElement;
  close(): void;
}

interface Open {
  host: HTMLElement;
  keys: (event: KeyboardEvent) => void;
  /** Lies over a part of the page only, and has the keyboard while it has the focus. */
  aside?: boolean;
}
/** The last one has the keyboard, unless it lies aside. */
const open: Open[] = [];
let styles: CSSStyleSheet[] | undefined;

/** The page's own style sheets don't reach inside, so the same ones are used again. */
function sheets(): CSSStyleSheet[] {
  const texts = [tokens.replaceAll(':root', ':host'), base, controls, floating, own];
  styles ??= texts.map((text) => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(text);
    return sheet;
  });
  return styles;
}

function drawHost(): { host: HTMLElement; root: ShadowRoot } {
  const host = document.createElement('div');
  // Light or dark as the page has chosen.
  host.style.colorScheme = 'inherit';
  const root = host.attachShadow({ mode: 'closed' });
  root.adoptedStyleSheets = sheets();
  return { host, root };
}

/** Over the whole window. `cancel` runs on Escape, `keys` for every other key before the focused control acts on it. */
export function drawDialog(
  name: string,
  cancel: () => void,
  keys: (event: KeyboardEvent) => void,
  look: 'dialog' | 'menu' = 'dialog',
): DrawnDialog {
  const { host, root } = drawHost();
  const element = document.createElement('dialog');
  element.className = `${look} drawn-dialog ${name}`;
  element.addEventListener('cancel', (event) => {
    event.preventDefault();
    cancel();
  });
  root.append(element);
  document.documentElement.append(host);
  const entry = { host, keys };
  open.push(entry);
  element.showModal();
  return {
    element,
    close() {
      if (!open.includes(entry)) return;
      open.splice(open.indexOf(entry), 1);
      // Gives the focus back to where it was.
      element.close();
      host.remove();
    },
  };
}

/** Over one element of the page only; the rest of the window stays usable. */
export function drawAside(over: Element, element: HTMLElement, keys: (event: KeyboardEvent) => void): () => void {
  const { host, root } = drawHost();
  host.style.position = 'absolute';
  host.style.inset = '0';
  root.append(element);
  over.append(host);
  const entry = { host, keys, aside: true };
  open.push(entry);
  return () => {
    if (open.includes(entry)) open.splice(open.indexOf(entry), 1);
    host.remove();
  };
}

/** While a dialog is open the page must not act on keys; call it before the page's scripts run. */
export function keepKeysFromPage(): void {
  const mac = navigator.platform.startsWith('Mac');
  for (const type of ['keydown', 'keypress', 'keyup'] as const) {
    const take = (event: KeyboardEvent) => {
      const dialog = open.findLast(({ aside, host }) => !aside || host === event.target);
      if (!dialog) return;
      event.stopImmediatePropagation();
      if (type !== 'keydown') return;
      if (isBrowserKey(event, mac)) event.preventDefault();
      // An input method has keys of its own, Enter and Escape among them.
      else if (event.isTrusted && !event.isComposing) dialog.keys(event);
    };
    window.addEventListener(type, take, true);
  }
}

type Child = Node | string | undefined | false;

/** An element with its attributes and children. */
export function draw<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  attributes: Record<string, string>,
  ...children: Child[]
): HTMLElementTagNameMap[K] {
  const element = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
  element.append(...children.filter((child) => child !== undefined && child !== false));
  return element;
}

/** A user's press counts, a script's does not. */
export function drawButton(label: string, className: string, press: () => void): HTMLButtonElement {
  const button = draw('button', { type: 'button', class: `button ${className}` }, label);
  button.addEventListener('click', (event) => event.isTrusted && press());
  return button;
}
