import type { Environment } from '../environment';
import type { ApplicationHost } from '../host/application-host';
import type { UpdateState } from '../shared/desktop-records';
import { messageOf } from '../shared/values';
import type { ShellState } from '../shell-state';
import { updateKey } from './installation';
import { createSimulatedUpdates, createUpdateSchedule, type UpdateSchedule } from './schedule';
import { createUpdater, type Updater, updateFeed } from './updater';

export interface StartUpdatesOptions {
  host: Pick<ApplicationHost, 'app' | 'updates' | 'desktop'>;
  environment: Environment;
  log: (line: string) => void;
  toWindow: ShellState['toWindow'];
}

const SIMULATED_DELAY_MS = 500;

/** Begins to look for updates: an installed application for real, a development build only as a rehearsal. */
export function startUpdates({ host, environment, log, toWindow }: StartUpdatesOptions): {
  updater?: Updater;
  schedule?: UpdateSchedule;
} {
  const { app, updates, desktop } = host;
  const { packaged, version: current } = app;
  if (!packaged && !environment.development.updateTest) return {};
  let schedule: UpdateSchedule;
  const tell = {
    onReady: (version: string) => toWindow('update:ready', version),
    onDownload: (version: string) => schedule.downloading(version),
  };
  const onState = (state: UpdateState) => toWindow('update:state', state);

  if (!packaged) {
    const simulated = createSimulatedUpdates({ origin: environment.apiOrigin, current, ...tell });
    schedule = createUpdateSchedule({ current, ...simulated, onState });
    schedule.start(SIMULATED_DELAY_MS);
    return { schedule };
  }
  const updater = createUpdater({
    feed: updateFeed(environment.updateFeed),
    publicKey: updateKey(environment.resources),
    log,
    ...tell,
    app,
    updates,
  });
  schedule = createUpdateSchedule({
    current,
    ready: () => updater.ready,
    onState,
    async check() {
      try {
        return await updater.check();
      } catch (error) {
        log(`error ${messageOf(error)}`);
        throw error;
      }
    },
  });
  schedule.start(environment.updateDelay);
  desktop.onResume(() => schedule.resume());
  return { updater, schedule };
}
