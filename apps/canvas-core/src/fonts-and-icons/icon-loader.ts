/*
 * Turns icon references into drawings, taken first from the application's catalogues, then from a
 * folder of earlier downloads, and last from the icon service in a single request. What the
 * request brings is written to that folder, so later calls find it there. Calls in one process
 * share two module-level stores, one for requests under way and one for failed ones, both keyed by
 * service, folder and name. A name that yields no drawing ends as a warning beside the drawings
 * that were found.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '@varnok/common/atomic-file';
import { resolveCodeHome } from '@varnok/common/code-paths';
import { isRecord } from '../document/fields';
import type { IconRef } from '../document/types';
import type { ResolveIconSvg } from '../markup/icon-tags';
import { createFailedRequests } from './failed-requests';
import { loadCanvasIconCatalogs } from './icon-catalogues';
import { bareDrawing, cleanIconName, iconKey, safeDrawing, wrapSvg } from './icon-drawing';
import { type Fetch, USER_AGENT } from './web-fonts';

export interface IconOptions {
  /** Resources of the application. */
  readonly repoRoot: string;
  readonly codeHome?: string;
  readonly fetch?: Fetch;
  /** After this time a download goes on for later callers, and this one does without its icons. */
  readonly patienceMs?: number;
}

export interface LoadedIcons {
  /** Drawings by icon key. */
  readonly svgInnerMap: Readonly<Record<string, string>>;
  readonly warnings: readonly string[];
  /** Knows the icons that were asked for. */
  readonly resolveIconSvg: ResolveIconSvg;
}

/** Finds the drawings of all icons; a missing one gives a warning. */
export async function ensureCanvasIcons(icons: readonly IconRef[], options: IconOptions): Promise<LoadedIcons> {
  const catalogs = await loadCanvasIconCatalogs(options.repoRoot);
  const folder = iconsCacheDir(options.codeHome);
  const found = new Map<string, string>();
  // Holds names without their catalogue, because the download asks the Lucide set whichever
  // catalogue a reference names. If lucide:foo and varnok:foo are both missing, foo is asked for
  // once.
  const missing = new Set<string>();
  for (const { catalog, iconName } of icons) {
    const name = cleanIconName(iconName);
    const key = iconKey(catalog, name);
    if (!name || found.has(key) || missing.has(name)) continue;
    // For a varnok reference the application's own drawing wins, and a name it lacks falls back to
    // Lucide. The disk is read only when the catalogues have nothing.
    const drawing =
      (catalog === 'varnok' ? catalogs.varnok.get(name) : undefined) ??
      catalogs.lucide.get(name) ??
      (await readCachedIconInner(folder, name));
    if (drawing) found.set(key, drawing);
    else missing.add(name);
  }
  const warnings: string[] = [];
  const downloads = missing.size > 0 ? await download([...missing], folder, options) : new Map<string, Download>();
  for (const [name, { drawing, warning }] of downloads) {
    if (warning) warnings.push(warning);
    // Filled under both keys, since a missing name no longer tells which catalogue asked for it.
    if (drawing) for (const catalog of ['lucide', 'varnok']) found.set(iconKey(catalog, name), drawing);
  }
  return {
    svgInnerMap: Object.fromEntries(found),
    warnings,
    resolveIconSvg(catalog, iconName, size, strokeWidth) {
      const drawing = found.get(iconKey(catalog, iconName));
      return drawing && wrapSvg(drawing, size, strokeWidth);
    },
  };
}

function iconsCacheDir(codeHome: string | undefined): string {
  return join(resolveCodeHome(codeHome), 'canvas/icons/lucide');
}

export async function readCachedIconInner(iconsCacheDir: string, name: string): Promise<string | undefined> {
  if (name.length > LONGEST_NAME) return undefined;
  const text = await readFile(join(iconsCacheDir, `${name}.svg`), 'utf8').catch(() => '');
  // Takes what lies between the outer svg tags, so the size and stroke stored with the file don't
  // matter. An unreadable file counts as empty text and matches nothing, which makes the caller
  // download the icon.
  const inner = /<svg[^>]*>([^]*?)<\/svg/i.exec(text)?.[1]?.trim();
  return inner ? safeDrawing(inner) : undefined;
}

/** Longer than any icon's name, and short enough for the name of a file. */
const LONGEST_NAME = 100;
const LIMIT_MS = 8_000;
const CACHED_SIZE = 24;
const CACHED_STROKE = 2;

interface Download {
  readonly drawing?: string;
  readonly warning?: string;
}

/** The icon service, or the one of `VARNOK_ICONS_URL`; nothing when that is set but empty. */
function iconService(url = process.env.VARNOK_ICONS_URL): string | undefined {
  if (url === undefined) return 'https://api.iconify.design';
  // Only the origin is kept, so a path in the variable is dropped. Text that is no URL gives
  // undefined, which download treats as offline.
  return URL.canParse(url) ? new URL(url).origin : undefined;
}

const failed = createFailedRequests<Download>();
const running = new Map<string, Promise<ReadonlyMap<string, Download>>>();

/** Each name with its drawing or its warning. Callers that miss the same icon at the same time share the request. */
async function download(
  names: readonly string[],
  folder: string,
  { fetch: send = fetch, patienceMs }: IconOptions,
): Promise<Map<string, Download>> {
  const service = iconService();
  const key = (name: string) => `${service} ${folder} ${name}`;
  const results = new Map<string, Download>();
  const wanted = names.filter((name) => {
    // Settles names that need no request: too long, failed before, or all of them when there is no
    // service.
    const known = name.length > LONGEST_NAME ? notFound(name) : service ? failed.get(key(name)) : offline(name);
    if (known) results.set(name, known);
    return !known;
  });
  const fresh = wanted.filter((name) => !running.has(key(name)));
  if (service && fresh.length > 0) {
    const work = request(fresh, folder, service, send).then((answers) => {
      for (const [name, answer] of answers) {
        running.delete(key(name));
        if (!answer.drawing) failed.add(key(name), answer);
      }
      return answers;
    });
    // No await lies between the check for running names and this entry, so two callers can't both
    // request one name. The deletion in the callback above runs later, even if the request ends at
    // once.
    for (const name of fresh) running.set(key(name), work);
  }
  // Collected before the first await, because a finished request removes its names from the
  // running map.
  const asked = wanted.map((name) => [name, running.get(key(name))] as const);
  let timer: NodeJS.Timeout | undefined;
  // One limit serves the whole call, not each icon; without patienceMs it never settles. With 1500
  // a caller leaves after 1.5 s, while the request may go on to its own limit of 8 s and still
  // fill the folder.
  const limit = new Promise<undefined>((resolve) => {
    if (patienceMs !== undefined) timer = setTimeout(resolve, patienceMs, undefined);
  });
  for (const [name, work] of asked) {
    // The work stands first, so an answer that is already there wins even after the limit has
    // passed.
    const answers = await Promise.race([work, limit]);
    results.set(name, answers?.get(name) ?? offline(name));
  }
  clearTimeout(timer);
  return results;
}

/** Never fails: what goes wrong is each icon's warning. */
async function request(
  names: readonly string[],
  folder: string,
  service: string,
  send: Fetch,
): Promise<ReadonlyMap<string, Download>> {
  const answers = new Map<string, Download>();
  try {
    const response = await send(`${service}/lucide.json?icons=${encodeURIComponent(names.join(','))}`, {
      headers: { 'User-Agent': USER_AGENT },
      signal: AbortSignal.timeout(LIMIT_MS),
    });
    if (!response.ok) {
      await response.body?.cancel();
      const warning = (name: string) => `Icon "lucide:${name}" could not be downloaded (HTTP ${response.status}).`;
      return new Map(names.map((name) => [name, { warning: warning(name) }]));
    }
    const set: unknown = JSON.parse(await response.text());
    for (const name of names) {
      const body = bodyOf(set, name);
      const drawing = body && safeDrawing(bareDrawing(body));
      if (drawing) {
        const file = `${wrapSvg(drawing, CACHED_SIZE, CACHED_STROKE)}\n`;
        // On a full disk it is drawn all the same, and asked for again at the next start.
        await writeFileAtomically(join(folder, `${name}.svg`), file).catch(() => {});
      }
      answers.set(name, drawing ? { drawing } : notFound(name));
    }
    return answers;
  } catch {
    // Answers worked out before the failure are kept; the remaining names count as offline.
    return new Map(names.map((name) => [name, answers.get(name) ?? offline(name)]));
  }
}

function bodyOf(set: unknown, name: string): string | undefined {
  const { icons, aliases } = isRecord(set) ? set : {};
  const entry = (list: unknown, key: unknown) => {
    const found = isRecord(list) && typeof key === 'string' && Object.hasOwn(list, key) ? list[key] : undefined;
    return isRecord(found) ? found : {};
  };
  // The default follows an alias one step: if edit has the parent pen, it gets the body of pen. An
  // unknown name ends in an empty entry and so in undefined.
  const { body = entry(icons, entry(aliases, name).parent).body } = entry(icons, name);
  return typeof body === 'string' ? body : undefined;
}

const notFound = (name: string): Download => ({
  warning: `Icon "lucide:${name}" was not found in the Lucide catalog.`,
});
const offline = (name: string): Download => ({
  warning: `Icon "lucide:${name}" could not be downloaded while offline.`,
});
