import { withBenchPage } from './bench-page';
import { median, percentile } from './measure';
import type { ChatThreadBench } from './pages/chat-thread';
import { computePlainText } from './plain-text';

interface ChatThreadFigures {
  /** Characters of the conversation. */
  size: number;
  /** Work of the page from its data to the picture, in milliseconds. */
  open: number;
  /** The same for one event of a growing answer: the frame that shows it, and the one after it. */
  median: number;
  p95: number;
  /** Settled answers that were drawn again meanwhile. */
  redrawn: number;
  /** A thousand lines of plain text in the same page, in milliseconds. */
  plain: number;
}

/**
 * Opens a long chat in a page of its own and lets an answer stream in. Counts what the page's
 * main thread worked, so that other programs on the machine don't matter.
 */
export async function measureChatThread(messages = 300, events = 200): Promise<ChatThreadFigures> {
  return withBenchPage('chat-thread', async (page) => {
    const plain = await computePlainText(page);
    const devTools = await page.context().newCDPSession(page);
    await devTools.send('Performance.enable', { timeDomain: 'threadTicks' });
    const worked = async () => {
      const { metrics } = await devTools.send('Performance.getMetrics');
      return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN);
    };
    const bench = await page.evaluateHandle(() => (Reflect.get(window, 'start') as () => Promise<ChatThreadBench>)());
    const timeNext = async () => {
      const before = await worked();
      await bench.evaluate((thread) => thread.next());
      return (await worked()) - before;
    };

    const size = await bench.evaluate((thread, count) => thread.prepare(count, 0), messages);
    const open = await timeNext();
    const isReadable = await bench.evaluate((thread) => thread.isReadable());
    await page.waitForTimeout(2000);
    await bench.evaluate((thread, [count, all]) => thread.prepare(count, all), [messages, events] as const);
    const times: number[] = [];
    for (let event = 0; event < events; event += 1) times.push(await timeNext());
    const redrawn = await bench.evaluate((thread) => thread.redrawn());
    return {
      size,
      open: isReadable ? open : Number.POSITIVE_INFINITY,
      median: median(times),
      p95: percentile(times, 0.95),
      redrawn,
      plain,
    };
  });
}
