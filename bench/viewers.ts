import { open, rm, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { type CodeWorkspace, openCodeWorkspace } from '../tests/support/code-workspace';
import { startService } from '../tests/support/service';
import { makePdf } from '../ui/shell/testing/make-pdf';
import { withBenchPage } from './bench-page';
import { median, medianRatio } from './measure';
import { measureTyping } from './typing';

const ROUNDS = 5;

/** All in the application, whose side panel opens the files. */
export interface FileFigures {
  /** First page of a PDF of 1,000 pages, by that of a single page. */
  firstPage: number;
  /** Milliseconds for the latter. */
  singlePage: number;
  /** A key press in a log of 20 MB, by one in an empty file. */
  longText: number;
  /** Until the 20,000 files of an archive of 500 MB are listed, by that of an archive with one. */
  archive: number;
  /** Megabytes that its list takes in the page. */
  archiveMemory: number;
}

export async function measureFiles(): Promise<FileFigures> {
  const service = await startService();
  const workspace = await openCodeWorkspace(service, []);
  try {
    const { page, folder } = workspace;
    const put = (name: string, content: string | Uint8Array) => writeFile(join(folder, name), content);
    await put('one.pdf', makePdf([{ lines: ['Only page'] }]));
    await put('many.pdf', makePdf(Array.from({ length: 1000 }, (_, at) => ({ lines: [`Page ${at + 1}`] }))));
    const [one, many]: [number[], number[]] = [[], []];
    const firstPage = page.getByRole('img', { name: 'Page 1' });
    // The first one also loads the renderer.
    await timeToShow(workspace, 'one.pdf', firstPage);
    for (let round = 0; round < ROUNDS; round += 1) {
      one.push(await timeToShow(workspace, 'one.pdf', firstPage));
      many.push(await timeToShow(workspace, 'many.pdf', firstPage));
    }

    await put('empty.txt', '');
    const line = '2027-01-01T10:00:00Z order 4711 has been sent to the kitchen, table 12, 3 dishes\n';
    await put('log.txt', line.repeat(Math.floor((20 * 1024 ** 2) / line.length)));
    const typing = async (name: string) => {
      await show(page, join(folder, name));
      await page.getByRole('textbox', { name }).waitFor();
      const time = await measureTyping(page, 60);
      await closeTab(page, name);
      return time;
    };
    const inEmpty = await typing('empty.txt');
    const inLog = await typing('log.txt');

    await writeLargeArchive(join(folder, 'photos.zip'), 20_000);
    await writeLargeArchive(join(folder, 'photo.zip'), 1);
    await timeToShow(workspace, 'photos.zip', page.getByText('20000 files'));
    const before = await heapOf(page);
    const [archive, single]: [number[], number[]] = [[], []];
    for (let round = 0; round < ROUNDS; round += 1) {
      single.push(await timeToShow(workspace, 'photo.zip', page.getByText(/^1 files? /)));
      archive.push(await timeToShow(workspace, 'photos.zip', page.getByText('20000 files')));
    }
    await show(page, join(folder, 'photos.zip'));
    await page.getByText('20000 files').waitFor();
    const archiveMemory = (await heapOf(page)) - before;
    return {
      firstPage: medianRatio(many, one),
      singlePage: median(one),
      longText: inLog / inEmpty,
      archive: medianRatio(archive, single),
      archiveMemory,
    };
  } finally {
    await workspace.close();
    await service.close();
  }
}

const show = (page: Page, path: string) =>
  page.evaluate((file) => window.dispatchEvent(new CustomEvent('varnok:open-file', { detail: file })), path);
const closeTab = (page: Page, name: string) => page.getByRole('button', { name: `Close ${name}` }).click();

/** Milliseconds from asking for a file until its tab shows something; the tab is closed again. */
async function timeToShow({ page, folder }: CodeWorkspace, name: string, shown: ReturnType<Page['locator']>) {
  // Measured in the page: each question of the test's own would add to it.
  const watched = page.evaluate(
    async (path) => {
      const start = performance.now();
      window.dispatchEvent(new CustomEvent('varnok:open-file', { detail: path }));
      const isThere = () => document.querySelector('.side-panel canvas[role="img"], .side-panel .archive-size');
      while (!isThere()) await new Promise((resolve) => requestAnimationFrame(resolve));
      return performance.now() - start;
    },
    join(folder, name),
  );
  const time = await watched;
  await shown.first().waitFor();
  await closeTab(page, name);
  return time;
}

/** Megabytes of the page's objects that are still in use. */
async function heapOf(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  await session.detach();
  return usedSize / 1024 ** 2;
}

/** An archive of 500 MB that takes no room on disk: nobody reads its files. */
async function writeLargeArchive(path: string, count: number): Promise<void> {
  const size = 500 * 1024 ** 2 - 4 * 1024 ** 2;
  const names = Array.from({ length: count }, (_, at) => `photos/${at % 50}/picture-${at}.jpg`);
  const directory = Buffer.concat(
    names.map((name, at) => {
      const entry = Buffer.alloc(46 + name.length);
      entry.writeUInt32LE(0x02014b50, 0);
      entry.writeUInt32LE(24_000, 20);
      entry.writeUInt32LE(24_000, 24);
      entry.writeUInt16LE(name.length, 28);
      entry.writeUInt32LE(at * 24_000, 42);
      entry.write(name, 46);
      return entry;
    }),
  );
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50, 0);
  end.writeUInt16LE(count, 8);
  end.writeUInt16LE(count, 10);
  end.writeUInt32LE(directory.length, 12);
  end.writeUInt32LE(size, 16);
  await rm(path, { force: true });
  await writeFile(path, '');
  await truncate(path, size);
  const file = await open(path, 'r+');
  await file.write(Buffer.concat([directory, end]), 0, directory.length + end.length, size);
  await file.close();
}

export interface SheetFigures {
  /** The longest time that the page stands still until rows can be shown, of all. */
  standstill: number;
  /** Until rows can be shown, by what the reader alone needs. */
  ratio: number;
}

/** A workbook of 200,000 rows, or 50 MB of text, opens in a page that does nothing else. */
export function measureSheets(kind: 'xlsx' | 'csv'): Promise<SheetFigures> {
  return withBenchPage('viewers', (page) => page.evaluate((name) => window.measureSheet(name), kind));
}
