import type { Page } from 'playwright';
import { withBenchPage } from './bench-page';

const SECONDS = 3;

/** Percent of the page's main thread that goes to the moving shape of a working agent. */
export async function measureWorkingShape(): Promise<number> {
  return withBenchPage('working-shape', async (page) => {
    const show = (isWorking: boolean) =>
      page.evaluate((on) => (Reflect.get(window, 'show') as (on: boolean) => void)(on), isWorking);
    const atRest = await busyShare(page);
    await show(true);
    // Its worker has to load.
    await page.waitForTimeout(1000);
    const working = await busyShare(page);
    return Math.max(0, working - atRest);
  });
}

async function busyShare(page: Page): Promise<number> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Performance.enable');
  const taskSeconds = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0;
  };
  const from = await taskSeconds();
  await page.waitForTimeout(SECONDS * 1000);
  const busy = (await taskSeconds()) - from;
  await devtools.detach();
  return (100 * busy) / SECONDS;
}
