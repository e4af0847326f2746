import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { type CodePaths, codePaths } from '@varnok/common/code-paths';
import { createAccount } from './account/account';
import { CoreClient, coreExecutable } from './account/core-client';
import { createAgentRelay } from './browser/agent-relay';
import { createBrowser } from './browser/tabs';
import { createDesktopCanvas } from './canvas/desktop-canvas';
import { createOffscreenCanvasRuntime } from './canvas/offscreen-pages';
import { createCodeGate } from './code/code-gate';
import { codeHostCommand } from './code/code-host';
import { createCodeHosts } from './code/code-hosts';
import { createFolders, folderKey } from './code/folders';
import { createMessageCounter } from './code/message-counter';
import type { Environment } from './environment';
import { createAttachments } from './files/attachments';
import { createCodeBackgroundFiles } from './files/background-files';
import { createCodeBackgrounds } from './files/code-backgrounds';
import { createLocalFiles } from './files/local-files';
import { createAppLogoCache } from './files/logo-cache';
import { fetchAppLogo } from './files/logo-image';
import type { ApplicationHost } from './host/application-host';
import { createPageWatches } from './ipc/page-watches';
import { createCodeNotifier } from './notices/code-notifier';
import { createShowNotice } from './notices/show-notice';
import { createOtherApplications } from './other-applications';
import type { Settings } from './settings/settings-file';
import type { ShellState } from './shell-state';
import { createCodeService } from './updates/code-service';

export interface ServicesOptions {
  host: ApplicationHost;
  environment: Environment;
  shell: ShellState;
  settings: Settings;
  openBrowser: (address: string) => Promise<void>;
}
export type Services = ReturnType<typeof createServices>;

/** In bytes: a page that is busy must not have the output of hours waiting for it in memory. */
const MOST_WAITING = 4 * 1024 * 1024;
/** A Code host that is busy must not hold up what the user writes. */
const SAVING_MS = 3000;

/** What works for the page behind its requests, each made once and told of the others it needs. */
export function createServices({ host, environment, shell, settings, openBrowser }: ServicesOptions) {
  const { app, dialogs, desktop } = host;
  const { development, page } = environment;
  const { preferences } = settings;
  const paths = readCodePaths();
  const kept = (name: string) => join(app.userData, name);

  const { resources } = environment;
  const canvas = createDesktopCanvas({
    repoRoot: resources,
    runtime: createOffscreenCanvasRuntime(host.pages.openHiddenPage, { repoRoot: resources }),
    key: folderKey,
    projectOf: (folder) => folders.projectOf(folder),
    onUpdated: (change) => shell.toWindow('canvas:updated', change),
    onPresence: (presence) => shell.toWindow('canvas:presence', presence),
    onReview: (review) => shell.toWindow('canvas:review', review),
    onVariantBatch: (batch) => shell.toWindow('canvas:variantBatch', batch),
    onWriteSettled: (write) => shell.toWindow('canvas:writeSettled', write),
    onSuggestions: (suggestions) => shell.toWindow('canvas:suggestions', suggestions),
    onPreferencesChanged: (folder) => shell.toWindow('canvas:preferencesChanged', folder),
  });
  shell.atQuit('canvas', () => canvas.close());
  const { computer, appshots, landAppshot } = createOtherApplications({ host, environment, shell, settings });
  const core = new CoreClient(coreExecutable(app));
  shell.atQuit('core', () => core.close());
  const account = createAccount({
    core,
    accountOrigin: environment.accountOrigin,
    fixedToken: development.token,
    openBrowser,
    changed: () => shell.toWindow('account:changed'),
    known: settings.setSignedIn,
  });

  const showNotice = createShowNotice({
    preferences: () => preferences().notifications,
    seen: () => {
      const window = shell.window();
      return window?.focused ? new URL(window.url, host.pages.appOrigin).pathname : undefined;
    },
    logFile: development.notifyLog,
    notify: (notice, click) => dialogs.notify(notice, click),
  });
  const notifier = createCodeNotifier((notice) =>
    showNotice(notice, () => {
      shell.toWindow('code:event', 'focus', { directory: notice.directory, id: notice.session });
      shell.openRoute('/code');
    }),
  );
  const agentBrowser = createAgentRelay({
    call: async (method, params) => await code.current?.call(method, params),
    folders: () => folders.allowed(),
    send: shell.toWindow,
    browser: () => browser,
  });
  const code = createCodeHosts({
    command: () => codeHostCommand(app),
    canvas,
    computer,
    browser: agentBrowser,
    notifier,
    toWindow: shell.toWindow,
    pageIsBehind: () => (shell.window()?.waitingBytes ?? 0) > MOST_WAITING,
  });
  // One that hangs has to be killed by us, or it would go on for ever.
  shell.atQuit('code', () => code.close());
  const folders = createFolders({ settings, paths, code, host, window: shell.window });
  const browser = createBrowser({
    window: shell.window,
    send: shell.toWindow,
    allowedFolder: (folder) => folders.allowedFolder(folder),
    openBrowser,
    host,
    created: agentBrowser.created,
    closed: agentBrowser.closed,
    shown: agentBrowser.shown,
  });
  const callCode = createCodeGate({
    code,
    folders,
    paths,
    canvas,
    computer,
    computerAuto: () => preferences().computerAuto,
    accepted: createMessageCounter(environment.apiOrigin, account.currentToken),
    platform: environment.platform,
  });

  const files = createLocalFiles({
    projects: () => folders.allowed(),
    roots: () => [kept('code-attachments'), join(paths.data, 'undone')],
    // Else it would take for the work of its commands what the user writes while they run.
    async saving(path, text) {
      const told = code.current?.call('files.saving', { path, text }).catch(() => {});
      await Promise.race([told, wait(SAVING_MS, undefined, { ref: false })]);
    },
  });
  // What an editor saves while the window closes.
  shell.atQuit('files', () => files.written());
  const logoService = { origin: environment.logoOrigin, fetch };
  const backgroundFiles = createCodeBackgroundFiles(kept('code-backgrounds'), (image, longest, quality) =>
    desktop.toJpeg(image, longest, quality),
  );

  const watches = createPageWatches(files, (path) => shell.toWindow('files:changed', path));
  shell.onPageGone(() => watches.release());

  return {
    canvas,
    computer,
    appshots,
    landAppshot,
    core,
    account,
    showNotice,
    notifier,
    code,
    browser,
    codeService: createCodeService(paths.state),
    folders,
    callCode,
    files,
    /** Videos that came with the interface. */
    media: createLocalFiles({
      projects: () => [],
      roots: () => [join(page, 'code-backgrounds'), join(page, 'sign-in')],
    }),
    watches,
    attachments: createAttachments(kept('code-attachments')),
    logos: createAppLogoCache(kept('code-app-logos'), logoService),
    fetchLogo: (source: unknown) => fetchAppLogo(source, logoService),
    backgroundFiles,
    backgrounds: createCodeBackgrounds({
      files: backgroundFiles,
      preferences,
      setPreferences: settings.setPreferences,
      dialogs,
      window: shell.window,
    }),
  };
}

/** A Code home that is no absolute path stops Code alone: its host refuses to start, in words. */
function readCodePaths(): CodePaths {
  try {
    return codePaths();
  } catch {
    return codePaths(resolve(process.env.VARNOK_CODE_HOME ?? ''));
  }
}
