import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const ICON_SET = /@iconify-json[\\/]lucide[\\/]icons\.json$/;
/** The page's own sources, and the skills that come with the product, whose marks it draws. */
const sources = ['../ui', '../apps/code-cli/src/extensions'].map((path) =>
  fileURLToPath(new URL(path, import.meta.url)),
);

/**
 * Leaves in the icon set only what the interface draws: glyphs whose names
 * stand in its sources as whole texts. Development and tests have the whole set.
 */
export function usedIcons() {
  return {
    name: 'used-icons',
    apply: 'build',
    enforce: 'pre',
    load(id) {
      // A watched build would not notice a new name.
      if (!ICON_SET.test(id) || this.meta.watchMode) return null;
      const { icons, aliases } = JSON.parse(readFileSync(id, 'utf8'));
      const kept = { icons: {}, aliases: {} };
      for (const name of quotedNames()) {
        const parent = aliases[name]?.parent;
        if (parent) kept.aliases[name] = { parent };
        const drawing = parent ?? name;
        if (icons[drawing]) kept.icons[drawing] = { body: icons[drawing].body };
      }
      return JSON.stringify(kept);
    },
  };
}

function quotedNames() {
  const names = new Set();
  const files = sources.flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((file) => join(folder, file)),
  );
  for (const file of files.filter((name) => /\.tsx?$/.test(name) && !/\.test\.tsx?$/.test(name)).sort()) {
    const text = readFileSync(file, 'utf8');
    for (const [, , name] of text.matchAll(/(['"`])([a-z][a-z0-9]*(?:-[a-z0-9]+)*)\1/g)) names.add(name);
  }
  return names;
}
