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
}
/** The last one has the keyboard. */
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

/** `cancel` runs on Escape, `keys` for every other key before the focused control acts on it. */
export function drawDialog(name: string, cancel: () => void, keys: (event: KeyboardEvent) => void): DrawnDialog {
  const host = document.createElement('div');
  // Light or dark as the page has chosen.
  host.style.colorScheme = 'inherit';
  const root = host.attachShadow({ mode: 'closed' });
  root.adoptedStyleSheets = sheets();
  const element = document.createElement('dialog');
  element.className = `dialog drawn-dialog ${name}`;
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

/** While a dialog is open the page must not act on keys; call it before the page's scripts run. */
export function keepKeysFromPage(): void {
  const mac = navigator.platform.startsWith('Mac');
  for (const type of ['keydown', 'keypress', 'keyup'] as const) {
    const take = (event: KeyboardEvent) => {
      const dialog = open.at(-1);
      if (!dialog) return;
      event.stopImmediatePropagation();
      if (type !== 'keydown') return;
      if (isBrowserKey(event, mac)) event.preventDefault();
      else if (event.isTrusted) dialog.keys(event);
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
