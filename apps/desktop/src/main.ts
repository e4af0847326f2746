import { giveUp } from '@varnok/common/sentence';
import { deepLink } from './deep-links';
import { type Environment, readEnvironment, SCHEME } from './environment';
import { startHost } from './host/start-host';
import { createLog } from './log-file';
import { createShellState } from './shell-state';

/** Takes the place of the running application, or hands its arguments over and ends. */
async function start(environment: Environment): Promise<void> {
  const trace = environment.trace ? createLog(environment.trace) : () => {};
  trace(`pid ${process.pid} argv ${JSON.stringify(process.argv.slice(1))}`);
  const { packaged, version, folder, resources } = environment;
  const { userData, headless, devToolsPort } = environment.development;
  const host = startHost({ packaged, version, folder, resources, userData, headless, devToolsPort });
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
  if (packaged) host.app.setDefaultHandler(SCHEME, true).catch(() => {});
  await host.app.ready;
  // Loaded while the browser starts, which takes longer.
  const { run } = await import('./run');
  try {
    await run(host, environment, shell);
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
