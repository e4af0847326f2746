import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ApplicationHost, BridgeClient, MainWindow, MainWindowOptions } from './application-host';
import { startHost } from './start-host';

declare global {
  interface Window {
    /** Put there by the bridge script of these tests. */
    bridge: BridgeClient;
  }
}

const PAGE = `<!doctype html><title>Test</title><input id="field" value="typed">
  <a id="link" href="https://example.com/a" target="_blank">Link</a><input id="file" type="file">`;

export const TEST_WINDOW: MainWindowOptions = {
  size: { width: 1280, height: 820 },
  minimumSize: { width: 720, height: 520 },
  title: 'Varnok',
  frame: { background: '#000000', symbols: '#ebebeb', titleBarHeight: 56 },
  bridgeScript: 'window.bridge = bridgeClient;',
};

export interface TestWindow {
  host: ApplicationHost;
  main: MainWindow;
  folder: string;
  /** The host has ended, as a process would. */
  exited: Promise<number>;
  end(): Promise<void>;
}

/** A host with a real window, drawn nowhere, on a small page. */
export async function openTestWindow(
  options: { devToolsPort?: number; folder?: string; serve?: (request: Request) => Response | undefined } = {},
): Promise<TestWindow> {
  const folder = options.folder ?? (await mkdtemp(join(tmpdir(), 'varnok-host-')));
  let end = (_code: number) => {};
  const exited = new Promise<number>((resolve) => {
    end = resolve;
  });
  const host = startHost({
    packaged: false,
    version: '1.2.3',
    folder,
    resources: folder,
    userData: join(folder, 'data'),
    headless: true,
    devToolsPort: options.devToolsPort,
    exit: end,
  });
  if (!(await host.app.takeLock())) throw new Error('Another window has this folder');
  const page = () => new Response(PAGE, { headers: { 'content-type': 'text/html' } });
  host.pages.serve(async (request) => options.serve?.(request) ?? page());
  await host.pages.grant(['clipboard-write']);
  const main = await host.pages.openMainWindow(TEST_WINDOW);
  const painted = new Promise<void>((resolve) => main.onFirstFrame(resolve));
  await main.load(`${host.pages.appOrigin}/first?a=1#b`);
  await painted;
  return {
    host,
    main,
    folder,
    exited,
    async end() {
      host.app.quit();
      await exited;
      await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
