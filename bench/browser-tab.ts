import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { WebView } from '@varnok/desktop/host/application-host';
import { openTestWindow } from '@varnok/desktop/host/test-window';
import { headlessBrowser } from '@varnok/desktop/host/views/headless-browser';
import { viewScreen } from '@varnok/desktop/host/views/view-screen';
import { chromiumPath } from '../scripts/chromium.js';
import { freePort } from '../tests/support/application';
import { type BareDriver, driveBare } from './bare-driver';
import { median } from './measure';
import { processorSeconds } from './processor-time';

const SIZE = { width: 700, height: 900 };
const FACTORS = [1, 1.25, 2];
const PRESSES = 30;
const WATCHED_MS = 3000;
const TYPED_KEYS = 60;
const LIMIT_MS = 5 * 60_000;

const TEXT = '<p>Everyone who sits down gets a number, and the kitchen sees it at once.</p>'.repeat(40);
/** A film of a page's own making: the browser plays it as it would any other. */
const FILM = `<video id="film" width="700" muted loop></video><script>
  const canvas = Object.assign(document.createElement('canvas'), { width: 1280, height: 720 });
  const paint = canvas.getContext('2d');
  let count = 0;
  // As full of detail as what a camera sees.
  const scene = new OffscreenCanvas(2000, 720);
  const ink = scene.getContext('2d');
  for (let at = 0; at < 4000; at++) {
    ink.fillStyle = 'hsl(' + at * 7 % 360 + ' 50% ' + (20 + at % 60) + '%)';
    ink.fillRect(Math.random() * 2000, Math.random() * 720, 10 + at % 50, 10 + at % 40);
  }
  const drawing = setInterval(() => paint.drawImage(scene, -(count += 6) % 700, 0), 33);
  const recorder = new MediaRecorder(canvas.captureStream(30), { mimeType: 'video/webm;codecs=vp8' });
  const pieces = [];
  recorder.ondataavailable = ({ data }) => data.size > 0 && pieces.push(data);
  recorder.onstop = async () => {
    clearInterval(drawing);
    film.src = URL.createObjectURL(new Blob(pieces));
    await film.play();
    document.title = 'Playing';
  };
  recorder.start(200);
  // A busy machine takes its time.
  setTimeout(function end() { pieces.length < 10 ? setTimeout(end, 200) : recorder.stop(); }, 2000);
</script>`;
const PAGES: Readonly<Record<string, string>> = {
  '/text': `${TEXT}<script>let on = false; onmousedown = () => { document.body.style.background = (on = !on) ? '#abc' : ''; }</script>`,
  '/moving': `${TEXT}<script>let at = 0; (function move() { document.body.style.background = 'rgb(' + (at += 37) % 256 + ' 200 200)'; requestAnimationFrame(move); })()</script>`,
  '/film': FILM,
};

/** Serves the pages that are measured. */
async function startSite(): Promise<{ url: string; close(): void }> {
  const server = createServer((request, answer) => {
    const page = `<!doctype html><style>body { margin: 0; background: #fff; font: 16px/1.5 sans-serif }</style>${PAGES[request.url ?? ''] ?? ''}`;
    answer.setHeader('content-type', 'text/html').end(page);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return { url: `http://127.0.0.1:${port}`, close: () => void server.close() };
}

export interface BrowserTabFigures {
  /** From a press to the changed picture, by a bare screencast. */
  press: number;
  /** The same in milliseconds. */
  pressMs: number;
  /** Pictures of a page that always moves, by those of a bare screencast. */
  rate: number;
  /** Pixels that differ from a screenshot, at every factor. */
  differing: number;
  /** Processor time of all processes while a film is seen, by that for a bare screencast of it. */
  film: number;
  /** A key press beside the tab while it plays, by one beside a page at rest. */
  typing: number;
}

/** Browser tabs as they are seen in the window, beside what their browser can do by itself. */
export async function measureBrowserTab(): Promise<BrowserTabFigures> {
  // A browser that hangs must not keep the other measurements from their turn.
  const late = wait(LIMIT_MS, undefined, { ref: false }).then(() => Promise.reject(new Error('It took too long')));
  return await Promise.race([measure(), late]);
}

async function measure(): Promise<BrowserTabFigures> {
  const site = await startSite();
  const bare = await openBare();

  const tab = await openTab();

  try {
    const own: number[] = [];
    const others: number[] = [];
    const rates: number[] = [];
    for (let round = 0; round < 3; round++) {
      await Promise.all([bare.load(`${site.url}/text`), tab.load(`${site.url}/text`)]);
      for (let press = 0; press < PRESSES / 3; press++) {
        others.push(await bare.press());
        own.push(await tab.press());
      }
      await bare.load(`${site.url}/moving`);
      const possible = await bare.pictures();
      await bare.load(site.url);
      await tab.load(`${site.url}/moving`);
      rates.push((await tab.pictures()) / possible);
    }
    await tab.load(`${site.url}/text`);
    let differing = 0;
    for (const factor of FACTORS) differing += await tab.compare(factor);
    const typingAtRest = await tab.typing();
    await tab.load(`${site.url}/film`, 'Playing');
    const typing = await tab.typing();
    await bare.load(`${site.url}/film`);
    await bare.untilPlaying();
    const film: number[] = [];
    for (let round = 0; round < 3; round++) {
      // It plays in both all the time, and is seen in one of them.
      const seen: number[] = [];
      for (const inTab of [true, false]) {
        tab.show(inTab);
        await bare.show(!inTab);
        seen.push(await processorTime());
      }
      film.push((seen[0] ?? 0) / (seen[1] ?? 0));
    }
    return {
      press: median(own) / median(others),
      pressMs: median(own),
      rate: median(rates),
      differing,
      film: median(film),
      typing: typing / typingAtRest,
    };
  } finally {
    await Promise.all([bare.end(), tab.end()]);
    site.close();
  }
}

async function processorTime(): Promise<number> {
  await wait(1000);
  const before = processorSeconds();
  await wait(WATCHED_MS);
  return processorSeconds() - before;
}

/** Fails where the browser has ended before it could answer. */
const unheard = (sent: Promise<unknown>) => void sent.catch(() => undefined);

/** The same browser, with nothing between its pipe and the measurement. */
async function openBare() {
  const profile = await mkdtemp(join(tmpdir(), 'varnok-bench-'));
  const browser = headlessBrowser({ program: chromiumPath(), profile });
  const use = await browser.use();
  const opened = await use.openPage();
  const { session } = opened;
  const screen = await viewScreen(use.devTools, { width: 1920, height: 1080, factor: 1 });
  await screen.place(opened, SIZE);
  await session.send('Page.enable');
  let pictures = 0;
  let arrived = (): void => undefined;
  session.on('Page.screencastFrame', ({ sessionId }) => {
    pictures += 1;
    arrived();
    unheard(session.send('Page.screencastFrameAck', { sessionId }));
  });
  return {
    async load(url: string): Promise<void> {
      await session.send('Page.navigate', { url });
      await wait(800);
      await session.send('Page.stopScreencast');
      // Answered only with its first picture.
      unheard(session.send('Page.startScreencast', { format: 'png' }));
      await wait(200);
    },
    async untilPlaying(): Promise<void> {
      const expression = `new Promise((resolve) => (function look() {
        document.title === 'Playing' ? resolve() : setTimeout(look, 200);
      })())`;
      await session.send('Runtime.evaluate', { expression, awaitPromise: true });
    },
    async show(on: boolean): Promise<void> {
      await session.send('Page.stopScreencast');
      // As tabs show what moves.
      if (on) unheard(session.send('Page.startScreencast', { format: 'jpeg', quality: 85 }));
    },
    async press(): Promise<number> {
      await wait(100);
      const changed = new Promise<void>((resolve) => (arrived = resolve));
      const start = performance.now();
      const at = { x: 300, y: 300, button: 'left', clickCount: 1 } as const;
      await session.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...at });
      await Promise.race([changed, wait(3000)]);
      const time = performance.now() - start;
      await session.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...at });
      return time;
    },
    async pictures(): Promise<number> {
      const before = pictures;
      await wait(WATCHED_MS);
      return pictures - before;
    },
    async end(): Promise<void> {
      await browser.end();
      await rm(profile, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

const INTERFACE = `<!doctype html><style>body { margin: 0 }</style>
  <div data-view="tab" style="position: absolute; left: 100px; top: 20px; width: ${SIZE.width}px; height: ${SIZE.height}px"></div>
  <textarea id="field" aria-label="Beside it"></textarea>`;

/** A tab in a window, as the interface shows it. */
async function openTab() {
  const devToolsPort = await freePort();
  const serve = () => new Response(INTERFACE, { headers: { 'content-type': 'text/html' } });
  const opened = await openTestWindow({ devToolsPort, serve });
  const driver = await driveBare(devToolsPort);
  await setFactor(driver, 1);
  const view = await opened.main.addView('persist:bench', 'tab');
  const place = { x: 100, y: 20, ...SIZE };
  view.place(place);
  await driver.evaluate(`(${lookAtTab.toString()})()`);
  const mouse = (type: string, more: object = {}) =>
    driver.send('Input.dispatchMouseEvent', { type, x: 400, y: 320, ...more });
  return {
    async load(url: string, title?: string): Promise<void> {
      await view.load(url);
      await wait(800);
      for (let tries = 0; title !== undefined && view.title !== title; tries++) {
        if (tries > 40) throw new Error(`The page never became “${title}”`);
        await wait(800);
      }
    },
    async press(): Promise<number> {
      await wait(100);
      const time = driver.evaluate<number>('untilChanged()');
      const left = { button: 'left', clickCount: 1 };
      await mouse('mouseMoved', { buttons: 0 });
      await mouse('mousePressed', { ...left, buttons: 1 });
      const taken = await time;
      await mouse('mouseReleased', { ...left, buttons: 0 });
      return taken;
    },
    pictures: () => driver.evaluate<number>(`changesIn(${WATCHED_MS})`),
    compare: (factor: number) => compareWithScreenshot(driver, view, factor),
    /** Work for one key press in a field of the interface, in milliseconds. */
    async typing(): Promise<number> {
      await driver.evaluate('document.querySelector("#field").focus()');
      for (let key = 0; key < TYPED_KEYS; key++) {
        await driver.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'e', text: 'e' });
        await driver.send('Input.dispatchKeyEvent', { type: 'keyUp', key: 'e' });
        await wait(30);
      }
      return median(await driver.evaluate<number[]>('typed.splice(0)'));
    },
    show: (on: boolean) => view.place(on ? place : null),
    async end(): Promise<void> {
      driver.close();
      await opened.end();
    },
  };
}

/** Runs in the interface: sees of the tab what a user sees. */
function lookAtTab(): void {
  const eye = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
  const colour = () => {
    const shown = document.querySelector('[data-view]')?.shadowRoot?.querySelector('canvas');
    // Beside the text and the scroll bar.
    if (shown) eye?.drawImage(shown, shown.width - 40, 400, 1, 1, 0, 0, 1, 1);
    return eye?.getImageData(0, 0, 1, 1).data.join();
  };
  const untilChanged = () =>
    new Promise<number>((resolve) => {
      window.addEventListener(
        'mousedown',
        () => {
          const start = performance.now();
          const before = colour();
          const look = new MessageChannel();
          look.port1.onmessage = () => {
            // A press that got lost counts as slow, and holds nothing up.
            if (colour() === before && performance.now() - start < 3000)
              setTimeout(() => look.port2.postMessage(null), 5);
            else resolve(performance.now() - start);
          };
          look.port2.postMessage(null);
        },
        { capture: true, once: true },
      );
    });
  const changesIn = (time: number) =>
    new Promise<number>((resolve) => {
      const end = performance.now() + time;
      let [last, changes] = [colour(), 0];
      const look = () => {
        const now = colour();
        if (now !== last) changes += 1;
        last = now;
        if (performance.now() < end) requestAnimationFrame(look);
        else resolve(changes);
      };
      look();
    });
  const typed: number[] = [];
  window.addEventListener('keydown', () => {
    const pressed = performance.now();
    requestAnimationFrame(() => {
      const painted = new MessageChannel();
      painted.port1.onmessage = () => typed.push(performance.now() - pressed);
      painted.port2.postMessage(null);
    });
  });
  Object.assign(window, { untilChanged, changesIn, typed });
}

/** As if the window lay on a screen with this factor. */
async function setFactor(driver: BareDriver, deviceScaleFactor: number): Promise<void> {
  const size = { width: 1000, height: 950, screenWidth: 1920, screenHeight: 1080 };
  await driver.send('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor, mobile: false });
}

/** How many pixels of the tab aren't those of its page. */
async function compareWithScreenshot(driver: BareDriver, view: WebView, factor: number): Promise<number> {
  await setFactor(driver, factor);
  await wait(2000);
  const session = await view.devTools();
  const { data } = (await session.send('Page.captureScreenshot', { format: 'png' })) as { data: string };
  return await driver.evaluate<number>(`(${differingPixels.toString()})(${JSON.stringify(data)})`);
}

/** Runs in the interface. */
async function differingPixels(base64: string): Promise<number> {
  const shown = document.querySelector('[data-view]')?.shadowRoot?.querySelector('canvas');
  if (!shown) throw new Error('The tab shows nothing');
  const bytes = Uint8Array.from(atob(base64), (sign) => sign.charCodeAt(0));
  const wanted = await createImageBitmap(new Blob([bytes], { type: 'image/png' }));
  const { width, height } = wanted;
  if (shown.width !== width || shown.height !== height) return width * height;
  const pixels = [shown, wanted].map((image) => {
    const context = new OffscreenCanvas(width, height).getContext('2d');
    context?.drawImage(image, 0, 0);
    return new Uint32Array(context?.getImageData(0, 0, width, height).data.buffer ?? new ArrayBuffer(0));
  });
  return pixels[0]?.reduce((count, pixel, at) => count + Number(pixel !== pixels[1]?.[at]), 0) ?? width * height;
}
