import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { SESSION_META } from '@varnok/common/tool-call-meta';
import { createAppshots } from '@varnok/desktop/appshots/appshots';
import { appshotDestinations } from '@varnok/desktop/appshots/destinations';
import { createAppshotFlight } from '@varnok/desktop/appshots/flight';
import { createIndicator } from '@varnok/desktop/computer/indicator';
import { type Computer, createComputer } from '@varnok/desktop/computer/task';
import { toJpeg } from '@varnok/desktop/host/system/to-jpeg';
import { startJsonLines } from '@varnok/desktop/json-lines-process';
import { defaultPreferences } from '@varnok/desktop/shared/preferences';
import { windowsHelper } from '@varnok/desktop/windows-helper';
import sharp from 'sharp';
import { startCodeHost } from '../tests/support/code-host';
import { CASHBOOK, installHelper, NOTES, OWN_PROCESS, testDesktop } from '../tests/support/windows-desktop';
import { type TestWindows, testWindows } from '../tests/support/windows-only';
import { median, medianRatio } from './measure';

export interface ComputerFigures {
  /** What a task that nobody uses adds to a message, by a bare request to the Code host and one back. */
  unused: number;
  /** A tool call, by a bare request and a bare line to the helper and back. */
  call: number;
  /** From the helper's news of the picture to the first frame of the flash, by the next frame of a bare page. */
  flash: number;
  /** Frames a second of the flight of a picture of 8 megapixels, and of an empty page beside it. */
  flight: number;
  possible: number;
  /** Between the displays, in frames of the empty page. */
  apart: number;
}

const ROUNDS = 30;

export async function measureComputerUse(): Promise<ComputerFigures> {
  const folder = await mkdtemp(join(tmpdir(), 'varnok-bench-'));
  await installHelper(folder);
  const desktop = await testDesktop(folder);
  process.env.HELPER_DESKTOP = desktop.file;
  const windows = testWindows(OWN_PROCESS);
  const helper = windowsHelper({ packaged: false, folder, resources: folder }, windows);
  const computer = createComputer({
    system: { windows, helper, indicator: createIndicator({ windows, mark: '' }) },
    publish: () => undefined,
    key: (path) => path,
    approve: async () => 'task',
    remembered: { has: () => false, add: () => undefined },
  });
  try {
    const unused = await measureUnused(computer, folder);
    const call = await measureCall(computer, helper);
    const flash = await measureFlash(windows, helper);
    return { unused, call, flash, ...(await measureFlight(windows)) };
  } finally {
    computer.stop();
    await windows.end();
    await rm(folder, { recursive: true, force: true });
  }
}

/** With the real Code host, which asks the endpoint for its tools. */
async function measureUnused(computer: Computer, directory: string): Promise<number> {
  const host = await startCodeHost();
  const bare = await bareServer('{}');
  const [times, plain]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now();
    const task = { directory, message: `msg_${round}`, automatic: true };
    await computer.start({ ...task, call: (method, ...[params]) => host.call(method, { ...params }) });
    times.push(performance.now() - start);
    computer.stop();
    await computer.settled();
    const between = performance.now();
    await host.call('host.info');
    await (await fetch(bare.address)).text();
    plain.push(performance.now() - between);
  }
  await host.end();
  bare.close();
  return medianRatio(times, plain);
}

/** Answers every request with the same words. */
async function bareServer(words: string): Promise<{ address: string; close: () => void }> {
  const server = createServer((request, response) => {
    request.resume().on('end', () => response.end(words));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return { address: `http://127.0.0.1:${port}`, close: () => void server.close() };
}

async function measureCall(computer: Computer, helper: ReturnType<typeof windowsHelper>): Promise<number> {
  let endpoint = { url: '', token: '' };
  await computer.start({
    directory: '/',
    message: 'msg_1',
    automatic: false,
    call: async (method, ...[params]) => {
      if (method === 'computer.prepare') endpoint = params as typeof endpoint;
      return { session: 'ses_1' };
    },
  });
  const params = { name: 'list_apps', arguments: {}, _meta: { [SESSION_META]: 'ses_1' } };
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params });
  const headers = { authorization: `Bearer ${endpoint.token}` };
  const ask = async (url: string) => await (await fetch(url, { method: 'POST', headers, body })).text();

  let answered = (): void => undefined;
  const bareHelper = startJsonLines({
    command: helper.path,
    args: ['--computer', ...helper.exclude],
    onMessage: () => answered(),
    onEnd: () => undefined,
  });
  const bare = await bareServer(body);
  const [own, others]: [number[], number[]] = [[], []];
  for (let round = 0; round < 2 * ROUNDS; round++) {
    const start = performance.now();
    await ask(endpoint.url);
    const between = performance.now();
    await ask(bare.address);
    await new Promise<void>((resolve) => {
      answered = resolve;
      bareHelper.send({ id: round, action: 'windows' });
    });
    own.push(between - start);
    others.push(performance.now() - between);
  }
  bareHelper.kill();
  bare.close();
  computer.stop();
  await computer.settled();
  return medianRatio(own.slice(ROUNDS), others.slice(ROUNDS));
}

async function measureFlash(windows: TestWindows, helper: ReturnType<typeof windowsHelper>): Promise<number> {
  const flight = createAppshotFlight(windows);
  flight.prepare();
  const [overlay] = await loaded(windows);
  const [times, plain]: [number[], number[]] = [[], []];
  let shot = 0;
  let captured = (): void => undefined;
  const appshots = createAppshots({
    system: { windows, helper },
    preferences: () => defaultPreferences().appshots,
    pressed: () => flight.prepare(),
    shot(area) {
      shot = Date.now();
      void flight.flash(windows.toDip(area));
    },
    captured: () => captured(),
    changed: () => undefined,
    log: () => undefined,
  });
  appshots.apply();
  for (let round = 0; round < 10; round++) {
    const lit = overlay?.page.evaluate<number>(`new Promise((resolve) => {
      const look = () => {
        const light = document.querySelector('.flash');
        if (light && Number(getComputedStyle(light).opacity) > 0) resolve(Date.now());
        else requestAnimationFrame(look);
      };
      look();
    })`);
    const done = new Promise<void>((resolve) => (captured = resolve));
    appshots.capture(CASHBOOK.hwnd);
    await done;
    times.push(((await lit) ?? Number.NaN) - shot);
    const told = Date.now();
    const frame = overlay?.page.evaluate<number>(
      'new Promise((resolve) => requestAnimationFrame(() => resolve(Date.now())))',
    );
    plain.push(((await frame) ?? Number.NaN) - told);
    await new Promise((resolve) => setTimeout(resolve, 500));
  }
  appshots.close();
  flight.close();
  return median(times) / median(plain);
}

async function loaded(windows: TestWindows) {
  let overlays = windows.overlays('Varnok appshot');
  while (overlays.length < windows.screens.length) {
    await new Promise((resolve) => setTimeout(resolve, 50));
    overlays = windows.overlays('Varnok appshot');
  }
  return overlays;
}

/** Notes when each frame was drawn while a picture flies, or for as long as it would. */
const WATCH = (during: string) => `new Promise((resolve) => {
  const times = [];
  const look = () => {
    const flying = ${during};
    if (flying) times.push(Date.now());
    else if (times.length > 0) return resolve(times);
    requestAnimationFrame(look);
  };
  look();
})`;

async function measureFlight(windows: TestWindows): Promise<Pick<ComputerFigures, 'flight' | 'possible' | 'apart'>> {
  const lines = Array.from(
    { length: 80 },
    (_, at) => `<text y="${at * 27}">${'Bookings of March, 12.50 '.repeat(12)}</text>`,
  );
  const page = `<svg width="3840" height="2160" font-size="24"><rect width="100%" height="100%" fill="#fff"/>${lines.join('')}</svg>`;
  const image = (await sharp(Buffer.from(page)).png().toBuffer()).toString('base64');
  const flight = createAppshotFlight(windows);
  flight.prepare();
  const { captured, land } = appshotDestinations({
    windows,
    flight,
    toJpeg,
    window: () => ({ contentBounds: { x: 0, y: 0, width: 1280, height: 800 } }),
    preferences: () => defaultPreferences().appshots,
    openCode: () => undefined,
    send: () => undefined,
  });
  const overlays = await loaded(windows);
  const perSecond = (times: number[]) => (1000 * (times.length - 1)) / ((times.at(-1) ?? 0) - (times[0] ?? 0));
  const watch = (during: string) => Promise.all(overlays.map(({ page }) => page.evaluate<number[]>(WATCH(during))));
  const rates: number[] = [];
  const possible: number[] = [];
  const apart: number[] = [];
  for (let round = 0; round < 5; round++) {
    const idle = await watch(`performance.now() < (window.until${round} ??= performance.now() + 800)`);
    possible.push(Math.min(...idle.map(perSecond)));
    const frames = watch("document.querySelector('.flight')?.style.visibility === 'visible'");
    const { app, title, area } = NOTES;
    captured({ current: false, appshot: { app, title, image, icon: null, text: '', complete: true, ...area } });
    await land(round + 1, { x: 300, y: 600, width: 132, height: 88 });
    const seen = await frames;
    rates.push(Math.min(...seen.map(perSecond)));
    const starts = seen.map(([first = Number.NaN]) => first);
    apart.push(Math.max(...starts) - Math.min(...starts));
  }
  flight.close();
  return { flight: median(rates), possible: median(possible), apart: (median(apart) * median(possible)) / 1000 };
}
