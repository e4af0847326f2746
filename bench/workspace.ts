import type { Page } from 'playwright';
import { processorTime, withBenchPage } from './bench-page';
import { median } from './measure';
import type { WorkspaceBench } from './pages/workspace';
import { computePlainText, measurePlainText } from './plain-text';
import { measurePlainField, measureTyping } from './typing';

const SECONDS = 4;

interface WorkspaceFigures {
  /** From the data of another conversation to its thread on screen, by a thousand lines of plain text. */
  change: number;
  /** Whole renders of the sidebar while ten sessions answer for a while; must be 0. */
  sidebarRenders: number;
  /** What the page computes in a second for ten sessions that answer, by the same. */
  streaming: number;
  /** Work for a key press in the composer meanwhile, by that for one in a plain field. */
  typing: number;
}

async function startWorkspace(page: Page, conversations: number, projects: number) {
  await page.waitForFunction(() => 'startWorkspace' in window);
  return page.evaluateHandle(
    ([c, p]) => (Reflect.get(window, 'startWorkspace') as (...values: number[]) => Promise<WorkspaceBench>)(c, p),
    [conversations, projects] as const,
  );
}

/** A full workspace in a page of its own. */
export async function measureWorkspace(
  conversations = 300,
  projects = 20,
  streaming = 10,
  keys = 120,
): Promise<WorkspaceFigures> {
  return withBenchPage('workspace', async (page) => {
    const [plain, computed] = [await measurePlainText(page), await computePlainText(page)];
    const bench = await startWorkspace(page, conversations, projects);
    // The application already runs when a conversation is changed.
    await bench.evaluate((workspace) => workspace.open(4));
    const times = await bench.evaluate((workspace) => workspace.open(12));
    await bench.evaluate((workspace) => workspace.openFirst());
    const stop = await bench.evaluateHandle((workspace, count) => workspace.stream(count), streaming);
    await page.waitForTimeout(500);
    await bench.evaluate((workspace) => workspace.sidebarRenders());
    const work = await processorTime(page, () => page.waitForTimeout(SECONDS * 1000));
    const sidebarRenders = await bench.evaluate((workspace) => workspace.sidebarRenders());
    await page.getByRole('textbox', { name: 'Message Varnok Code' }).click();
    const typing = (await measureTyping(page, keys)) / (await measurePlainField(page));
    await stop.evaluate((end) => end());

    return {
      change: median(times) / plain.shown,
      sidebarRenders,
      streaming: work / SECONDS / computed,
      typing,
    };
  });
}

/** Expands a canvas over a conversation of 500 turns: its computing, by that for plain text, and turns drawn again. */
export async function measureExpanding(rounds = 7): Promise<{ ratio: number; redrawn: number }> {
  return withBenchPage('workspace', async (page) => {
    await page.setViewportSize({ width: 1440, height: 900 });
    const plain = await computePlainText(page);
    const bench = await startWorkspace(page, 20, 4);
    await bench.evaluate((workspace) => workspace.openCanvas());
    const toggle = () => bench.evaluate((workspace) => workspace.toggleCanvas());
    const times: number[] = [];
    for (let round = 0; round < rounds; round += 1) {
      times.push(await processorTime(page, toggle));
      await toggle();
    }
    return { ratio: median(times) / plain, redrawn: await bench.evaluate((workspace) => workspace.turnsDrawn()) };
  });
}
