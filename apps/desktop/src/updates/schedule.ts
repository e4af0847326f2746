import { setTimeout as wait } from 'node:timers/promises';
import { compareVersions, versionPattern } from '../host/versions';
import type { UpdateState } from '../shared/desktop-records';
import { isRecord } from '../shared/values';

export interface UpdateScheduleOptions {
  /** The running version. */
  current: string;
  check: () => Promise<'disabled' | 'current' | 'ready'>;
  /** Version of the prepared update. */
  ready: () => string | undefined;
  onState: (state: UpdateState) => void;
}
/** When to look for updates. */
export interface UpdateSchedule {
  readonly state: UpdateState;
  /** Sets the first look, in milliseconds from now. */
  start(delay: number): void;
  check(): Promise<UpdateState>;
  /** The running check has begun to download this version. */
  downloading(version: string): void;
  /** The computer woke from sleep. */
  resume(): void;
  /** The service told of a version. */
  hint(version: string): void;
}

const NEXT_MS = 60 * 60 * 1000;
const AFTER_ERROR_MS = 10 * 60 * 1000;

export function createUpdateSchedule({ current, check, ready, onState }: UpdateScheduleOptions): UpdateSchedule {
  let state: UpdateState = { status: 'idle', checkedAt: null, version: null };
  let timer: NodeJS.Timeout | undefined;
  let running: Promise<UpdateState> | undefined;
  let lastHint: string | undefined;

  function tell(change: Partial<UpdateState>): void {
    state = { ...state, ...change };
    onState(state);
  }

  /** Spread a little, so that not everyone asks at once. */
  function plan(delay: number): void {
    clearTimeout(timer);
    timer = setTimeout(() => void look(), Math.round(delay * (0.9 + Math.random() * 0.2)));
    timer.unref();
  }

  async function look(): Promise<UpdateState> {
    if (state.status === 'ready') return state;
    running ??= run().finally(() => {
      running = undefined;
    });
    return running;
  }

  async function run(): Promise<UpdateState> {
    clearTimeout(timer);
    tell({ status: 'checking' });
    try {
      const result = await check();
      const version = ready();
      const found = version !== undefined || result === 'ready';
      tell({ status: found ? 'ready' : 'current', checkedAt: Date.now(), ...(version && { version }) });
      if (!found) plan(NEXT_MS);
    } catch {
      tell({ status: 'error', checkedAt: Date.now() });
      plan(AFTER_ERROR_MS);
    }
    return state;
  }

  return {
    get state() {
      return state;
    },
    start: plan,
    check: look,
    downloading: (version) => tell({ status: 'downloading', version }),
    resume() {
      if (state.checkedAt === null || Date.now() - state.checkedAt > AFTER_ERROR_MS) void look();
    },
    hint(version) {
      if (!versionPattern.test(version) || version === lastHint) return;
      if (compareVersions(version, ready() ?? current) <= 0) return;
      lastHint = version;
      void look();
    },
  };
}

export interface SimulatedUpdatesOptions {
  /** Origin of the service that names the version. */
  origin: string;
  current: string;
  onReady: (version: string) => void;
  onDownload: (version: string) => void;
}

const SIMULATED_DOWNLOAD_MS = 1500;

/** Check and ready version for a schedule that only plays through an update. */
export function createSimulatedUpdates(
  options: SimulatedUpdatesOptions,
): Pick<UpdateScheduleOptions, 'check' | 'ready'> {
  const { origin, current, onReady, onDownload } = options;
  let staged: string | undefined;
  return {
    ready: () => staged,
    async check() {
      const answer: unknown = await (await fetch(`${origin}/test-update`)).json();
      const version = isRecord(answer) ? String(answer.version) : '';
      if (compareVersions(version, current) <= 0) return 'current';
      onDownload(version);
      await wait(SIMULATED_DOWNLOAD_MS);
      staged = version;
      onReady(version);
      return 'ready';
    },
  };
}
