import type { Page } from 'playwright';

/** Percent of the page's main thread that is busy in the coming seconds. */
export async function busyShare(page: Page, seconds: number): Promise<number> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Performance.enable');
  const taskSeconds = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0;
  };
  const from = await taskSeconds();
  await page.waitForTimeout(seconds * 1000);
  const busy = (await taskSeconds()) - from;
  await devtools.detach();
  return (100 * busy) / seconds;
}
