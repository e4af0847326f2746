import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';

const page = join(import.meta.dirname, '../dist/page');

interface EntryBundleFigures {
  /** Kilobytes of scripts and styles that every start loads, compressed. */
  size: number;
  /** Products among them, by the names of their files. */
  products: string[];
}

export async function measureEntryBundle(): Promise<EntryBundleFigures> {
  const html = await readFile(join(page, 'index.html'), 'utf8');
  const files = new Set<string>();
  /** What a script imports with it comes too. */
  const add = async (file: string) => {
    if (files.has(file)) return;
    files.add(file);
    if (!file.endsWith('.js')) return;
    const code = await readFile(join(page, file), 'utf8');
    for (const [, name] of code.matchAll(/(?:from|^import|;import)\s*["']\.\/([\w.-]+)["']/g))
      await add(`/assets/${name}`);
  };
  for (const [, file = ''] of html.matchAll(/(?:src|href)="(\/[^"]+\.(?:js|css))"/g)) await add(file);
  const contents = await Promise.all([...files].map((file) => readFile(join(page, file))));
  return {
    size: contents.reduce((sum, content) => sum + gzipSync(content, { level: 9 }).length, 0) / 1024,
    products: [...files].filter((file) => /chat-screen|code-app/.test(file)),
  };
}
