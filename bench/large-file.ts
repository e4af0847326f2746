/*
 * Has the page of a running application fetch a sparse temporary file part by part, samples memory
 * after each part, and returns the highest sample less the level before the first fetch.
 */
import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { memoryOf, startApplication } from '../tests/support/application';

/**
 * 1 GiB is exactly 16 of these parts, so the last range is as long as the others and one length
 * check fits them all.
 */
const PART_BYTES = 64 * 1024 ** 2;

/** Megabytes that the shell's process grows by, at most, while the page reads a file of 1 GB in ranges. */
export async function measureLargeFile(): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), 'varnok-bench-'));
  const file = join(folder, 'film.mp4');
  await writeFile(file, '');
  // Extends the empty file to 1 GiB without writing its content; the added bytes read as zeros.
  await truncate(file, 1024 ** 3);
  const application = await startApplication();
  try {
    await application.page.evaluate((project) => window.varnokDesktop.code.addFolder(project), folder);
    const before = await memoryOf(application);
    let most = before;
    for (let start = 0; start < 1024 ** 3; start += PART_BYTES) {
      const length = await application.page.evaluate(
        async ([path, range]) => {
          const answer = await fetch(`/local-file?path=${encodeURIComponent(path)}`, { headers: { range } });
          return (await answer.arrayBuffer()).byteLength;
        },
        [file, `bytes=${start}-${start + PART_BYTES - 1}`] as const,
      );
      // A refused or cut answer would make the growth look small, so it ends the measurement
      // instead.
      if (length !== PART_BYTES) throw new Error(`A range of ${length} bytes`);
      most = Math.max(most, await memoryOf(application));
    }
    return most - before;
  } finally {
    await application.close();
    await rm(folder, { recursive: true, force: true });
  }
}
