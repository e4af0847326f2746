/** Removes a listener; a second call does nothing. */
export type Unsubscribe = () => void;
/** Subscribes to an event. Listeners run in order, inside the event. */
export type Listen<T = void> = (listener: (event: T) => void) => Unsubscribe;
/** Stops what would happen next; counts only while the listeners run. */
export interface Cancelable {
  cancel(): void;
}
export interface Size {
  width: number;
  height: number;
}
export interface Rect extends Size {
  x: number;
  y: number;
}

/** Everything the shell needs from the system and from Chromium. */
export interface ApplicationHost {
  readonly app: Application;
  readonly pages: Pages;
  readonly dialogs: Dialogs;
  readonly desktop: Desktop;
  readonly updates: Updates;
  /** Present on Windows only. */
  readonly windowsOnly?: WindowsOnly;
}

export interface Application {
  readonly packaged: boolean;
  readonly version: string;
  readonly folder: string;
  readonly resources: string;
  readonly userData: string;
  readonly ready: Promise<void>;
  /** False: another instance holds the lock and has our arguments. */
  takeLock(): Promise<boolean>;
  readonly onSecondInstance: Listen<{ argv: readonly string[] }>;
  /** macOS. */
  readonly onOpenAddress: Listen<{ address: string }>;
  /** macOS. */
  readonly onActivate: Listen;
  /** `bySignal`: the system ends the process, as when the user logs out, and waits for no answer. */
  readonly onBeforeQuit: Listen<Cancelable & { bySignal: boolean }>;
  /** The process goes once the work handed over has ended; another start needn't wait for that. */
  readonly onWillQuit: Listen<{ finish(work: Promise<unknown>): void }>;
  quit(): void;
  setDefaultHandler(scheme: string, on: boolean): Promise<void>;
  opensAtLogin(): Promise<boolean>;
  setOpenAtLogin(on: boolean): Promise<void>;
  startWorker(name: string, script: string): WorkerProcess;
}
export interface WorkerProcess {
  readonly onMessage: Listen<{ message: unknown }>;
  readonly onExit: Listen<{ code: number }>;
  post(message: unknown): void;
  kill(): void;
}

export interface Pages {
  /** Origin of the interface, the same on every run. */
  readonly appOrigin: string;
  serve(handler: (request: Request) => Promise<Response>): void;
  /** Granted to the app origin; every other permission is denied. */
  grant(permissions: readonly ('media' | 'clipboard-write')[]): Promise<void>;
  /** Answers one request channel; a failure rejects the page's call. */
  handle(channel: string, handler: (sender: Sender, ...values: unknown[]) => unknown): void;
  openMainWindow(options: MainWindowOptions): Promise<MainWindow>;
  openHiddenPage(): Promise<HiddenPage>;
}
export interface Sender {
  /** Absent when the frame has gone. */
  readonly url?: string;
  readonly window: MainWindow;
}
/** What the bridge script finds in the page and builds its object from. */
export interface BridgeClient {
  /** As `process.platform`. */
  readonly platform: string;
  request(channel: string, ...values: unknown[]): Promise<unknown>;
  on(channel: string, listener: (...values: unknown[]) => void): Unsubscribe;
  pathOf(file: File): Promise<string>;
}

export type EditCommand = 'cut' | 'copy' | 'paste' | 'selectAll';
export interface ContextMenu {
  readonly x: number;
  readonly y: number;
  readonly editable: boolean;
  readonly selection: string;
  readonly link: string;
  readonly image: string;
  readonly misspelled: string;
  readonly suggestions: readonly string[];
  readonly can: Readonly<Record<EditCommand, boolean>>;
}
/** What the main window's page and a browser tab have in common. */
export interface Page {
  readonly url: string;
  readonly visible: boolean;
  readonly focused: boolean;
  readonly destroyed: boolean;
  /** Main frame; neither a change within the document nor a download. */
  readonly onNewDocument: Listen;
  /** Main frame, redirects included. */
  readonly onNavigationRequest: Listen<Cancelable & { url: string }>;
  /** The window itself is never opened. */
  readonly onWindowRequest: Listen<{ url: string }>;
  readonly onContextMenu: Listen<ContextMenu>;
  readonly onProcessGone: Listen;
  focus(): void;
  edit(command: EditCommand): void;
  copyImageAt(x: number, y: number): Promise<void>;
  close(): void;
}

export interface Frame {
  background: string;
  symbols: string;
  titleBarHeight: number;
}
export interface MainWindowOptions {
  bounds?: Rect;
  size: Size;
  minimumSize: Size;
  title: string;
  frame: Frame;
  /** macOS: where the window buttons lie. */
  buttons?: { x: number; y: number };
  /**
   * Runs as a function body with the parameter `bridgeClient` (a `BridgeClient`),
   * in every document of the app origin before the page's own scripts. Declare
   * the parameter there (`declare const bridgeClient: BridgeClient`); nothing of
   * it is left in the page but what the script puts there.
   */
  bridgeScript: string;
}
export interface MainWindow extends Page {
  readonly state: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
  /** Where the window lies when it is not maximized. */
  readonly restoredBounds: Rect;
  /** Page area on the screen (Windows). */
  readonly contentBounds: Rect;
  readonly onFirstFrame: Listen;
  readonly onShow: Listen;
  readonly onHide: Listen;
  readonly onCloseRequest: Listen<Cancelable>;
  /** The shell quits then, except on macOS. */
  readonly onClosed: Listen;
  load(address: string): Promise<void>;
  reload(): void;
  show(): void;
  hide(): void;
  restore(): void;
  maximize(): void;
  setFrame(frame: Frame): void;
  send(channel: string, ...values: unknown[]): void;
  /** How much of what was sent the page has not taken yet. */
  readonly waitingBytes: number;
  /**
   * Would the page's own `beforeunload` listeners keep the user here? Asked before
   * closing, which itself asks nobody. False when the page does not answer in time.
   */
  hasUnsavedChanges(): Promise<boolean>;
  replaceMisspelling(text: string): void;
  learnWord(word: string): void;
  /** `id` is what the element that the tab reserves carries as `data-view`. */
  addView(partition: string, id: string): Promise<WebView>;
}

export interface KeyPress {
  readonly key: string;
  readonly code: string;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly altKey: boolean;
  readonly shiftKey: boolean;
  readonly isComposing: boolean;
  readonly repeat: boolean;
}
export interface Login {
  username: string;
  password: string;
}
export interface Download {
  name: string;
  /** Absent when it could not be kept. */
  path?: string;
}
/** A browser tab, drawn into the element that the interface reserves for it. */
export interface WebView extends Page {
  readonly title: string;
  readonly loading: boolean;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  readonly size: Size;
  readonly onChange: Listen<'loading' | 'loaded' | 'navigated' | 'in-page' | 'title'>;
  /** Main frame; `text` is plain words for the usual reasons, else empty. What was stopped has not failed. */
  readonly onLoadFailed: Listen<{ text: string }>;
  /** Each file that the page wants to read beside its own document. */
  readonly onFileRequest: Listen<Cancelable & { url: string }>;
  readonly onKeyDown: Listen<Cancelable & KeyPress>;
  /** A file that the page has sent is complete, or has failed. */
  readonly onDownload: Listen<Download>;
  /** Null hides the view. */
  place(bounds: Rect | null): void;
  /** `login` is for the site's question who comes; without it the user is asked. */
  load(url: string, login?: Login): Promise<void>;
  back(): void;
  forward(): void;
  /** Asks the user before a form is sent again. */
  reload(ignoreCache?: boolean): void;
  stop(): void;
  /** Closes, unless the page asks first, which `asks` tells, and its user stays. One that hangs asks nobody. */
  leave(asks: () => void): Promise<boolean>;
  /** Runs the script in every coming document before the page's own. */
  installIsolated(world: number, script: string): Promise<void>;
  /** Rejects when the document goes away first. */
  runIsolated(world: number, script: string): Promise<unknown>;
  /** PNG of a part of what is shown, its longer side at most `longest` pixels. */
  capture(area: Rect, longest: number): Promise<Uint8Array>;
  /** For a picture of all of the page, which has shown everything by then. The user sees and changes nothing meanwhile. */
  photograph<T>(take: () => Promise<T>): Promise<T>;
  /** For an agent, who can't answer what a browser asks its user: a form is sent again, and no password is given. */
  unasked<T>(act: () => Promise<T>): Promise<T>;
  /** A session of its own; it ends with the page's process, and a reload needs another. */
  devTools(): Promise<DevToolsSession>;
}
export interface DevToolsSession {
  readonly onEvent: Listen<{ method: string; params: unknown }>;
  send(method: string, params?: object): Promise<unknown>;
}
/** Never shown, without network and scripts of its own. */
export interface HiddenPage {
  /** Closed, crashed, or gone with its browser: a new one has to be opened. */
  readonly destroyed: boolean;
  readonly devTools: DevToolsSession;
  /** Resolves when the document has loaded; any size. */
  setDocument(html: string): Promise<void>;
  evaluate(expression: string): Promise<unknown>;
  close(): void;
}

export interface MenuItem {
  /**
   * An entry or whole menu that the system words itself: `applicationMenu`, `fileMenu`,
   * `editMenu`, `reload`, `forceReload`, `toggleDeveloperTools`, `toggleFullScreen`, `minimize`,
   * `zoomWindow`, `bringAllToFront`. Their usual keys work only while the entry is in the menu.
   */
  standard?: string;
  label?: string;
  enabled?: boolean;
  items?: readonly (MenuItem | 'separator')[];
  run?(): void;
}
export interface Question {
  title: string;
  message: string;
  detail: string;
  buttons: readonly string[];
  /** Index of the default button, which is also the cancel answer. */
  cancel: number;
}
export interface FileChoice {
  kind: 'file' | 'folder';
  title?: string;
  filter?: { name: string; extensions: readonly string[] };
  /** Several files, as some pages take them. */
  multiple?: boolean;
}
export interface Dialogs {
  setApplicationMenu(menus: readonly MenuItem[]): void;
  popup(view: WebView, items: readonly (MenuItem | 'separator')[]): void;
  /** Resolves to the index of the button. */
  ask(window: MainWindow, question: Question, signal?: AbortSignal): Promise<number>;
  /** Resolves to an absolute path, or nothing when cancelled. */
  choose(window: MainWindow, choice: Omit<FileChoice, 'multiple'>): Promise<string | undefined>;
  notify(notice: { title: string; body: string; silent: boolean }, click: () => void): void;
}

export interface Desktop {
  readonly dark: boolean;
  readonly onThemeChange: Listen;
  readonly onResume: Listen;
  setTheme(theme: 'system' | 'light' | 'dark'): void;
  workAreas(): Promise<readonly Rect[]>;
  openAddress(url: string): Promise<void>;
  openPath(path: string): Promise<void>;
  showInFolder(path: string): Promise<void>;
  copyText(text: string): Promise<void>;
  toJpeg(image: Uint8Array, longest: number, quality: number): Promise<Uint8Array>;
}

export interface UpdateSource {
  folder: string;
  channel: string;
  allowDowngrade: boolean;
  maximumDeltas: number;
}
export interface Updates {
  /** First call of the process. */
  start(beforeUninstall: () => void): void;
  installedVersion(): string;
  /** Checks and downloads; called in the worker process. */
  prepare(source: UpdateSource): Promise<object | null>;
  applyOnExit(source: UpdateSource, update: object, restart: boolean): void;
}

export interface Display {
  readonly id: number;
  readonly bounds: Rect;
}
export interface WindowsOnly {
  /** Owns our window: Chromium's process, not the shell's. */
  readonly windowProcess: number;
  readonly reducedMotion: boolean;
  readonly onDisplayRemoved: Listen<Display>;
  readonly onDisplayChanged: Listen<Display>;
  setApplicationId(id: string): void;
  openTray(
    icon: string,
    tooltip: string,
    menu: readonly (MenuItem | 'separator')[],
    click: () => void,
  ): { close(): void };
  /** False when another application has the shortcut. */
  holdShortcut(chord: string, run: () => void): boolean;
  dropShortcut(chord: string): void;
  displays(): readonly Display[];
  displayFor(area: Rect): Display;
  toDip(area: Rect): Rect;
  openOverlay(options: { title: string; html: string; bounds: Rect; hiddenFromCapture: boolean }): Overlay;
}
export interface Overlay {
  readonly visible: boolean;
  readonly destroyed: boolean;
  setBounds(bounds: Rect): void;
  show(): void;
  hide(): void;
  /** Waits until the page has loaded, and for the value. */
  run(expression: string): Promise<unknown>;
  close(): void;
}
