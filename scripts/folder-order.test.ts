import { readdirSync, readFileSync } from 'node:fs';
import { join, posix } from 'node:path';
import { expect, test } from 'vitest';
import { root } from './set-up.js';

/**
 * The folders of each area from the ground up. Code takes values only from its own folder and those
 * before it, so that one can read an area without walking in a circle; types may come from anywhere.
 * Files beside the folders stand where they are used, except where "." says that they come last.
 */
const ORDERS: Readonly<Record<string, string>> = {
  'apps/canvas-core/src': 'document markup storage fonts-and-icons audit design engine render tools mcp',
  'apps/code-cli/src': 'files sessions host tools agent extensions workspace requests .',
  'apps/desktop/src/host': 'chromium system views window',
  'apps/service/src': 'http preview files account results products',
  'ui/shell':
    'files lib menu activity dictation sign-in kit appshots composer errors models thread viewers settings layout sidebar',
  'ui/code':
    'apps files records images message plugins steps drafts turns workspace composer send thread summary side-panel layout',
  'ui/canvas': 'state stage agents gestures panels vector-path commands',
  'ui/chat': 'conversation composer files thread',
  'ui/create': 'graph scene glass session actions bubbles packets stage',
};

/** What tests use, and files that are served as they are. */
const OUTSIDE = new Set(['testing', 'public']);

/** Whole statements, so that one over several lines is found too. */
const IMPORT = /^(?:import|export)\s(?:([^'"]*?)\sfrom\s)?\s*['"](\.[^'"]+)['"]/gms;
const isTypesAlone = (names: string) => /^type\s/.test(names) || /^\{(?:\s*type\s[^,}]*,?)*\s*\}$/.test(names);

function* upwardImports(area: string, order: readonly string[]) {
  const folderOf = (path: string) => (path.includes('/') ? path.slice(0, path.indexOf('/')) : '.');
  for (const entry of readdirSync(join(root, area), { recursive: true, encoding: 'utf8' })) {
    const file = entry.replaceAll('\\', '/');
    if (!/(?<!\.test|\.d)\.tsx?$/.test(file) || file.startsWith('testing/')) continue;
    for (const [, names = '', path = ''] of readFileSync(join(root, area, file), 'utf8').matchAll(IMPORT)) {
      const target = posix.join(posix.dirname(file), path);
      const [from, to] = [folderOf(file), folderOf(target)].map((folder) => order.indexOf(folder));
      if (from === undefined || to === undefined || from < 0 || to <= from || isTypesAlone(names)) continue;
      yield `${file} takes from ${target}`;
    }
  }
}

test.each(Object.entries(ORDERS))('the folders of %s import one way', (area, order) => {
  const known = order.split(' ');
  const folders = readdirSync(join(root, area), { withFileTypes: true }).filter((entry) => entry.isDirectory());
  expect(folders.map(({ name }) => name).filter((name) => !OUTSIDE.has(name) && !known.includes(name))).toEqual([]);
  expect([...upwardImports(area, known)]).toEqual([]);
});
