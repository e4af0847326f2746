import type { Page } from 'playwright';
import { processorTime } from './bench-page';
import { median } from './measure';

const ROUNDS = 9;

/**
 * A thousand lines of plain text on this page: what the browser can do on this machine at this moment,
 * with nothing of ours in it. Milliseconds of its work, and until they are on screen, frames included.
 */
export async function measurePlainText(page: Page): Promise<{ work: number; shown: number }> {
  const times: Awaited<ReturnType<typeof drawPlainText>>[] = [];
  for (let round = 0; round < ROUNDS; round += 1) times.push(await page.evaluate(drawPlainText));
  return { work: median(times.map(({ work }) => work)), shown: median(times.map(({ shown }) => shown)) };
}

/** Milliseconds that the page's main thread computes for the same, however busy the machine is. */
export async function computePlainText(page: Page): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    times.push(await processorTime(page, () => page.evaluate(drawPlainText)));
  }
  return median(times);
}

/** Runs in the page. */
async function drawPlainText(): Promise<{ work: number; shown: number }> {
  const soon = () =>
    new Promise<void>((resolve) => {
      const channel = new MessageChannel();
      channel.port1.onmessage = () => resolve();
      channel.port2.postMessage(null);
    });
  const sheet = document.createElement('div');
  sheet.style.cssText = 'position: fixed; inset: 0; z-index: 9999; overflow: auto; background: #fff; color: #000';
  const from = performance.now();
  for (let line = 0; line < 1000; line += 1) {
    const text = `${line}: everyone who sits down gets a number, and the kitchen sees it at once.`;
    sheet.appendChild(document.createElement('p')).textContent = text;
  }
  document.body.append(sheet);
  await soon();
  const spent = performance.now() - from;
  const frame = await new Promise<number>((resolve) => requestAnimationFrame(() => resolve(performance.now())));
  await soon();
  const painted = performance.now();
  sheet.remove();
  return { work: spent + painted - frame, shown: painted - from };
}
