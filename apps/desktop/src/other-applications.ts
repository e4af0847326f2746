/*
 * Connects Computer and the appshots to the window, the preferences and the quitting of the
 * application. Both are created on every platform, but off Windows they get no system, and neither
 * the flight nor the destinations exist. State goes to the page through the shell; a captured
 * appshot goes to the destinations, where landAppshot later asks for it by its id.
 */
import { join } from 'node:path';
import { createAppshots } from './appshots/appshots';
import { appshotDestinations } from './appshots/destinations';
import { createAppshotFlight } from './appshots/flight';
import { folderKey } from './code/folders';
import { createIndicator } from './computer/indicator';
import { createPermissionQuestion } from './computer/permission';
import { createComputer } from './computer/task';
import type { Environment } from './environment';
import type { ApplicationHost } from './host/application-host';
import { createLog } from './log-file';
import type { Settings } from './settings/settings-file';
import type { ShellState } from './shell-state';
import { windowsHelper } from './windows-helper';

export interface OtherApplicationsOptions {
  host: Pick<ApplicationHost, 'app' | 'desktop' | 'dialogs' | 'windowsOnly'>;
  environment: Pick<Environment, 'platform' | 'page'>;
  shell: ShellState;
  settings: Pick<Settings, 'preferences' | 'setPreferences'>;
}

/** What works with the windows of other applications: Computer and appshots, both on Windows only. */
export function createOtherApplications({ host, environment, shell, settings }: OtherApplicationsOptions) {
  const { app, dialogs } = host;
  const { preferences } = settings;
  // Everything below hangs on this value: where it is undefined, the parts for Windows are
  // undefined too, and calls to them do nothing.
  const windows = environment.platform === 'win32' ? host.windowsOnly : undefined;
  // Made once, so that Computer and the appshots share one helper object.
  const system = windows && { windows, helper: windowsHelper(app, windows) };
  const mark = join(environment.page, 'brand', 'varnok-white.svg');

  const computer = createComputer({
    system: system && { ...system, indicator: createIndicator({ windows: system.windows, mark }) },
    publish: (state) => shell.toWindow('computer:state', state),
    key: folderKey,
    approve: createPermissionQuestion({ ask: dialogs.ask, window: shell.window, showWindow: shell.showWindow }),
    remembered: {
      // Reads the preferences at each call, so no copy here can go stale.
      has: (id) => preferences().computerApps.some((known) => known.id === id),
      add(id, name) {
        const { computerApps } = preferences();
        // Only the id counts: a known application that comes with another name keeps the entry it
        // has.
        if (computerApps.some((known) => known.id === id)) return;
        // Granted for this task all the same.
        settings.setPreferences({ computerApps: [...computerApps, { id, name }] }).catch(console.error);
      },
    },
  });
  // Nobody could see or stop it any more.
  for (const over of [shell.onPageGone, shell.onHidden]) over(() => computer.stop());
  // The stop comes first, so settled is asked about a computer that was already told to end.
  shell.atQuit('computer', () => {
    computer.stop();
    return computer.settled();
  });

  const flight = windows && createAppshotFlight(windows);
  const destinations =
    flight &&
    appshotDestinations({
      windows,
      flight,
      toJpeg: host.desktop.toJpeg,
      window: shell.window,
      // Passed as a function, as for the appshots below, so that a change of the preferences needs
      // no new object.
      preferences: () => preferences().appshots,
      openCode: () => shell.openRoute('/code'),
      send: (capture) => shell.toWindow('appshot', capture),
    });
  const appshots = createAppshots({
    system,
    preferences: () => preferences().appshots,
    pressed: () => flight?.prepare(),
    // The area is converted by toDip before the flash. A flash that fails is only logged and
    // doesn't reject into the appshots.
    shot: (area) => void (windows && flight?.flash(windows.toDip(area)).catch(console.error)),
    captured: (report) => destinations?.captured(report),
    changed: (status) => shell.toWindow('appshot:status', status),
    log: createLog(join(app.userData, 'appshots.log')),
  });
  // The appshots call into the flight, so they are closed before it.
  shell.atQuit('appshots', () => {
    appshots.close();
    flight?.close();
  });
  // Both values are passed on unchecked as unknown; judging them is left to land. Without
  // destinations the promise resolves to undefined.
  return { computer, appshots, landAppshot: async (id: unknown, card: unknown) => await destinations?.land(id, card) };
}
