import type { ApplicationHost } from './application-host';

export interface HostOptions {
  /** False for development builds: no default handler, no login item, Chromium's own shortcuts stay. */
  packaged: boolean;
  version: string;
  /** The application's own folder, which an update replaces. */
  folder: string;
  /** Files that came with the application. */
  resources: string;
  /** Holds all that is kept between runs; by default "Varnok" in the user's configuration folder. */
  userData?: string;
  /** Draws the window nowhere, for tests and machines without a display. */
  headless?: boolean;
  /** Opens the window's page to outside drivers on this loopback port; ignored in packaged builds. */
  devToolsPort?: number;
  /** The browser that draws the window; otherwise an installed one is found. */
  chromium?: string;
  /** Ends the process after the last step of quitting; tests put their own here. */
  exit?: (code: number) => void;
}

/**
 * Makes the host. Nothing runs yet: take the lock, wait for `app.ready`, then open
 * the main window.
 */
export function startHost(options: HostOptions): ApplicationHost {
  throw new Error(`Not available for ${options.version}`);
}
