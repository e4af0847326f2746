import { mkdtemp, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { readEnvironment } from '@varnok/desktop/environment';
import { startHost } from '@varnok/desktop/host/start-host';
import { run } from '@varnok/desktop/run';
import { createShellState } from '@varnok/desktop/shell-state';
import type { Browser, Page } from 'playwright';
import { connect, freePort } from './application';
import type { TestService } from './service';
import { installHelper, OWN_PROCESS, type TestDesktop, testDesktop } from './windows-desktop';
import { type TestWindows, testWindows } from './windows-only';

const built = fileURLToPath(new URL('../../dist', import.meta.url));

export interface WindowsApplication {
  page: Page;
  windows: TestWindows;
  desktop: TestDesktop;
  /** Quits; `keep` leaves what it stored for another start. */
  close(options?: { keep?: boolean }): Promise<void>;
  folder: string;
}

/** The whole application in this process, as if it ran on Windows. */
export async function startWindowsApplication(
  service: TestService,
  env: Readonly<Record<string, string>>,
  earlier?: string,
): Promise<WindowsApplication> {
  const folder = earlier ?? (await mkdtemp(join(tmpdir(), 'varnok-windows-')));
  const application = join(folder, 'dist');
  const userData = join(folder, 'user-data');
  if (!earlier) {
    await installHelper(application);
    for (const part of ['programs', 'page', 'resources']) await symlink(join(built, part), join(application, part));
    // Development builds find the programs of account and agents beside their folder.
    for (const part of ['crates', 'artifacts']) await symlink(join(built, '..', part), join(folder, part));
    await service.signIn(userData);
  }
  const desktop = await testDesktop(folder);
  const variables = {
    ...service.env,
    ...env,
    VARNOK_USER_DATA: userData,
    VARNOK_CODE_HOME: join(folder, 'code'),
    HELPER_DESKTOP: desktop.file,
  };
  // Its child processes get what this one has.
  Object.assign(process.env, variables);
  const environment = { ...readEnvironment(join(application, 'programs')), platform: 'win32' as const };
  const devToolsPort = await freePort();
  let end = (_code: number): void => undefined;
  const exited = new Promise<number>((resolve) => (end = resolve));
  const host = startHost({
    ...environment,
    folder: application,
    userData: userData,
    headless: true,
    devToolsPort,
    exit: end,
  });
  const windows = testWindows(OWN_PROCESS);
  const shell = createShellState();
  host.updates.start(() => undefined);
  if (!(await host.app.takeLock())) throw new Error('The folder is in use');
  await host.app.ready;
  await run({ ...host, windowsOnly: windows }, environment, shell);
  const [browser, page]: [Browser, Page] = await connect(devToolsPort);
  return {
    page,
    windows,
    desktop,
    folder,
    async close({ keep = false } = {}) {
      await browser.close();
      shell.startQuitting();
      host.app.quit();
      await exited;
      await windows.end();
      for (const name of Object.keys(variables)) delete process.env[name];
      if (!keep) await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
