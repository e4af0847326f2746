import type { DevToolsSession, WebView } from '../host/application-host';
import { signal } from '../host/signal';
import type { AgentBrowserState, AgentTabInfo } from '../shared/code-protocol';
import { isRecord } from '../shared/values';
import { failures, short } from './agent-failures';

const LEVELS = ['debug', 'info', 'warning', 'error'] as const;
export type ConsoleLevel = (typeof LEVELS)[number];
export const isAtLeast = (level: ConsoleLevel, wanted: unknown): boolean =>
  LEVELS.indexOf(level) >= LEVELS.findIndex((name) => name === wanted);

const LONG = 100_000;
const MOST_ENTRIES = 500;

export interface ConsoleEntry {
  id: string;
  timestampMs: number;
  level: ConsoleLevel;
  text: string;
  textTruncated: boolean;
  source?: { url: string; line: number; column: number };
}
export interface PageDialog {
  type: string;
  message: string;
  defaultValue: string;
}

/** What agents know of a tab. Refs, console and dialog belong to the document that is there. */
export interface AgentPage {
  readonly id: string;
  readonly view: WebView;
  readonly folder: string;
  /** Counts the documents. */
  generation: number;
  /** Elements of the newest snapshot, by their refs. */
  refs: Map<string, number>;
  console: ConsoleEntry[];
  /** Older entries that are gone. */
  dropped: number;
  dialog: PageDialog | null;
  /** It has asked for files since the last action. */
  wantsFiles: boolean;
  readonly dialogOpened: (listener: () => void) => () => void;
  loadError?: string;
  /** A command of the DevTools protocol. */
  send(method: string, params?: object): Promise<unknown>;
}

export interface AgentTabs {
  track(id: string, view: WebView, folder: string): void;
  untrack(id: string): void;
  /** Without an id the one that is in front. */
  page(id: unknown, folder: string): AgentPage | undefined;
  focus(folder: string, id: string): void;
  state(folder: string): AgentBrowserState;
}

/** Follows every tab of the browser for the agents. `changed` tells that the tabs of a folder did. */
export function agentTabs(changed: (folder: string) => void): AgentTabs {
  const pages = new Map<string, AgentPage>();
  const focused = new Map<string, string>();
  return {
    track(id, view, folder) {
      pages.set(
        id,
        followPage(id, view, folder, () => changed(folder)),
      );
      changed(folder);
    },
    untrack(id) {
      const page = pages.get(id);
      if (!page) return;
      pages.delete(id);
      changed(page.folder);
    },
    page(id, folder) {
      const wanted = id === undefined ? focused.get(folder) : id;
      const page = typeof wanted === 'string' ? pages.get(wanted) : undefined;
      return page?.folder === folder && !page.view.destroyed ? page : undefined;
    },
    focus: (folder, id) => void focused.set(folder, id),
    state(folder) {
      const own = Array.from(pages.values()).filter((page) => page.folder === folder && !page.view.destroyed);
      const id = focused.get(folder);
      return { tabs: own.map(tabInfo), focusedTabID: own.some((page) => page.id === id) ? (id ?? null) : null };
    },
  };
}

export function tabInfo({ id, view, generation, loadError }: AgentPage): AgentTabInfo {
  return {
    id,
    url: short(view.url || 'about:blank', 16_384),
    title: short(view.title),
    loading: view.loading,
    ...(loadError ? { loadError: short(loadError) } : {}),
    canGoBack: view.canGoBack,
    canGoForward: view.canGoForward,
    generation,
  };
}

function followPage(id: string, view: WebView, folder: string, changed: () => void): AgentPage {
  const opened = signal();
  let session: Promise<DevToolsSession> | undefined;
  /** Nothing is answered any more once the page's process has gone. */
  let gone = signal();
  const page: AgentPage = {
    id,
    view,
    folder,
    generation: 0,
    refs: new Map(),
    console: [],
    dropped: 0,
    dialog: null,
    wantsFiles: false,
    dialogOpened: opened.on,
    async send(method, params) {
      if (view.destroyed) throw failures.closed();
      session ??= connect(page, opened.emit);
      const open = await session;
      let stop = () => {};
      const ended = new Promise<never>((_resolve, reject) => {
        stop = gone.on(() => reject(new Error('The page stopped working. Call browser.reload({tabID}).')));
      });
      try {
        return await Promise.race([open.send(method, params), ended]);
      } catch (error) {
        throw view.destroyed ? failures.closed() : error;
      } finally {
        stop();
      }
    },
  };
  const begin = () => {
    page.refs = new Map();
    page.console = [];
    page.dropped = 0;
    page.dialog = null;
  };
  view.onNewDocument(() => {
    page.generation += 1;
    begin();
    // After a crash the page has another process, and this begins to listen to it.
    session ??= connect(page, opened.emit);
    session.catch(() => (session = undefined));
  });
  view.onProcessGone(() => {
    session = undefined;
    const last = gone;
    gone = signal();
    begin();
    last.emit();
    changed();
  });
  view.onChange((what) => {
    if (what === 'loading') page.loadError = undefined;
    else changed();
  });
  view.onLoadFailed(({ text }) => {
    page.loadError = text || 'Load failed';
  });
  session = connect(page, opened.emit);
  // Later commands say that it failed.
  session.catch(() => (session = undefined));
  return page;
}

async function connect(page: AgentPage, dialogOpened: () => void): Promise<DevToolsSession> {
  const session = await page.view.devTools();
  session.onEvent(({ method, params }) => {
    if (!isRecord(params)) return;
    if (method === 'Runtime.consoleAPICalled') record(page, consoleCall(params));
    else if (method === 'Runtime.exceptionThrown') record(page, exception(params));
    else if (method === 'Page.fileChooserOpened') page.wantsFiles = true;
    else if (method === 'Page.javascriptDialogClosed') page.dialog = null;
    else if (method === 'Page.javascriptDialogOpening') {
      page.dialog = {
        type: short(textOf(params.type)),
        message: short(textOf(params.message), LONG),
        defaultValue: short(textOf(params.defaultPrompt)),
      };
      dialogOpened();
    }
  });
  await Promise.allSettled([
    ...['Page.enable', 'Runtime.enable', 'DOM.enable'].map((method) => session.send(method)),
    session.send('Page.setInterceptFileChooserDialog', { enabled: true }),
  ]);
  return session;
}

type Logged = Omit<ConsoleEntry, 'id' | 'textTruncated'>;

function record(page: AgentPage, entry: Logged): void {
  const id = `c${page.console.length + page.dropped + 1}`;
  page.console.push({ id, ...entry, text: short(entry.text, LONG), textTruncated: entry.text.length > LONG });
  if (page.console.length <= MOST_ENTRIES) return;
  page.console.shift();
  page.dropped += 1;
}

const CALL_LEVELS: Readonly<Record<string, ConsoleLevel>> = {
  error: 'error',
  assert: 'error',
  warning: 'warning',
  debug: 'debug',
};

function consoleCall({ type, args, timestamp, stackTrace }: Record<string, unknown>): Logged {
  const frames = isRecord(stackTrace) && Array.isArray(stackTrace.callFrames) ? stackTrace.callFrames : [];
  return {
    timestampMs: typeof timestamp === 'number' ? timestamp : Date.now(),
    level: CALL_LEVELS[textOf(type)] ?? 'info',
    text: Array.isArray(args) ? args.map(argumentText).join(' ') : '',
    ...sourceOf(frames[0]),
  };
}

function argumentText(argument: unknown): string {
  if (!isRecord(argument)) return '';
  const { value, description, type } = argument;
  if (typeof value === 'string') return value;
  return value === undefined ? textOf(description) || textOf(type) : JSON.stringify(value);
}

function exception({ timestamp, exceptionDetails }: Record<string, unknown>): Logged {
  const details = isRecord(exceptionDetails) ? exceptionDetails : {};
  const thrown = isRecord(details.exception) ? details.exception : {};
  return {
    timestampMs: typeof timestamp === 'number' ? timestamp : Date.now(),
    level: 'error',
    text: textOf(thrown.description) || textOf(details.text) || 'Uncaught error',
    ...sourceOf(details),
  };
}

function sourceOf(place: unknown): Pick<ConsoleEntry, 'source'> {
  if (!isRecord(place) || !textOf(place.url)) return {};
  const whole = (value: unknown) => (typeof value === 'number' ? Math.max(0, Math.trunc(value)) : 0);
  const { lineNumber, columnNumber } = place;
  return { source: { url: short(textOf(place.url), LONG), line: whole(lineNumber), column: whole(columnNumber) } };
}

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
