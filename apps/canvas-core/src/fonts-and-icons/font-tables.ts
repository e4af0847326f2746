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

export const FONT_FORMATS = ['woff2', 'woff', 'truetype', 'opentype'] as const;
export type FontFormat = (typeof FONT_FORMATS)[number];
