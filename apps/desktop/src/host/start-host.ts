import { homedir } from 'node:os';
import { join } from 'node:path';
import { openAddress, openPath } from '@varnok/common/open-outside';
import { defaultUserData } from '@varnok/common/user-data';
import { chromiumPath } from '../../../../scripts/chromium.js';
import { createApplication } from './application';
import type { ApplicationHost, Desktop, Dialogs, FileChoice } from './application-host';
import { signal } from './signal';
import { desktopBus } from './system/desktop-bus';
import { chooseFiles } from './system/file-dialogs';
import { notices } from './system/notices';
import { watchForResume } from './system/resume';
import { showInFolder } from './system/show-in-folder';
import { withFocus } from './system/system-clipboard';
import { systemTheme } from './system/system-theme';
import { toJpeg } from './system/to-jpeg';
import { workAreas } from './system/work-areas';
import { createUpdates } from './updates';
import { headlessBrowser } from './views/headless-browser';
import { askQuestion } from './window/message-box';
import { windowPages } from './window/pages';

export interface HostOptions {
  /** False for development builds, which have no default handler and no login item. */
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
  /** Colour of the window until the interface draws, by the folder of user data; by default black. */
  ground?: (userData: string) => string;
  /** What the interface takes the system for; by default what it is. */
  platform?: NodeJS.Platform;
  /** Ends the process after the last step of quitting; tests put their own here. */
  exit?: (code: number) => void;
}

/**
 * Makes the host. Nothing runs yet: take the lock, which also starts the browser, wait
 * for `app.ready`, then open the main window.
 */
export function startHost(options: HostOptions): ApplicationHost {
  const userData = options.userData ?? defaultUserData();
  const program = chromiumPath();
  const theme = systemTheme();
  const bus = desktopBus();
  const resumed = signal();
  const notify = notices(bus);
  const profile = join(userData, 'browser');
  const headless = headlessBrowser({
    program,
    profile,
    // Web sites should not take it for a robot: the window's browser is the same program.
    async userAgent() {
      const { chromium } = await pages.current();
      return (await chromium.devTools.browser.send('Browser.getVersion')).userAgent;
    },
  });
  const pages = windowPages(
    {
      program,
      userData,
      headless: options.headless ?? false,
      platform: options.platform ?? process.platform,
      debugging: !options.packaged,
      devToolsPort: options.packaged ? undefined : options.devToolsPort,
      ground: () => options.ground?.(userData) ?? 'black',
    },
    {
      browser: headless,
      profile,
      chooseFiles: choose,
      notify,
      showInFolder: (path) => void showInFolder(path, bus).catch(console.error),
    },
    theme,
    () => app.quit(),
  );
  const updates = createUpdates(options);
  const app = createApplication({
    options: { ...options, userData },
    startable: !updates.uninstalling,
    start() {
      pages.start();
      if (options.packaged) watchForResume(() => resumed.emit());
    },
    window: pages.window,
    end: pages.end,
  });
  let lastFolder = homedir();
  return { app, pages, dialogs: dialogs(), desktop: desktop(), updates };

  async function choose(choice: FileChoice): Promise<string[]> {
    const chosen = await chooseFiles((await pages.current()).hiddenWorld, choice, lastFolder);
    if (chosen[0]) lastFolder = join(chosen[0], '..');
    return chosen;
  }

  function dialogs(): Dialogs {
    return {
      setApplicationMenu: pages.setMenu,
      popup: pages.popup,
      async ask(_window, question, signal) {
        return await askQuestion((await pages.current()).hiddenWorld, question, signal);
      },
      async choose(_window, choice) {
        return (await choose(choice))[0];
      },
      notify,
    };
  }

  function desktop(): Desktop {
    return {
      get dark() {
        return theme.dark;
      },
      onThemeChange: theme.onThemeChange,
      setTheme: theme.setTheme,
      onResume: resumed.on,
      workAreas: async () => await workAreas((await pages.browser()).page.session),
      openAddress: (url) => openAddress(url, program, userData),
      openPath,
      showInFolder: (path) => showInFolder(path, bus),
      async copyText(text) {
        const { page, hiddenWorld } = await pages.current();
        await withFocus(page.session, () => hiddenWorld('copyText', text));
      },
      toJpeg,
    };
  }
}
