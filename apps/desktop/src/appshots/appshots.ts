import { existsSync } from 'node:fs';
import type { Rect, WindowsOnly } from '../host/application-host';
import type { Appshot, AppshotStatus, RecentApp } from '../shared/desktop-records';
import type { Preferences } from '../shared/preferences';
import { isPng, isRecord } from '../shared/values';
import { HELPER_MISSING, type WindowsHelper } from '../windows-helper';
import { type AppshotHelper, HELPER_STOPPED, startAppshotHelper } from './appshot-helper';

const SHORTCUT = 'Control+Alt+Space';
const CAPTURE_MS = 15_000;
const RECENT_MS = 1200;
/** Of an icon in base64. */
const LONGEST_ICON = 131_072;

/** What the helper has seen; where it goes is added later. */
export type Captured = Omit<Appshot, 'sound' | 'destination' | 'from' | 'flight'>;
/** `current`: taken from the add menu, for the conversation that is open. */
export type CaptureReport = { current: boolean } & ({ appshot: Captured } | { error: string });

/** Pictures of other applications' windows, taken by a hotkey or from the add menu. */
export interface Appshots {
  status(): AppshotStatus;
  /** The application that was used last, besides this one. */
  recent(): Promise<RecentApp | null>;
  /** Takes a picture of the one that was offered last. */
  captureRecent(id: unknown): void;
  /** Of a window; without one, of that in which the user is. */
  capture(window?: number): void;
  /** Follows changed preferences. */
  apply(): void;
  /** Starts the helper anew. */
  restart(): void;
  close(): void;
}

export interface AppshotsOptions {
  /** Absent where there are no appshots. */
  system?: { windows: Pick<WindowsOnly, 'holdShortcut' | 'dropShortcut'>; helper: WindowsHelper };
  preferences: () => Preferences['appshots'];
  /** A capture by hotkey begins. */
  pressed: () => void;
  /** The picture has been taken, here on the screen. */
  shot: (area: Rect) => void;
  captured: (report: CaptureReport) => void;
  changed: (status: AppshotStatus) => void;
  log: (line: string) => void;
}

export function createAppshots(options: AppshotsOptions): Appshots {
  const { system, preferences, pressed, shot, captured, changed, log } = options;
  let status: AppshotStatus = { state: 'unsupported' };
  let helper: AppshotHelper | undefined;
  let recentWindow: { id: number; hwnd: number; pid: number } | undefined;
  let capturing = false;
  let lastId = 0;
  const nextId = () => ++lastId;

  function setStatus(state: AppshotStatus['state'], error?: string): void {
    status = error === undefined ? { state } : { state, error };
    changed(status);
  }

  function started(): AppshotHelper | undefined {
    if (helper || !system) return helper;
    if (!existsSync(system.helper.path)) {
      setStatus('failed', HELPER_MISSING);
      return undefined;
    }
    helper = startAppshotHelper(system.helper, {
      nextId,
      log,
      event: hear,
      ended(failure, exitCode) {
        helper = undefined;
        const { enabled, shortcut } = preferences();
        if (failure) setStatus('failed', failure.message);
        // With the other hotkey the next capture starts it again.
        else if (enabled && shortcut === 'double-alt') {
          setStatus('failed', `The appshot helper stopped (${exitCode ?? 'signal'}).`);
        }
      },
    });
    return helper;
  }
  function hear({ event, error, hwnd, window }: Readonly<Record<string, unknown>>): void {
    if (event === 'shot') shot(areaOf(window));
    else if (event === 'hotkeyReady') setStatus('ready');
    else if (event === 'hotkeyFailed') setStatus('failed', textOf(error) || 'Windows did not accept the shortcut.');
    else if (event === 'hotkey') startCapture(numberOf(hwnd));
  }

  async function capture(hwnd: number, pid?: number): Promise<void> {
    const current = pid !== undefined;
    if (!current) pressed();
    const answer = await (started()?.request({ type: 'capture', hwnd, pid }, CAPTURE_MS) ?? { error: status.error });
    // The user has pressed the hotkey over our own window.
    if (answer.error === 'self' && !current) return;
    captured(answer.error ? { current, error: textOf(answer.error) || HELPER_STOPPED } : read(answer, current));
  }
  function startCapture(hwnd: number, pid?: number): void {
    if (capturing) return;
    capturing = true;
    capture(hwnd, pid)
      .catch(console.error)
      .finally(() => (capturing = false));
  }
  function endHelper(): void {
    helper?.end();
    helper = undefined;
  }

  const appshots: Appshots = {
    status: () => status,
    async recent() {
      if (!helper || !preferences().enabled) return null;
      const { window } = await helper.request({ type: 'recent' }, RECENT_MS);
      const { hwnd, pid, app, icon } = isRecord(window) ? window : {};
      if (!isWhole(hwnd) || !isWhole(pid) || !textOf(app)) return null;
      recentWindow = { id: nextId(), hwnd, pid };
      const shown = textOf(icon);
      return {
        id: recentWindow.id,
        app: textOf(app).slice(0, 100),
        icon: shown && shown.length <= LONGEST_ICON ? shown : null,
      };
    },
    captureRecent(id) {
      const wanted = recentWindow;
      if (!preferences().enabled || !helper || !wanted || wanted.id !== id) {
        throw new Error('Open the add menu again to find the last app.');
      }
      if (capturing) throw new Error('An appshot is already being captured.');
      recentWindow = undefined;
      startCapture(wanted.hwnd, wanted.pid);
    },
    capture: (window = 0) => startCapture(window),
    apply() {
      if (!system) return setStatus('unsupported');
      const { windows } = system;
      windows.dropShortcut(SHORTCUT);
      const { enabled, shortcut } = preferences();
      if (!enabled) {
        recentWindow = undefined;
        helper?.send({ type: 'watch', enabled: false });
        helper?.send({ type: 'hotkey', shortcut: 'none' });
        return setStatus('off');
      }
      const running = started();
      if (!running) return;
      running.send({ type: 'watch', enabled: true });
      if (shortcut === 'double-alt') {
        setStatus('starting');
        return running.send({ type: 'hotkey', shortcut });
      }
      running.send({ type: 'hotkey', shortcut: 'none' });
      if (windows.holdShortcut(SHORTCUT, () => startCapture(0))) setStatus('ready');
      else setStatus('failed', 'Another app already uses Ctrl+Alt+Space.');
    },
    restart() {
      endHelper();
      appshots.apply();
    },
    close() {
      system?.windows.dropShortcut(SHORTCUT);
      endHelper();
    },
  };
  return appshots;
}

/** The helper reads other applications, whose texts may be of any length. */
function read(
  { window, image, icon, text, complete }: Readonly<Record<string, unknown>>,
  current: boolean,
): CaptureReport {
  if (!isPng(image)) return { current, error: 'The window gave no picture. Try again.' };
  const { app, title } = isRecord(window) ? window : {};
  return {
    current,
    appshot: {
      app: textOf(app).slice(0, 200) || 'App',
      title: textOf(title).slice(0, 500),
      image,
      icon: isPng(icon) ? icon : null,
      text: textOf(text),
      complete: complete !== false,
      ...areaOf(window),
    },
  };
}

function areaOf(window: unknown): Rect {
  const { x, y, width, height } = isRecord(window) ? window : {};
  return { x: numberOf(x), y: numberOf(y), width: numberOf(width), height: numberOf(height) };
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
const numberOf = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0);
const isWhole = (value: unknown): value is number => Number.isSafeInteger(value);
