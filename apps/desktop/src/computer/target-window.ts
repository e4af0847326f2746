import { setTimeout as delay } from 'node:timers/promises';
import type { Rect, WindowsOnly } from '../host/application-host';
import type { ComputerState } from '../shared/desktop-records';
import { isRecord } from '../shared/values';
import type { ComputerHelper } from './computer-helper';
import { type AppWindow, readStatus, type WindowStatus } from './helper-answers';
import type { Indicator } from './indicator';

const BEAT_MS = 650;
const FRONT_MS = 12_000;
const LOOK_MS = 250;

const IN_BACK = 'Bring this app to the foreground';
const ESCAPE = 'Escape';

export type StateChange = Pick<ComputerState, 'app' | 'phase' | 'action'>;
export interface TargetOptions {
  windows: WindowsOnly;
  indicator: Indicator;
  helper: () => ComputerHelper;
  /** Fails when the task has ended. */
  checkRunning: () => void;
  state: () => ComputerState;
  /** Fails as well. */
  setState: (change: StateChange & { shortcut?: boolean }) => void;
  /** An action of the agent is under way. */
  acting: () => boolean;
  stop: () => void;
}

/** The window on which an agent works: whether it is in front, and what the user sees of the work. */
export interface TargetWindow {
  readonly selected: AppWindow | undefined;
  select(window: AppWindow | undefined): void;
  /** Where its picture was taken, in screen pixels. */
  setArea(area: Rect): void;
  /** Shows the task's state on the window's display. */
  paint(status: WindowStatus, action: string): Promise<void>;
  /** Waits until the user has brought it to the front. */
  waitForFront(action: string): Promise<void>;
  /** Completes when the pointer is there. */
  pointAt(point: { x: number; y: number }, area: Rect, action: string): Promise<void>;
  /** From now on the window is watched, and Escape stops the task. */
  watch(): void;
  /** Completes when the helper is free for an action. */
  settled(): Promise<void>;
  end(): void;
}

export function targetWindow(options: TargetOptions): TargetWindow {
  const { windows, indicator, helper, checkRunning, state, setState, acting, stop } = options;
  let selected: AppWindow | undefined;
  let area: Rect | undefined;
  let cursor: { x: number; y: number } | undefined;
  let escape = false;
  let timer: NodeJS.Timeout | undefined;
  let polling: Promise<void> | undefined;

  /** Only while our own window or the agent's is in front: elsewhere the key is the user's. */
  function holdEscape(wanted: boolean): void {
    if (wanted && !escape) escape = windows.holdShortcut(ESCAPE, stop);
    else if (!wanted && escape) {
      windows.dropShortcut(ESCAPE);
      escape = false;
    }
    const { app, phase, action, shortcut } = state();
    if (shortcut !== escape) setState({ app, phase, action, shortcut: escape });
  }

  async function paint(status: WindowStatus, action: string): Promise<void> {
    checkRunning();
    const { foreground, frontPid } = status;
    holdEscape(foreground || frontPid === windows.windowProcess);
    if (!selected) return;
    ({ area } = status);
    const { app } = selected;
    const next: StateChange = {
      app,
      phase: foreground ? 'active' : 'paused',
      action: foreground ? action : IN_BACK,
    };
    const last = state();
    if (next.app !== last.app || next.phase !== last.phase || next.action !== last.action) setState(next);
    const words = ['Varnok', app, next.action, ...(escape ? ['Esc to stop'] : [])].join(' · ');
    await indicator.show(area, words, !foreground, foreground ? cursor : undefined).catch((error: unknown) => {
      checkRunning();
      // The work goes on where nothing can be shown.
      console.error(error);
    });
    checkRunning();
  }

  const status = async () => readStatus(await helper().call('status'));

  async function beat(): Promise<void> {
    if (selected && area) {
      try {
        const { phase, action } = state();
        const found = await status();
        // An action that has begun meanwhile shows its own state.
        if (!acting()) await paint(found, phase === 'paused' ? 'Ready' : action);
      } catch {
        checkRunning();
        forget();
        indicator.clear();
        setState({ phase: 'paused', action: 'The previous window closed or was minimized' });
      }
    } else {
      const answer = await helper().call('front');
      checkRunning();
      holdEscape(isRecord(answer) && answer.pid === windows.windowProcess);
    }
  }
  function arm(): void {
    timer = setTimeout(() => {
      if (acting()) return arm();
      polling = beat()
        .catch(() => undefined)
        .finally(() => {
          polling = undefined;
          if (timer) arm();
        });
    }, BEAT_MS);
  }
  function forget(): void {
    selected = undefined;
    area = undefined;
    cursor = undefined;
  }

  return {
    get selected() {
      return selected;
    },
    select(window) {
      forget();
      selected = window;
    },
    setArea: (next) => void (area = next),
    paint,
    async waitForFront(action) {
      const limit = performance.now() + FRONT_MS;
      let front: string | undefined;
      for (;;) {
        checkRunning();
        const found = await status();
        await paint(found, action);
        if (found.foreground) return;
        front = found.front ?? front;
        if (performance.now() > limit) break;
        await delay(LOOK_MS);
      }
      const other = front ? `a ${front} window` : 'another window';
      throw new Error(
        `${selected?.app || 'The selected app'} is behind ${other}, perhaps one the user is using. Call switch_app with this window to bring it forward again, or ask the user if they are still working there.`,
      );
    },
    async pointAt(point, nextArea, action) {
      cursor = point;
      await paint({ foreground: true, area: nextArea }, action);
    },
    watch() {
      holdEscape(true);
      arm();
    },
    settled: async () => await polling,
    end() {
      clearTimeout(timer);
      timer = undefined;
      if (escape) windows.dropShortcut(ESCAPE);
      escape = false;
      indicator.clear();
    },
  };
}
