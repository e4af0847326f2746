import type { Account } from '../account/account';
import type { Appshots } from '../appshots/appshots';
import type { CodeHosts } from '../code/code-hosts';
import { appRoute } from '../deep-links';
import type { CodeBackgrounds } from '../files/code-backgrounds';
import type { ApplicationHost } from '../host/application-host';
import type { Notice } from '../notices/show-notice';
import type { Settings } from '../settings/settings-file';
import type { RequestChannel } from '../shared/channels';
import { isRecord, oneOf } from '../shared/values';
import type { ShellState } from '../shell-state';
import type { UpdateSchedule } from '../updates/schedule';
import type { Updater } from '../updates/updater';
import { runMenuAction } from '../window/edit-menu';
import type { MainWindows } from '../window/main-windows';
import type { Handlers } from './register';

export interface AppChannelsOptions {
  host: Pick<ApplicationHost, 'app'>;
  shell: ShellState;
  windows: MainWindows;
  settings: Settings;
  account: Account;
  code: Pick<CodeHosts, 'current'>;
  appshots: Appshots;
  backgrounds: CodeBackgrounds;
  /** Absent where updates are not looked for. */
  schedule?: UpdateSchedule;
  updater?: Updater;
  changePreferences: (change: unknown) => ReturnType<Settings['setPreferences']>;
  showNotice: (notice: Notice, click: () => void) => void;
  openBrowser: (address: string) => Promise<void>;
  /** Has the Code service work that an update would stop? */
  codeServiceBusy: () => Promise<boolean>;
  restartToUpdate: () => void;
}

type AppChannel = Extract<
  RequestChannel,
  | `window:${string}`
  | `app:${string}`
  | `theme:${string}`
  | `account:${string}`
  | `prefs:${string}`
  | `update:${string}`
  | `context-menu:${string}`
>;

/** Window, theme, account, preferences and updates. */
export function appChannels(options: AppChannelsOptions): Handlers<AppChannel> {
  const { host, shell, windows, settings, account, code, backgrounds, schedule, updater } = options;
  // A development build is not what the system should start at login; the switch still shows its state.
  let developmentOpensAtLogin = false;

  return {
    'window:whenShown': () => whenShown(shell),
    'window:titleBar': (height) => windows.setTitleBar(height),
    'app:ready': () => shell.pageReady(),
    'app:notify': (notice) => {
      const { title, body, route } = isRecord(notice) ? notice : {};
      if (typeof title !== 'string' || typeof body !== 'string' || typeof route !== 'string') return;
      if (appRoute(route)) options.showNotice({ title, body, kind: 'chat' }, () => shell.openRoute(route));
    },
    'theme:set': (value) => {
      const theme = oneOf(['system', 'light', 'dark'], value);
      if (theme) settings.setTheme(theme);
    },

    'account:status': () => account.status(),
    'account:login': () => account.login(),
    'account:reopen': () => account.reopen(),
    'account:wait': () => account.wait(),
    'account:cancel': () => account.cancel(),
    async 'account:logout'() {
      const result = await account.logout();
      // Behind the sign-in page nobody could see or stop what agents do. Their tasks can be resumed.
      // The page that is about to leave would ask at once for another host, which begins what waits.
      const stop = shell.onPageGone(() => {
        stop();
        void code.current?.close();
      });
      return result;
    },

    'prefs:get': async () => ({
      preferences: settings.preferences(),
      openAtLogin: host.app.packaged ? await host.app.opensAtLogin() : developmentOpensAtLogin,
      version: host.app.version,
      update: updater?.ready ?? null,
      updates: updater !== undefined,
      development: !host.app.packaged,
      appshots: options.appshots.status(),
    }),
    'prefs:set': (change) => options.changePreferences(change),
    'prefs:importCodeBackground': () => backgrounds.importBackground(),
    'prefs:resetCodeAppearance': () => backgrounds.resetAppearance(),
    'prefs:openAtLogin': async (value) => {
      if (typeof value !== 'boolean') return;
      if (host.app.packaged) await host.app.setOpenAtLogin(value);
      else developmentOpensAtLogin = value;
    },

    'update:check': async () => {
      if (!schedule) return 'unavailable';
      return oneOf(['ready', 'error'], (await schedule.check()).status) ?? 'current';
    },
    'update:state': () => schedule?.state ?? null,
    'update:ready': () => {
      if (updater) return updater.ready ?? null;
      return schedule?.state.status === 'ready' ? schedule.state.version : null;
    },
    'update:restart': async () => {
      if (!updater?.ready) return 'none';
      if (await options.codeServiceBusy()) return 'busy';
      options.restartToUpdate();
      return 'restarting';
    },

    'context-menu:run': async (action, value) => {
      const window = shell.window();
      if (window) await runMenuAction(window, options.openBrowser, action, value);
    },
  };
}

function whenShown(shell: ShellState): Promise<void> {
  const window = shell.window();
  if (!window || window.visible) return Promise.resolve();
  return new Promise((resolve) => {
    const listening = [window.onShow(shown), window.onClosed(shown)];
    function shown() {
      for (const stop of listening) stop();
      resolve();
    }
  });
}
