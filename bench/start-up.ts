import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { launchChromium } from '@varnok/desktop/host/chromium/launch';
import { WebSocket } from 'ws';
import { chromiumPath } from '../scripts/chromium.js';
import { APP_ORIGIN, freePort } from '../tests/support/application';
import { startService, type TestService } from '../tests/support/service';
import { median, medianRatio } from './measure';

interface StartUpFigures {
  /** From the interface's first byte to its first usable frame, by the whole start of an empty window. */
  ratio: number;
  /** Milliseconds of each step, the first from the start of the process. */
  steps: { browserStarted: number; browserReady: number; pageLoading: number; interfaceShown: number };
  whole: number;
  emptyWindow: number;
}

const programs = fileURLToPath(new URL('../dist/programs', import.meta.url));
/** As `npm start` and an installed application do it. */
const START = `import { runApplication } from ${JSON.stringify(new URL('../scripts/local-service.js', import.meta.url).href)};
await runApplication(${JSON.stringify(programs)});`;
/** Tells the time of its first frame by its title, so that nothing has to watch it. */
const EMPTY_PAGE = `data:text/html,<title>Empty</title><body style="background:black"><script>
  requestAnimationFrame(() => document.title = 'Shown ' + (performance.timeOrigin + performance.now()))
</script>`;
/** Left behind by the shell when it ends. */
const TELL_MARKS = `process.on('exit', () => {
  const marks = performance.getEntriesByType('mark').map(({ name, startTime }) => [name, performance.timeOrigin + startTime]);
  // The process that starts the shell has none.
  if (marks.length > 0) require('node:fs').writeFileSync(process.env.BENCH_MARKS, JSON.stringify(marks));
});`;

const START_LIMIT_MS = 30_000;

const now = () => performance.timeOrigin + performance.now();

/** Starts a signed-in application and an empty window in turns; the first round only fills their profiles. */
export async function measureStartUp(route: 'chat' | 'code', rounds = 12): Promise<StartUpFigures> {
  const folder = await mkdtemp(join(tmpdir(), 'varnok-bench-'));
  const service = await startService();
  try {
    await service.signIn(join(folder, 'user-data'));
    const empty: number[] = [];
    const starts: Start[] = [];
    for (let round = -1; round < rounds; round += 1) {
      const emptyTime = await startEmptyWindow(join(folder, 'empty'));
      const start = await startVarnok(folder, service, route);
      if (round < 0) continue;
      empty.push(emptyTime);
      starts.push(start);
    }
    const step = (from: keyof Start | undefined, to: keyof Start) =>
      median(starts.map((start) => start[to] - (from ? start[from] : 0)));
    return {
      ratio: medianRatio(
        starts.map(({ loading, shown }) => shown - loading),
        empty,
      ),
      steps: {
        browserStarted: step(undefined, 'launched'),
        browserReady: step('launched', 'ready'),
        pageLoading: step('ready', 'loading'),
        interfaceShown: step('loading', 'shown'),
      },
      whole: step(undefined, 'shown'),
      emptyWindow: median(empty),
    };
  } finally {
    await service.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

async function startEmptyWindow(profile: string): Promise<number> {
  const from = now();
  const flags = [`--app=${EMPTY_PAGE}`, '--headless=new', '--screen-info={1920x1080}'];
  const { devTools, end } = await launchChromium(chromiumPath() ?? '', profile, { flags });
  for (;;) {
    const { targetInfos } = await devTools.browser.send('Target.getTargets', {});
    const shown = targetInfos.map(({ title }) => /^Shown (.*)/.exec(title)?.[1]).find(Boolean);
    if (shown) {
      await end();
      return Number(shown) - from;
    }
    await wait(20);
  }
}

/** Milliseconds since the start of the process. */
interface Start {
  /** It is the only instance, and starts the browser. */
  launched: number;
  /** The browser takes commands. */
  ready: number;
  /** The interface begins to load. */
  loading: number;
  /** The first frame that takes a click. */
  shown: number;
}

async function startVarnok(folder: string, service: TestService, route: string): Promise<Start> {
  const port = await freePort();
  const marksFile = join(folder, 'marks.json');
  const tellMarks = join(folder, 'tell-marks.cjs');
  await writeFile(tellMarks, TELL_MARKS);
  // Node reads these certificates before anything else, which takes longer than starting it.
  const { NODE_EXTRA_CA_CERTS: _, ...env } = process.env;
  const starter = join(folder, 'start.mjs');
  await writeFile(starter, START);
  const from = now();
  const shell = spawn(process.execPath, [starter, `varnok://${route}`], {
    stdio: ['ignore', 'inherit', 'inherit'],
    env: {
      ...env,
      ...service.env,
      BENCH_MARKS: marksFile,
      NODE_OPTIONS: `--require ${tellMarks}`,
      VARNOK_HEADLESS: '1',
      VARNOK_USER_DATA: join(folder, 'user-data'),
      VARNOK_CODE_HOME: join(folder, 'code'),
      VARNOK_DEVTOOLS_PORT: String(port),
    },
  });
  const { loading, shown } = await readPage(port);
  shell.kill();
  await once(shell, 'exit');
  const marks = new Map<string, number>(JSON.parse(await readFile(marksFile, 'utf8')));
  const since = (time = Number.NaN) => time - from;
  return {
    launched: since(marks.get('varnok:lock')),
    ready: since(marks.get('varnok:browser')),
    loading: since(loading),
    shown: since(shown),
  };
}

/** Asked once the interface loads, so that the question slows nothing that comes before. */
async function readPage(port: number): Promise<{ loading: number; shown: number }> {
  const limit = now() + START_LIMIT_MS;
  for (;;) {
    if (now() > limit) throw new Error('The application did not start');
    await wait(50);
    const answer = await fetch(`http://127.0.0.1:${port}/json/list`).catch(() => undefined);
    const pages: { url: string; webSocketDebuggerUrl: string }[] = (await answer?.json()) ?? [];
    const page = pages.find(({ url }) => url.startsWith(APP_ORIGIN));
    if (!page) continue;
    const socket = new WebSocket(page.webSocketDebuggerUrl);
    await once(socket, 'open');
    const params = { expression: `(${whenOpen})()`, awaitPromise: true, returnByValue: true };
    socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }));
    const [message] = await once(socket, 'message');
    socket.close();
    return JSON.parse(String(message)).result.result.value;
  }
}

/** Runs in the page. */
async function whenOpen(): Promise<{ loading: number; shown: number }> {
  const mark = await new Promise<PerformanceEntry>((resolve) => {
    const seen = (entries: PerformanceEntryList) => {
      const found = entries.find(({ name }) => name === 'varnok:open');
      if (found) resolve(found);
    };
    new PerformanceObserver((list) => seen(list.getEntries())).observe({ type: 'mark', buffered: true });
  });
  let shown = mark.startTime;
  // Something to click on must be there as well.
  while (!document.querySelector('#root button')) shown = await new Promise<number>(requestAnimationFrame);
  return { loading: performance.timeOrigin, shown: performance.timeOrigin + shown };
}
