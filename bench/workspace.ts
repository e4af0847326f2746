import type { Page } from 'playwright';
import { processorTime, withBenchPage } from './bench-page';
import { median } from './measure';
import type { WorkspaceBench } from './pages/workspace';
import { measureTyping } from './typing';

interface WorkspaceFigures {
  /** From the data of another conversation to its thread on screen, in milliseconds. */
  change: number;
  /** Whole renders of the sidebar while ten sessions answer for a while; must be 0. */
  sidebarRenders: number;
  /** Milliseconds of work for a key press in the composer, first in peace, then while ten sessions answer. */
  typing: number;
  typingWhileStreaming: number;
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
    const bench = await startWorkspace(page, conversations, projects);
    // The application already runs when a conversation is changed.
    await bench.evaluate((workspace) => workspace.open(4));
    const times = await bench.evaluate((workspace) => workspace.open(12));
    await bench.evaluate((workspace) => workspace.openFirst());
    const composer = page.getByRole('textbox', { name: 'Message Varnok Code' });
    await composer.click();
    const typing = await measureTyping(page, keys);

    const stop = await bench.evaluateHandle((workspace, count) => workspace.stream(count), streaming);
    await page.waitForTimeout(500);
    await bench.evaluate((workspace) => workspace.sidebarRenders());
    await composer.click();
    const typingWhileStreaming = await measureTyping(page, keys);
    const sidebarRenders = await bench.evaluate((workspace) => workspace.sidebarRenders());
    await stop.evaluate((end) => end());

    return {
      change: median(times),
      sidebarRenders,
      typing,
      typingWhileStreaming,
    };
  });
}

/** Expands a canvas over a conversation of 500 turns: milliseconds of computing, and turns drawn again for it. */
export async function measureExpanding(rounds = 7): Promise<{ time: number; redrawn: number }> {
  return withBenchPage('workspace', async (page) => {
    await page.setViewportSize({ width: 1440, height: 900 });
    const bench = await startWorkspace(page, 20, 4);
    await bench.evaluate((workspace) => workspace.openCanvas());
    const toggle = () => bench.evaluate((workspace) => workspace.toggleCanvas());
    const times: number[] = [];
    for (let round = 0; round < rounds; round += 1) {
      times.push(await processorTime(page, toggle));
      await toggle();
    }
    return { time: median(times), redrawn: await bench.evaluate((workspace) => workspace.turnsDrawn()) };
  });
}
