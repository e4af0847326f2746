import type { Application, Updates } from '../host/application-host';

export interface UpdaterOptions {
  /** Address or local folder of the feed. */
  feed: string;
  /** Without a key there are no updates. */
  publicKey: string | undefined;
  log(line: string): void;
  onReady(version: string): void;
  onDownload(version: string): void;
  app: Pick<Application, 'userData' | 'startWorker'>;
  updates: Pick<Updates, 'installedVersion' | 'applyOnExit'>;
}
export interface Updater {
  /** Finds, verifies and prepares an update; a second call shares the running one. */
  check(): Promise<'disabled' | 'current' | 'ready'>;
  /** Version of the prepared update. */
  readonly ready: string | undefined;
  /** The prepared update takes effect once the application has exited. */
  applyOnExit(restart: boolean): void;
}

export function createUpdater(_options: UpdaterOptions): Updater {
  throw new Error('Not available');
}

/** The feed of this system unless a setting names another one. */
export function updateFeed(setting: string | undefined, platform: NodeJS.Platform = process.platform): string {
  if (setting) return setting;
  return `https://releases.varnok.app/releases/desktop/stable/${platform === 'darwin' ? 'osx/' : ''}`;
}
