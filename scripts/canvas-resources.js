import { cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { runnerImport } from 'vite';
import { aliases } from './aliases.js';
import { root } from './set-up.js';

const source = join(root, 'apps/canvas-core/src/fonts-and-icons');
const packages = join(root, 'node_modules');

/**
 * Fonts and icons that designs may use without a network, in the forms in which the
 * canvas core reads them. A packaged application has them in its own resources.
 */
export async function makeCanvasResources(folder = join(root, 'dist/resources')) {
  const load = async (file) => (await runnerImport(file, { configFile: false, resolve: { alias: aliases } })).module;
  const { BASE_CANVAS_FONTS, fontFamilySlug } = await load(join(source, 'font-tables.ts'));
  const { bareDrawing } = await load(join(source, 'icon-drawing.ts'));
  const { ownGlyphs } = await load(join(root, 'ui/shell/kit/own-glyphs.ts'));
  rmSync(join(folder, 'canvas'), { recursive: true, force: true });
  for (const font of BASE_CANVAS_FONTS) copyFont(font, fontFamilySlug(font.family), join(folder, 'canvas/fonts'));

  const { icons, aliases: names } = readJson(join(packages, '@iconify-json/lucide/icons.json'));
  const drawings = Object.entries({ ...icons, ...names }).flatMap(([name, { body, parent, width }]) => {
    const drawing = body ?? icons[parent]?.body;
    // One is drawn on another grid than all others.
    return drawing && !width && !icons[parent]?.width ? [[name, bareDrawing(drawing)]] : [];
  });
  const { name, license } = readJson(join(packages, '@iconify-json/lucide/info.json'));
  write(join(folder, 'canvas/icons/lucide.txt'), `${name}, ${license.title}: ${license.url}\n${catalogue(drawings)}`);
  write(join(folder, 'canvas/icons/varnok.txt'), catalogue(Object.entries(ownGlyphs)));
}

const SUBSETS = ['latin', 'latin-ext'];

function copyFont({ family, license, weights, italic }, slug, fonts) {
  const styles = italic ? ['normal', 'italic'] : ['normal'];
  const variable = join(packages, '@fontsource-variable', slug);
  const { folder, files } = isFolder(variable)
    ? { folder: variable, files: variableFiles(variable, slug, styles) }
    : { folder: join(packages, '@fontsource', slug), files: staticFiles(slug, weights, styles) };
  const ranges = readJson(join(folder, 'unicode.json'));
  const faces = files.map(({ file, subset, ...face }) => ({
    ...face,
    file,
    format: 'woff2',
    unicodeRange: ranges[subset],
  }));
  for (const { file } of faces) cpSync(join(folder, 'files', file), join(fonts, slug, file));
  cpSync(join(folder, 'LICENSE'), join(fonts, slug, 'LICENSE'));
  const { lastModified } = readJson(join(folder, 'metadata.json'));
  const updatedAt = new Date(lastModified).toISOString();
  write(
    join(fonts, slug, 'manifest.json'),
    `${JSON.stringify({ family, slug, license, source: 'application', updatedAt, faces }, null, 2)}\n`,
  );
}

function variableFiles(folder, slug, styles) {
  const { min, max } = readJson(join(folder, 'metadata.json')).variable.wght;
  return styles.flatMap((style) =>
    SUBSETS.map((subset) => ({
      weight: `${min} ${max}`,
      style,
      file: `${slug}-${subset}-wght-${style}.woff2`,
      subset,
    })),
  );
}

function staticFiles(slug, weights, styles) {
  return weights.flatMap((weight) =>
    styles.flatMap((style) =>
      SUBSETS.map((subset) => ({ weight, style, file: `${slug}-${subset}-${weight}-${style}.woff2`, subset })),
    ),
  );
}

/** One icon a line, in the order of their names. */
function catalogue(drawings) {
  const lines = drawings.map(([name, drawing]) => `${JSON.stringify(name)}: ${drawing.replace(/\s*\n\s*/g, ' ')},\n`);
  return lines.sort().join('');
}

function isFolder(path) {
  try {
    readJson(join(path, 'package.json'));
    return true;
  } catch {
    return false;
  }
}

const readJson = (file) => JSON.parse(readFileSync(file, 'utf8'));

function write(file, text) {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}
