/*
 * Times `searchFiles` against `git grep` on the same temporary repository. The files are written
 * and staged first, then each run gives one pattern to both tools, one after the other. The result
 * is the median ratio of their times, and whether their line counts agreed in every run.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { inGroups } from '@varnok/common/in-groups';
import { searchFiles } from '../apps/code-cli/src/tools/search-files';
import type { ToolCall } from '../apps/code-cli/src/tools/tool';
import { medianRatio } from './measure';

const FILES = 50_000;
const FOLDERS = 500;
const RUNS = 5;

const textOf = (name: string) => {
  // Takes the second number of the path: `folder-7/file-1007.ts` gives 1007.
  const number = name.replace(/\D*\d+\D+(\d+).*/, '$1');
  return `export const value${number} = ${number};\n${'// some further line\n'.repeat(40)}`;
};

/** How long an agent's search through a large repository takes, by Git's own for the same lines. */
export async function measureSearch(): Promise<{ ratio: number; sameLines: boolean }> {
  const folder = await mkdtemp(join(tmpdir(), 'varnok-search-'));
  try {
    const names = Array.from({ length: FILES }, (_, at) => join(`folder-${at % FOLDERS}`, `file-${at}.ts`));
    for (let at = 0; at < FOLDERS; at++) await mkdir(join(folder, `folder-${at}`));
    await inGroups(names, 64, (name) => writeFile(join(folder, name), textOf(name)));
    execFileSync('git', ['init', '-q'], { cwd: folder });
    // `git grep` searches tracked files; with no match it would exit with 1 and `execFileSync`
    // would throw.
    execFileSync('git', ['add', '.'], { cwd: folder });
    // The cast skips type checking, so a field that the tool newly reads must be added here by
    // hand.
    const call = {
      host: { providers: [] },
      session: { directory: folder, visible: () => [] },
      signal: new AbortController().signal,
    } as unknown as ToolCall;
    const [ours, gits]: [number[], number[]] = [[], []];
    let sameLines = true;
    for (let run = 0; run < RUNS; run++) {
      // Run 3 looks for numbers ending in 773, from 773 to 49773: 50 files.
      const pattern = `value\\d*77${run} =`;
      const from = performance.now();
      const { content } = await searchFiles.run({ pattern }, call);
      const between = performance.now();
      const args = ['grep', '-nP', pattern];
      const found = execFileSync('git', args, { cwd: folder, encoding: 'utf8', maxBuffer: 1 << 26 });
      ours.push(between - from);
      gits.push(performance.now() - between);
      // Compares counts, not text; one mismatch keeps it false.
      sameLines &&= String(content).split('\n').length === found.trim().split('\n').length;
    }
    return { ratio: medianRatio(ours, gits), sameLines };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
