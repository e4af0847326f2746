import { withBenchPage } from './bench-page';
import { busyShare } from './busy-share';

const SECONDS = 3;

/** Percent of the page's main thread that goes to the moving shape of a working agent. */
export async function measureWorkingShape(): Promise<number> {
  return withBenchPage('working-shape', async (page) => {
    const show = (isWorking: boolean) =>
      page.evaluate((on) => (Reflect.get(window, 'show') as (on: boolean) => void)(on), isWorking);
    const atRest = await busyShare(page, SECONDS);
    await show(true);
    // Its worker has to load.
    await page.waitForTimeout(1000);
    const working = await busyShare(page, SECONDS);
    return Math.max(0, working - atRest);
  });
}
