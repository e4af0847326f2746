import { processorTime, withBenchPage } from './bench-page';
import { median, medianRatio, percentile } from './measure';
import type { CanvasPanelsBench } from './pages/canvas-panels';
import { computePlainText, measurePlainText } from './plain-text';

interface CanvasPanelsFigures {
  /** Opening a canvas of 3,000 layers with layers and style beside it, by opening it without. */
  open: number;
  /** Computing until boxes and style show that all of them are selected, by that for plain text. */
  select: number;
  /** A move of the pointer beside the layers, by one without them. */
  move: number;
  /**
   * Work of the page for a piece of an agent's write, beyond what a frame takes anyway, 95 of 100, by
   * that for plain text; then the milliseconds for the first and last pieces.
   */
  piece: number;
  firstPieces: number;
  lastPieces: number;
}

/** What stands beside the designs, and what agents draw into them. */
export async function measureCanvasPanels(rounds = 9, moves = 200): Promise<CanvasPanelsFigures> {
  return withBenchPage('canvas-panels', async (page) => {
    await page.setViewportSize({ width: 1280, height: 800 });
    await page.waitForFunction(() => 'bench' in window);
    const [plain, computed] = [await measurePlainText(page), await computePlainText(page)];
    const bench = await page.evaluateHandle(() => Reflect.get(window, 'bench') as CanvasPanelsBench);
    const open = async (hasDock: boolean) => {
      await bench.evaluate((canvas) => canvas.close());
      return processorTime(page, () => bench.evaluate((canvas, dock) => canvas.open(dock), hasDock));
    };
    const withDock: number[] = [];
    const without: number[] = [];
    const select: number[] = [];
    await open(true);
    for (let round = 0; round < rounds; round += 1) {
      withDock.push(await open(true));
      await bench.evaluate((canvas) => canvas.prepareSelection());
      select.push(await processorTime(page, () => bench.evaluate((canvas) => canvas.selectAll())));
      without.push(await open(false));
    }
    const alone = await bench.evaluate((canvas, count) => canvas.movePointer(count), moves);
    await open(true);
    const beside = await bench.evaluate((canvas, count) => canvas.movePointer(count), moves);
    const { pieces, idle } = await bench.evaluate((canvas) => canvas.streamWrite(60_000, 2000));
    return {
      open: medianRatio(withDock, without),
      select: median(select) / computed,
      move: median(beside) / median(alone),
      piece: Math.max(0, percentile(pieces, 0.95) - percentile(idle, 0.95)) / plain.work,
      firstPieces: median(pieces.slice(50, 250)),
      lastPieces: median(pieces.slice(-200)),
    };
  });
}
