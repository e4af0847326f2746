import { isRecord } from '../document/fields';
import { BASE_CANVAS_FONTS, type BaseFont, type FontFormat, OPEN_LICENSE, type StoredFace } from './font-tables';

export type Fetch = typeof fetch;

export const USER_AGENT = 'VarnokCanvas/1.0';
/** The service gives its modern formats only to browsers that it knows. */
const BROWSER =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/130.0.0.0 Safari/537.36';

const LICENSE_LIMIT_MS = 8_000;
const CSS_LIMIT_MS = 10_000;
const FILE_LIMIT_MS = 12_000;

/** Origins of the web-fonts service. */
export interface FontService {
  readonly css: string;
  readonly files: string;
  readonly metadata: string;
}

/** The public service, or the one of `VARNOK_FONTS_URL`; nothing when that is set but empty. */
export function fontService(url = process.env.VARNOK_FONTS_URL): FontService | undefined {
  if (url === undefined) {
    return {
      css: 'https://fonts.googleapis.com',
      files: 'https://fonts.gstatic.com',
      metadata: 'https://fonts.google.com',
    };
  }
  if (!URL.canParse(url)) return undefined;
  const { origin } = new URL(url);
  return { css: origin, files: origin, metadata: origin };
}

export interface ServiceFace extends Omit<StoredFace, 'file'> {
  readonly url: string;
  /** Such as "latin-ext". */
  readonly subset?: string;
}

/** Paths to ask for a family, from the most exact; the service refuses axes that a family hasn't got. */
export function buildGoogleCss2CandidateUrls(family: string): string[] {
  const name = encodeURIComponent(family).replaceAll('%20', '+');
  const axes = [
    ...baseAxes(baseFont(family)),
    ':ital,wght@0,400;0,500;0,600;0,700;1,400',
    ':wght@400;500;600;700',
    ':ital,wght@0,400;1,400',
    '',
  ];
  return [...new Set(axes)].map((part) => `/css2?family=${name}${part}&display=block`);
}

function baseAxes(font: BaseFont | undefined): string[] {
  if (!font) return [];
  const { weights, italic } = font;
  if (!italic) return [`:wght@${weights.join(';')}`];
  const slanted = weights.filter((weight) => [400, 600, 700].includes(weight));
  return [
    `:ital,wght@${[...weights.map((weight) => `0,${weight}`), ...slanted.map((weight) => `1,${weight}`)].join(';')}`,
  ];
}

function baseFont(family: string): BaseFont | undefined {
  return BASE_CANVAS_FONTS.find((font) => font.family.toLowerCase() === family.toLowerCase());
}

/** The style sheet of a family, or the status of the last answer. A failed connection throws. */
export async function requestFontCss(
  family: string,
  { css }: FontService,
  fetch: Fetch,
): Promise<{ status: number; text?: string }> {
  let status = 0;
  for (const path of buildGoogleCss2CandidateUrls(family)) {
    const response = await fetch(css + path, {
      headers: { 'User-Agent': BROWSER },
      signal: AbortSignal.timeout(CSS_LIMIT_MS),
    });
    status = response.status;
    if (response.ok) return { status, text: await response.text() };
    await response.body?.cancel();
    if (status !== 400) break;
  }
  return { status };
}

const FACE = /(?:\/\*\s*([\w-]+)\s*\*\/\s*)?@font-face\s*\{([^}]*)\}/g;
const SOURCE = /url\(\s*["']?([^"')\s]+)["']?\s*\)(?:\s*format\(\s*["']?([\w-]+)["']?\s*\))?/g;

/** The faces of a style sheet whose files lie with the service itself. */
export function parseGoogleCss2Faces(cssText: string, filesOrigin: string): ServiceFace[] {
  const faces: ServiceFace[] = [];
  for (const [, label, block = ''] of cssText.matchAll(FACE)) {
    const source = [...block.matchAll(SOURCE)].find(
      ([, url = '']) => URL.canParse(url) && new URL(url).origin === filesOrigin,
    );
    const url = source?.[1];
    if (!url) continue;
    const value = (property: string) => new RegExp(`(?:^|[;\\s])${property}\\s*:\\s*([^;]+)`).exec(block)?.[1]?.trim();
    const weight = value('font-weight');
    const unicodeRange = value('unicode-range');
    faces.push({
      url,
      format: formatOf(source[2], url),
      style: value('font-style') === 'italic' ? 'italic' : 'normal',
      weight: weight && /^\d+(?:\s+\d+)?$/.test(weight) ? weight : 400,
      ...(label && { subset: label.toLowerCase() }),
      ...(unicodeRange && { unicodeRange }),
    });
  }
  return faces;
}

function formatOf(named: string | undefined, url: string): FontFormat {
  const path = new URL(url).pathname;
  const is = (format: string, extension: string) => (named ? named === format : path.endsWith(extension));
  if (is('woff2', '.woff2')) return 'woff2';
  if (is('woff', '.woff')) return 'woff';
  return is('opentype', '.otf') ? 'opentype' : 'truetype';
}

/** A family's licence as the service names it, or nothing. */
export async function fetchGoogleFontsLicense(
  family: string,
  { metadata }: FontService,
  fetch: Fetch,
): Promise<string | undefined> {
  const known = baseFont(family);
  if (known) return known.license;
  try {
    const response = await fetch(`${metadata}/metadata/fonts`, {
      headers: { 'User-Agent': USER_AGENT },
      signal: AbortSignal.timeout(LICENSE_LIMIT_MS),
    });
    if (!response.ok) return undefined;
    // The guard in front keeps other sites from reading the answer as a script.
    const list: unknown = JSON.parse((await response.text()).replace(/^\)\]\}'\s*/, ''));
    const families = isRecord(list) && Array.isArray(list.familyMetadataList) ? list.familyMetadataList : [];
    const entry = families
      .filter(isRecord)
      .find(({ family: name }) => String(name).toLowerCase() === family.toLowerCase());
    if (!entry) return undefined;
    return typeof entry.license === 'string' ? entry.license : OPEN_LICENSE;
  } catch {
    return undefined;
  }
}

/** The first bytes of the four formats; everything else, a web page for example, is no font. */
const SIGNATURES = ['wOF2', 'wOFF', 'OTTO', 'true', '\0\u0001\0\0'];

export function isFontFile(bytes: Uint8Array): boolean {
  return SIGNATURES.includes(Buffer.from(bytes.subarray(0, 4)).toString('latin1'));
}

/** The bytes of a face, or nothing when the service has none for it. A failed connection throws. */
export async function requestFontFile(url: string, fetch: Fetch): Promise<Uint8Array | undefined> {
  const response = await fetch(url, { redirect: 'error', signal: AbortSignal.timeout(FILE_LIMIT_MS) });
  if (!response.ok) {
    await response.body?.cancel();
    return undefined;
  }
  const bytes = new Uint8Array(await response.arrayBuffer());
  return isFontFile(bytes) ? bytes : undefined;
}
