/*
 * Reads the application's own icon drawings, one text file for each catalogue, into maps from name
 * to SVG markup. Files are parsed line by line, and attributes in component spelling get their SVG
 * names. The result for the folder asked for last is held, so later changes to its files aren't
 * seen.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { IconCatalog } from '../document/types';
import { cleanIconName } from './icon-drawing';

/** Drawings by clean name. */
export type IconDrawings = ReadonlyMap<string, string>;
export type IconCatalogs = Readonly<Record<IconCatalog, IconDrawings>>;

/** Where the application's resources have a catalogue. */
export function iconCatalogPath(repoRoot: string, catalog: IconCatalog): string {
  return join(repoRoot, 'canvas/icons', `${catalog}.txt`);
}

/**
 * Holds the promise, not the maps, so callers that come during the first read share it. Another
 * folder takes its place.
 */
let cached: { readonly repoRoot: string; readonly catalogs: Promise<IconCatalogs> } | undefined;

/** Both catalogues of the application's resources, read once. */
export function loadCanvasIconCatalogs(repoRoot: string): Promise<IconCatalogs> {
  if (cached?.repoRoot !== repoRoot) cached = { repoRoot, catalogs: readCatalogs(repoRoot) };
  return cached.catalogs;
}

async function readCatalogs(repoRoot: string): Promise<IconCatalogs> {
  // A file that can't be read counts as an empty catalogue, so the promise that is held doesn't
  // reject for it.
  const [varnok, lucide] = await Promise.all(
    (['varnok', 'lucide'] as const).map((catalog) =>
      readFile(iconCatalogPath(repoRoot, catalog), 'utf8').catch(() => ''),
    ),
  );
  return { varnok: parseIconCatalogSource(varnok ?? ''), lucide: parseIconCatalogSource(lucide ?? '') };
}

/**
 * Name and markup, with quotes and the last comma optional. A drawing that runs over several lines
 * doesn't match.
 */
const LINE = /^\s*"?([a-z0-9-]+)"?\s*:\s*(<.*>)\s*,?\s*$/i;
/** Attributes as components write them. */
const COMPONENT_NAMES: readonly (readonly [pattern: RegExp, written: string])[] = [
  [/\bstrokeWidth=/g, 'stroke-width='],
  [/\bstrokeDasharray=/g, 'stroke-dasharray='],
  [/\bstrokeDashoffset=/g, 'stroke-dashoffset='],
  [/\bstrokeLinecap=/g, 'stroke-linecap='],
  [/\bstrokeLinejoin=/g, 'stroke-linejoin='],
  [/\bclassName=/g, 'class='],
];

/** One icon a line, as `arrow-up: <path d="…"/>,`; other lines are passed over. */
export function parseIconCatalogSource(text: string): Map<string, string> {
  const drawings = new Map<string, string>();
  for (const line of text.split(/\r?\n/)) {
    const [, name = '', markup = ''] = LINE.exec(line) ?? [];
    if (!name) continue;
    // Takes off an empty wrapper: `<><g/></>` becomes `<g/>`.
    let drawing = /^<>(.*)<\/>$/.exec(markup)?.[1]?.trim() ?? markup;
    for (const [pattern, written] of COMPONENT_NAMES) drawing = drawing.replace(pattern, written);
    // Of two lines with the same name the later one wins.
    drawings.set(name.toLowerCase(), drawing);
  }
  return drawings;
}

/** The names of both catalogues, sorted. */
export async function listAvailableCanvasIcons(repoRoot: string): Promise<Record<IconCatalog, string[]>> {
  const { varnok, lucide } = await loadCanvasIconCatalogs(repoRoot);
  // Two keys may come to the same clean name, which is then listed once.
  const names = (drawings: IconDrawings) => [...new Set([...drawings.keys()].map(cleanIconName))].sort();
  return { varnok: names(varnok), lucide: names(lucide) };
}
