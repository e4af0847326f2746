import { isRecord, oneOf } from './values';

export const backgroundFormats = ['png', 'jpg', 'jpeg', 'webp', 'mp4', 'webm'] as const;
export type BackgroundFormat = (typeof backgroundFormats)[number];

const textSizes = ['normal', 'large'] as const;
const threadWidths = ['centered', 'wide'] as const;

export interface CodeAppearance {
  /** "none", "custom" (the imported file) or the id of a built-in background. */
  background: string;
  /** Kept while another background is chosen. */
  imported: { id: string; name: string; format: BackgroundFormat } | null;
  textSize: (typeof textSizes)[number];
  threadWidth: (typeof threadWidths)[number];
}

export interface BackgroundPreset {
  id: string;
  name: string;
  image: string;
  video?: string;
}

export const backgroundPresets: readonly BackgroundPreset[] = [
  { id: 'sky', name: 'Seceda above the clouds', image: '/code-backgrounds/seceda.webp' },
  { id: 'night', name: 'Normandy coast', image: '/code-backgrounds/coast.webp' },
  {
    id: 'moonlit-ocean',
    name: 'Full moon over the ocean',
    image: '/code-backgrounds/moonlit-ocean.webp',
    video: '/code-backgrounds/moonlit-ocean.mp4',
  },
  {
    id: 'rainy-window',
    name: 'Rainy window at night',
    image: '/code-backgrounds/rainy-window.webp',
    video: '/code-backgrounds/rainy-window.mp4',
  },
];

export const defaultCodeAppearance: CodeAppearance = {
  background: 'none',
  imported: null,
  textSize: 'normal',
  threadWidth: 'centered',
};

/** Backgrounds of earlier versions, with those that took their place. */
const retiredBackgrounds: ReadonlyMap<string, string> = new Map([
  ['aurora', 'moonlit-ocean'],
  ['liquid-ascii', 'moonlit-ocean'],
  ['sea-torii-sunset', 'moonlit-ocean'],
  ['dither-field-phosphor', 'rainy-window'],
]);

const LONGEST_NAME = 160;

/** Any value as a Code appearance; what is missing or wrong comes from the base. */
export function readCodeAppearance(value: unknown, base: CodeAppearance = defaultCodeAppearance): CodeAppearance {
  const given = isRecord(value) ? value : {};
  const imported = readImported(given.imported, base.imported);
  const background = readBackground(given.background) ?? base.background;
  return {
    background: background === 'custom' && !imported ? 'none' : background,
    imported,
    textSize: oneOf(textSizes, given.textSize) ?? base.textSize,
    threadWidth: oneOf(threadWidths, given.threadWidth) ?? base.threadWidth,
  };
}

function readBackground(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  const id = retiredBackgrounds.get(value) ?? value;
  const known = id === 'none' || id === 'custom' || backgroundPresets.some((preset) => preset.id === id);
  return known ? id : undefined;
}

function readImported(value: unknown, base: CodeAppearance['imported']): CodeAppearance['imported'] {
  if (value === null) return null;
  if (!isRecord(value)) return base;
  const { id, name } = value;
  const format = oneOf(backgroundFormats, value.format);
  const valid = typeof id === 'string' && /^[0-9a-f-]{36}$/.test(id) && typeof name === 'string';
  return valid && name.length <= LONGEST_NAME && format ? { id, name, format } : base;
}
