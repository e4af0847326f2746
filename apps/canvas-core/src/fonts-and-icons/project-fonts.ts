import { readdir } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { FONT_EXT_FORMAT, FONT_FORMAT_PRIORITY, type FoundFace, fontFamilySlug, type StoredFace } from './font-tables';

/** Where projects keep their fonts, in the order in which they are searched. */
export const REPO_FONT_DIRS = [
  'fonts',
  'public/fonts',
  'assets/fonts',
  'src/fonts',
  'src/assets/fonts',
  'apps/web/public/fonts',
] as const;

/** Words and numbers in file names; the first that is found decides, since "extralight" holds "light". */
const WEIGHTS: readonly (readonly [pattern: RegExp, weight: number])[] = [
  [/thin|100/, 100],
  [/extralight|200/, 200],
  [/light|300/, 300],
  [/medium|500/, 500],
  [/semibold|demibold|600/, 600],
  [/extrabold|800/, 800],
  [/black|900/, 900],
  [/bold|700/, 700],
  [/regular|400/, 400],
];

export function inferWeightAndStyle(fileName: string): Pick<StoredFace, 'weight' | 'style'> {
  const name = fileName.toLowerCase();
  const weight = WEIGHTS.find(([pattern]) => pattern.test(name))?.[1];
  return { weight: weight ?? '100 900', style: name.includes('italic') ? 'italic' : 'normal' };
}

/** The faces in a project's font folders by the slug of their family. */
export async function scanProjectFonts(projectDir: string): Promise<Map<string, FoundFace[]>> {
  const families = new Map<string, Map<string, FoundFace>>();
  for (const folder of REPO_FONT_DIRS.map((path) => join(projectDir, path))) {
    for (const file of (await readdir(folder).catch(() => [])).sort()) {
      const extension = extname(file);
      const format = FONT_EXT_FORMAT.get(extension.toLowerCase());
      const baseName = file.slice(0, file.length - extension.length);
      const slug = fontFamilySlug(baseName.split(/[-_]/, 1)[0] ?? '');
      if (!format || !slug) continue;
      const face = { ...inferWeightAndStyle(baseName), file, format, absolutePath: join(folder, file) };
      const faces = families.get(slug) ?? new Map<string, FoundFace>();
      families.set(slug, faces);
      const key = `${face.style} ${face.weight}`;
      const known = faces.get(key);
      if (!known || FONT_FORMAT_PRIORITY[format] > FONT_FORMAT_PRIORITY[known.format]) faces.set(key, face);
    }
  }
  return new Map([...families].map(([slug, faces]) => [slug, [...faces.values()]]));
}
