import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright';
import { withBenchPage } from './bench-page';
import { median } from './measure';

/** Events a second: not the rate of the screen, so that they meet every phase of a frame. */
const RATE = 57;
const STEPS = 90;

interface Point {
  x: number;
  y: number;
}

/** How a whiteboard is worked with in a measurement. */
interface Board {
  page: Page;
  /** Shows everything, or a part at full size. */
  show: (what: 'all' | 'part') => Promise<void>;
  /** Selects so many things and answers where one of them can be dragged. */
  pick: (count: number) => Promise<Point>;
  /** A free point from which a marquee gets around everything, and its end. */
  around: () => Promise<[from: Point, to: Point]>;
}

/** Milliseconds from event to picture, the middle one, by gesture. */
export type GestureTimes = Record<GestureName, number>;
export type GestureName =
  | 'pan, all in view'
  | 'pan at 100 %'
  | 'zoom, all in view'
  | 'zoom at 100 %'
  | 'drag of one'
  | 'drag of 200'
  | 'marquee';

type Input = Record<string, unknown> & { type: string };

/** Sends real input events at a steady rate and reads from the browser's own trace how long each took to be seen. */
async function latencyOf(page: Page, type: 'wheel' | 'drag', events: readonly Input[]): Promise<number> {
  const browser = page.context().browser();
  const session = await page.context().newCDPSession(page);
  const send = (event: Input) => session.send('Input.dispatchMouseEvent' as never, event as never) as Promise<unknown>;
  const categories = ['cc', 'viz', 'benchmark', 'input', 'latencyInfo', 'blink.user_timing'];
  await browser?.startTracing(page, { categories });
  const start = performance.now();
  const sent: Promise<unknown>[] = [];
  for (const [at, event] of events.entries()) {
    await wait(Math.max(0, start + (at * 1000) / RATE - performance.now()));
    sent.push(send(event));
  }
  await Promise.all(sent);
  await wait(300);
  const trace = JSON.parse(String(await browser?.stopTracing())) as { traceEvents: TraceEvent[] };
  await session.detach();
  const times = durations(trace.traceEvents, type === 'wheel' ? /WHEEL/ : /DRAGGED|MOVED/);
  // Nothing that moved is no good time.
  return times.length > 0 ? median(times) : Number.POSITIVE_INFINITY;
}

interface TraceEvent {
  name: string;
  ph: string;
  ts: number;
  dur?: number;
  pid: number;
  id?: string;
  id2?: { local?: string };
  args?: { event_latency?: { event_type?: string }; event?: string };
}

/** Left by the peer when it draws, which is some time after the event; we change the page at once. */
const DRAWN = 'drawn';
/** The way of a change from the page to the screen. */
const COMMIT = 'ProxyMain::BeginMainFrame::commit';
const TO_SCREEN = [
  'LayerTreeHostImpl::ActivateSyncTree',
  'ProxyImpl::ScheduledActionDraw',
  'DisplayScheduler::DrawAndSwap',
];

/**
 * From each event that the page has handled to the first picture that can show it. (The browser's own figure
 * counts only events whose frame was asked for while they were handled, which leaves mostly the late ones.)
 */
function durations(trace: readonly TraceEvent[], kind: RegExp): number[] {
  const events = trace.toSorted((a, b) => a.ts - b.ts);
  const running = new Map<string, { start: number; handled?: number }>();
  const all: { start: number; handled?: number }[] = [];
  for (const { name, ph, ts, pid, id, id2, args } of events) {
    const key = `${pid} ${id ?? id2?.local}`;
    if (name === 'EventLatency' && ph === 'b' && kind.test(args?.event_latency?.event_type ?? args?.event ?? '')) {
      const event = { start: ts };
      running.set(key, event);
      all.push(event);
    } else if (name === 'EventLatency' && ph === 'e') running.delete(key);
    else if (name === 'RendererMainProcessing' && ph === 'b') Object.assign(running.get(key) ?? {}, { handled: ts });
  }
  const steps = events.filter(({ name, ph }) => ph !== 'e' && [DRAWN, COMMIT, ...TO_SCREEN].includes(name));
  const next = (wanted: string, time: number) => steps.find(({ name, ts }) => name === wanted && ts >= time);
  const drawsLater = steps.some(({ name }) => name === DRAWN);
  return all.flatMap(({ start, handled }) => {
    const changed = drawsLater && handled !== undefined ? next(DRAWN, handled)?.ts : handled;
    const commit = changed === undefined ? undefined : next(COMMIT, changed);
    let step = commit;
    // The next step may begin while the page is still being told that the last one is over.
    let time = commit ? commit.ts + (commit.dur ?? 0) - 50 : 0;
    for (const name of TO_SCREEN) {
      step &&= next(name, time);
      time = step?.ts ?? time;
    }
    return step ? [(step.ts + (step.dur ?? 0) - start) / 1000] : [];
  });
}

const at = ({ x, y }: Point, type: string, more: object = {}): Input => ({ type, x, y, ...more });

const wheel = (point: Point, step: (index: number) => { deltaX?: number; deltaY?: number; modifiers?: number }) =>
  Array.from({ length: STEPS }, (_, index) => at(point, 'mouseWheel', { deltaX: 0, deltaY: 0, ...step(index) }));

const CTRL = 2;

/** To and fro, so that the same things stay in sight. */
const panning = (point: Point) =>
  wheel(point, (index) => ({ deltaX: index % 30 < 15 ? 12 : -12, deltaY: index % 20 < 10 ? 8 : -8 }));
const zooming = (point: Point) => wheel(point, (index) => ({ deltaY: index % 30 < 15 ? -12 : 12, modifiers: CTRL }));

async function dragging(page: Page, from: Point, path: (share: number) => Point): Promise<number> {
  const held = { button: 'left', buttons: 1 };
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  const moves = Array.from({ length: STEPS }, (_, index) => at(path((index + 1) / STEPS), 'mouseMoved', held));
  const time = await latencyOf(page, 'drag', moves);
  await page.mouse.up();
  await wait(300);
  return time;
}

async function measureBoard({ page, show, pick, around }: Board): Promise<GestureTimes> {
  const middle = { x: 560, y: 400 };
  const circle = (from: Point) => (share: number) => ({
    x: from.x + 60 * Math.sin(share * 12),
    y: from.y + 60 * (1 - Math.cos(share * 12)),
  });
  const wheelTimes = async (what: 'all' | 'part') => {
    await show(what);
    const pan = await latencyOf(page, 'wheel', panning(middle));
    await show(what);
    return { pan, zoom: await latencyOf(page, 'wheel', zooming(middle)) };
  };
  const all = await wheelTimes('all');
  const part = await wheelTimes('part');
  const one = await pick(1);
  const dragOne = await dragging(page, one, circle(one));
  await show('all');
  const many = await pick(200);
  const dragMany = await dragging(page, many, circle(many));
  await show('all');
  const [from, to] = await around();
  const marquee = await dragging(page, from, (share) => ({
    x: from.x + (to.x - from.x) * share,
    y: from.y + (to.y - from.y) * share,
  }));
  return {
    'pan, all in view': all.pan,
    'pan at 100 %': part.pan,
    'zoom, all in view': all.zoom,
    'zoom at 100 %': part.zoom,
    'drag of one': dragOne,
    'drag of 200': dragMany,
    marquee,
  };
}

export interface StageFigures {
  /** Our times by the peer's, measured in turns. */
  ratios: Partial<GestureTimes>;
  own: GestureTimes;
  /** How often React drew anything while the view and the pointer moved. */
  rendered: number;
  /** Elements that an edit of one layer changed, up to the shell's answer. */
  changed: number;
}

/** Both boards with the same 3,000 things, in the same browser. Without the peer there are no ratios. */
export async function measureCanvasStage(turns = 3): Promise<StageFigures> {
  const own: GestureTimes[] = [];
  const peer: GestureTimes[] = [];
  const hasPeer = installPeer();
  let work = { rendered: 0, changed: 0 };
  for (let turn = 0; turn < turns; turn += 1) {
    const { times, ...rest } = await measureStage();
    own.push(times);
    work = rest;
    if (hasPeer) peer.push(await measurePeer());
  }
  const names = Object.keys(own[0] ?? {}) as GestureName[];
  const middle = (all: readonly GestureTimes[], name: GestureName) => median(all.map((times) => times[name]));
  return {
    ...work,
    own: Object.fromEntries(names.map((name) => [name, middle(own, name)])) as GestureTimes,
    ratios: hasPeer ? Object.fromEntries(names.map((name) => [name, middle(own, name) / middle(peer, name)])) : {},
  };
}

const PEER = join(import.meta.dirname, 'peer');

/** The peer has its own packages, which the product never sees. */
function installPeer(): boolean {
  if (existsSync(join(PEER, 'node_modules'))) return true;
  try {
    execFileSync('npm', ['install', '--no-audit', '--no-fund', '--no-package-lock', '--loglevel=error'], { cwd: PEER });
    return true;
  } catch {
    console.error('The peer could not be installed, so the canvas is measured alone.');
    return false;
  }
}

/** What the page of the peer offers; see `peer.html`. */
interface PeerBoard {
  getSceneElements: () => { id: string; x: number; y: number; width: number; height: number }[];
  getAppState: () => { scrollX: number; scrollY: number; zoom: { value: number } };
  updateScene: (scene: object) => void;
  scrollToContent: (target?: unknown, options?: object) => void;
}

async function measurePeer(): Promise<GestureTimes> {
  return withBenchPage(
    'peer',
    async (page) => {
      await page.setViewportSize({ width: 1280, height: 800 });
      await page.waitForFunction(() => 'board' in window);
      await wait(1500);
      return measureBoard(peerBoard(page));
    },
    'peer',
  );
}

function peerBoard(page: Page): Board {
  const board = (work: string, value: number) =>
    page.evaluate(
      ([name, count]) => {
        const api = Reflect.get(window, 'board') as PeerBoard;
        const elements = api.getSceneElements();
        if (name === 'all')
          api.scrollToContent(elements, { fitToViewport: true, viewportZoomFactor: 0.9, animate: false });
        if (name === 'part') api.updateScene({ appState: { zoom: { value: 1 }, scrollX: -100, scrollY: -100 } });
        if (name !== 'pick') api.updateScene({ appState: { selectedElementIds: {} } });
        else if (count > 1) {
          const ids = Array.from({ length: count }, (_, at) => [`l${at}`, true]);
          api.updateScene({ appState: { selectedElementIds: Object.fromEntries(ids) } });
        }
        const { scrollX, scrollY, zoom } = api.getAppState();
        const one = elements.find(({ id }) => id === (count > 1 ? 'l101' : 'f0-37'));
        const [x = 0, y = 0] = one ? [one.x + one.width / 2, one.y + one.height / 2] : [];
        return { x: (x + scrollX) * zoom.value, y: (y + scrollY) * zoom.value };
      },
      [work, value] as const,
    );
  return {
    page,
    async show(what) {
      await board(what, 0);
      await wait(500);
    },
    pick: (count) => board('pick', count),
    around: async () => [
      { x: 20, y: 90 },
      { x: 1260, y: 730 },
    ],
  };
}

/** Our stage with 3,000 things on it. */
async function measureStage(): Promise<{ times: GestureTimes; rendered: number; changed: number }> {
  return withBenchPage('canvas-stage', async (page) => {
    await page.setViewportSize({ width: 1280, height: 800 });
    await page.locator('[data-frame-id="f39"]').first().waitFor();
    await wait(500);
    const board = stageBoard(page);
    const times = await measureBoard(board);
    return { times, rendered: await countRendered(board), changed: await countChanged(board) };
  });
}

/** How often React draws while one pans, zooms and drags. */
async function countRendered({ page, show, pick }: Board): Promise<number> {
  await show('part');
  const { x, y } = await pick(1);
  const drawn = () => page.evaluate(() => Number(Reflect.get(window, 'drawnByReact')));
  await page.mouse.click(x, y);
  await page.mouse.down();
  const before = await drawn();
  await page.mouse.move(x + 40, y + 20, { steps: 20 });
  for (let step = 0; step < 10; step += 1) await page.mouse.wheel(8, 8);
  await page.keyboard.down('Control');
  for (let step = 0; step < 10; step += 1) await page.mouse.wheel(0, 8);
  await page.keyboard.up('Control');
  await wait(300);
  const after = await drawn();
  await page.mouse.up();
  return after - before;
}

/** How many drawn things change when one layer is moved by a key, and the shell has answered. */
async function countChanged({ page, show, pick }: Board): Promise<number> {
  await show('part');
  const { x, y } = await pick(1);
  await page.mouse.click(x, y);
  await page.evaluate(() => {
    const changed = new Set<Node>();
    const observer = new MutationObserver((records) => records.forEach(({ target }) => changed.add(target)));
    const all = { subtree: true, childList: true, attributes: true, characterData: true };
    for (const { shadowRoot } of document.querySelectorAll('.cv-artboard-shadow-host')) {
      if (shadowRoot) observer.observe(shadowRoot, all);
    }
    Object.assign(window, { changed });
  });
  await page.keyboard.press('ArrowRight');
  await wait(500);
  return page.evaluate(() => (Reflect.get(window, 'changed') as Set<Node>).size);
}

function stageBoard(page: Page): Board {
  const centre = (selector: string) =>
    page.evaluate((wanted) => {
      for (const host of document.querySelectorAll('.cv-artboard-shadow-host')) {
        const rect = host.shadowRoot?.querySelector(wanted)?.getBoundingClientRect();
        if (rect) return { x: rect.x + rect.width / 2, y: rect.y + rect.height / 2 };
      }
      return { x: 0, y: 0 };
    }, selector);
  /** The middle of some layer that can be taken hold of. */
  const inSight = () =>
    page.evaluate(() => {
      for (const host of document.querySelectorAll('.cv-artboard-shadow-host')) {
        for (const layer of host.shadowRoot?.querySelectorAll('[data-layer-kind="shape"]') ?? []) {
          const { x, y, width, height } = layer.getBoundingClientRect();
          if (x > 300 && x < 600 && y > 200 && y < 500) return { x: x + width / 2, y: y + height / 2 };
        }
      }
      return { x: 0, y: 0 };
    });
  return {
    page,
    async show(what) {
      await page.keyboard.press('Escape');
      await page.keyboard.press('Escape');
      await page.keyboard.press('Shift+Digit1');
      if (what === 'part') {
        await page.mouse.move(300, 200);
        await page.keyboard.down('Control');
        for (let step = 0; step < 8; step += 1) await page.mouse.wheel(0, -100);
        await page.keyboard.up('Control');
        await page.keyboard.press('Control+0');
      }
      await wait(500);
    },
    async pick(count) {
      if (count === 1) return inSight();
      await page.evaluate(
        (ids) => (Reflect.get(window, 'show') as (wantedIds: string[]) => void)(ids),
        Array.from({ length: count }, (_, index) => `l${index}`),
      );
      await page.keyboard.press('Shift+Digit1');
      await wait(500);
      return centre('[data-layer-id="l101"]');
    },
    async around() {
      const box = await page.locator('.cv-stage').boundingBox();
      const { x = 0, y = 0, width = 0, height = 0 } = box ?? {};
      return [
        { x: x + 4, y: y + 4 },
        { x: x + width - 4, y: y + height - 4 },
      ];
    },
  };
}
