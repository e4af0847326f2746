import { giveUp } from '@varnok/common/sentence';
import { deepLink } from './deep-links';
import { type Environment, readEnvironment, SCHEME } from './environment';
import type { ApplicationHost } from './host/application-host';
import { startHost } from './host/start-host';
import { createLog } from './log-file';
import { settingsFile, storedSettings } from './settings/settings-file';
import { createShellState, type ShellState } from './shell-state';
import { startGround } from './window/window-frame';

/**
 * The process that starts this one also starts the local service, and tells its address once it
 * is there. Without it there is no service, so the application ends with it.
 */
async function serviceVariables(host: ApplicationHost, shell: ShellState): Promise<object> {
  if (!process.channel) return {};
  process.on('disconnect', () => {
    shell.startQuitting();
    host.app.quit();
  });
  const variables = await new Promise<object>((resolve) => process.once('message', resolve));
  process.channel.unref();
  return variables;
}

/** Takes the place of the running application, or hands its arguments over and ends. */
async function start(environment: Environment): Promise<void> {
  const trace = environment.trace ? createLog(environment.trace) : () => {};
  trace(`pid ${process.pid} argv ${JSON.stringify(process.argv.slice(1))}`);
  const { packaged, platform, version, folder, resources } = environment;
  const { userData, headless, devToolsPort } = environment.development;
  const host = startHost({
    packaged,
    platform,
    version,
    folder,
    resources,
    userData,
    headless,
    devToolsPort,
    ground: (kept) => startGround(storedSettings(settingsFile(kept))),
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
  const variables = serviceVariables(host, shell);
  if (!(await host.app.takeLock())) return process.disconnect?.();
  if (packaged) host.app.setDefaultHandler(SCHEME, true).catch(() => {});
  await host.app.ready;
  // Loaded while the browser starts, which takes longer.
  const { run } = await import('./run');
  Object.assign(process.env, await variables);
  try {
    await run(host, readEnvironment(import.meta.dirname), shell);
  } catch (error) {
    // Whoever quits at once takes the browser away from under the first window.
    if (!shell.quitting) throw error;
  }
}

// What fails beside the user's requests must not take the application with it.
process.on('unhandledRejection', (reason) => console.error(reason));

try {
  await start(readEnvironment(import.meta.dirname));
} catch (error) {
  giveUp(error);
}
