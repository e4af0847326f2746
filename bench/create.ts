import type { Page } from 'playwright';
import { withBenchPage } from './bench-page';
import { busyShare } from './busy-share';
import { median, medianRatio, percentile } from './measure';
import type { CreateBench } from './pages/create';
import { measurePlainText } from './plain-text';

interface CreateFigures {
  /** From a session's data until the first of its 60 bubbles are on screen, and all, by a bare page with WebGL. */
  first: number;
  shown: number;
  /** The longest time that the page stands still until all pictures are there, by the same. */
  longest: number;
  /** Changes of the page, and draws of the glass, while ten answers bring nothing new. */
  commits: number;
  glassDraws: number;
  /** Percent of the page's main thread, with nothing moving but the arrow heads. */
  busy: number;
  /** Script in a frame while a bubble with ten threads is dragged, 95 of 100, by work for plain text. */
  drag: number;
  dragCommits: number;
  /** How many times longer a frame of glass takes than one of dots alone. */
  glass: number;
  glassTime: number;
}

const MOVES = 240;
const REST_SECONDS = 4;

declare global {
  interface Window {
    createBench: CreateBench;
  }
}

/** Opens, drags and leaves alone a graph of 60 bubbles and 78 threads. */
export async function measureCreate(): Promise<CreateFigures> {
  return withBenchPage('create', async (page) => {
    // React tells this hook of every change, also in its fast build.
    await page.addInitScript(() => {
      const onCommitFiberRoot = () => window.createBench?.committed();
      const hook = { supportsFiber: true, inject: () => 1, onCommitFiberRoot, onCommitFiberUnmount() {} };
      Object.assign(window, { __REACT_DEVTOOLS_GLOBAL_HOOK__: hook });
    });
    await page.setViewportSize({ width: 1280, height: 800 });
    await page.reload();
    await page.waitForFunction(() => 'createBench' in window);
    const plain = await measurePlainText(page);
    const opened: number[] = [];
    for (let round = 0; round < 5; round += 1) opened.push(await page.evaluate(() => window.createBench.openBare()));
    const bare = median(opened);
    const { first, shown, longest } = await page.evaluate(() => window.createBench.open());
    const busy = await busyShare(page, REST_SECONDS);
    const { commits, glassDraws } = await page.evaluate(() => window.createBench.rest());
    const { times, commits: dragCommits } = await drag(page);
    const { glass, dots } = await page.evaluate(() => window.createBench.measureGlass(25));
    return {
      first: first / bare,
      shown: shown / bare,
      longest: longest / bare,
      commits,
      glassDraws,
      busy,
      drag: percentile(times, 0.95) / plain.work,
      dragCommits,
      glass: medianRatio(glass, dots),
      glassTime: median(glass),
    };
  });
}

async function drag(page: Page) {
  const place = await page.locator('[data-bubble="n25"]').boundingBox();
  if (!place) throw new Error('The bubble is not there');
  const [x, y] = [place.x + place.width / 2, place.y + place.height / 2];
  await page.mouse.move(x, y);
  // It opens under the pointer.
  await page.waitForTimeout(500);
  await page.mouse.down();
  await page.mouse.move(x + 10, y);
  const watched = await page.evaluateHandle(() => window.createBench.watchMoves());
  for (let at = 0; at < MOVES; at += 1) {
    await page.mouse.move(x + 200 * Math.sin(at / 20), y + 120 * Math.sin(at / 13));
  }
  const answer = await watched.evaluate((read) => read());
  await page.mouse.up();
  return answer;
}
