import { afterPage } from '../after-page';
import type { BridgeClient, ContextMenu, Rect } from '../application-host';
import { describeMenu } from '../describe-menu';
import { type BridgeMessage, receiver, send } from './bridge-frames';
import { keepBrowserDefaults, takeDefault } from './browser-defaults';
import { keepViews, type ViewInput } from './view-client';

/*
 * The page's end of the bridge. It runs before the page's own scripts and hands the
 * client to the shell's bridge script, which follows it in the same function.
 */

/** Put around this script by the window. */
declare const setUp: { platform: string; bridgePath: string; client?: BridgeClient };

/** What the window's page tells the host by itself, as requests of the same socket. */
export interface PageReports {
  'host:context-menu': [menu: ContextMenu];
  'host:open-window': [url: string];
  'host:key': [chord: string];
  'host:state': [state: PageState];
  'host:view': [id: string, input: ViewInput];
  /** Path of the file that the page's hidden world holds under this number. */
  'host:path': [file: number];
}
export interface PageState {
  dark: boolean;
  focused: boolean;
  /** Changes whenever the window was moved or resized. */
  place: string;
  /** The page's own area on the screen, without title bar and borders. */
  content: Rect;
  /** The one on which the window lies: its size, and how many real pixels one of the page has. */
  screen: { width: number; height: number; factor: number };
}

type Listener = (...values: unknown[]) => void;

const open = new Map<number, { channel: string; resolve: (value: unknown) => void; reject: (error: Error) => void }>();
const listeners = new Map<string, Set<{ call: Listener }>>();
/** Requests made before the connection stands. */
const waiting: BridgeMessage[] = [];
let lastId = 0;
let lastFile = 0;

const socket = new WebSocket(`wss://${location.host}${setUp.bridgePath}`);
socket.binaryType = 'arraybuffer';
const take = receiver();
socket.onopen = () => {
  for (const message of waiting.splice(0)) send(socket, message);
};
socket.onmessage = (event: MessageEvent<ArrayBuffer>) => {
  const message = take(new Uint8Array(event.data));
  if (message) receive(message);
};
socket.onclose = () => {
  for (const { channel, reject } of open.values()) reject(gone(channel));
  open.clear();
};

function receive({ kind, id, channel, value }: BridgeMessage): void {
  if (kind === 'event') {
    for (const { call } of Array.from(listeners.get(channel) ?? [])) {
      try {
        call(...(value as unknown[]));
      } catch (error) {
        reportError(error);
      }
    }
    return;
  }
  const request = open.get(id);
  open.delete(id);
  if (kind === 'answer') request?.resolve(value);
  else request?.reject(new Error(String(value)));
}

const gone = (channel: string) =>
  new Error(`Error invoking remote method '${channel}': Error: The application ended before this was done.`);

function request(channel: string, ...values: unknown[]): Promise<unknown> {
  return new Promise((resolve, reject) => {
    if (socket.readyState > WebSocket.OPEN) return reject(gone(channel));
    const message: BridgeMessage = { kind: 'request', id: ++lastId, channel, value: values };
    if (socket.readyState === WebSocket.OPEN) send(socket, message);
    else waiting.push(message);
    open.set(message.id, { channel, resolve, reject });
  });
}

function report<C extends keyof PageReports>(channel: C, ...values: PageReports[C]): void {
  request(channel, ...values).catch(() => undefined);
}

setUp.client = {
  platform: setUp.platform,
  request,
  on(channel, call) {
    const entry = { call };
    const known = listeners.get(channel) ?? new Set();
    listeners.set(channel, known.add(entry));
    return () => void known.delete(entry);
  },
  async pathOf(file) {
    // Only objects of the browser itself reach the hidden world, which the host can read.
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(file);
    const number = ++lastFile;
    window.dispatchEvent(new InputEvent('host:file', { data: String(number), dataTransfer }));
    return String(await request('host:path', number));
  },
};

// First of all: what is for a tab is for nobody else.
keepViews(
  (id, input) => report('host:view', id, input),
  (listener) => setUp.client?.on('host:view', listener as Listener),
  (file) => setUp.client?.pathOf(file) ?? Promise.resolve(''),
);
keepBrowserDefaults((chord) => report('host:key', chord));

window.open = (url) => {
  report('host:open-window', new URL(url ?? '', location.href).href);
  return null;
};

/** Links that would open a window or tab, once the page has left them alone. */
function followLink(event: MouseEvent): void {
  const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
  if (!link?.href || event.button > 1 || link.hasAttribute('download')) return;
  const here = link.target === '' || link.target === '_self';
  if (here && event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey) return;
  event.preventDefault();
  report('host:open-window', link.href);
}
for (const type of ['click', 'auxclick'] as const) {
  window.addEventListener(type, (event) => afterPage(event, () => followLink(event)), true);
}

window.addEventListener(
  'contextmenu',
  (event) => {
    const menu = describeMenu(event);
    takeDefault(event, () => report('host:context-menu', menu));
  },
  true,
);

// The only sign by which the host learns that the user closes the window.
window.addEventListener('beforeunload', (event) => {
  if (event.isTrusted) event.preventDefault();
});

const dark = matchMedia('(prefers-color-scheme: dark)');
let told = '';
function tellState(): void {
  const place = [screenX, screenY, outerWidth, outerHeight].join();
  const { width, height } = window.screen;
  const shape = { width, height, factor: devicePixelRatio };
  const border = (outerWidth - innerWidth) / 2;
  const content = {
    x: screenX + border,
    y: screenY + outerHeight - innerHeight - border,
    width: innerWidth,
    height: innerHeight,
  };
  const state: PageState = { dark: dark.matches, focused: document.hasFocus(), place, content, screen: shape };
  const text = JSON.stringify(state);
  if (text === told) return;
  told = text;
  report('host:state', state);
}
dark.addEventListener('change', tellState);
// There is no event for a window that moves: the pointer comes back to the page after it.
for (const type of ['focus', 'blur', 'resize']) window.addEventListener(type, tellState);
window.addEventListener('pointerover', (event) => event.relatedTarget ?? tellState());
tellState();
