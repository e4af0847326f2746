/** Signals between parts of the page that don't know each other, with what they carry. */
interface WindowEvents {
  /** A theme was chosen. */
  'varnok-theme': undefined;
  /** The root element carries a new background, text size or width for Code. */
  'varnok-code-appearance': undefined;
  /** Name or photo of the account were saved. */
  'varnok-profile': undefined;
  /** An answer in Chat is complete, or has failed. */
  'varnok-response-settled': { conversation: string; title: string; failed?: boolean };

  /** Absolute path of a file to open in a tab, or that with a line to show, counted from 1. */
  'varnok:open-file': string | { path: string; line: number };
  /** Web address to open in a browser tab. */
  'varnok:open-url': string;
  /** With the text in it that the user means, when that is not the whole file. */
  'varnok:attach-file': { path: string; name: string; size: number; selected?: string };
  'varnok:attach-canvas': CanvasSelection;
  'varnok:focus-canvas': { canvasId: string; canvasName?: string; layerIds: string[] };
  /** A message was accepted: what was sent, and what stays of its draft. */
  'varnok:draft-settled': { key: string; sent: unknown; remaining: unknown; images: string[] };
}

/** Frames and layers the user picked on a canvas, with the name of each. */
export interface CanvasSelection {
  canvasId: string;
  canvasName: string;
  ids: string[];
  labels: string[];
}

type WindowEventName = keyof WindowEvents;

type Detail<N extends WindowEventName> = WindowEvents[N] extends undefined ? [] : [detail: WindowEvents[N]];

export function sendWindowEvent<N extends WindowEventName>(name: N, ...[detail]: Detail<N>) {
  window.dispatchEvent(new CustomEvent(name, { detail }));
}

/** Answers the function that stops listening. */
export function onWindowEvent<N extends WindowEventName>(name: N, listener: (detail: WindowEvents[N]) => void) {
  const heard = (event: Event) => {
    if (event instanceof CustomEvent) listener(event.detail);
  };
  window.addEventListener(name, heard);
  return () => window.removeEventListener(name, heard);
}
