import type { UpdateState } from '../shared/desktop-records';

export interface UpdateScheduleOptions {
  /** The running version. */
  current: string;
  check(): Promise<'disabled' | 'current' | 'ready'>;
  /** Version of the prepared update. */
  ready(): string | undefined;
  onState(state: UpdateState): void;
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

export function createUpdateSchedule(_options: UpdateScheduleOptions): UpdateSchedule {
  throw new Error('Not available');
}

export interface SimulatedUpdatesOptions {
  /** Origin of the service that names the version. */
  origin: string;
  current: string;
  onReady(version: string): void;
  onDownload(version: string): void;
}
/** Check and ready version for a schedule that only plays through an update. */
export function createSimulatedUpdates(
  _options: SimulatedUpdatesOptions,
): Pick<UpdateScheduleOptions, 'check' | 'ready'> {
  throw new Error('Not available');
}
