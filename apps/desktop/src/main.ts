import { appendFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codePaths } from '@varnok/code-cli/shared/code-paths';
import { createAccount } from './account/account';
import { CoreClient, coreExecutable } from './account/core-client';
import { createAppshots } from './appshots/appshots';
import { createAgentRelay } from './browser/agent-relay';
import { createDesktopCanvas } from './canvas/desktop-canvas';
import { createCodeGate } from './code/code-gate';
import { codeHostCommand } from './code/code-host';
import { createCodeHosts } from './code/event-routing';
import { createFolders } from './code/folders';
import { createComputer } from './computer/task';
import { deepLink } from './deep-links';
import { type Environment, readEnvironment, SCHEME } from './environment';
import { createAttachments } from './files/attachments';
import { createCodeBackgroundFiles } from './files/background-files';
import { createCodeBackgrounds } from './files/code-backgrounds';
import { createLocalFiles } from './files/local-files';
import { createAppLogoCache } from './files/logo-cache';
import { fetchAppLogo } from './files/logo-image';
import type { ApplicationHost } from './host/application-host';
import { startHost } from './host/start-host';
import { appChannels } from './ipc/app-channels';
import bridgeScript from './ipc/bridge-script.ts?script';
import { canvasChannels } from './ipc/canvas-channels';
import { codeChannels } from './ipc/code-channels';
import { createPageWatches } from './ipc/page-watches';
import { notAvailable, registerIpc } from './ipc/register';
import { createLog } from './log-file';
import { createCodeNotifier } from './notices/code-notifier';
import { createShowNotice } from './notices/show-notice';
import { createApiProxy } from './pages/api-proxy';
import { createAppHandler } from './pages/app-scheme';
import { createInterfaceFiles } from './pages/interface-files';
import { reloadWhenBuilt } from './pages/live-reload';
import { createQuit } from './quit';
import { changePreferences } from './settings/preference-changes';
import { loadSettings } from './settings/settings-file';
import { createShellState, type ShellState } from './shell-state';
import { createCodeService } from './updates/code-service';
import { startUpdates } from './updates/start-updates';
import { applicationMenu } from './window/application-menu';
import { createCloseQuestion } from './window/close-question';
import { createMainWindows } from './window/main-window';
import { createTray } from './window/tray';

const mac = process.platform === 'darwin';

/** Takes the place of the running application or hands over to it. */
async function start(environment: Environment): Promise<void> {
  const trace = environment.trace ? createLog(environment.trace) : () => {};
  trace(`pid ${process.pid} argv ${JSON.stringify(process.argv.slice(1))}`);
  const host = startHost({
    packaged: environment.packaged,
    version: environment.version,
    folder: environment.folder,
    resources: environment.resources,
    ...environment.development,
  });
  host.updates.start(() => void host.app.setDefaultHandler(SCHEME, false));
  trace(`pid ${process.pid} updates are ready`);

  const shell = createShellState();
  host.app.onSecondInstance(({ argv }) => {
    const route = deepLink(argv);
    if (route) shell.openRoute(route);
    else shell.showWindow();
  });
  host.app.onOpenAddress(({ address }) => {
    const route = deepLink([address]);
    if (route) shell.openRoute(route);
  });
  if (!(await host.app.takeLock())) return;
  if (environment.packaged) void host.app.setDefaultHandler(SCHEME, true).catch(() => {});
  await host.app.ready;
  await run(host, environment, shell);
}

async function run(host: ApplicationHost, environment: Environment, shell: ShellState): Promise<void> {
  const { app, pages, dialogs, desktop, windowsOnly } = host;
  const { development, page } = environment;
  const kept = (name: string) => join(app.userData, name);
  const paths = codePaths();

  dialogs.setApplicationMenu(applicationMenu(app.packaged, mac));
  const updateLog = createLog(kept('updates.log'));
  const { updater, schedule } = startUpdates({ host, environment, log: updateLog, toWindow: shell.toWindow });
  shell.offerRoute(deepLink(process.argv.slice(1)));
  windowsOnly?.setApplicationId(app.packaged ? 'velopack.Varnok' : 'Varnok.Development');
  const settings = loadSettings(kept('desktop-settings.json'), (theme) => desktop.setTheme(theme));
  const { preferences } = settings;
  const openBrowser = async (address: string) => {
    if (development.browserLog) await appendFile(development.browserLog, `${address}\n`);
    else await desktop.openAddress(address);
  };

  const canvas = createDesktopCanvas();
  const computer = createComputer();
  const appshots = createAppshots();
  const core = new CoreClient(coreExecutable(app));
  const account = createAccount({
    core,
    accountOrigin: environment.accountOrigin,
    fixedToken: development.token,
    openBrowser,
    changed: () => shell.toWindow('account:changed'),
  });
  const showNotice = createShowNotice({
    preferences: () => preferences().notifications,
    focused: () => shell.window()?.focused === true,
    logFile: development.notifyLog,
    notify: (notice, click) => dialogs.notify(notice, click),
  });
  const notifier = createCodeNotifier((notice) =>
    showNotice(notice, () => {
      shell.toWindow('code:event', 'focus', { directory: notice.directory, id: notice.session });
      shell.openRoute('/code');
    }),
  );
  const code = createCodeHosts({
    command: () => codeHostCommand(app),
    canvas,
    computer,
    browser: createAgentRelay(),
    notifier,
    toWindow: shell.toWindow,
  });
  const codeService = createCodeService(paths.state);
  const folders = createFolders({ settings, paths, code, host, window: shell.window });

  const attachments = createAttachments(kept('code-attachments'));
  const files = createLocalFiles({ projects: () => folders.allowed(), roots: () => [kept('code-attachments')] });
  const media = createLocalFiles({
    projects: () => [],
    roots: () => [join(page, 'code-backgrounds'), join(page, 'sign-in')],
  });
  const watches = createPageWatches(files, (path) => shell.toWindow('files:changed', path));
  const logoService = { origin: environment.logoOrigin, fetch };
  const logos = createAppLogoCache(kept('code-app-logos'), logoService);
  const backgroundFiles = createCodeBackgroundFiles(kept('code-backgrounds'), (image, longest, quality) =>
    desktop.toJpeg(image, longest, quality),
  );
  const backgrounds = createCodeBackgrounds({
    files: backgroundFiles,
    preferences,
    setPreferences: settings.setPreferences,
    dialogs,
    window: shell.window,
  });

  pages.serve(
    createAppHandler({
      appOrigin: pages.appOrigin,
      api: createApiProxy({
        origin: environment.apiOrigin,
        version: app.version,
        token: () => account.currentToken(),
        unauthorized: () => account.accountChanged(),
        latest: (version) => schedule?.hint(version),
      }),
      localFile: (request, path) => files.serve(request, path),
      codeBackground: (request, id) => backgroundFiles.serve(request, preferences().codeAppearance.imported, id),
      appLogo: (request, id) => logos.serve(request, id),
      video: (request, pathname) => media.serve(request, join(page, pathname)),
      interfaceFile: createInterfaceFiles({
        root: page,
        attributes: () => ({
          'data-platform': process.platform,
          'data-start': preferences().startIn,
          'data-code-appearance': encodeURIComponent(JSON.stringify(preferences().codeAppearance)),
          'data-app-logos': logos.knownIDs().join(' '),
          'data-varnok-theme': settings.theme() === 'system' ? undefined : settings.theme(),
          'data-preview-origin': environment.previewOrigin,
        }),
        frames: environment.previewOrigin,
        pictures: environment.logoOrigin,
      }),
    }),
  );
  await pages.grant(['media', 'clipboard-write']);

  const question = createCloseQuestion({
    shell,
    ask: (window, asked) => dialogs.ask(window, asked),
    shouldConfirmClose: () => preferences().confirmClose && notifier.working(),
  });
  let tray: ReturnType<typeof createTray>;
  const windows = createMainWindows({
    host,
    shell,
    settings,
    question,
    bridgeScript,
    openBrowser,
    hidesToTray: () => tray !== undefined,
    hidden: () => computer.stop(),
    pageGone: () => {
      computer.stop();
      watches.release();
    },
    closed: () => {
      if (!mac) app.quit();
    },
  });
  const quit = createQuit({
    app,
    shell,
    question,
    saved: () => {
      windows.rememberBounds();
      return settings.saved();
    },
    update: {
      ready: () => updater?.ready !== undefined,
      handOver: async (restart) => {
        await code.close();
        if (await codeService.releaseCodeService(updateLog)) updater?.applyOnExit(restart);
      },
    },
    log: updateLog,
    close: () => {
      computer.stop();
      void canvas.close();
      tray?.close();
      appshots.close();
      void core.close();
      void code.close();
    },
  });

  registerIpc(pages, {
    ...appChannels({
      host,
      shell,
      windows,
      settings,
      account,
      appshots,
      backgrounds,
      schedule,
      updater,
      changePreferences: (change) =>
        changePreferences(change, settings, {
          applyAppshots: () => appshots.apply(),
          stopComputer: () => computer.stop(),
        }),
      showNotice,
      openBrowser,
      codeServiceBusy: () => codeService.codeServiceBusy(code.current ? 1 : 0),
      restartToUpdate: quit.restartToUpdate,
    }),
    ...codeChannels({
      desktop,
      callCode: createCodeGate({
        code,
        folders,
        paths,
        canvas,
        computer,
        computerAuto: () => preferences().computerAuto,
      }),
      folders,
      files,
      watches,
      attachments,
      fetchLogo: (source) => fetchAppLogo(source, logoService),
      logos,
      computer,
      appshots,
    }),
    ...canvasChannels({
      allowedFolder: (folder) => folders.allowedFolder(folder),
      attach: (directory) => canvas.attachProject(directory, (method, params) => code.call(method, params)),
    }),
    ...(development.appshotTest && { 'appshot:test': notAvailable }),
  });

  void attachments.pruneAttachments();
  desktop.onThemeChange(() => windows.updateFrame());
  await windows.open();
  tray = createTray({
    windows: windowsOnly,
    icon: join(environment.resources, 'tray.ico'),
    showWindow: shell.showWindow,
    quit: () => app.quit(),
  });
  appshots.apply();
  app.onActivate(() => {
    if (!shell.window()) void windows.open();
  });
  if (development.liveReload) reloadWhenBuilt(page, () => shell.window()?.reload());
}

try {
  await start(readEnvironment(import.meta.dirname));
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}
