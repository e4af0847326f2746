/** Families that every system has or stands in for; they are never loaded. Lower case. */
export const GENERIC_FAMILIES: ReadonlySet<string> = new Set([
  'sans-serif',
  'serif',
  'monospace',
  'cursive',
  'fantasy',
  'system-ui',
  'ui-sans-serif',
  'ui-serif',
  'ui-monospace',
  'ui-rounded',
  '-apple-system',
  'blinkmacsystemfont',
  'segoe ui',
  'arial',
  'helvetica',
  'helvetica neue',
  'georgia',
  'times new roman',
  'times',
  'courier new',
  'courier',
  'verdana',
  'tahoma',
  'emoji',
  'math',
  'fangsong',
  'inherit',
  'initial',
]);

/** Of these names, the ones that a rendered element may still ask to be loaded. */
export const LOADED_WHEN_RENDERED: ReadonlySet<string> = new Set([
  'ui-rounded',
  'helvetica neue',
  'times',
  'courier',
  'inherit',
  'initial',
]);

/**
 * Families that come with systems and stand in lists for the case that nothing better is there. A project
 * may bring its own file of one, but nobody else can be asked for it. Lower case.
 */
export const SYSTEM_FAMILIES: ReadonlySet<string> = new Set(
  [
    'segoe ui variable, sf pro, sf pro text, sf pro display, lucida grande, trebuchet ms, calibri',
    'segoe ui emoji, segoe ui symbol, apple color emoji, noto color emoji, twemoji mozilla, android emoji',
    'consolas, menlo, monaco, sf mono, lucida console, liberation mono, dejavu sans mono, andale mono',
    'cambria, palatino, palatino linotype, book antiqua, liberation sans, liberation serif, dejavu sans',
    'sfmono-regular, impact, arial black, arial narrow, comic sans ms, gill sans, avenir, avenir next, optima, futura',
    'pingfang sc, pingfang tc, hiragino sans, microsoft yahei, meiryo, yu gothic, malgun gothic, simsun',
  ].flatMap((names) => names.split(', ')),
);

export const FONT_FORMATS = ['woff2', 'woff', 'truetype', 'opentype'] as const;
export type FontFormat = (typeof FONT_FORMATS)[number];

export const FONT_EXT_FORMAT: ReadonlyMap<string, FontFormat> = new Map([
  ['.woff2', 'woff2'],
  ['.woff', 'woff'],
  ['.ttf', 'truetype'],
  ['.otf', 'opentype'],
]);
export const FONT_FORMAT_MIME: Readonly<Record<FontFormat, string>> = {
  woff2: 'font/woff2',
  woff: 'font/woff',
  truetype: 'font/ttf',
  opentype: 'font/otf',
};
/** Of several files for one face the highest wins. */
export const FONT_FORMAT_PRIORITY: Readonly<Record<FontFormat, number>> = {
  woff2: 4,
  woff: 3,
  opentype: 2,
  truetype: 1,
};

export const OPEN_LICENSE = 'SIL OFL 1.1';

export interface BaseFont {
  readonly family: string;
  readonly category: 'sans' | 'serif' | 'mono' | 'display';
  readonly license: string;
  /** Comes with the application. */
  readonly bundled: boolean;
  readonly weights: readonly number[];
  readonly italic?: boolean;
}

const base = (family: string, category: BaseFont['category'], weights: readonly number[], italic?: true): BaseFont => ({
  family,
  category,
  license: OPEN_LICENSE,
  bundled: true,
  weights,
  ...(italic && { italic }),
});

/** The families that agents are offered. */
export const BASE_CANVAS_FONTS: readonly BaseFont[] = [
  base('Manrope', 'sans', [400, 500, 600, 700]),
  base('Instrument Serif', 'serif', [400], true),
  base('IBM Plex Mono', 'mono', [400, 500, 600]),
  base('Space Grotesk', 'display', [400, 500, 600, 700]),
  base('Fraunces', 'serif', [400, 500, 600, 700], true),
  base('Plus Jakarta Sans', 'sans', [400, 500, 600, 700]),
  base('DM Sans', 'sans', [400, 500, 600, 700]),
  base('Newsreader', 'serif', [400, 500, 600], true),
  base('JetBrains Mono', 'mono', [400, 500, 600]),
  base('Bricolage Grotesque', 'display', [400, 500, 600, 700]),
];

/** One file of a family. */
export interface StoredFace {
  /** A number, or the range of a variable font, such as "100 900". */
  readonly weight: number | string;
  readonly style: 'normal' | 'italic';
  readonly file: string;
  readonly format: FontFormat;
  readonly unicodeRange?: string;
}
export interface FoundFace extends StoredFace {
  readonly absolutePath: string;
}

/** The name under which a family is filed; empty when there can be no such family. */
export function fontFamilySlug(family: string): string {
  return family
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
}
