import { appendFile } from 'node:fs/promises';
import { join } from 'node:path';
import { deepLink } from './deep-links';
import type { Environment } from './environment';
import type { ApplicationHost } from './host/application-host';
import { appChannels } from './ipc/app-channels';
import bridgeScript from './ipc/bridge-script.ts?script';
import { canvasChannels } from './ipc/canvas-channels';
import { codeChannels } from './ipc/code-channels';
import { type Handlers, registerIpc } from './ipc/register';
import { createLog } from './log-file';
import { createApiProxy } from './pages/api-proxy';
import { createAppHandler } from './pages/app-scheme';
import { createInterfaceFiles } from './pages/interface-files';
import { reloadWhenBuilt } from './pages/live-reload';
import { createQuit } from './quit';
import { createServices, type Services } from './services';
import { changePreferences } from './settings/preference-changes';
import { loadSettings, type Settings, settingsFile } from './settings/settings-file';
import type { RequestChannel } from './shared/channels';
import type { ShellState } from './shell-state';
import { startUpdates } from './updates/start-updates';
import { applicationMenu } from './window/application-menu';
import { createCloseQuestion } from './window/close-question';
import { createMainWindows } from './window/main-windows';
import { createTray } from './window/tray';

const mac = process.platform === 'darwin';

/** Everything that must stand before the page asks for it, then the window. */
export async function run(host: ApplicationHost, environment: Environment, shell: ShellState): Promise<void> {
  const { app, pages, dialogs, desktop, windowsOnly } = host;
  const { development } = environment;
  dialogs.setApplicationMenu(applicationMenu(app.packaged, mac));
  const updateLog = createLog(join(app.userData, 'updates.log'));
  const { updater, schedule } = startUpdates({ host, environment, log: updateLog, toWindow: shell.toWindow });
  shell.offerRoute(deepLink(process.argv.slice(1)));
  windowsOnly?.setApplicationId(app.packaged ? 'velopack.Varnok' : 'Varnok.Development');
  const settings = loadSettings(settingsFile(app.userData), (theme) => desktop.setTheme(theme));
  const openBrowser = async (address: string) => {
    if (development.browserLog) await appendFile(development.browserLog, `${address}\n`);
    else await desktop.openAddress(address);
  };
  const services = createServices({ host, environment, shell, settings, openBrowser });
  const { account, appshots, canvas, code, codeService, computer, folders, notifier } = services;
  account.prepareStatus();

  serveInterface(host, environment, settings, services, (version) => schedule?.hint(version));
  await pages.grant(['media', 'clipboard-write']);

  const question = createCloseQuestion({
    shell,
    ask: dialogs.ask,
    shouldConfirmClose: () => settings.preferences().confirmClose && notifier.working(),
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
  });

  const handlers: Handlers<Exclude<RequestChannel, 'appshot:test'>> = {
    ...appChannels({
      ...services,
      host,
      shell,
      windows,
      settings,
      schedule,
      updater,
      openBrowser,
      changePreferences: (change) =>
        changePreferences(change, settings, {
          applyAppshots: () => appshots.apply(),
          stopComputer: () => computer.stop(),
        }),
      codeServiceBusy: () => codeService.codeServiceBusy(code.current ? 1 : 0),
      restartToUpdate: quit.restartToUpdate,
    }),
    ...codeChannels({ ...services, desktop }),
    ...canvasChannels({
      allowedFolder: (folder) => folders.allowedFolder(folder),
      attach: (directory) => canvas.attachProject(directory, code.call),
      commands: canvas,
    }),
  };
  const test = { 'appshot:test': (window: unknown) => appshots.capture(Number(window)) };
  registerIpc(pages, development.appshotTest ? { ...handlers, ...test } : handlers);

  void services.attachments.pruneAttachments();
  desktop.onThemeChange(() => windows.updateFrame());
  await windows.open();
  tray = createTray({
    windows: windowsOnly,
    icon: join(environment.resources, 'tray.ico'),
    showWindow: shell.showWindow,
    quit: () => app.quit(),
  });
  shell.atQuit('tray', () => tray?.close());
  appshots.apply();
  app.onActivate(() => {
    if (!shell.window()) void windows.open();
  });
  if (development.liveReload) reloadWhenBuilt(environment.page, () => shell.window()?.reload());
}

/** Answers what the page loads, from its own files to those of the user. */
function serveInterface(
  { app, pages }: ApplicationHost,
  { apiOrigin, logoOrigin, page, previewOrigin }: Environment,
  { preferences, theme, signedIn }: Settings,
  { account, backgroundFiles, files, logos, media }: Services,
  latest: (version: string) => void,
): void {
  pages.serve(
    createAppHandler({
      appOrigin: pages.appOrigin,
      api: createApiProxy({
        origin: apiOrigin,
        version: app.version,
        token: () => account.currentToken(),
        unauthorized: () => account.accountChanged(),
        latest,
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
          'data-logo-origin': logoOrigin,
          'data-varnok-theme': theme() === 'system' ? undefined : theme(),
          'data-signed-in': signedIn() ? '' : undefined,
          'data-preview-origin': previewOrigin,
        }),
        frames: previewOrigin,
        pictures: logoOrigin,
      }),
    }),
  );
}
