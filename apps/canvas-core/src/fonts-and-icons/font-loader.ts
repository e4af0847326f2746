import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { saveJson, writeFileAtomically } from '@varnok/common/atomic-file';
import { canvasFontsDir } from '../storage/project-folders';
import { createFailedRequests } from './failed-requests';
import { fileFontFaceCss } from './font-face-css';
import { isAllowedFontLicense, isOfSystem } from './font-families';
import { FONT_EXT_FORMAT, type FoundFace, fontFamilySlug, OPEN_LICENSE, type StoredFace } from './font-tables';
import { type FontManifest, ownFontsDir, readKeptFamily } from './kept-fonts';
import { scanProjectFonts } from './project-fonts';
import {
  type Fetch,
  type FontService,
  fetchGoogleFontsLicense,
  fontService,
  isFontFile,
  parseGoogleCss2Faces,
  requestFontCss,
  requestFontFile,
  type ServiceFace,
} from './web-fonts';

export interface FontOptions {
  /** Its font folders are searched first. */
  readonly projectDir?: string;
  /** Resources of the application, which come next. */
  readonly repoRoot?: string;
  /**
   * The cache folder is found from this, and downloads are written there.
   */
  readonly codeHome?: string;
  /**
   * Used for the licence, the style sheet and the files alike; the global `fetch` when left out.
   */
  readonly fetch?: Fetch;
  /** Stands for the service's own word on a family's licence. */
  readonly resolveLicense?: (family: string) => Promise<string | undefined>;
  /** After this time a download goes on for later callers, and this one does without the family. */
  readonly patienceMs?: number;
}

export interface FontLoadResult {
  readonly family: string;
  /**
   * `repo` means the project's own files, `cached` the application's resources or the cache
   * folder. `loaded` may lack some faces when a few files failed; the last three come without
   * faces.
   */
  readonly status: 'repo' | 'cached' | 'loaded' | 'not_found' | 'offline' | 'rejected_license';
  readonly license?: string;
  readonly faces: readonly FoundFace[];
  /**
   * Left out when a name can't be filed or belongs to the system: `not_found` is then no trouble
   * worth telling.
   */
  readonly warning?: string;
}

export interface LoadedFonts {
  /** One `@font-face` rule for each file, each with its data. */
  readonly rules: readonly string[];
  /** In the order of the families. */
  readonly results: readonly FontLoadResult[];
  readonly warnings: readonly string[];
}

/** Finds the families and gives them as rules that need nothing from outside. */
export async function loadFonts(families: readonly string[], options: FontOptions = {}): Promise<LoadedFonts> {
  // Keyed by lower case with the first spelling kept: "Inter", " inter" and "" give one family,
  // "Inter".
  const names = new Map<string, string>();
  for (const name of families.map((family) => family.trim()).filter(Boolean)) {
    if (!names.has(name.toLowerCase())) names.set(name.toLowerCase(), name);
  }
  // One scan serves all families, and with no names left the folders aren't read.
  const project = names.size > 0 && options.projectDir ? await scanProjectFonts(options.projectDir) : undefined;
  const results = await Promise.all([...names.values()].map((name) => findFamily(name, project, options)));
  const rules: string[] = [];
  const warnings = results.flatMap(({ warning }) => warning ?? []);
  // One file after another, which keeps the rules in the order of families and faces.
  for (const { family, faces } of results) {
    for (const face of faces) {
      const rule = await faceRule(family, face);
      // The two falsy answers differ: an empty text is reported as no font, while undefined, a
      // file that couldn't be read, is passed over without a warning.
      if (rule) rules.push(rule);
      else if (rule === '') warnings.push(`Font "${family}" has a file that is no font: ${face.file}.`);
    }
  }
  return { rules, results, warnings };
}

export async function ensureFontsCss(
  families: readonly string[],
  options?: FontOptions,
): Promise<{ css: string } & Omit<LoadedFonts, 'rules'>> {
  const { rules, ...others } = await loadFonts(families, options);
  return { css: rules.join('\n'), ...others };
}

/**
 * The same search for one family, without reading its files into rules.
 */
export async function ensureFontFamily(family: string, options: FontOptions = {}): Promise<FontLoadResult> {
  const project = options.projectDir ? await scanProjectFonts(options.projectDir) : undefined;
  return findFamily(family.trim(), project, options);
}

async function findFamily(
  family: string,
  project: ReadonlyMap<string, readonly FoundFace[]> | undefined,
  options: FontOptions,
): Promise<FontLoadResult> {
  const slug = fontFamilySlug(family);
  // A name without a Latin letter or digit, such as "!!!", has an empty slug. Joined to a folder
  // it would mean the folder of all families.
  if (!slug) return { family, status: 'not_found', faces: [] };
  const own = project?.get(slug);
  if (own) return { family, status: 'repo', license: 'Project local', faces: own };
  const cache = join(canvasFontsDir(options.codeHome), slug);
  // Resources go before the cache, so a family that comes with the application needs no earlier
  // download.
  for (const folder of [...(options.repoRoot ? [join(ownFontsDir(options.repoRoot), slug)] : []), cache]) {
    const kept = await readKeptFamily(folder);
    if (kept) return { family, status: 'cached', ...kept };
  }
  // Asked only after the folders, so that a project's own file of a system family still counts;
  // just the download is left out.
  if (isOfSystem(family)) return { family, status: 'not_found', faces: [] };
  // The limit covers the download alone, not the search on disk.
  return await withinPatience(download(family, slug, cache, options), options.patienceMs, offline(family));
}

/**
 * Races the work against a timer. Losing the race doesn't stop the work: the download still fills
 * the cache and clears its entry in `running`. Without a limit the caller simply waits.
 */
function withinPatience<T>(work: Promise<T>, limitMs: number | undefined, otherwise: T): Promise<T> {
  if (limitMs === undefined) return work;
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<T>((resolve) => {
    timer = setTimeout(resolve, limitMs, otherwise);
  });
  // Otherwise the timer would keep the process alive until its time is up, even after a quick
  // download.
  return Promise.race([work, limit]).finally(() => clearTimeout(timer));
}

/**
 * Holds incomplete results too, which may have faces: a later caller gets those without a new
 * request.
 */
const failed = createFailedRequests<FontLoadResult>();
const running = new Map<string, Promise<FontLoadResult>>();

/** Loads a family into its folder; callers that want the same one at the same time share the download. */
function download(family: string, slug: string, folder: string, options: FontOptions): Promise<FontLoadResult> {
  const service = fontService();
  if (!service) return Promise.resolve(offline(family));
  // The slug is the last part of the folder, so "Open Sans" and "open-sans" share one key. Another
  // service or cache folder makes another key.
  const key = `${service.css} ${folder}`;
  const known = failed.get(key);
  // The earlier result may have been asked for in another spelling, so the family is set to this
  // caller's.
  if (known) return Promise.resolve({ ...known, family });
  const current = running.get(key);
  if (current) return current;
  // Whatever throws on the way, be it the network or the disk, becomes an `offline` result here,
  // so callers who share this promise don't see it reject.
  const work = request(family, slug, folder, service, options)
    .catch(() => ({ whole: false, result: offline(family) }))
    .then(({ whole, result }) => {
      if (!whole) failed.add(key, result);
      return result;
    })
    .finally(() => running.delete(key));
  // The `finally` above runs in a later microtask at the earliest, so the entry is set before it
  // can be deleted.
  running.set(key, work);
  return work;
}

/** Incomplete results are asked for again later. */
interface Outcome {
  readonly whole: boolean;
  readonly result: FontLoadResult;
}

/**
 * Goes from licence to style sheet to files, and stops at the first step that gives nothing
 * usable. Each `fail` is marked as not whole, which makes `download` remember it.
 */
async function request(
  family: string,
  slug: string,
  folder: string,
  service: FontService,
  options: FontOptions,
): Promise<Outcome> {
  const { fetch: send = fetch, resolveLicense = (name) => fetchGoogleFontsLicense(name, service, send) } = options;
  const fail = (status: FontLoadResult['status'], warning: string, license?: string): Outcome => ({
    whole: false,
    result: {
      family,
      status,
      ...(license !== undefined && { license }),
      faces: [],
      warning: `Font "${family}" ${warning}`,
    },
  });
  // Comes first, so that a family with a refused licence leaves no file on disk. An unknown
  // licence doesn't stop the load.
  const license = await resolveLicense(family);
  if (license && !isAllowedFontLicense(license)) {
    const allowed = 'the approved free license list (SIL OFL 1.1, Apache 2.0, UFL)';
    return fail('rejected_license', `has license "${license}", which is not in ${allowed}.`, license);
  }
  const { status, text } = await requestFontCss(family, service, send);
  if (text === undefined) {
    // These two answers are taken to mean that the service has no such family; any other failure
    // counts as `offline`.
    if (status === 400 || status === 404) return fail('not_found', 'was not found in Google Fonts.');
    return fail('offline', `could not be downloaded (HTTP ${status}); using fallback.`);
  }
  const wanted = latinFaces(parseGoogleCss2Faces(text, service.files));
  if (wanted.length === 0) return fail('not_found', 'returned no downloadable font files.');
  // A file that can't be fetched gives undefined and leaves the others alone, but a failed write
  // rejects the whole batch.
  const stored = await Promise.all(wanted.map((face) => storeFace(face, slug, folder, send)));
  const faces = stored.filter((face) => face !== undefined);
  if (faces.length === 0) return fail('offline', 'binaries could not be downloaded; using fallback.');
  // With 3 of 4 files the caller still gets 3 faces, but no manifest is written. A later try finds
  // those 3 on disk and fetches only the fourth.
  const whole = faces.length === wanted.length;
  const manifest: FontManifest = {
    family,
    slug,
    license: license || OPEN_LICENSE,
    source: 'google-fonts',
    updatedAt: new Date().toISOString(),
    faces,
  };
  // It says that the family is complete: with a part of it, bold would be missing for good.
  if (whole) await saveJson(join(folder, 'manifest.json'), manifest);
  // The manifest keeps bare file names; full paths are added for the caller only.
  const found = faces.map((face) => ({ ...face, absolutePath: join(folder, face.file) }));
  return { whole, result: { family, status: 'loaded', license: manifest.license, faces: found } };
}

/**
 * Used when no service is set, when a request throws and when the caller's patience runs out.
 */
function offline(family: string): FontLoadResult {
  const warning = `Font "${family}" could not be downloaded while offline; using fallback until connection returns.`;
  return { family, status: 'offline', faces: [], warning };
}

/** Where the service names subsets, only Latin ones; of faces with the same look the last. */
function latinFaces(faces: readonly ServiceFace[]): ServiceFace[] {
  // Faces without a subset name fail this test, so if none is Latin the loop below takes all of
  // them.
  const latin = faces.filter(({ subset }) => subset === 'latin' || subset === 'latin-ext');
  const byLook = new Map<string, ServiceFace>();
  for (const face of latin.length > 0 ? latin : faces) {
    // The subset is part of the key: "normal 400 latin" and "normal 400 latin-ext" both stay, as
    // they cover different characters.
    byLook.set(`${face.style} ${face.weight} ${face.subset ?? 'default'}`, face);
  }
  return [...byLook.values()];
}

async function storeFace(
  { url, subset, ...face }: ServiceFace,
  slug: string,
  folder: string,
  send: Fetch,
): Promise<StoredFace | undefined> {
  // Makes the range of a variable font fit for a file name: "100 900" becomes "100-900", as in
  // `inter-normal-100-900-latin.woff2`.
  const weight = String(face.weight).replace(/\s+/g, '-');
  // Reads the table backwards, from format to extension: `truetype` gives `.ttf`.
  const extension = [...FONT_EXT_FORMAT].find(([, format]) => format === face.format)?.[0] ?? '';
  const file = `${[slug, face.style, weight, ...(subset ? [subset] : [])].join('-')}${extension}`;
  const path = join(folder, file);
  // Left by an earlier try that did not get all of them.
  if ((await stat(path).catch(() => undefined))?.size) return { ...face, file };
  // A failed request costs this one face, not the family.
  const bytes = await requestFontFile(url, send).catch(() => undefined);
  if (!bytes) return undefined;
  // The check above takes any file with a size as complete, so a half-written one must not appear
  // under this name.
  await writeFileAtomically(path, bytes);
  return { ...face, file };
}

const KEEP_MS = 60_000;
/**
 * Finished rules by file and look, apart from the local list of the same name in `loadFonts`.
 */
const rules = new Map<string, string>();
let forgetting: NodeJS.Timeout | undefined;

/**
 * The rule of a file, an empty text when the file is no font, or nothing when it can't be read. Large fonts
 * take long to encode, so the rules stay for a minute after their last use.
 */
async function faceRule(family: string, face: FoundFace): Promise<string | undefined> {
  // One timer serves the whole map: a call for any face puts off the clearing of all rules.
  clearTimeout(forgetting);
  forgetting = setTimeout(() => rules.clear(), KEEP_MS);
  // A waiting timer alone must not keep the process from ending.
  forgetting.unref();
  try {
    const { size, mtimeMs } = await stat(face.absolutePath);
    const { weight, style, format, unicodeRange } = face;
    // Size and time of change are in the key, so a file that is replaced gets encoded anew.
    const key = JSON.stringify([family, face.absolutePath, size, mtimeMs, weight, style, unicodeRange]);
    let rule = rules.get(key);
    if (rule === undefined) {
      const bytes = await readFile(face.absolutePath);
      // The empty text is stored as well, so a file that is no font isn't read again on the next
      // call.
      rule = isFontFile(bytes) ? fileFontFaceCss({ family, weight, style, format, unicodeRange }, bytes) : '';
      rules.set(key, rule);
    }
    return rule;
  } catch {
    // The file may have gone since it was found; the other faces still get their rules.
    return undefined;
  }
}
